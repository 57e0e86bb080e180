import { type FormEvent, useEffect, useId, useState } from "react";
import type { OutputEntry } from "../../../server-api/index.ts";
import { useAuthenticatedApi } from "../foundation/session/session-context.tsx";
import { addToast, Button, ConfirmDialog, Dialog, Field, TextInput } from "../ui/index.ts";
import { publicNames, removeOutput, renameOutput } from "./change-output.ts";

type Props = { entry: OutputEntry; onClose: () => void };
const workspaceOf = ({ workspaceTitle }: OutputEntry) => `“${workspaceTitle || "Untitled workspace"}”`;

export function RenameOutputDialog({ entry, onClose }: Props) {
  const { authenticatedApi: api } = useAuthenticatedApi();
  const [name, setName] = useState(entry.title);
  const [busy, setBusy] = useState(false);
  const form = useId();
  const title = name.trim();
  async function save(event: FormEvent) {
    event.preventDefault();
    if (!title || busy) return;
    setBusy(true);
    try {
      await renameOutput(api, entry, title);
      onClose();
    } catch (error) {
      console.error("Failed to rename output:", error);
      addToast({ title: "Couldn't rename this output", variant: "error" });
      setBusy(false);
    }
  }
  return (
    <Dialog
      open
      onOpenChange={onClose}
      dismissable={!busy}
      size="small"
      title="Rename output"
      description={`Renames the output for everyone with access to ${workspaceOf(entry)}.`}
      footer={
        <>
          <Button disabled={busy} onClick={onClose}>
            Cancel
          </Button>
          <Button variant="primary" type="submit" form={form} disabled={busy || !title}>
            {busy ? "Saving…" : "Save"}
          </Button>
        </>
      }
    >
      <form id={form} onSubmit={save}>
        <Field label="Name">
          <TextInput
            autoFocus
            value={name}
            disabled={busy}
            maxLength={200}
            onFocus={(event) => event.target.select()}
            onChange={(event) => setName(event.target.value)}
          />
        </Field>
      </form>
    </Dialog>
  );
}

export function RemoveOutputDialog({ entry, onClose }: Props) {
  const { authenticatedApi: api } = useAuthenticatedApi();
  const shared = entry.owner ? ", for everyone with access to that workspace" : "";
  const [offline, setOffline] = useState<string | null>(null);
  useEffect(() => {
    let current = true;
    publicNames(api, entry).then(
      (names) =>
        current && setOffline(names.length ? ` Its website goes offline, and visitors lose it: ${names.join(", ")}.` : ""),
      (error) => {
        console.error("Could not ask whether this output is published:", error);
        if (current) setOffline(" If it has a website, that goes offline, too.");
      },
    );
    return () => {
      current = false;
    };
  }, [api, entry]);
  async function remove() {
    try {
      await removeOutput(api, entry);
    } catch (error) {
      addToast({ title: "Couldn't remove this output", variant: "error" });
      throw error;
    }
  }
  // Nobody agrees to it before they know what else goes.
  if (offline === null) return null;
  return (
    <ConfirmDialog
      open
      onOpenChange={onClose}
      role="alertdialog"
      danger
      title={`Remove “${entry.title || "Untitled"}”?`}
      description={`This permanently removes the output from ${workspaceOf(entry)}${shared}.${offline} Other outputs in that workspace stay available. This can’t be undone.`}
      confirmLabel="Remove"
      onConfirm={remove}
    />
  );
}
