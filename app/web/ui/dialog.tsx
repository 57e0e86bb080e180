import { Dialog as Primitive } from "radix-ui";
import { type ReactNode, useState } from "react";
import { Button } from "./button.tsx";
import { returnFocus } from "./focus-restoration.ts";
import { X } from "./icons.ts";

type DialogProps = {
  open: boolean;
  onOpenChange: (open: boolean) => void;
  title: string;
  description?: ReactNode;
  size?: "small" | "medium" | "large";
  /** False while an action is running that must not be interrupted. */
  dismissable?: boolean;
  /** False if closing would lose more than the view: clicks outside are then ignored. */
  closesOutside?: boolean;
  /**
   * True if the dialog opens without a click, possibly while the person is typing. No button has the focus then, so that a key press can't
   * trigger one.
   */
  interrupts?: boolean;
  /** True while the dialog contains unsaved text. Closing then asks for confirmation. */
  unsaved?: boolean;
  /** Buttons. The main action is last, at the right. */
  footer?: ReactNode;
  /** Only the content scrolls. Title and buttons stay in place. */
  scrolls?: boolean;
  /** Image across the top. The title is then large and centred. */
  art?: ReactNode;
  /** Icon above the title, on a tile. */
  icon?: ReactNode;
  /** Custom tile above the title, such as a service's logo. */
  tile?: ReactNode;
  /** Accessible name, if the title alone isn't clear enough. */
  label?: string;
  /** "alertdialog" for a question that needs an answer. */
  role?: "dialog" | "alertdialog";
  className?: string;
  children?: ReactNode;
};

/**
 * Modal dialog. Escape and a click outside close it, and the focus returns to where it was. Elements that handle Escape themselves need
 * `data-own-escape`.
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
            // Radix logs a warning unless there is a description or `aria-describedby` is explicitly undefined.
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
                {/* No tooltip: it would open when the dialog focuses this button, and would consume the first Escape. */}
                <Button aria-label="Close" variant="quiet" data-square="" className="absolute top-4 right-4">
                  <X />
                </Button>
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
 * Confirmation dialog for an action that can't be undone. Stays open and busy until `onConfirm` resolves, then closes. If `onConfirm`
 * rejects or resolves with false, the dialog stays open, and the caller must show the reason.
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
  /** A verb that names the action: "Delete", never "OK". */
  confirmLabel: string;
  /** Label of the confirm button while `onConfirm` is running. */
  busyLabel?: string;
  cancelLabel?: string;
  danger?: boolean;
  /** Alternative action that needs no confirmation. */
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
