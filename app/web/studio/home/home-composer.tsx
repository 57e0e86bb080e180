import type { ComponentProps } from "react";
import { StudioKindComposer } from "./kind-composer.tsx";

/** Message box that stays at the bottom of the page while the page scrolls. */
export const HomeComposer = (props: ComponentProps<typeof StudioKindComposer>) => (
  <div ref={reserveScrollPadding} className="home-composer">
    <StudioKindComposer {...props} />
  </div>
);

/** Sets the page's `scroll-padding-bottom` to the box's height, so that focused elements aren't hidden behind the box. */
function reserveScrollPadding(box: HTMLDivElement) {
  const sizes = new ResizeObserver(() => {
    box.parentElement?.style.setProperty("scroll-padding-bottom", `${box.offsetHeight}px`);
  });
  sizes.observe(box);
  return () => sizes.disconnect();
}
