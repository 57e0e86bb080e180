import type { AcceptedLoss, ChangedEntries, ChatAuthor, SetAside } from "../../server-api/index.ts";
import type { Chats } from "../chats/chats.ts";
import type { ChatContent } from "../chats/entries.ts";
import { PublicError } from "../public-error.ts";
import type { Store } from "../store.ts";
import type { AppData, Branch } from "./app-data.ts";
import type { Apps } from "./apps.ts";
import type { Brimlos } from "./brimlos.ts";
import type { Code } from "./code.ts";
import type { CodeStore } from "./code-store.ts";
import { filesOf, filesOfApp } from "./document.ts";
import { serverSide } from "./server-modules.ts";
import { OWN_PROGRAMS } from "./starters.ts";

type Collaborators = {
  store: Store;
  apps: Pick<Apps, "running">;
  data: AppData;
  code: Pick<Code, "mark" | "mergeOf">;
  codeStore: CodeStore;
  brimlos: Brimlos;
  chats: Chats;
};
type Merge = Extract<ChatContent, { type: "merge" }>;
type Told = { sequence: number; content: Merge };
/** Renames of an app's data folders. */
type Moves = [from: string, to: string][];
/**
 * An agent's answer changed the data of one version of an app. The backup from before is stored as `version`. `isTold`: the chat has an
 * entry about it.
 */
type Written = { branch: Branch; version: number; isTold?: true };
type Answering = { workspaceId: string; chatId: number; author: ChatAuthor; signal: AbortSignal };

/** Maximum number of texts that a question about data loss lists. */
const MAX_TOLD = 4;

const VELMO: ChatAuthor = { type: "agent", id: "", name: "Velmo" };

export type DataVersions = ReturnType<typeof createDataVersions>;

/**
 * Versions of app data. Each version is a backup that was made before something replaced the data, and belongs to a code version. The app
 * lists them, and a chat entry that mentions one can restore it.
 */
