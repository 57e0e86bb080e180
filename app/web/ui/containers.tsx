import { Slot } from "radix-ui";
import type { ComponentProps, ReactNode } from "react";
import { Button } from "./button.tsx";
import { ChevronRight, Sparkles } from "./icons.ts";

/** One thing set apart from the page. Drawn on a link or button (`asChild`) it answers to the pointer. */
export function Card({ asChild, className = "", ...props }: ComponentProps<"div"> & { asChild?: boolean }) {
  const Element = asChild ? Slot.Root : "div";
  return <Element {...props} className={`ui-card ${className}`} />;
}

/** A line of a list, 33 px high: an icon, a name that is cut rather than wrapped, and what belongs at the end. */
export function Row({
  icon,
  trailing,
  selected,
  asChild,
  className = "",
  children,
  ...props
}: ComponentProps<"button"> & { icon?: ReactNode; trailing?: ReactNode; selected?: boolean; asChild?: boolean }) {
  const look = { className: `ui-row ${className}`, "data-selected": selected ? "" : undefined };
  if (asChild) {
    return (
      <Slot.Root {...look} {...props}>
        {children}
      </Slot.Root>
    );
  }
  return (
    <button type="button" {...look} {...props}>
      {icon}
      <span className="ui-row-label">{children}</span>
      {trailing}
    </button>
  );
}

/** Names a group of rows. */
export function SectionLabel({ children, className = "", ...props }: ComponentProps<"h2">) {
  return (
    <h2 {...props} className={`ui-section-label ${className}`}>
      {children}
    </h2>
  );
}

/** Stands where there is nothing, yet or any more: what is missing, one sentence, and one way on. */
export function EmptyState({
  title,
  description,
  actionLabel,
  onAction,
  icon = <Sparkles />,
  gone,
  page,
  className = "",
  children,
}: {
  title: ReactNode;
  description?: ReactNode;
  actionLabel?: ReactNode;
  onAction?: () => void;
  /** The sign of the thing itself. */
  icon?: ReactNode;
  /** It isn't there, or no longer. */
  gone?: boolean;
  /** It is the whole page. */
  page?: boolean;
  className?: string;
  /** A way on of another kind, such as a link. */
  children?: ReactNode;
}) {
  const Heading = page ? "h1" : "h2";
  return (
    <div className={`ui-empty ${className}`} data-page={page ? "" : undefined}>
      <span className={`ui-tile ${gone ? "border-dashed border-line-strong bg-transparent" : ""}`}>{icon}</span>
      <Heading>{title}</Heading>
      {description && <p>{description}</p>}
      {(children || onAction) && (
        <div className="mt-5 flex flex-wrap justify-center gap-2">
          {children}
          {onAction && (
            <Button variant="primary" onClick={onAction}>
              {actionLabel}
            </Button>
          )}
        </div>
      )}
    </div>
  );
}

/** Scrolls what doesn't fit. Named, it can also be reached and scrolled by keyboard. */
export function ScrollArea({ label, className = "", ...props }: ComponentProps<"div"> & { label?: string }) {
  const reachable = label ? { role: "region", "aria-label": label, tabIndex: 0 } : {};
  return <div {...reachable} {...props} className={`ui-scroll ${className}`} />;
}

/** One line that opens to show the rest. */
export function Disclosure({ summary, children }: { summary: ReactNode; children: ReactNode }) {
  return (
    <details className="ui-disclosure">
      <summary>
        <ChevronRight />
        {summary}
      </summary>
      {children}
    </details>
  );
}
