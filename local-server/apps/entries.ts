import type { AcceptedLoss, ChangedEntries, ChatAuthor } from "../../server-api/index.ts";
import type { ChatContent, Chats } from "../chats/chats.ts";
import { Refusal } from "../refusal.ts";
import type { Store } from "../store.ts";
import type { AppData, Branch } from "./app-data.ts";
import type { Apps } from "./apps.ts";
import type { Brimlos } from "./brimlos.ts";
import type { Code } from "./code.ts";
import type { CodeStore } from "./code-store.ts";
import { documentOf, type Files, filesOf, filesOfApp } from "./document.ts";
import { serverSide } from "./server-modules.ts";

type Collaborators = {
  store: Store;
  apps: Pick<Apps, "running">;
  data: AppData;
  code: Pick<Code, "mark">;
  codeStore: CodeStore;
  brimlos: Brimlos;
  chats: Chats;
};
type Merge = Extract<ChatContent, { type: "merge" }>;
type Told = { sequence: number; content: Merge };
/** What takes which place in the data of an app. */
type Moves = [from: string, to: string][];
/** An answer changed the data of one version of an app: where that from before lies, and whether the chat says so. */
type Written = { branch: Branch; before: string; isTold?: true };
type Answering = { workspaceId: string; chatId: number; author: ChatAuthor; signal: AbortSignal };

/** So many texts are named that would be set aside. */
const MOST_TOLD = 4;

export type Entries = ReturnType<typeof createEntries>;

/**
 * What is entered in apps has versions like their code: each is a copy from before something took its place, belongs to a version
 * of the code, and is offered in a chat.
 */
