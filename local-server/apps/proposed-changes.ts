import { formatList } from "../../app/common/format-list.ts";
import type { AcceptedLoss, ChatAuthor, Workpiece } from "../../server-api/index.ts";
import type { Chats } from "../chats/chats.ts";
import { PublicError } from "../public-error.ts";
import type { AppData } from "./app-data.ts";
import type { Apps } from "./apps.ts";
import type { Brimlos } from "./brimlos.ts";
import type { Code } from "./code.ts";
import type { CodeStore } from "./code-store.ts";
import type { DataVersions } from "./data-versions.ts";
import { appsOf } from "./document.ts";

/** The person who discards changes, and the data loss that they have agreed to. */
type Asked = AcceptedLoss & { by: ChatAuthor };
type MergeOptions = { includeDraft?: boolean; acceptConflicts?: boolean } & AcceptedLoss;
type Collaborators = {
  apps: Pick<Apps, "running" | "check">;
  data: AppData;
  entries: DataVersions;
  code: Code;
  codeStore: CodeStore;
  brimlos: Brimlos;
  chats: Chats;
  /** Called after changes were accepted or, with a chat's id, after that chat's changes were discarded. */
  settled: (workspaceId: string, discarded?: number) => void;
};

const inQuotes = (apps: { title: string }[]) => apps.map(({ title }) => `“${title}”`).join(", ");

