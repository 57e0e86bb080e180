import { Tooltip as Primitive } from "radix-ui";
import type { ReactNode } from "react";
import { keyLabel } from "./keys.ts";
import { Kbd } from "./status.tsx";

/**
 * Tooltip for a control without visible text. Must not contain information that is available nowhere else. Without a `label`, no tooltip is
 * shown.
 */
export function Tooltip({
  label,
  shortcut,
  side,
  children,
}: {
  label: ReactNode | undefined;
  /** For example "Mod+K". Formatted for the operating system. */
  shortcut?: string;
  side?: "top" | "right" | "bottom" | "left";
  children: ReactNode;
}) {
  return (
    <Primitive.Root>
      <Primitive.Trigger asChild>{children}</Primitive.Trigger>
      {label && (
        <Primitive.Portal>
          <Primitive.Content className="ui-tooltip" side={side} sideOffset={6} collisionPadding={8}>
            {label}
            {shortcut && <Kbd>{keyLabel(shortcut)}</Kbd>}
          </Primitive.Content>
        </Primitive.Portal>
      )}
    </Primitive.Root>
  );
}