export function createEntries({ store, apps, data, code, codeStore, brimlos, chats }: Collaborators) {
  /** Changes code, chats and the apps' data together, or nothing. Whoever replaces an app's data holds the app meanwhile. */
  function together(workspaceId: string, work: () => Map<number, Moves>) {
    let moves = new Map<number, Moves>();
    const each = (deed: (app: { workspaceId: string; brimloId: number }) => void) => {
      for (const brimloId of moves.keys()) deed({ workspaceId, brimloId });
    };
    try {
      store.together(() => {
        moves = work();
        const { version } = codeStore.accepted(workspaceId);
        each((app) => data.move(app, version, moves.get(app.brimloId)!));
      });
    } catch (error) {
      each(data.forgetMoves);
      throw error;
    }
    each(data.finishMoves);
  }

  /** Says in the chat that entries changed or were set aside. Answers the place for those that can come back. */
  function offer(workspaceId: string, chatId: number, author: ChatAuthor | null, entries: ChangedEntries): string {
    const version = code.mark(workspaceId, chatId);
    const app: ChatAuthor = { type: "brimlo", id: String(entries.brimloId), name: entries.title };
    chats.append(workspaceId, chatId, author ?? app, { type: "merge", mergeThrough: -1, version, entries });
    return data.keptAs(version);
  }

  /** The apps that running answers have touched in their chats' versions, by their signals. */
  const steps = new WeakMap<AbortSignal, Set<number>>();
  /** What running answers wrote, by their signals. */
  const answers = new WeakMap<AbortSignal, Map<string, Written>>();
  function noteWritten(workspaceId: string, chatId: number, author: ChatAuthor, written: Written) {
    const { branch, before } = written;
    const { brimloId, chatId: own } = branch;
    if (!brimlos.exists(workspaceId, brimloId)) return;
    const { title } = brimlos.get(workspaceId, brimloId);
    together(workspaceId, () => {
      const kept = offer(workspaceId, chatId, author, { brimloId, title, ...(own !== null && { ofChat: true }) });
      Object.assign(written, { before: kept, isTold: true });
      return new Map([[brimloId, [[before, kept]]]]);
    });
  }

  /** The version whose entries these are; null when it was accepted or discarded since. */
  function branchOf(workspaceId: string, chatId: number, { brimloId, ofChat }: ChangedEntries): Branch | null {
    if (!ofChat) return { workspaceId, brimloId, chatId: null };
    return codeStore.isChanging(workspaceId, chatId, brimloId) ? { workspaceId, brimloId, chatId } : null;
  }
  /** Whether anything was entered since those from before were kept. */
  const isUsedSince = (branch: Branch, kept: string) => data.isOtherUsed(branch, kept, data.nameOf(branch));
  /** Says what people entered since then, as far as it can be told. */
  async function usedSince(branch: Branch, kept: string, title: string): Promise<Refusal> {
    const texts = await data.addedToOther(branch, kept, data.nameOf(branch)).catch(() => []);
    const shown = texts
      .slice(0, MOST_TOLD)
      .map((text) => `“${text.length > 40 ? `${text.slice(0, 40).toWellFormed()}…` : text}”`);
    const more = texts.length > MOST_TOLD ? ` and ${texts.length - MOST_TOLD} more` : "";
    const entered = shown.length ? `${shown.join(", ")}${more}` : "something";
    return new Refusal(
      `Entries lost: Since then, people entered ${entered} in “${title}”. That is set aside, too, until you bring it back here.`,
    );
  }

  const serverIn = (files: Files, brimloId: number) => serverSide(filesOfApp(files, brimloId)).digest;
  /** Whether the app's program is still the one that the entries were kept for: another may not know them, and do away with them. */
  function isSameProgram(workspaceId: string, chatId: number, { sequence, content }: Told): boolean {
    const { brimloId, ofChat } = content.entries!;
    const updates = ofChat
      ? [
          codeStore.accepted(workspaceId).state,
          ...codeStore
            .proposals(workspaceId, chatId)
            .filter((step) => step.sequence < sequence)
            .map(({ update }) => update),
        ]
      : codeStore
          .steps(workspaceId, 0)
          .filter(({ version }) => version <= content.version)
          .map(({ update }) => update);
    const now = codeStore.branch(workspaceId, ofChat ? chatId : null);
    return serverIn(filesOf(documentOf(updates)), brimloId) === serverIn(filesOf(now), brimloId);
  }

  /** Has the entries change places with those that are kept for them. */
  async function swap(
    workspaceId: string,
    chatId: number,
    { sequence, content }: Told,
    agreed?: AcceptedLoss,
  ): Promise<Merge | null> {
    const entries = content.entries!;
    const branch = branchOf(workspaceId, chatId, entries);
    if (!branch || !brimlos.exists(workspaceId, entries.brimloId))
      throw new Refusal("This version of the app was accepted or discarded since then.");
    if (!isSameProgram(workspaceId, chatId, { sequence, content }))
      throw new Refusal(`“${entries.title}” works in another way since then. Undo those changes first, then these entries.`);
    return apps.running.replace([branch], async () => {
      const [place, kept] = [data.nameOf(branch), data.keptAs(content.version)];
      if (!data.has(branch, kept)) throw new Refusal("These entries are too old: they are no longer kept.");
      if (!agreed?.acceptLoss && (await isUsedSince(branch, kept))) throw await usedSince(branch, kept, entries.title);
      await data.rememberOther(branch, place, kept);
      const { undone, ...rest } = content;
      let next: Merge | null = null;
      together(workspaceId, () => {
        next = { ...rest, version: code.mark(workspaceId, chatId), ...(!undone && { undone: true }) };
        chats.amend(workspaceId, chatId, sequence, next);
        brimlos.changed(workspaceId, new Set([entries.brimloId]));
        return new Map([
          [
            entries.brimloId,
            [
              [place, data.keptAs(next.version)],
              [kept, place],
            ],
          ],
        ]);
      });
      return next;
    });
  }
  /** The first thing that was done to each accepted app's entries from the sequence on, and is not undone. */
  function firstChanges(workspaceId: string, chatId: number, from: number): Told[] {
    const places = new Set<string>();
    return chats.changedEntries(workspaceId, chatId, from).filter(({ content: { entries, undone, version } }) => {
      const branch = branchOf(workspaceId, chatId, entries!);
      const place = branch && `${branch.brimloId}/${data.nameOf(branch)}`;
      if (
        undone ||
        entries!.setAside ||
        entries!.ofChat ||
        !place ||
        places.has(place) ||
        !data.has(branch, data.keptAs(version))
      )
        return false;
      places.add(place);
      return true;
    });
  }

  return {
    together,
    offer,
    swap,
    /**
     * Has an agent's answer do something in an app. What is entered there is copied before; where the answer changes it, the chat
     * says so after the step, with the way back.
     */
    async whileWritten<Result>(turn: Answering, branch: Branch, work: () => Promise<Result>): Promise<Result> {
      const place = data.nameOf(branch);
      const key = `${branch.brimloId}/${place}`;
      const answer = answers.get(turn.signal) ?? new Map<string, Written>();
      answers.set(turn.signal, answer);
      // What the same answer made goes with it.
      if (chats.madeInAnswer(turn.workspaceId, turn.chatId).includes(branch.brimloId)) return work();
      const before = data.before(branch, turn.chatId);
      const known = answer.get(key);
      const copied = known ? null : await data.copy(branch, before);
      try {
        return await work();
      } finally {
        const written = known ?? { branch, before };
        // What can't be read may well be changed.
        const digest = await data.rememberOther(branch, written.before, place).catch(() => "");
        if (!known && digest === copied) data.remove(branch, before);
        else answer.set(key, written);
      }
    },
    /** An answer is about to change the chat's version of an app, or what is entered there. */
    async keepStep({ workspaceId, chatId, signal, read }: Answering & { read: number }, brimloId: number) {
      const touched = steps.get(signal) ?? new Set<number>();
      steps.set(signal, touched);
      const branch = { workspaceId, brimloId, chatId };
      if (touched.has(brimloId) || !data.has(branch, data.nameOf(branch))) return;
      touched.add(brimloId);
      await data.keepStep(branch, read + 1);
    },
    /**
     * The copy of the chat's data that belongs to its code without what was done from the sequence on; null where the data may stay.
     * Ask before that is discarded, and `isStillRight` afterwards.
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
      const program = () => serverIn(filesOf(codeStore.branch(workspaceId, chatId)), brimloId);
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
      for (const written of answers.get(signal)?.values() ?? [])
        if (!written.isTold) noteWritten(workspaceId, chatId, author, written);
    },
    /** The server ended in the middle of such steps. */
    tellCutOff() {
      for (const { branch, chat, name } of data.leftBefore()) {
        const { workspaceId } = branch;
        const isThere = chats.list(workspaceId).some(({ id }) => id === chat);
        void (async () => {
          const digest = await data.rememberOther(branch, name, data.nameOf(branch));
          if (!isThere || digest === (await data.digestOf(branch, name))) return data.remove(branch, name);
          noteWritten(workspaceId, chat, { type: "agent", id: "", name: "Velmo" }, { branch, before: name });
        })().catch((error) => console.error("what an agent entered last can't be undone:", error));
      }
    },

    /** Fails where people used the apps since the agent changed their entries in the part of the chat that goes, unless they agreed. */
    async refuseLoss(workspaceId: string, chatId: number, from: number, agreed?: AcceptedLoss) {
      if (agreed?.acceptLoss) return;
      for (const { content } of firstChanges(workspaceId, chatId, from)) {
        const branch = branchOf(workspaceId, chatId, content.entries!)!;
        const kept = data.keptAs(content.version);
        if (await isUsedSince(branch, kept)) throw await usedSince(branch, kept, content.entries!.title);
      }
    },
    /**
     * Gives the apps the entries from before that part of the chat, which is about to go. Answers what the chat has to say
     * afterwards, so that others' entries can come back.
     */
    async takeBack(workspaceId: string, chatId: number, from: number): Promise<Merge[]> {
      const isKept = ({ entries, version }: Merge) =>
        entries!.setAside && data.has({ workspaceId, brimloId: entries!.brimloId }, data.keptAs(version));
      const told = chats.changedEntries(workspaceId, chatId, from).flatMap(({ content }) => (isKept(content) ? [content] : []));
      for (const change of firstChanges(workspaceId, chatId, from)) {
        const branch = branchOf(workspaceId, chatId, change.content.entries!)!;
        const isUsed = await isUsedSince(branch, data.keptAs(change.content.version));
        const next = await swap(workspaceId, chatId, change, { acceptLoss: true });
        if (next && isUsed) told.push({ ...next, entries: { ...next.entries!, setAside: true } });
      }
      return told;
    },
  };
}
