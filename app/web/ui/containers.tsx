import { Slot } from "radix-ui";
import type { ComponentProps, ReactNode } from "react";
import { Button } from "./button.tsx";
import { ChevronRight, Sparkles } from "./icons.ts";

/** Bordered container. As a link or button (with `asChild`), it has hover styles. */
export function Card({ asChild, className = "", ...props }: ComponentProps<"div"> & { asChild?: boolean }) {
  const Element = asChild ? Slot.Root : "div";
  return <Element {...props} className={`ui-card ${className}`} />;
}

/** List row, 33 px high: icon, truncated name, and trailing content. */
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

/** Heading of a group of rows. */
export function SectionLabel({ children, className = "", ...props }: ComponentProps<"h2">) {
  return (
    <h2 {...props} className={`ui-section-label ${className}`}>
      {children}
    </h2>
  );
}

/** Placeholder for missing content: a title, one sentence, and one action. */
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
  /** Icon of the missing content. */
  icon?: ReactNode;
  /** The content doesn't exist or was deleted. */
  gone?: boolean;
  /** The placeholder fills the whole page, so its title is the `h1`. */
  page?: boolean;
  className?: string;
  /** Replaces the action button, for example with a link. */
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

/** Scroll container. With a `label`, it can be focused and scrolled with the keyboard. */
export function ScrollArea({ label, className = "", ...props }: ComponentProps<"div"> & { label?: string }) {
  const reachable = label ? { role: "region", "aria-label": label, tabIndex: 0 } : {};
  return <div {...reachable} {...props} className={`ui-scroll ${className}`} />;
}

/** One line that expands to show more. */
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
