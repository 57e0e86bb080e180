import { Dialog as Primitive } from "radix-ui";
import { type ReactNode, useRef } from "react";
import { returnFocus } from "./focus-trail.ts";

/** What stands at the window's left edge where there is room, laid over the page where there is none. */
export function Drawer({ label, onClose, children }: { label: string; onClose: () => void; children: ReactNode }) {
  const content = useRef<HTMLDivElement>(null);
  return (
    <Primitive.Root open onOpenChange={onClose}>
      <Primitive.Portal>
        <Primitive.Overlay className="ui-veil" />
        <Primitive.Content
          ref={content}
          className="ui-drawer"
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
