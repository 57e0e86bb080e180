import { type ReactNode, useLayoutEffect, useRef } from "react";

/**
 * Wrapper for buttons that disappear or are disabled after a click. Restores the previous focus, or focuses `otherwise` if there was none.
 * Mouse clicks don't move the focus to these buttons.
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
    // A button that its click has disabled keeps the focus and swallows key presses.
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
