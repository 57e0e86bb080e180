import { Tooltip as Primitive } from "radix-ui";
import type { ReactNode } from "react";
import { keyLabel } from "./keys.ts";
import { Kbd } from "./status.tsx";

/** Names a control that has no visible words. Never the only place of something people must know. Without a `label` there is none. */
export function Tooltip({
  label,
  shortcut,
  side,
  children,
}: {
  label: ReactNode | undefined;
  /** Such as "Mod+K": it is shown as this system writes it. */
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
