import { Slot } from "radix-ui";
import type { ComponentProps, MouseEvent, ReactNode } from "react";
import { Spinner } from "./status.tsx";
import { Tooltip } from "./tooltip.tsx";

type Variant = "primary" | "secondary" | "quiet" | "danger";
type Size = "small" | "medium" | "large";

export type ButtonProps = ComponentProps<"button"> & {
  /** `primary` marks the one thing to do next; a screen has at most one. */
  variant?: Variant;
  size?: Size;
  /** Work started by this button goes on: it keeps its place and its focus, and a second press does nothing. */
  busy?: boolean;
  /** Draws the look on the one child instead, for links that are the next thing to do. */
  asChild?: boolean;
};

/** Does something. Anything that only leads somewhere is a link, drawn alike with `asChild`. */
export function Button({
  variant = "secondary",
  size = "medium",
  busy,
  asChild,
  className = "",
  onClick,
  ...props
}: ButtonProps) {
  const look = { className: `ui-button ${className}`, "data-variant": variant, "data-size": size };
  if (asChild) return <Slot.Root {...look} onClick={onClick} {...props} />;
  const { children, type = "button", ...others } = props;
  return (
    <button
      {...look}
      aria-busy={busy || undefined}
      aria-disabled={busy || undefined}
      {...others}
      type={busy ? "button" : type}
      onClick={busy ? undefined : onClick}
    >
      {busy && <Spinner />}
      {children}
    </button>
  );
}

/** Does something, from within a sentence. */
export const TextButton = ({ className = "", ...props }: ComponentProps<"button">) => (
  <button type="button" {...props} className={`ui-link font-medium ${className}`} />
);

/** Leads to a page for which people need the browser in which they are signed in, and not the one beside the chat. */
export function OutsideLink({ url, children }: { url: string; children: ReactNode }) {
  function open(event: MouseEvent) {
    event.preventDefault();
    window.open(url, "_blank", "noopener,noreferrer");
  }
  return (
    <a className="ui-link" href={url} onClick={open}>
      {children}
    </a>
  );
}

export type IconButtonProps = Omit<ButtonProps, "variant" | "asChild"> & {
  /** What it does, for the tooltip and for a screen reader. */
  label: string;
  tone?: "ghost" | "primary";
  /** Hovering warns: it deletes or stops something. */
  danger?: boolean;
  /** Shown beside the tooltip's words, such as "Mod+K". */
  shortcut?: string;
  children: ReactNode;
};

/** A square button of one icon, always with a name. */
export function IconButton({ label, tone = "ghost", danger, shortcut, busy, children, ...props }: IconButtonProps) {
  return (
    <Tooltip label={label} shortcut={shortcut}>
      <Button
        aria-label={label}
        variant={tone === "primary" ? "primary" : "quiet"}
        data-square=""
        data-danger={danger ? "" : undefined}
        busy={busy}
        {...props}
      >
        {!busy && children}
      </Button>
    </Tooltip>
  );
}
