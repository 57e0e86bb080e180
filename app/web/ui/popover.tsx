import { Popover as Primitive } from "radix-ui";
import type { ReactNode } from "react";

/** Small panel next to the control that opens it. For a list of actions, use `Menu`. */
export function Popover({
  trigger,
  label,
  align = "start",
  side,
  open,
  onOpenChange,
  onCloseAutoFocus,
  className = "",
  children,
}: {
  trigger: ReactNode;
  /** Accessible name of the panel. */
  label: string;
  align?: "start" | "center" | "end";
  side?: "top" | "right" | "bottom" | "left";
  open?: boolean;
  onOpenChange?: (open: boolean) => void;
  /** For panels whose action removes the trigger: set the focus here. */
  onCloseAutoFocus?: (event: Event) => void;
  className?: string;
  children: ReactNode;
}) {
  return (
    <Primitive.Root open={open} onOpenChange={onOpenChange}>
      <Primitive.Trigger asChild>{trigger}</Primitive.Trigger>
      <Primitive.Portal>
        <Primitive.Content
          className={`ui-popover ${className}`}
          aria-label={label}
          align={align}
          side={side}
          sideOffset={6}
          collisionPadding={8}
          onCloseAutoFocus={onCloseAutoFocus}
        >
          {children}
        </Primitive.Content>
      </Primitive.Portal>
    </Primitive.Root>
  );
}
