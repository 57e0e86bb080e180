/*
 * Lets a person manage the public link to a chat through a dialog with two main states, without a
 * link and with one. Both come from one cached query: creating or turning off the link writes the
 * result back to that cache, and the dialog changes state from there. Until the query has a value,
 * a spinner or a notice with a retry button is shown, and creating stays disabled.
 */
import { useState } from "react";
import type { ChatMetadata, ChatShare, ChatSharing } from "../../../server-api/index.ts";
import { formatList } from "../../common/format-list.ts";
import { friendlyErrorMessage } from "../foundation/errors.ts";
import { useLinkOrigin, whereLinkOpens } from "../foundation/links-for-others.ts";
import type { WorkspaceStub } from "../foundation/open-workspace.ts";
import { defineQuery, useQuery } from "../foundation/query-cache.ts";
import { copyOrShowError } from "../sharing/share-lists.ts";
import { addToast, Button, Copy, Dialog, Notice, Spinner, TextInput } from "../ui/index.ts";

/**
 * The request doesn't use the workspace id, but the id is part of the arguments that identify the
 * cached answer. `change` passes the same two values in the same order to update it.
 */
const chatSharing = defineQuery(
  (overseer: WorkspaceStub, _workspaceId: string, chatId: number): PromiseLike<ChatSharing> => overseer.getChatSharing(chatId),
  { what: "the link to a chat", freshFor: 0 },
);

type Props = { overseer: WorkspaceStub; workspaceId: string; chat: ChatMetadata; onClose: () => void };

/** Creates, copies and turns off the link to a read-only copy of a chat. Mount it only while it is open. */
export function ShareChatDialog({ overseer, workspaceId, chat, onClose }: Props) {
  const { value: sharing, failed, reload } = useQuery(chatSharing, overseer, workspaceId, chat.id);
  const share = sharing?.link;
  const [busy, setBusy] = useState(false);
  const origin = useLinkOrigin();
  // Empty without a link; the field and the copy button that use it are rendered only if there is
  // one.
  const url = share ? `${origin}/share/${share.token}` : "";

  // Runs one server call for `create` or `turnOff`. `work` resolves to the new link, or to null if
  // there is none any more. A failure ends in a toast and doesn't reject, so the buttons become
  // usable again after either outcome.
  async function change(failure: string, work: () => Promise<ChatShare | null>) {
    setBusy(true);
    try {
      const link = await work();
      // Replaces only the link and keeps `mayShare` and `sources`, so the dialog is right without
      // another request. It runs after `work` succeeded; after an error the old state stays on
      // screen.
      chatSharing.update([workspaceId, chat.id], (known) => ({ ...known, link }));
    } catch (error) {
      addToast({ title: friendlyErrorMessage(error, failure), variant: "error" });
    }
    setBusy(false);
  }
  const create = () => change("The link couldn’t be created.", async () => overseer.shareChat(chat.id));
  const turnOff = () =>
    change("The link couldn’t be turned off.", async () => {
      // Awaited before null is returned, so the link disappears from the dialog only once the
      // server has confirmed the call.
      await overseer.stopSharingChat(chat.id);
      return null;
    });
  async function copy() {
    if (await copyOrShowError(url, "Could not copy the link.")) addToast({ title: "Link copied", variant: "success" });
  }

  return (
    <Dialog
      open
      onOpenChange={onClose}
      title={`Share a copy of “${chat.title || "Chat"}”`}
      description={
        share
          ? `Everybody with this link can read the chat as it was on ${share.sharedAt.toLocaleString(undefined, { dateStyle: "long", timeStyle: "short" })}.`
          : "Everybody with the link can read the chat as it is now, also without an account. Later messages and attached files aren’t included."
      }
      footer={
        share ? (
          <>
            <Button className="mr-auto" busy={busy} onClick={turnOff}>
              Turn off link
            </Button>
            <Button onClick={onClose}>Done</Button>
          </>
        ) : (
          <>
            <Button onClick={onClose}>Cancel</Button>
            <Button variant="primary" busy={busy} disabled={!sharing?.mayShare} onClick={create}>
              Create link
            </Button>
          </>
        )
      }
    >
      {share && (
        <div className="grid gap-1.5">
          <div className="flex gap-2">
            <TextInput readOnly aria-label="Link" className="h-8 min-w-0 flex-1" value={url} />
            <Button variant="primary" onClick={copy}>
              <Copy />
              Copy link
            </Button>
          </div>
          <p className="text-small text-ink-soft">{whereLinkOpens(url)}</p>
        </div>
      )}
      {sharing && !share && sharing.sources.length > 0 && (
        <Notice tone="warn">
          {sharing.mayShare
            ? `This chat read from ${formatList(sharing.sources)}. Everybody with the link can see what it says about that.`
            : `Only the workspace’s owner can share this chat, because it read from ${formatList(sharing.sources)}.`}
        </Notice>
      )}
      {!sharing &&
        (failed ? (
          <Notice tone="bad" action={<Button onClick={reload}>Try again</Button>}>
            Whether this chat is shared couldn’t be loaded.
          </Notice>
        ) : (
          <Spinner label="Loading" />
        ))}
    </Dialog>
  );
}
