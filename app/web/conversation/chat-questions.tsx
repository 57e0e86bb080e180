/** Confirmation dialogs for actions that delete data of a chat. Each dialog is open while its subject prop isn't null. */
import type { ChatMessage, ChatMetadata } from "../../../server-api/index.ts";
import { formatList } from "../../common/format-list.ts";
import { friendlyErrorMessage } from "../foundation/errors.ts";
import type { WorkspaceStub } from "../foundation/open-workspace.ts";
import { defineQuery, useQuery } from "../foundation/query-cache.ts";
import { addToast, ConfirmDialog } from "../ui/index.ts";
import { confirmDataLoss, useDataLossPreview } from "./confirm-data-loss.ts";
import { appsMadeSince } from "./proposed-changes.ts";
import type { ChatChanges } from "./use-changes.ts";
import { answerToReplace, type Sending } from "./use-sending.ts";

type DeleteProps = {
  overseer: WorkspaceStub;
  chat: ChatMetadata | null;
  /** Titles of the apps that exist only in this chat and are deleted with it. */
  apps: readonly string[];
  /** Called when the person confirms, before the server deletes the chat. */
  onRemove: (chatId: number) => void;
  onClose: () => void;
};

export function DeleteChat({ overseer, chat, apps, onRemove, onClose }: DeleteProps) {
  // Runs in each render, also while the dialog is closed, because hooks can't be conditional.
  // Without a chat, the id passed is null.
  const lost = useDataLossPreview(overseer, chat?.id ?? null, 0);
  // The dialog gets this promise from onConfirm. A failed deletion doesn't reject it: the catch
  // below turns the error into a toast.
  async function remove(id: number) {
    const question = { title: "Delete conversation?", confirmLabel: "Delete" };
    // Comes before the request and outside the try, so the caller can't take this call as proof
    // that the chat is gone.
    onRemove(id);
    try {
      // The callback carries out the deletion and passes the person's consent to the server. A
      // preview that isn't null counts as consent, since its text is already part of this dialog's
      // description. A falsy result shows no toast at all, neither success nor failure.
      if (await confirmDataLoss(question, (agreed) => overseer.deleteChat(id, agreed), { acceptLoss: lost !== null }))
        addToast({ title: "Chat deleted successfully", variant: "success" });
    } catch (error) {
      console.error("Failed to delete chat:", error);
      const description = friendlyErrorMessage(error, "Please try again.");
      addToast({ title: "Failed to delete chat", description, variant: "error" });
    }
  }
  return (
    <ConfirmDialog
      open={chat !== null}
      onOpenChange={onClose}
      title="Delete conversation?"
      description={
        <>
          This removes <strong className="font-medium">{chat?.title || "this chat"}</strong>
          {apps.length ? ` and ${apps.map((title) => `“${title}”`).join(", ")}, which exists only there` : ""}. The conversation
          itself can't come back.{lost && ` ${lost}`}
        </>
      }
      confirmLabel="Delete"
      busyLabel="Deleting..."
      danger
      onConfirm={() => chat && remove(chat.id)}
    />
  );
}

type AnswerAgainProps = {
  overseer: WorkspaceStub;
  chatId: number | null;
  messages: readonly ChatMessage[];
  /** Titles of the apps that the replaced answer created, as one formatted string. Null closes the dialog. */
  apps: string | null;
  onAnswer: Sending["regenerate"];
  onClose: () => void;
};

export function AnswerAgain({ overseer, chatId, messages, apps, onAnswer, onClose }: AnswerAgainProps) {
  // The wording of this preview matters for the next step, which cuts out one exact sentence with
  // the apps inserted. If a word differs, the text stays whole and the loss is mentioned twice.
  // Consent further down depends on this value and not on the shortened one, which can be empty.
  const lost = useDataLossPreview(overseer, chatId, apps === null ? null : answerToReplace(messages), "previewRewind");
  // Removes the sentence about the deleted apps' data: the description says that already.
  const more = lost?.replace(`What was entered in this version of ${apps} goes, too.`, "").trim();
  return (
    <ConfirmDialog
      open={apps !== null}
      onOpenChange={onClose}
      title="Answer again?"
      description={`This deletes ${apps}, made by the answer that is replaced, with all data. You can't undo this. ${more ?? ""}`}
      confirmLabel="Answer again"
      danger
      onConfirm={() => void onAnswer({ acceptLoss: lost !== null })}
    />
  );
}

