/*
 * Shows a dialog where one text field drives a list of accounts. The typed text goes to the list,
 * and the field keeps the focus while arrow keys, Enter and Tab are passed on to the list through
 * a shared ref. Choosing an item tries to connect and closes the dialog only on success; refining
 * an item rewrites the text and selects the part still to be filled in.
 */
import { type KeyboardEvent, type RefObject, useEffect, useLayoutEffect, useRef, useState } from "react";
import { urlPlaceholders } from "../connections/resource-patterns.ts";
import type { AccountStub } from "../foundation/rpc-session.ts";
import { addToast, Dialog, TextInput } from "../ui/index.ts";
import { ConnectionResourceList, type PickerKeys } from "./connection-picker.tsx";
import { type AccountItem, refinedUrl } from "./connection-rows.ts";

/** Lets the person choose what the task may use: its address, and the account of theirs that reaches it. */
export function AddResourceDialog({
  api,
  textBox,
  onConnect,
  onClose,
}: {
  api: AccountStub;
  /** Where the person was writing, and writes on. */
  textBox: RefObject<HTMLElement | null>;
  /** Makes the connection; answers false when the account may not reach the address. */
  onConnect: (item: AccountItem, url: string) => Promise<boolean>;
  onClose: () => void;
}) {
  // Not before the dialog is gone: it holds the focus.
  useEffect(() => () => void setTimeout(() => textBox.current?.focus()), [textBox]);
  const [url, setUrl] = useState("");
  // Id of the account being connected, or null. While it is set, the dialog can't be dismissed.
  const [busy, setBusy] = useState<string | null>(null);
  const keys = useRef<PickerKeys>(null);
  const field = useRef<HTMLInputElement>(null);
  // Set only by a refinement, never by typing, so that ordinary edits don't move the selection.
  const [completed, setCompleted] = useState<string | null>(null);
  // Runs once the input holds the new text and before the browser paints. Earlier, the range would
  // apply to the old text.
  useLayoutEffect(() => {
    if (completed === null) return;
    // What is still to be filled in is typed over.
    const [next] = urlPlaceholders(completed);
    field.current?.focus();
    // Without a placeholder, start and end are both the text length, which puts the caret at the
    // end.
    field.current?.setSelectionRange(next?.start ?? completed.length, next?.end ?? completed.length);
  }, [completed]);

  async function choose(item: AccountItem) {
    setBusy(item.account.id);
    try {
      // A false answer keeps the dialog open with the text intact, so another account can be
      // tried.
      if (await onConnect(item, url)) return onClose();
      addToast({ title: "This account can’t reach that address", variant: "error" });
    } catch (error) {
      console.error("Failed to create connection:", error);
      addToast({ title: "Failed to create connection", variant: "error" });
    }
    setBusy(null);
  }
  function onKeyDown(event: KeyboardEvent) {
    // During input method composition, Enter and the arrows belong to the composition.
    if (event.nativeEvent.isComposing) return;
    const step = event.key === "ArrowDown" ? 1 : event.key === "ArrowUp" ? -1 : null;
    // With an empty list, the arrows reach the last branch and keep their normal effect in the
    // field. Shift+Tab does too, so the focus can still move back.
    if (step && keys.current?.hasItems()) keys.current.move(step);
    else if (event.key === "Enter" || (event.key === "Tab" && !event.shiftKey)) keys.current?.activate();
    else return;
    event.preventDefault();
  }
  return (
    <Dialog
      open
      onOpenChange={onClose}
      dismissable={!busy}
      title="Add resource"
      description="Name what the task may use, then choose the account that reaches it."
    >
      <TextInput
        ref={field}
        autoFocus
        aria-label="Link or name"
        placeholder="Paste a link, or type a name"
        value={url}
        onChange={(event) => setUrl(event.target.value)}
        onKeyDown={onKeyDown}
      />
      <div className="-mx-2 max-h-70 min-h-30 overflow-y-auto">
        <ConnectionResourceList
          api={api}
          url={url}
          busy={busy}
          keys={keys}
          onChoose={(item) => void choose(item)}
          onRefine={(item) => {
            const next = refinedUrl(url, item);
            setUrl(next);
            setCompleted(next);
          }}
        />
      </div>
    </Dialog>
  );
}
