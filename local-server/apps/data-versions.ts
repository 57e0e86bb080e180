import type { AcceptedLoss, ChangedEntries, ChatAuthor, SetAside } from "../../server-api/index.ts";
import type { ChatContent, Chats } from "../chats/chats.ts";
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
/** What takes which place in the data of an app. */
type Moves = [from: string, to: string][];
/**
 * An answer changed the data of one version of an app. The copy from before is kept as `version`, and `isTold` says whether the chat
 * mentions it.
 */
type Written = { branch: Branch; version: number; isTold?: true };
type Answering = { workspaceId: string; chatId: number; author: ChatAuthor; signal: AbortSignal };

/** The most texts that a question names of those that would be set aside. */
const MAX_TOLD = 4;

const VELMO: ChatAuthor = { type: "agent", id: "", name: "Velmo" };

export type Entries = ReturnType<typeof createEntries>;

/**
 * What people enter in apps has versions, as the code has. Each is a copy that was made before something replaced it, and belongs
 * to a version of the code. The app lists them, and a chat that mentions one can bring it back.
 */
export function createEntries({ store, apps, data, code, codeStore, brimlos, chats }: Collaborators) {
  /** Changes code, chats and the apps' data together, or nothing. Whoever replaces an app's data holds the app meanwhile. */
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

  /** Says in the chat that entries changed or were set aside. Answers where to keep the copy that can be brought back. */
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

  /** The apps that running answers have touched in their chats' versions, by their signals. */
  const steps = new WeakMap<AbortSignal, Set<number>>();
  /** What running answers wrote, by their signals. */
  const answers = new WeakMap<AbortSignal, Map<string, Written>>();
  /** Adds a copy of the present entries to the app's earlier ones, before an answer may change them. */
  async function keepNow(branch: Branch, author: ChatAuthor, chatId: number | null) {
    const { workspaceId } = branch;
    const copy = data.next();
    const digest = await data.copy(branch, data.nameOf(branch), copy);
    let version = 0;
    together(workspaceId, author, () => {
      version = code.mark(workspaceId, chatId);
      return new Map([[branch.brimloId, [[copy, data.keptAs(version)]]]]);
    });
    data.isFrom(branch, version);
    return { version, digest };
  }
  function noteWritten(workspaceId: string, chatId: number, author: ChatAuthor, { branch, version }: Written) {
    const { brimloId, chatId: own } = branch;
    // Somebody may have brought that copy back already.
    if (!brimlos.exists(workspaceId, brimloId) || !data.has(branch, data.keptAs(version))) return;
    const { title } = brimlos.get(workspaceId, brimloId);
    offer(workspaceId, chatId, author, { brimloId, title, ...(own !== null && { ofChat: true }) }, version);
    data.wasTold(branch, version);
  }

  /** Where an app's entries are: for an app that a chat proposes, in that chat's data. */
  const homeOf = (workspaceId: string, brimloId: number): Branch => {
    return { workspaceId, brimloId, chatId: brimlos.get(workspaceId, brimloId).chatId ?? null };
  };
  /** The version whose entries these are. Null when that was accepted or discarded since, unless they were set aside. */
  function branchOf(workspaceId: string, chatId: number, { brimloId, ofChat, setAside }: ChangedEntries): Branch | null {
    if (ofChat && codeStore.isChanging(workspaceId, chatId, brimloId)) return { workspaceId, brimloId, chatId };
    return (ofChat && !setAside) || !brimlos.exists(workspaceId, brimloId) ? null : homeOf(workspaceId, brimloId);
  }
  /** Whether anything was entered since that copy was made. */
  const isUsedSince = (branch: Branch, kept: string) => data.isOtherUsed(branch, kept, data.nameOf(branch));
  /** Says what was entered since then, as far as it can be told. */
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
  /**
   * Swaps an app's entries with those that were kept at that version of the code. If a chat mentions them, answers its new entry.
   */
  async function bringBack(
    { workspaceId, brimloId }: Pick<Branch, "workspaceId" | "brimloId">,
    version: number,
    by: ChatAuthor,
    agreed?: AcceptedLoss,
  ): Promise<Merge | null> {
    const { title } = brimlos.get(workspaceId, brimloId);
    const told = code.mergeOf(workspaceId, version);
    const entries = told?.content.entries;
    const branch = entries ? branchOf(workspaceId, told!.chatId, entries) : homeOf(workspaceId, brimloId);
    if (!branch) throw new PublicError("This version of the app was accepted or discarded since then.");
    return apps.running.replace([branch], async () => {
      const [place, kept, copy] = [data.nameOf(branch), data.keptAs(version), data.next()];
      const gone = new PublicError(
        "These entries are no longer kept. All of them stood in the app, too, when they were cleared away.",
      );
      if (!data.has({ workspaceId, brimloId }, kept)) throw gone;
      const [program, present] = [data.programOf(branch, kept), programOf(branch)];
      // What came with this server knows what earlier code stored.
      const isOthers = program !== null && program !== present && !OWN_PROGRAMS.has(present);
      if (!agreed?.acceptLoss) {
        const reasons = [
          ...(isOthers ? [`“${title}” works in another way by now, and may not show these entries.`] : []),
          ...((await isUsedSince(branch, kept)) ? [await usedSince(branch, kept, title)] : []),
        ];
        if (reasons.length) throw new PublicError(`Entries lost: ${reasons.join(" ")}`);
      }
      // The copy stays if accepted changes may still be undone with it, or if the app's present code might destroy these entries.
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
  /** The first thing that was done to the entries of each version of an app from the sequence on, and is not undone. */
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
    /** What was set aside of an app's entries, or replaced, and doesn't stand there now. */
    async list(workspaceId: string, brimloId: number): Promise<SetAside[]> {
      const found = await data.setAside(homeOf(workspaceId, brimloId));
      return found.map(({ time, texts, ...rest }) => {
        return { ...rest, time: new Date(time), texts: texts.slice(0, MAX_TOLD), more: Math.max(0, texts.length - MAX_TOLD) };
      });
    },
    /**
     * Lets an agent's answer do something in an app. The app's entries are copied before. If the answer changes them, the chat
     * says so after the step and offers to undo it.
     */
    async whileWritten<Result>(turn: Answering, branch: Branch, work: () => Promise<Result>): Promise<Result> {
      const place = data.nameOf(branch);
      const key = `${branch.brimloId}/${place}`;
      const answer = answers.get(turn.signal) ?? new Map<string, Written>();
      answers.set(turn.signal, answer);
      // An app that the same answer made needs no copy until a person enters something: it goes when the answer goes.
      const isMadeNow = chats.madeInAnswer(turn.workspaceId, turn.chatId).includes(branch.brimloId);
      if (isMadeNow && !data.holdsEntries(branch)) return work();
      const last = answer.get(key);
      // Somebody may have undone that meanwhile.
      const known = last && data.has(branch, data.keptAs(last.version)) ? last : null;
      return data.besidePeople(branch, async (isBesidePerson) => {
        const copied = known ? null : await keepNow(branch, turn.author, turn.chatId);
        const written = known ?? { branch, version: copied!.version };
        const kept = data.keptAs(written.version);
        if (copied) data.willTell(branch, written.version, turn.chatId);
        // What people enter between two steps, or during one, is never taken for the agent's.
        const isAgents = !known || !(await isUsedSince(branch, kept));
        try {
          return await work();
        } finally {
          // Data that can't be read counts as changed.
          const digest = await data.rememberOther(branch, kept, place, () => isAgents && !isBesidePerson()).catch(() => "");
          if (digest === copied?.digest) data.remove(branch, kept);
          else answer.set(key, written);
        }
      });
    },
    /**
     * Called before a program works on the entries of this version. If a chat or a newer server changed the program, it may misread
     * or delete what people entered, so that is copied. Accepting changes makes its own copy.
     */
    async keepFrom(branch: Branch, program: string) {
      const last = data.programOf(branch, data.nameOf(branch));
      // What came with this server is there by itself, and knows what earlier code stored.
      const isCopied = branch.chatId === null && !OWN_PROGRAMS.has(program);
      if (!isCopied && last !== null && last !== program && data.holdsEntries(branch)) await keepNow(branch, VELMO, null);
    },
    /** An answer is about to change the chat's version of an app, or what is entered there. */
    async keepStep({ workspaceId, chatId, signal, read }: Answering & { read: number }, brimloId: number) {
      const touched = steps.get(signal) ?? new Set<number>();
      steps.set(signal, touched);
      const branch = { workspaceId, brimloId, chatId };
      if (touched.has(brimloId) || !codeStore.isChanging(workspaceId, chatId, brimloId)) return;
      touched.add(brimloId);
      // Perhaps nobody has opened that version yet.
      await data.begin(branch);
      await data.keepStep(branch, read + 1);
    },
    /**
     * The copy of the chat's data that fits its code once everything from the sequence on is discarded; null where the data may
     * stay. Call it before discarding, and `isStillRight` afterwards.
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
    /** A step of the answer is over and stands in the chat. */
    tellWritten({ workspaceId, chatId, author, signal }: Answering) {
      for (const written of answers.get(signal)?.values() ?? []) {
        if (!written.isTold) noteWritten(workspaceId, chatId, author, written);
        written.isTold = true;
      }
    },
    /** Called at the start, for steps that the end of the server interrupted. */
    tellCutOff() {
      for (const { branch, chat, version } of data.untold()) {
        const { workspaceId } = branch;
        void (async () => {
          const [now, before] = [data.nameOf(branch), data.keptAs(version)];
          if ((await data.digestOf(branch, now)) === (await data.digestOf(branch, before))) return data.remove(branch, before);
          if (chats.list(workspaceId).some(({ id }) => id === chat) && !code.mergeOf(workspaceId, version))
            noteWritten(workspaceId, chat, VELMO, { branch, version });
        })().catch((error) => console.error("a chat can't say what its agent entered last:", error));
      }
    },

    /** Says what people entered in the apps since the agent changed entries in the part of the chat that would go. */
    async usedSince(workspaceId: string, chatId: number, from: number): Promise<string[]> {
      const sentences: string[] = [];
      for (const { content } of firstChanges(workspaceId, chatId, from)) {
        const branch = branchOf(workspaceId, chatId, content.entries!)!;
        const kept = data.keptAs(content.version);
        if (await isUsedSince(branch, kept)) sentences.push(await usedSince(branch, kept, content.entries!.title));
      }
      return sentences;
    },
    /**
     * Gives the apps back their entries from before the part of the chat that is about to be deleted. Answers what the chat has
     * to say afterwards, so that the entries set aside can be brought back.
     */
    async takeBack(workspaceId: string, chatId: number, from: number, by: ChatAuthor): Promise<Merge[]> {
      const told: Merge[] = [];
      const isAside = ({ entries, undone, version }: Merge) =>
        (entries!.setAside || undone) && data.has({ workspaceId, brimloId: entries!.brimloId }, data.keptAs(version));
      for (const { content } of chats.changedEntries(workspaceId, chatId, from)) if (isAside(content)) told.push(content);
      for (const { content } of firstChanges(workspaceId, chatId, from)) {
        // Entries in the chat's own version went back with its changes.
        if (content.entries!.ofChat) continue;
        const branch = branchOf(workspaceId, chatId, content.entries!)!;
        const isUsed = await isUsedSince(branch, data.keptAs(content.version));
        const next = await bringBack(branch, content.version, by, { acceptLoss: true });
        if (next && isUsed) told.push(next);
      }
      return told.map(({ undone: _, ...content }) => ({ ...content, entries: { ...content.entries!, setAside: true } }));
    },
  };
}
