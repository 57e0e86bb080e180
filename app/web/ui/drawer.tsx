import { Dialog as Primitive } from "radix-ui";
import { type ReactNode, useRef } from "react";
import { returnFocus } from "./focus-restoration.ts";

type Props = { label: string; side?: "left" | "right"; onClose: () => void; children: ReactNode };

/** What stands at an edge of the window, laid over the page. */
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
          // On its first button, a tooltip would open and take the first Escape.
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
