import { Dialog as Primitive } from "radix-ui";
import { type ReactNode, useState } from "react";
import { Button, IconButton } from "./button.tsx";
import { returnFocus } from "./focus-restoration.ts";
import { X } from "./icons.ts";

type DialogProps = {
  open: boolean;
  onOpenChange: (open: boolean) => void;
  title: string;
  description?: ReactNode;
  size?: "small" | "medium" | "large";
  /** Off while work is going on that must not be left half done. */
  dismissable?: boolean;
  /** Off where closing it loses more than a look: a click beside it then does nothing. */
  closesOutside?: boolean;
  /** On where it opens by itself, perhaps under somebody's typing: no key presses one of its buttons before they turn to it. */
  interrupts?: boolean;
  /** On while something typed in it would be lost: closing it asks first. */
  unsaved?: boolean;
  /** The buttons: the one that goes on last, at the right. */
  footer?: ReactNode;
  /** Head and buttons stay where they are while what doesn't fit scrolls between them. */
  scrolls?: boolean;
  /** A picture across the top; the title then stands in the middle, large. */
  art?: ReactNode;
  /** A sign on a tile above the title. */
  icon?: ReactNode;
  /** A tile of its own above the title, such as a service's logo. */
  tile?: ReactNode;
  /** The dialog's name for a screen reader, where the title alone says too little. */
  label?: string;
  /** "alertdialog" for a question that must be answered. */
  role?: "dialog" | "alertdialog";
  className?: string;
  children?: ReactNode;
};

/**
 * Takes the whole attention for one question or one short piece of work. Escape and a click beside it close it, and the focus
 * goes back to where it was. Something in it that Escape ends by itself says so with `data-own-escape`.
 */
export function Dialog({
  open,
  onOpenChange,
  title,
  description,
  size = "medium",
  dismissable = true,
  closesOutside = true,
  interrupts = false,
  unsaved = false,
  footer,
  scrolls,
  art,
  icon,
  tile,
  label,
  role = "dialog",
  className = "",
  children,
}: DialogProps) {
  const [asking, setAsking] = useState(false);
  function change(next: boolean) {
    if (!next && !dismissable) return;
    if (!next && unsaved) setAsking(true);
    else onOpenChange(next);
  }
  return (
    <Primitive.Root open={open} onOpenChange={change}>
      <Primitive.Portal>
        <Primitive.Overlay className="ui-veil">
          <Primitive.Content
            role={role}
            className={`ui-dialog ${className}`}
            data-size={size}
            onOpenAutoFocus={(event) => {
              if (!interrupts) return;
              event.preventDefault();
              (event.currentTarget as HTMLElement).focus();
            }}
            onCloseAutoFocus={returnFocus}
            onPointerDownOutside={(event) => closesOutside || event.preventDefault()}
            onEscapeKeyDown={(event) => {
              if ((event.target as Element).closest("[data-own-escape]")) event.preventDefault();
            }}
            // Radix asks for a description or for the word that there is none.
            {...(description ? {} : { "aria-describedby": undefined })}
            {...(label ? { "aria-label": label, "aria-labelledby": undefined } : {})}
          >
            {art}
            <div className={scrolls ? "ui-dialog-scrolls" : "grid gap-4 p-6"}>
              {tile}
              {icon && <span className="ui-tile">{icon}</span>}
              <div className={`grid gap-1 wrap-anywhere ${art ? "text-center" : scrolls ? "pr-14" : "pr-8"}`}>
                <Primitive.Title className={art ? "text-title" : "text-[16px] leading-6"}>{title}</Primitive.Title>
                {description && <Primitive.Description className="text-ink-soft">{description}</Primitive.Description>}
              </div>
              {scrolls ? <div className="ui-dialog-body">{children}</div> : children}
              {footer && <div className={`flex flex-wrap justify-end gap-2 ${scrolls ? "pb-5" : "mt-1"}`}>{footer}</div>}
            </div>
            {dismissable && (
              <Primitive.Close asChild>
                <IconButton label="Close" className="absolute top-4 right-4">
                  <X />
                </IconButton>
              </Primitive.Close>
            )}
          </Primitive.Content>
        </Primitive.Overlay>
      </Primitive.Portal>
      {open && unsaved && (
        <ConfirmDialog
          open={asking}
          onOpenChange={setAsking}
          role="alertdialog"
          danger
          title="Discard what you typed?"
          cancelLabel="Keep editing"
          confirmLabel="Discard"
          onConfirm={() => onOpenChange(false)}
        />
      )}
    </Primitive.Root>
  );
}

/**
 * Asks before something that can't be taken back. Stays open and busy while `onConfirm` works, and closes when it is
 * done; when it fails or answers false it stays open, and the caller says why.
 */
export function ConfirmDialog({
  confirmLabel,
  busyLabel = confirmLabel,
  cancelLabel = "Cancel",
  danger,
  other,
  onConfirm,
  ...dialog
}: Omit<DialogProps, "footer" | "dismissable"> & {
  /** What the button does, as a verb: "Delete", never "OK". */
  confirmLabel: string;
  /** What the button says while it works. */
  busyLabel?: string;
  cancelLabel?: string;
  danger?: boolean;
  /** Another way on, which needs no confirmation. */
  other?: { label: string; choose: () => void };
  onConfirm: () => unknown;
}) {
  const [busy, setBusy] = useState(false);
  async function confirm() {
    setBusy(true);
    try {
      if ((await onConfirm()) !== false) dialog.onOpenChange(false);
    } catch (error) {
      console.error(`"${confirmLabel}" failed:`, error);
    } finally {
      setBusy(false);
    }
  }
  return (
    <Dialog
      size="small"
      {...dialog}
      dismissable={!busy}
      footer={
        <>
          <Button disabled={busy} onClick={() => dialog.onOpenChange(false)}>
            {cancelLabel}
          </Button>
          {other && (
            <Button
              disabled={busy}
              onClick={() => {
                dialog.onOpenChange(false);
                other.choose();
              }}
            >
              {other.label}
            </Button>
          )}
          <Button variant={danger ? "danger" : "primary"} busy={busy} onClick={confirm}>
            {busy ? busyLabel : confirmLabel}
          </Button>
        </>
      }
    />
  );
}
