import { Slot } from "radix-ui";
import type { ComponentProps, MouseEvent, ReactNode } from "react";
import { Spinner } from "./status.tsx";
import { Tooltip } from "./tooltip.tsx";

type Variant = "primary" | "secondary" | "quiet" | "danger";
type Size = "small" | "medium" | "large";

export type ButtonProps = ComponentProps<"button"> & {
  /** `primary` marks the main action. A screen has at most one. */
  variant?: Variant;
  size?: Size;
  /** The button's action is running. The button keeps its size and focus, and ignores clicks. */
  busy?: boolean;
  /** Applies the button style to the single child element, for example a link. */
  asChild?: boolean;
};

/** Button for an action. For navigation, use a link with `asChild`. */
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

/** Button that looks like a link, for use within a sentence. */
export const TextButton = ({ className = "", ...props }: ComponentProps<"button">) => (
  <button type="button" {...props} className={`ui-link font-medium ${className}`} />
);

/** Link that opens in the person's default browser, where they are signed in, instead of the browser panel next to the chat. */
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
  /** Text of the tooltip, and the accessible name. */
  label: string;
  tone?: "ghost" | "primary";
  /** The button deletes or stops something: it turns red on hover. */
  danger?: boolean;
  /** Keyboard shortcut in the tooltip, such as "Mod+K". */
  shortcut?: string;
  children: ReactNode;
};

/** Square button with only an icon. */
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