export function createDataVersions({ store, apps, data, code, codeStore, brimlos, chats }: Collaborators) {
  /** Changes code, chats and app data atomically. The caller must have stopped the apps whose data is replaced (`running.replace`). */
  function together(workspaceId: string, { name }: ChatAuthor, work: () => Map<number, Moves>) {
    let moves = new Map<number, Moves>();
    const each = (visit: (app: { workspaceId: string; brimloId: number }) => void) => {
      for (const brimloId of moves.keys()) visit({ workspaceId, brimloId });
    };
    try {
      store.together(() => {
        moves = work();
        const { version } = codeStore.accepted(workspaceId);
        each((app) => data.move(app, version, name, moves.get(app.brimloId)!));
      });
    } catch (error) {
      each(data.forgetMoves);
      throw error;
    }
    each((app) => {
      data.finishMoves(app);
      brimlos.tellAgain(app);
      void data.clearOld(app).catch((error) => console.error("old copies of entries can't be compared:", error));
    });
  }

  /** Adds a chat entry about changed or replaced app data. Returns the name under which to store the backup. */
  function offer(
    workspaceId: string,
    chatId: number,
    author: ChatAuthor | null,
    entries: ChangedEntries,
    version = code.mark(workspaceId, chatId),
  ): string {
    const app: ChatAuthor = { type: "brimlo", id: String(entries.brimloId), name: entries.title };
    chats.append(workspaceId, chatId, author ?? app, { type: "merge", mergeThrough: -1, version, entries });
    return data.keptAs(version);
  }

  /** For each running answer, the apps whose versions in its chat it has changed. The keys are the answers' signals. */
  const steps = new WeakMap<AbortSignal, Set<number>>();
  /** What each running answer has changed in app data, by the answers' signals. */
  const answers = new WeakMap<AbortSignal, Map<string, Written>>();
  /** Backs up the current data before an answer may change it. */
  async function backUpData(branch: Branch, author: ChatAuthor, chatId: number | null) {
    const { workspaceId } = branch;
    const copy = data.next();
    await data.copy(branch, data.nameOf(branch), copy);
    let version = 0;
    together(workspaceId, author, () => {
      version = code.mark(workspaceId, chatId);
      return new Map([[branch.brimloId, [[copy, data.keptAs(version)]]]]);
    });
    data.isFrom(branch, version);
    return version;
  }
  function reportChangedData(workspaceId: string, chatId: number, author: ChatAuthor, { branch, version }: Written) {
    const { brimloId, chatId: own } = branch;
    // The backup may have been restored already.
    if (!brimlos.exists(workspaceId, brimloId) || !data.has(branch, data.keptAs(version))) return;
    const { title } = brimlos.get(workspaceId, brimloId);
    offer(workspaceId, chatId, author, { brimloId, title, ...(own !== null && { ofChat: true }) }, version);
    data.wasTold(branch, version);
  }

  /** The version of the app that holds its data: for a proposed app, the one in its chat. */
  const dataBranch = (workspaceId: string, brimloId: number): Branch => {
    return { workspaceId, brimloId, chatId: brimlos.get(workspaceId, brimloId).chatId ?? null };
  };
  /**
   * The version of the app whose data the entry is about. Null if that version was accepted or discarded since, unless the data was backed
   * up.
   */
  function branchOf(workspaceId: string, chatId: number, { brimloId, ofChat, setAside }: ChangedEntries): Branch | null {
    if (ofChat && codeStore.isChanging(workspaceId, chatId, brimloId)) return { workspaceId, brimloId, chatId };
    return (ofChat && !setAside) || !brimlos.exists(workspaceId, brimloId) ? null : dataBranch(workspaceId, brimloId);
  }
  /** Whether anything was entered since the backup was made. */
  const isUsedSince = (branch: Branch, kept: string) => data.isOtherUsed(branch, kept, data.nameOf(branch));
  /** A sentence about the data that was entered since the backup, as far as it can be determined. */
  async function usedSince(branch: Branch, kept: string, title: string): Promise<string> {
    const texts = await data.addedToOther(branch, kept, data.nameOf(branch)).catch(() => []);
    const shown = texts.slice(0, MAX_TOLD).map((text) => `“${text.length > 40 ? `${text.slice(0, 40).toWellFormed()}…` : text}”`);
    const more = texts.length > MAX_TOLD ? ` and ${texts.length - MAX_TOLD} more` : "";
    const [newer, they] = shown.length
      ? [`holds newer entries: ${shown.join(", ")}${more}`, "They are"]
      : ["was changed later", "How it is now is"];
    return `“${title}” ${newer}. ${they} set aside, under “Earlier entries” above the app.`;
  }

  const programOf = (branch: Branch) =>
    serverSide(filesOfApp(filesOf(codeStore.branch(branch.workspaceId, branch.chatId)), branch.brimloId)).digest;
  /** Swaps an app's data with the backup of that code version. Returns the chat's updated entry, if a chat mentions the backup. */
  async function bringBack(
    { workspaceId, brimloId }: Pick<Branch, "workspaceId" | "brimloId">,
    version: number,
    by: ChatAuthor,
    agreed?: AcceptedLoss,
  ): Promise<Merge | null> {
    const { title } = brimlos.get(workspaceId, brimloId);
    const told = code.mergeOf(workspaceId, version);
    const entries = told?.content.entries;
    const branch = entries ? branchOf(workspaceId, told!.chatId, entries) : dataBranch(workspaceId, brimloId);
    if (!branch) throw new PublicError("This version of the app was accepted or discarded since then.");
    return apps.running.replace([branch], async () => {
      const [place, kept, copy] = [data.nameOf(branch), data.keptAs(version), data.next()];
      const gone = new PublicError(
        "These entries are no longer kept. All of them stood in the app, too, when they were cleared away.",
      );
      if (!data.has({ workspaceId, brimloId }, kept)) throw gone;
      const [program, present] = [data.programOf(branch, kept), programOf(branch)];
      // Starters can read all data that their older versions stored.
      const isOthers = program !== null && program !== present && !OWN_PROGRAMS.has(present);
      if (!agreed?.acceptLoss) {
        const reasons = [
          ...(isOthers ? [`“${title}” works in another way by now, and may not show these entries.`] : []),
          ...(isUsedSince(branch, kept) ? [await usedSince(branch, kept, title)] : []),
        ];
        if (reasons.length) throw new PublicError(`Entries lost: ${reasons.join(" ")}`);
      }
      // Keep a copy of the backup if it is still needed to undo accepted changes, or if the app's current code might destroy the data.
      const stays = isOthers || (told !== null && !entries);
      if (stays) await data.copy(branch, kept, copy);
      await data.rememberOther(branch, place, kept);
      let next: Merge | null = null;
      together(workspaceId, by, () => {
        if (!data.has(branch, kept)) throw gone;
        const now = code.mark(workspaceId, entries ? told!.chatId : null);
        if (entries) {
          const { undone, ...rest } = told!.content;
          next = { ...rest, version: now, ...(!undone && { undone: true }) };
          chats.amend(workspaceId, told!.chatId, told!.sequence, next);
        }
        brimlos.changed(workspaceId, new Set([brimloId]));
        const moves: Moves = [
          [place, data.keptAs(now)],
          [stays ? copy : kept, place],
        ];
        return new Map([[brimloId, moves]]);
      });
      return next;
    });
  }
  /** For each version of an app, the first change of its data from the sequence number on that isn't undone. */
  function firstChanges(workspaceId: string, chatId: number, from: number): Told[] {
    const places = new Set<string>();
    return chats.changedEntries(workspaceId, chatId, from).filter(({ content: { entries, undone, version } }) => {
      const branch = branchOf(workspaceId, chatId, entries!);
      const place = branch && `${branch.brimloId}/${data.nameOf(branch)}`;
      if (undone || entries!.setAside || !place || places.has(place) || !data.has(branch, data.keptAs(version))) return false;
      places.add(place);
      return true;
    });
  }

  return {
    together,
    offer,
    bringBack,
    mayList: (workspaceId: string, brimloId: number): boolean => data.maySetAside({ workspaceId, brimloId }),
    /** The backups of an app whose data isn't in the app now. */
    async list(workspaceId: string, brimloId: number): Promise<SetAside[]> {
      const found = await data.setAside(dataBranch(workspaceId, brimloId));
      return found.map(({ time, texts, ...rest }) => {
        return { ...rest, time: new Date(time), texts: texts.slice(0, MAX_TOLD), more: Math.max(0, texts.length - MAX_TOLD) };
      });
    },
    /**
     * Runs an agent's work in an app, after backing up the app's data. If the answer changes the data, the chat shows an entry with an undo
     * after the step.
     */
    async whileWritten<Result>(turn: Answering, branch: Branch, work: () => Promise<Result>): Promise<Result> {
      const place = data.nameOf(branch);
      const key = `${branch.brimloId}/${place}`;
      const answer = answers.get(turn.signal) ?? new Map<string, Written>();
      answers.set(turn.signal, answer);
      // An app created in the same answer needs no backup until a person enters something: it is deleted if the answer is undone.
      const isMadeNow = chats.madeInAnswer(turn.workspaceId, turn.chatId).includes(branch.brimloId);
      if (isMadeNow && !data.holdsEntries(branch)) return work();
      const last = answer.get(key);
      // The change may have been undone in the meantime.
      const known = last && data.has(branch, data.keptAs(last.version)) ? last : null;
      return data.besidePeople(branch, async (isBesidePerson) => {
        const written = known ?? { branch, version: await backUpData(branch, turn.author, turn.chatId) };
        const kept = data.keptAs(written.version);
        if (!known) data.willTell(branch, written.version, turn.chatId);
        // Data that people enter between two steps or during one must not be attributed to the agent.
        const isAgents = !known || !isUsedSince(branch, kept);
        try {
          return await work();
        } finally {
          if (!known && !isUsedSince(branch, kept)) data.remove(branch, kept);
          else {
            // If the data can't be copied, an undo asks once too often.
            await data.rememberOther(branch, kept, place, () => isAgents && !isBesidePerson()).catch(() => {});
            answer.set(key, written);
          }
        }
      });
    },
    /**
     * Backs up the data before other code than before starts to use it, because that code may misread or delete it. Not needed for accepted
     * code, which has its own backup.
     */
    async keepFrom(branch: Branch, program: string) {
      const last = data.programOf(branch, data.nameOf(branch));
      // Code of the built-in starters is exempt: it can read all data of older versions.
      const isCopied = branch.chatId === null && !OWN_PROGRAMS.has(program);
      if (!isCopied && last !== null && last !== program && data.holdsEntries(branch)) await backUpData(branch, VELMO, null);
    },
    /** Backs up the data of the chat's version before an answer first changes that version or its data. */
    async keepStep({ workspaceId, chatId, signal, read }: Answering & { read: number }, brimloId: number) {
      const touched = steps.get(signal) ?? new Set<number>();
      steps.set(signal, touched);
      const branch = { workspaceId, brimloId, chatId };
      if (touched.has(brimloId) || !codeStore.isChanging(workspaceId, chatId, brimloId)) return;
      touched.add(brimloId);
      // The version may never have been opened, so create its data first.
      await data.begin(branch);
      await data.keepStep(branch, read + 1);
    },
    /**
     * The backup of the chat's data that fits its code after everything from the sequence number on is discarded. Null if the data can
     * stay. Call it before discarding, and `isStillRight` afterwards: if false, restore the backup.
     */
    stepBefore(workspaceId: string, chatId: number, brimloId: number, from: number) {
      const branch = { workspaceId, brimloId, chatId };
      const changes = codeStore
        .proposals(workspaceId, chatId)
        .filter(
          (step) =>
            step.createdBrimlos.includes(brimloId) || Object.keys(step.files).some((file) => file.startsWith(`${brimloId}/`)),
        );
      const asked = chats.askedBefore(workspaceId, chatId, from);
      const step = data
        .steps(branch)
        .find(
          ({ sequence }) => sequence > asked && !changes.some((change) => change.sequence >= sequence && change.sequence < from),
        );
      const program = () => programOf(branch);
      const before = program();
      const isWritten = chats
        .changedEntries(workspaceId, chatId, from)
        .some(
          ({ content: { entries, undone } }) =>
            entries!.brimloId === brimloId && entries!.ofChat && !entries!.setAside && !undone,
        );
      return step ? { name: step.name, isStillRight: () => !isWritten && program() === before } : null;
    },
    /** Adds chat entries about the data that the last step changed. */
    tellWritten({ workspaceId, chatId, author, signal }: Answering) {
      for (const written of answers.get(signal)?.values() ?? []) {
        if (!written.isTold) reportChangedData(workspaceId, chatId, author, written);
        written.isTold = true;
      }
    },
    /** Called at the start: adds the missing chat entries for steps that were interrupted by the server's end. */
    tellCutOff() {
      for (const { branch, chat, version } of data.untold()) {
        const { workspaceId } = branch;
        try {
          const [now, before] = [data.nameOf(branch), data.keptAs(version)];
          if (data.isSame(branch, now, before)) data.remove(branch, before);
          else if (chats.list(workspaceId).some(({ id }) => id === chat) && !code.mergeOf(workspaceId, version))
            reportChangedData(workspaceId, chat, VELMO, { branch, version });
        } catch (error) {
          console.error("a chat can't say what its agent entered last:", error);
        }
      }
    },

    /** Sentences about data that people entered after the agent's changes in the part of the chat that is to be deleted. */
    async usedSince(workspaceId: string, chatId: number, from: number): Promise<string[]> {
      const sentences: string[] = [];
      for (const { content } of firstChanges(workspaceId, chatId, from)) {
        const branch = branchOf(workspaceId, chatId, content.entries!)!;
        const kept = data.keptAs(content.version);
        if (isUsedSince(branch, kept)) sentences.push(await usedSince(branch, kept, content.entries!.title));
      }
      return sentences;
    },
    /**
     * Restores the app data from before the part of the chat that is about to be deleted. Returns entries to add to the chat afterwards,
     * with which the replaced data can be restored.
     */
    async takeBack(workspaceId: string, chatId: number, from: number, by: ChatAuthor): Promise<Merge[]> {
      const told: Merge[] = [];
      const isAside = ({ entries, undone, version }: Merge) =>
        (entries!.setAside || undone) && data.has({ workspaceId, brimloId: entries!.brimloId }, data.keptAs(version));
      for (const { content } of chats.changedEntries(workspaceId, chatId, from)) if (isAside(content)) told.push(content);
      for (const { content } of firstChanges(workspaceId, chatId, from)) {
        // Data in the chat's own version was already restored with its changes.
        if (content.entries!.ofChat) continue;
        const branch = branchOf(workspaceId, chatId, content.entries!)!;
        const isUsed = isUsedSince(branch, data.keptAs(content.version));
        const next = await bringBack(branch, content.version, by, { acceptLoss: true });
        if (next && isUsed) told.push(next);
      }
      return told.map(({ undone: _, ...content }) => ({ ...content, entries: { ...content.entries!, setAside: true } }));
    },
  };
}
