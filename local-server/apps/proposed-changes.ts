import type { AcceptedLoss, ChatAuthor, Workpiece } from "../../server-api/index.ts";
import type { Chats } from "../chats/chats.ts";
import { Refusal } from "../refusal.ts";
import type { AppData } from "./app-data.ts";
import type { Apps } from "./apps.ts";
import type { Brimlos } from "./brimlos.ts";
import type { Code } from "./code.ts";
import type { CodeStore } from "./code-store.ts";

type MergeOptions = { includeDraft?: boolean; acceptConflicts?: boolean } & AcceptedLoss;
type Collaborators = {
  apps: Pick<Apps, "running" | "isPageBroken">;
  data: AppData;
  code: Code;
  codeStore: CodeStore;
  brimlos: Brimlos;
  chats: Chats;
  /** Hears that changes were accepted, or with a chat, that its own were discarded. */
  settled: (workspaceId: string, discarded?: number) => void;
};

const inQuotes = (apps: { title: string }[]) => apps.map(({ title }) => `“${title}”`).join(", ");

/** What becomes of the changes that a chat proposes, and of what was entered in its versions of the apps. */
export function createProposedChanges({ apps, data, code, codeStore, brimlos, chats, settled }: Collaborators) {
  const changedBy = (workspaceId: string, chatId: number) =>
    brimlos.list(workspaceId).filter(({ id }) => codeStore.isChanging(workspaceId, chatId, id));
  /** What people entered in the chat's versions of apps and lose without what it proposes from the sequence on, as a sentence. */
  function lostWithout(workspaceId: string, chatId: number, from: number): string | null {
    const kept = codeStore.changedBefore(workspaceId, chatId, from);
    const lost = changedBy(workspaceId, chatId).filter(
      // An app that exists only in the chat goes with all that it holds, also from when it was accepted.
      (app) => !kept.has(app.id) && data.holdsEntries(workspaceId, app.id, chatId, app.chatId === chatId),
    );
    return lost.length ? `What was entered in this version of ${inQuotes(lost)} goes, too.` : null;
  }
  function refuseLoss(workspaceId: string, chatId: number, from: number, agreed?: AcceptedLoss) {
    const lost = agreed?.acceptLoss ? null : lostWithout(workspaceId, chatId, from);
    if (lost) throw new Refusal(`Entries lost: ${lost}`);
  }
  /** Does away with changes of the chat from the sequence on, and with what was stored by apps that it no longer changes. */
  async function discard(workspaceId: string, chatId: number, from: number, agreed: AcceptedLoss | undefined, work: () => void) {
    refuseLoss(workspaceId, chatId, from, agreed);
    const changed = changedBy(workspaceId, chatId);
    await apps.running.replace(
      changed.map(({ id }) => ({ workspaceId, brimloId: id, chatId })),
      () => {
        // Looked at again: open calls were finishing.
        refuseLoss(workspaceId, chatId, from, agreed);
        work();
        for (const { id } of changed) if (!codeStore.isChanging(workspaceId, chatId, id)) data.drop(workspaceId, id, chatId);
        settled(workspaceId, chatId);
      },
    );
  }
  /** Whether there is anything to accept. Fails with what a person has to agree to first. */
  function isReady(
    workspaceId: string,
    chatId: number,
    through: unknown,
    { changed, broken }: { changed: Workpiece[]; broken: Workpiece[] },
    options: MergeOptions,
  ): boolean {
    const clashes = code.mergeable(workspaceId, chatId, through, options);
    if (!clashes) return false;
    const reasons: string[] = [];
    if (clashes.length && !options.acceptConflicts) {
      const files = clashes.join(", ");
      reasons.push(`Merge conflict: Since this chat wrote them, these files were changed elsewhere: ${files}.`);
      if (broken.length) reasons.push(`With both edits, ${inQuotes(broken)} doesn’t start: ask the agent to combine them first.`);
    }
    const lost = options.acceptLoss ? [] : changed.filter(({ id }) => data.wouldLose(workspaceId, id, chatId));
    if (lost.length) {
      const entered = `What was entered in this chat’s version of ${inQuotes(lost)} goes`;
      reasons.push(`Entries lost: ${entered}: the accepted one was used meanwhile and keeps its own entries.`);
    }
    if (reasons.length) throw new Refusal(reasons.join(" "));
    return true;
  }

  return {
    lostWithout,
    refuseLoss,
    /** Accepts what the chat proposes up to the sequence: the apps' code, and what they stored meanwhile. */
    async merge(workspaceId: string, chatId: number, author: ChatAuthor, through: unknown, options: MergeOptions) {
      // What people are writing goes along only when everything before it does.
      const isAll = codeStore.proposals(workspaceId, chatId).every(({ sequence }) => sequence <= Number(through));
      const before = codeStore.changedBefore(workspaceId, chatId, Number(through) + 1);
      const changed = changedBy(workspaceId, chatId).filter(({ id }) => (options.includeDraft && isAll) || before.has(id));
      const concerned = { changed, broken: [] as Workpiece[] };
      // Only what is refused anyway may wait here: what people enter meanwhile would go to a version that is gone.
      if (!options.acceptConflicts && code.mergeable(workspaceId, chatId, through, options)?.length) {
        for (const app of changed)
          if (await apps.isPageBroken({ workspaceId, brimloId: app.id, chatId })) concerned.broken.push(app);
      }
      if (!isReady(workspaceId, chatId, through, concerned, options)) return;
      const branches = changed.flatMap(({ id }) => [
        { workspaceId, brimloId: id, chatId },
        { workspaceId, brimloId: id, chatId: null },
      ]);
      await apps.running.replace(branches, () => {
        // Looked at again: the chat may have gone on while open calls were finishing.
        if (!isReady(workspaceId, chatId, through, concerned, options)) return;
        for (const { id } of changed) data.beginTakeOver(workspaceId, id, chatId);
        code.merge(workspaceId, chatId, author, through, options);
        const lost = changed.filter(({ id }) => data.takeOver(workspaceId, id, chatId));
        settled(workspaceId);
        for (const { id, title } of lost) {
          const text = `The accepted “${title}” was used while this chat changed it, so it keeps the entries it has. What was entered only in this chat’s version is gone.`;
          chats.append(workspaceId, chatId, { type: "brimlo", id: String(id), name: title }, { type: "message", message: text });
        }
      });
    },
    /** Discards what the chat proposes from the sequence on. Without an author, the chat says nothing of it. */
    async revert(workspaceId: string, chatId: number, author: ChatAuthor | null, from: number, agreed?: AcceptedLoss) {
      await discard(workspaceId, chatId, from, agreed, () => {
        for (const id of code.revert(workspaceId, chatId, author, from)) data.drop(workspaceId, id);
      });
    },
    /** Discards what people are writing in the chat's code. */
    async dropDraft(workspaceId: string, chatId: number, agreed?: AcceptedLoss) {
      await discard(workspaceId, chatId, Number.POSITIVE_INFINITY, agreed, () => chats.dropDraft(workspaceId, chatId));
    },
  };
}
