import { type ReactNode, type RefObject, useEffect, useLayoutEffect, useRef, useState } from "react";
import { createPortal } from "react-dom";

const MARGIN = 12;
const GAP = 8;
const MIN_HEIGHT = 120;
const MAX_HEIGHT = 320;

type Placement = { left: number; width: number; maxHeight: number; top?: number; bottom?: number };

/** Position of a menu for a text box: below the box, or above if there is more space. */
export function floatingMenuPlacement(anchor: Pick<HTMLElement, "getBoundingClientRect">): Placement {
  const box = anchor.getBoundingClientRect();
  const { innerWidth, innerHeight } = window;
  const width = Math.min(box.width, innerWidth - 2 * MARGIN);
  const left = Math.max(MARGIN, Math.min(box.left, innerWidth - width - MARGIN));
  const above = box.top - GAP - MARGIN;
  const below = innerHeight - box.bottom - GAP - MARGIN;
  const isBelow = below >= MIN_HEIGHT || below > above;
  const maxHeight = Math.min(MAX_HEIGHT, Math.max(MIN_HEIGHT, isBelow ? below : above));
  return { left, width, maxHeight, ...(isBelow ? { top: box.bottom + GAP } : { bottom: innerHeight - box.top + GAP }) };
}

type Props = {
  anchor: RefObject<HTMLElement | null>;
  heading: string;
  listId: string;
  label: string;
  busy?: boolean;
  /** Index of the highlighted option, which is scrolled into view. */
  active: number;
  /** Called on a click outside the menu and its text box. */
  onDismiss: () => void;
  /** Options with `role="option"`. */
  children: ReactNode;
};

/** List of options for a text box that keeps the focus. The text box handles the keys. */
export function FloatingMenu({ anchor, heading, listId, label, busy, active, onDismiss, children }: Props) {
  const menu = useRef<HTMLDivElement>(null);
  const [placement, setPlacement] = useState<Placement | null>(null);
  const dismiss = useRef(onDismiss);
  dismiss.current = onDismiss;
  useLayoutEffect(() => {
    const place = () => {
      if (!anchor.current) return;
      const next = floatingMenuPlacement(anchor.current);
      setPlacement((before) => (JSON.stringify(before) === JSON.stringify(next) ? before : next));
    };
    place();
    // Captures scroll events of all elements, because any of them may move the text box.
    window.addEventListener("scroll", place, true);
    window.addEventListener("resize", place);
    return () => {
      window.removeEventListener("scroll", place, true);
      window.removeEventListener("resize", place);
    };
  }, [anchor, children]);
  useEffect(() => {
    const press = ({ target }: PointerEvent) => {
      const inside = [menu.current, anchor.current].some((element) => element?.contains(target as Node));
      if (!inside) dismiss.current();
    };
    window.addEventListener("pointerdown", press, true);
    return () => window.removeEventListener("pointerdown", press, true);
  }, [anchor]);
  useEffect(() => {
    menu.current?.querySelectorAll('[role="option"]')[active]?.scrollIntoView({ block: "nearest" });
  }, [active]);
  return createPortal(
    // biome-ignore lint/a11y/noStaticElementInteractions: a press keeps the focus where it is
    <div
      ref={menu}
      className="ui-menu fixed max-w-none"
      style={placement ?? { visibility: "hidden" }}
      onMouseDown={(event) => event.preventDefault()}
    >
      <p className="ui-section-label">{heading}</p>
      <div role="listbox" id={listId} aria-label={label} aria-busy={busy || undefined}>
        {children}
      </div>
    </div>,
    document.body,
  );
}
