import type { ComponentProps } from "react";
import { StudioKindComposer } from "./kind-composer.tsx";

/** The message box at the foot of a page that scrolls behind it. */
export const HomeComposer = (props: ComponentProps<typeof StudioKindComposer>) => (
  <div ref={keepSightClear} className="home-composer">
    <StudioKindComposer {...props} />
  </div>
);

/** Whatever gets the focus is scrolled to where the box doesn't cover it. */
function keepSightClear(box: HTMLDivElement) {
  const sizes = new ResizeObserver(() => {
    box.parentElement?.style.setProperty("scroll-padding-bottom", `${box.offsetHeight}px`);
  });
  sizes.observe(box);
  return () => sizes.disconnect();
}
