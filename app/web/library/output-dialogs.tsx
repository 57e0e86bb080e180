/*
 * Two dialogs that change one output: the first renames it, the second removes it after a
 * confirmation. Both take the entry and a close callback, get the API from the session, and hand
 * the work to the functions of `change-output.ts`. A failure is shown as a toast and then thrown
 * again, so that the dialog that started the action sees it too. The removal dialog first asks for
 * the output's public names and draws nothing until that request has settled.
 */
import { useEffect, useState } from "react";
import type { OutputEntry } from "../../../server-api/index.ts";
import { NamePromptDialog } from "../foundation/dialogs.tsx";
import { useAuthenticatedApi } from "../foundation/session/session-context.tsx";
import { addToast, ConfirmDialog } from "../ui/index.ts";
import { publicNames, removeOutput, renameOutput } from "./change-output.ts";

type Props = { entry: OutputEntry; onClose: () => void };
/**
 * Uses `||`, so an empty title gets the replacement as well as a missing one.
 */
const workspaceOf = ({ workspaceTitle }: OutputEntry) => `“${workspaceTitle || "Untitled workspace"}”`;

export function RenameOutputDialog({ entry, onClose }: Props) {
  const { authenticatedApi: api } = useAuthenticatedApi();
  async function save(title: string) {
    try {
      await renameOutput(api, entry, title);
    } catch (error) {
      console.error("Failed to rename output:", error);
      addToast({ title: "Couldn't rename this output", variant: "error" });
      // Without this, the promise of `save` would resolve, and a failed rename would look to
      // `NamePromptDialog` like a successful one.
      throw error;
    }
  }
  return (
    <NamePromptDialog
      title="Rename output"
      description={`Renames the output for everyone with access to ${workspaceOf(entry)}.`}
      label="Name"
      initial={entry.title}
      maxLength={200}
      confirmLabel="Save"
      savingLabel="Saving…"
      save={save}
      onClose={onClose}
    />
  );
}

export function RemoveOutputDialog({ entry, onClose }: Props) {
  const { authenticatedApi: api } = useAuthenticatedApi();
  // Starts with a comma because the description puts it directly after the workspace's name.
  const shared = entry.owner ? ", for everyone with access to that workspace" : "";
  // `null` means that the answer is still pending, and an empty text that there are no public
  // names. Both are falsy, so the check before the dialog must compare with `null`.
  const [offline, setOffline] = useState<string | null>(null);
  useEffect(() => {
    // Every run of the effect has its own flag. The cleanup clears it on unmount or when `api` or
    // `entry` changes, so a late answer for an earlier entry is dropped.
    let current = true;
    publicNames(api, entry).then(
      (names) =>
        current && setOffline(names.length ? ` Its website goes offline, and visitors lose it: ${names.join(", ")}.` : ""),
      (error) => {
        console.error("Could not ask whether this output is published:", error);
        // A failed request doesn't block the removal: the warning becomes conditional, and since
        // the state is no longer `null`, the dialog appears.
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
  // Wait until it is known which public addresses go offline: the question must name them.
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
