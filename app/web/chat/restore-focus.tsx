import { type ReactNode, useLayoutEffect, useRef } from "react";

/**
 * Around buttons that go away once they are pressed: the keyboard is then where it was before. A press of the mouse never takes
 * it. `otherwise` gets it when it was nowhere.
 */
export function RestoreFocus({
  otherwise,
  className,
  children,
}: {
  otherwise: () => HTMLElement | null | undefined;
  className?: string;
  children: ReactNode;
}) {
  const place = useRef<HTMLDivElement>(null);
  const latest = useRef(otherwise);
  latest.current = otherwise;
  useLayoutEffect(() => {
    const element = place.current!;
    let before: Element | null = null;
    const giveBack = () => {
      const now = document.activeElement;
      if (now && now !== document.body && !now.matches(":disabled")) return;
      const target = before?.isConnected ? (before as HTMLElement) : latest.current();
      target?.focus({ preventScroll: true });
    };
    element.addEventListener("focusin", ({ relatedTarget }) => {
      if (!element.contains(relatedTarget as Node | null)) before = relatedTarget as Element | null;
    });
    element.addEventListener("mousedown", (event) => {
      if ((event.target as Element).closest("button")) event.preventDefault();
    });
    // A button that is disabled by its own press would keep the keys that are typed next.
    element.addEventListener("click", () => requestAnimationFrame(giveBack));
    return () => {
      if (element.contains(document.activeElement)) setTimeout(giveBack);
    };
  }, []);
  return (
    <div ref={place} className={className}>
      {children}
    </div>
  );
}
