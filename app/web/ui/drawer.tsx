import { Dialog as Primitive } from "radix-ui";
import { type ReactNode, useRef } from "react";
import { returnFocus } from "./focus-restoration.ts";

type Props = { label: string; side?: "left" | "right"; onClose: () => void; children: ReactNode };

/** Modal panel at the left or right edge of the window. */
export function Drawer({ label, side = "left", onClose, children }: Props) {
  const content = useRef<HTMLDivElement>(null);
  return (
    <Primitive.Root open onOpenChange={onClose}>
      <Primitive.Portal>
        <Primitive.Overlay className="ui-veil" />
        <Primitive.Content
          ref={content}
          className="ui-drawer"
          data-side={side}
          aria-describedby={undefined}
          // Focus the panel instead of its first button: a focused button would open its tooltip, which would consume the first Escape.
          onOpenAutoFocus={(event) => {
            event.preventDefault();
            content.current?.focus();
          }}
          onCloseAutoFocus={returnFocus}
        >
          <Primitive.Title className="sr-only">{label}</Primitive.Title>
          {children}
        </Primitive.Content>
      </Primitive.Portal>
    </Primitive.Root>
  );
}