/** Accepts, discards and undoes a chat's proposed changes, with the data entered in its versions of the apps. */
export function createProposedChanges({ apps, data, entries, code, codeStore, brimlos, chats, settled }: Collaborators) {
  const changedBy = (workspaceId: string, chatId: number) =>
    brimlos.list(workspaceId).filter(({ id }) => codeStore.isChanging(workspaceId, chatId, id));
  /** Names of other people whose code would be lost if all of the chat's proposals from the sequence number on were discarded. */
  function othersIn(workspaceId: string, chatId: number, from: number, { id }: ChatAuthor): string[] {
    // Unsaved edits are lost only if everything or only the edits are discarded.
    const drafts = from === 0 || from === Number.POSITIVE_INFINITY;
    const authors = code.writersSince(workspaceId, chatId, from, { drafts });
    return [...new Set(authors.flatMap((author) => (author.id === id ? [] : [author.name])))];
  }
  /**
   * Describes the data and code of people that would be lost if all of the chat's proposals from the sequence number on were discarded.
   * Null if nothing would be.
   */
  function lostWithout(workspaceId: string, chatId: number, from: number, by: ChatAuthor): string | null {
    const kept = codeStore.changedBefore(workspaceId, chatId, from);
    // An app that exists only in the chat is deleted with all its data, including data from a time when it was accepted.
    const isGoing = (app: Workpiece) => app.chatId === chatId;
    const entered = changedBy(workspaceId, chatId).filter(
      (app) => !kept.has(app.id) && data.holdsEntries({ workspaceId, brimloId: app.id, chatId }, isGoing(app)),
    );
    const [lost, aside] = [entered.filter(isGoing), entered.filter((app) => !isGoing(app))];
    const others = othersIn(workspaceId, chatId, from, by);
    const sentences = [
      ...(lost.length ? [`What was entered in this version of ${inQuotes(lost)} goes, too.`] : []),
      ...(aside.length
        ? [`What was entered in this version of ${inQuotes(aside)} is set aside, under “Earlier entries” above the app.`]
        : []),
      ...(others.length ? [`What ${formatList(others)} wrote here goes, too, and can be put back.`] : []),
    ];
    return sentences.join(" ") || null;
  }
  function refuseLoss(workspaceId: string, chatId: number, from: number, asked: Asked) {
    const lost = asked.acceptLoss ? null : lostWithout(workspaceId, chatId, from, asked.by);
    if (lost) throw new PublicError(`Entries lost: ${lost}`);
  }
  /** Throws if there is nothing left to decide because another person has just decided the opposite. */
  function refuseLate(workspaceId: string, chatId: number, decided: "merge" | "revert") {
    const last = chats
      .entries(workspaceId, chatId)
      .entries.findLast(({ content }) => content.type === "revert" || (content.type === "merge" && !content.entries));
    if (last?.content.type !== decided) return;
    throw new PublicError(`${last.author.name} ${decided === "merge" ? "accepted" : "discarded"} these changes a moment before.`);
  }
  /**
   * Discards the chat's changes from the sequence number on, and the data of apps that the chat then no longer changes. Data entered by
   * people is backed up, and the chat reports it unless the chat is being deleted.
   */
  async function discard(
    workspaceId: string,
    chatId: number,
    { from, asked, goesOn }: { from: number; asked: Asked; goesOn: boolean },
    work: () => void,
  ) {
    refuseLoss(workspaceId, chatId, from, asked);
    const changed = changedBy(workspaceId, chatId);
    await apps.running.replace(
      changed.map(({ id }) => ({ workspaceId, brimloId: id, chatId })),
      async () => {
        const own = data.nameOf({ chatId });
        const entered = changed.filter(({ id }) => data.holdsEntries({ workspaceId, brimloId: id, chatId }));
        const steps = new Map(changed.map(({ id }) => [id, entries.stepBefore(workspaceId, chatId, id, from)]));
        const staying = codeStore.changedBefore(workspaceId, chatId, from);
        const usedSince = new Set<number>();
        for (const { id } of entered) {
          const [app, step] = [{ workspaceId, brimloId: id }, staying.has(id) ? steps.get(id) : null];
          if (step && data.isOtherUsed(app, step.name, own)) usedSince.add(id);
          if (step) await data.rememberOther(app, own, step.name);
        }
        // Check again, because calls that were running may have stored data.
        refuseLoss(workspaceId, chatId, from, asked);
        entries.together(workspaceId, asked.by, () => {
          work();
          const moves = new Map<number, [string, string][]>();
          for (const { id, title } of changed) {
            if (!brimlos.exists(workspaceId, id)) continue;
            const app = { workspaceId, brimloId: id };
            const aside = (isEntered: boolean, more = {}) => {
              if (!isEntered) return data.gone();
              return goesOn
                ? entries.offer(workspaceId, chatId, null, { brimloId: id, title, setAside: true, ...more })
                : data.keptAs(code.mark(workspaceId, null));
            };
            const step = steps.get(id);
            if (!codeStore.isChanging(workspaceId, chatId, id)) {
              const isEntered = entered.some((other) => other.id === id);
              const gone = data.steps({ ...app, chatId }).map(({ name }): [string, string] => [name, data.gone()]);
              moves.set(id, [[own, aside(isEntered)], ...gone]);
            } else if (step && !step.isStillRight())
              moves.set(id, [
                [own, aside(usedSince.has(id), { ofChat: true })],
                [step.name, own],
              ]);
          }
          return moves;
        });
        for (const { id } of changed) if (!brimlos.exists(workspaceId, id)) data.drop(workspaceId, id);
        settled(workspaceId, chatId);
      },
    );
  }

  /** The apps that work now but wouldn't start with the chat's changes, with their errors. Null if there are none. */
  async function brokenBy(workspaceId: string, chatId: number, changed: Workpiece[]): Promise<string | null> {
    const broken: string[] = [];
    for (const { id, title } of changed) {
      const check = (version: number | null) => apps.check({ workspaceId, brimloId: id, chatId: version }, { needsPage: false });
      // Retry once: the first start can fail if the app is just being stopped.
      const [problem] = (await check(chatId)).length ? await check(chatId) : [];
      if (problem && !(await check(null)).length) broken.push(`“${title}”: ${problem}`);
    }
    return broken.length ? broken.join("\n") : null;
  }
  /**
   * Whether there is anything to accept. Throws if the person must agree to something first, or if another person has just discarded the
   * changes.
   */
  function isReady(
    workspaceId: string,
    chatId: number,
    through: unknown,
    { usedTwice, broken }: { usedTwice: Workpiece[]; broken: string | null },
    options: MergeOptions,
  ): boolean {
    const clashes = code.mergeable(workspaceId, chatId, through, options);
    if (!clashes) {
      refuseLate(workspaceId, chatId, "revert");
      return false;
    }
    const reasons: string[] = [];
    if (clashes.length && !options.acceptConflicts) {
      const files = clashes.join(", ");
      reasons.push(`Merge conflict: Since this chat wrote them, these files were changed elsewhere: ${files}.`);
      if (broken) reasons.push(`With both edits, this doesn’t start. ${broken}`);
    } else if (broken && !options.acceptConflicts) reasons.push(`Doesn’t start: ${broken}`);
    if (usedTwice.length && !options.acceptLoss) {
      const used = `${inQuotes(usedTwice)} was used both in this chat’s version and in the current one.`;
      reasons.push(
        `Entries lost: ${used} What was entered in the current one stays. What was entered in this chat’s version, also by Velmo, is set aside: ask Velmo to enter it again.`,
      );
    }
    if (reasons.length) throw new PublicError(reasons.join(" "));
    return true;
  }

  return {
    /** Names of other people with unsaved edits in the workspace's chats. */
    unsavedOf(workspaceId: string, by: ChatAuthor): string[] {
      const all = chats.list(workspaceId).flatMap(({ id }) => othersIn(workspaceId, id, Number.POSITIVE_INFINITY, by));
      return [...new Set(all)];
    },
    lostWithout,
    refuseLoss,
    /** Accepts the chat's proposals up to the sequence number: the apps' code, and the data entered in the chat's versions. */
    async merge(workspaceId: string, chatId: number, author: ChatAuthor, through: unknown, options: MergeOptions) {
      const concerned = () => {
        // Unsaved edits are accepted only together with all proposals.
        const isAll = codeStore.proposals(workspaceId, chatId).every(({ sequence }) => sequence <= Number(through));
        const before = codeStore.changedBefore(workspaceId, chatId, Number(through) + 1);
        return changedBy(workspaceId, chatId).filter(({ id }) => (options.includeDraft && isAll) || before.has(id));
      };
      const broken = options.acceptConflicts || apps.running.missing ? null : await brokenBy(workspaceId, chatId, concerned());
      const changed = concerned();
      const branches = changed.flatMap(({ id }) => [
        { workspaceId, brimloId: id, chatId },
        { workspaceId, brimloId: id, chatId: null },
      ]);
      await apps.running.replace(branches, async () => {
        const [own, accepted] = [data.nameOf({ chatId }), data.nameOf({ chatId: null })];
        const found = changed.map((app) => {
          const place = { workspaceId, brimloId: app.id };
          const sides = data.changedSides({ ...place, chatId });
          const isFirst = !data.has(place, accepted);
          return {
            app,
            place,
            isFirst,
            isChats: isFirst || (sides.own && !sides.accepted),
            isTwice: sides.own && sides.accepted,
          };
        });
        const usedTwice = found.flatMap(({ app, isFirst, isTwice }) => (isTwice && !isFirst ? [app] : []));
        if (!isReady(workspaceId, chatId, through, { usedTwice, broken }, options)) return;
        // Back up the accepted data: the new code will use it and may change it.
        const copies = new Map<number, string>();
        for (const { place, isChats, isTwice } of found) {
          if (isChats) continue;
          if (!isTwice && !data.isBehind({ ...place, chatId })) data.passIdentity({ ...place, chatId });
          copies.set(place.brimloId, data.next());
          await data.copy(place, accepted, copies.get(place.brimloId)!);
        }
        // Check again, because the chat may have changed during the copy.
        if (!isReady(workspaceId, chatId, through, { usedTwice, broken }, options)) return;
        entries.together(workspaceId, author, () => {
          const kept = data.keptAs(code.merge(workspaceId, chatId, author, through, options));
          return new Map(
            found.map(({ app: { id, title }, isChats, isTwice }) => {
              const steps = data
                .steps({ workspaceId, brimloId: id, chatId })
                .map(({ name }): [string, string] => [name, data.gone()]);
              if (isChats) {
                const moves: [string, string][] = [[accepted, kept], [own, accepted], ...steps];
                return [id, moves];
              }
              const aside = isTwice
                ? entries.offer(workspaceId, chatId, null, { brimloId: id, title, setAside: true })
                : data.gone();
              const moves: [string, string][] = [[copies.get(id)!, kept], [own, aside], ...steps];
              return [id, moves];
            }),
          );
        });
        settled(workspaceId);
      });
    },
    /** Discards the chat's proposals from the sequence number on, and adds an entry about it to the chat. */
    revert: (workspaceId: string, chatId: number, from: number, asked: Asked) =>
      discard(workspaceId, chatId, { from, asked, goesOn: true }, () => {
        if (!changedBy(workspaceId, chatId).length) refuseLate(workspaceId, chatId, "merge");
        code.revert(workspaceId, chatId, asked.by, from);
      }),
    /**
     * Discards the chat's proposals from the sequence number on, before that part of the chat is deleted. Returns a function that
     * afterwards adds an entry about the people whose edits were discarded.
     */
    async takeBack(workspaceId: string, chatId: number, from: number, asked: Asked) {
      let tellOfWords = () => {};
      await discard(workspaceId, chatId, { from, asked, goesOn: true }, () => {
        tellOfWords = code.wordsSince(workspaceId, chatId, asked.by, from);
        code.revert(workspaceId, chatId, null, from);
      });
      return tellOfWords;
    },
    /** Discards the unsaved edits in the chat's code. They can be restored from the chat entry about it. */
    dropDraft: (workspaceId: string, chatId: number, asked: Asked) =>
      discard(workspaceId, chatId, { from: Number.POSITIVE_INFINITY, asked, goesOn: true }, () =>
        code.discardDraft(workspaceId, chatId, asked.by),
      ),
    /** Discards all of the chat's code and deletes the chat in one transaction. `remove` deletes the chat, and gets the unsaved code. */
    dropAll: (workspaceId: string, chatId: number, asked: Asked, remove: (unsaved: ReturnType<Code["unsavedIn"]>) => void) =>
      discard(workspaceId, chatId, { from: 0, asked, goesOn: false }, () => {
        const unsaved = code.unsavedIn(workspaceId, chatId);
        codeStore.dropDraft(workspaceId, chatId);
        code.revert(workspaceId, chatId, null, 0);
        remove(unsaved);
      }),
    /**
     * Undoes a version: a change of app data, or accepted code changes. If those changed the database structure of an app, the current data
     * moves to the chat's version, so that accepting the changes again restores both.
     */
    async restore(workspaceId: string, author: ChatAuthor, from: unknown, to: unknown, agreed?: AcceptedLoss) {
      const merge = code.mergeOf(workspaceId, to);
      if (merge?.content.entries && Number(from) === Number(to) - 1)
        return void (await entries.bringBack(
          { workspaceId, brimloId: merge.content.entries.brimloId },
          merge.content.version,
          author,
          agreed,
        ));
      if (!merge || merge.content.undone) return code.restore(workspaceId, author, from, to);
      const { chatId } = merge;
      const kept = data.keptAs(merge.content.version);
      const [own, accepted] = [data.nameOf({ chatId }), data.nameOf({ chatId: null })];
      const touched = appsOf(merge.files);
      const changed = brimlos
        .list(workspaceId)
        .map(({ id, title }) => ({ workspaceId, brimloId: id, title }))
        .filter((app) => touched.has(app.brimloId) || data.has(app, kept));
      const branches = changed.flatMap((app) => [
        { ...app, chatId },
        { ...app, chatId: null },
      ]);
      await apps.running.replace(branches, async () => {
        const goingBack: typeof changed = [];
        for (const app of changed) {
          if (await data.fits(app, kept, accepted)) continue;
          goingBack.push(app);
          if (data.has(app, kept)) data.standsOn(app, accepted, kept);
        }
        entries.together(workspaceId, author, () => {
          const used = new Set(goingBack.filter((app) => data.holdsEntries({ ...app, chatId })));
          code.restore(workspaceId, author, from, to);
          return new Map(
            goingBack.map((app) => {
              const { brimloId, title } = app;
              // An app created by these changes belongs to the chat again, with all its data.
              const isMade = brimlos.get(workspaceId, brimloId).chatId === chatId;
              if (!isMade && !data.has(app, kept)) return [brimloId, []];
              const aside = used.has(app)
                ? [[accepted, entries.offer(workspaceId, chatId, null, { brimloId, title, setAside: true })]]
                : [
                    [own, data.gone()],
                    [accepted, own],
                  ];
              return [brimloId, [...aside, [kept, accepted]] as [string, string][]];
            }),
          );
        });
        settled(workspaceId);
      });
    },
  };
}