type UndoProps = {
  workspaceId: string;
  overseer: WorkspaceStub;
  /**
   * If the accepted entry isn't among these, the dialog still opens but names neither apps nor
   * websites.
   */
  messages: readonly ChatMessage[];
  /** Sequence of the chat entry that accepted the changes. Null closes the dialog. */
  sequence: number | null;
  onUndo: ChatChanges["undo"];
  onClose: () => void;
};

/**
 * Without a version, the result is an empty list and the server isn't asked.
 */
const changedSites = defineQuery(
  async (workspace: WorkspaceStub, _workspaceId: string, version: number | null) =>
    version === null ? [] : workspace.listChangedSites(version),
  { what: "the websites that a change concerns", freshFor: 0 },
);

export function UndoAccepted({ workspaceId, overseer, messages, sequence, onUndo, onClose }: UndoProps) {
  const accepted = messages.find((entry) => entry.sequence === sequence);
  // Only a merge entry has these values. Otherwise -1 lets no entry from sequence 0 on through the
  // filter below.
  const { version, mergeThrough } = accepted?.type === "merge" ? accepted : { version: null, mergeThrough: -1 };
  // The empty default keeps the dialog usable while the list loads; the sentence about visitors
  // appears afterwards.
  const { value: sites = [] } = useQuery(changedSites, overseer, workspaceId, version);
  // Counts apps only up to the accepted point. With mergeThrough 7, an app made in entry 8 isn't
  // named, as this merge didn't include it.
  const made = appsMadeSince(
    messages.filter((entry) => entry.sequence <= mergeThrough),
    0,
  );
  // Addresses must be absolute URLs, because the URL constructor throws on others, here in the
  // middle of rendering.
  const visitors = sites.length > 0 && `visitors of ${formatList(sites.map((address) => new URL(address).hostname))}`;
  // Parts that don't apply are falsy and drop out. With both, the text reads "nobody else has …,
  // and visitors of … see what was there before, if anything". The last words appear only if the
  // changes made an app, which may have had no predecessor.
  const meanwhile = [
    made && `nobody else has ${made}`,
    visitors && `${visitors} see what was there before${made ? ", if anything" : ""}`,
  ].filter(Boolean);
  return (
    <ConfirmDialog
      open={sequence !== null}
      onOpenChange={onClose}
      title="Undo accepted changes?"
      description={
        <>
          The app's code goes back to how it was before these changes were accepted. They wait in this chat and can be accepted
          again. Entries stay, unless the changes gave them another form: then those since wait in this chat, too.
          {meanwhile.length > 0 && ` Until then, ${meanwhile.join(", and ")}.`}
        </>
      }
      confirmLabel="Undo"
      busyLabel="Undoing..."
      danger
      onConfirm={() => sequence !== null && onUndo(sequence)}
    />
  );
}

type AcceptProps = {
  changes: ChatChanges;
  /** Sends this text as a message to the chat's agent. */
  onAskAgent: (wish: string) => void;
};
export function AcceptAnyway({ changes: { conflict, closeConflict, acceptAnyway }, onAskAgent }: AcceptProps) {
  const files =
    conflict?.clash &&
    `${conflict.clash} Accepting combines both edits, which can leave these files broken. Review them first, or accept anyway and fix them up.`;
  const broken =
    conflict?.broken && `With these changes, an app that works now doesn't start any more, for anybody. ${conflict.broken}`;
  // A clash takes precedence over a broken app in the title, though the description contains both
  // texts. The last title is for a conflict with neither, which also loses the danger style.
  const title = files
    ? "Accept over other changes?"
    : broken
      ? "Accept an app that doesn't start?"
      : "Accept with the current entries?";
  // Both wishes are built in each render, even without a conflict. Their text counts only once
  // remedy has picked one, and then its detail is present.
  const combine = { label: "Combine both", wish: `Combine both edits, so that nothing of either is lost. ${conflict?.clash}` };
  const repair = { label: "Have it repaired", wish: `Repair the app. ${conflict?.broken}` };
  // With a clash and a broken app together, only combining is offered. Without either, there is no
  // extra button.
  const remedy = files ? combine : broken ? repair : undefined;
  return (
    <ConfirmDialog
      open={conflict !== null}
      onOpenChange={closeConflict}
      title={title}
      description={[files, broken, conflict?.lost].filter(Boolean).join(" ")}
      other={remedy && { label: remedy.label, choose: () => onAskAgent(remedy.wish) }}
      confirmLabel={files || broken ? "Accept anyway" : "Accept changes"}
      busyLabel="Accepting..."
      danger={Boolean(files || broken)}
      onConfirm={acceptAnyway}
    />
  );
}
