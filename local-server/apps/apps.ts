import { rmSync } from "node:fs";
import { type RpcStub, RpcTarget } from "capnweb";
import type {
  AcceptedLoss,
  BrimloConnection,
  ChatAuthor,
  ConsoleLogEntry,
  ConsoleLogListener,
  UiBundle,
} from "../../server-api/index.ts";
import type { Session } from "../accounts/sessions.ts";
import type { Chats } from "../chats/chats.ts";
import { Listeners, say } from "../listeners.ts";
import { Refusal } from "../refusal.ts";
import { connectionsIn } from "./app-connections.ts";
import type { AppData, Doer } from "./app-data.ts";
import type { Brimlos } from "./brimlos.ts";
import type { Code } from "./code.ts";
import type { CodeStore } from "./code-store.ts";
import { filesOf, filesOfApp } from "./document.ts";
import { createPageBundles } from "./page-bundle.ts";
import type { AppProcess, AppProcesses } from "./process.ts";
import { type Branch, type Caller, createRunningApps, type RunningApps } from "./running-apps.ts";
import { serverModules } from "./server-modules.ts";
import { lendUntil, whyEnded } from "./severable.ts";

const TRIAL_LIMIT = 120_000;
const inQuotes = (apps: { title: string }[]) => apps.map(({ title }) => `“${title}”`).join(", ");

type Collaborators = {
  processes: AppProcesses;
  data: AppData;
  code: Code;
  codeStore: CodeStore;
  brimlos: Brimlos;
  chats: Chats;
  /** Lets a connection of the workspace do something for an app. */
  callConnection: (
    app: Branch & { title: string; forTrial?: true },
    gatekeeperId: string,
    method: string,
    input: unknown,
  ) => Promise<unknown>;
  /** Hears that changes were accepted, or with a chat, that its own were discarded. */
  settled: (workspaceId: string, discarded?: number) => void;
};

type Lending = {
  keep: RunningApps["keep"];
  call: (branch: Branch, name: string, values: unknown[], doer: Doer, caller: Caller) => Promise<unknown>;
};
export type Apps = ReturnType<typeof createApps>;

/** The apps of all workspaces as they run: their pages, their objects, and what becomes of them when changes are accepted. */
export function createApps({ processes, data, code, codeStore, brimlos, chats, callConnection, settled }: Collaborators) {
  data.tidyUp((workspaceId, brimloId, chatId) => !codeStore.isChanging(workspaceId, chatId, brimloId));
  const bundle = createPageBundles();
  const logs = new Map<string, Listeners<RpcStub<ConsoleLogListener>>>();

  function filesOfBranch({ workspaceId, brimloId, chatId }: Branch) {
    const files = chatId === null ? codeStore.accepted(workspaceId).files : filesOf(codeStore.branch(workspaceId, chatId));
    return filesOfApp(files, brimloId);
  }
  const running = createRunningApps({
    processes,
    data,
    modulesOf: (branch) => serverModules(filesOfBranch(branch)),
    log: ({ workspaceId, chatId }, entry) => log(workspaceId, chatId, [entry]),
    callConnection: async (branch, name, method, input) => callConnection(...connectionOf(branch, name), method, input),
    hasConnections: (branch) => Object.keys(connectionsIn(filesOfBranch(branch))).length > 0,
  });
  function connectionOf(branch: Branch, name: string): [Branch & { title: string }, string] {
    const id = connectionsIn(filesOfBranch(branch))[name];
    if (id === "") throw new Refusal(`“${name}” isn’t connected yet. Connect it in this app’s Connections tab.`);
    if (!id) throw new Refusal(`This app has no connection “${name}”.`);
    return [{ ...branch, title: brimlos.get(branch.workspaceId, branch.brimloId).title }, id];
  }
  function log(workspaceId: string, chatId: number | null, entries: ConsoleLogEntry[]) {
    logs.get(workspaceId)?.tell((listener) => say(listener.event(chatId, entries)));
  }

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
    await running.replace(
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

  /** Of each process that runs a chat's version: its start, and who did something in it, which may still be stored later. */
  const lives = new WeakMap<AppProcess, { start: Promise<unknown>; doer: Doer }>();
  /** Has the app do something. A chat's version remembers who had it store what. */
  const use = <Result>(
    branch: Branch,
    doer: Doer,
    work: (process: AppProcess) => Promise<Result>,
    page?: Caller,
    isGiven = true,
  ) =>
    running.use(
      branch,
      async (process) => {
        const { workspaceId, brimloId, chatId } = branch;
        if (chatId === null) return work(process);
        const place = { workspaceId, brimloId, chatId };
        const begin = () => data.storing(place, () => "app", process.starts);
        const life = lives.get(process) ?? { start: begin(), doer: "app" };
        lives.set(process, life);
        await life.start;
        if (isGiven && (doer === "person" || life.doer === "app")) life.doer = doer;
        const by = () => (doer === "app" ? life.doer : doer);
        return data.storing(place, by, () => work(process), isGiven);
      },
      page,
    );
  const call: Lending["call"] = (branch, name, values, doer, caller) =>
    use(branch, doer, (process) => process.call(name, values), caller, values.length > 0);
  const lending: Lending = { keep: running.keep, call };

  /** What a chat's page sees of an app: the chat's own version where it changes the app, else the accepted one. */
  function branchOf(workspaceId: string, brimloId: number, chatId: number | null | undefined): Branch {
    const changed = typeof chatId === "number" && codeStore.isChanging(workspaceId, chatId, brimloId);
    return { workspaceId, brimloId, chatId: changed ? chatId : null };
  }
  /** The same once no changes are being accepted or discarded there: what is stored then would else go to a version that is gone. */
  async function settledBranch(workspaceId: string, brimloId: number, chatId: number | null | undefined): Promise<Branch> {
    for (;;) {
      const branch = branchOf(workspaceId, brimloId, chatId);
      await running.free(branch);
      if (branchOf(workspaceId, brimloId, chatId).chatId === branch.chatId) return branch;
    }
  }

  return {
    running,
    use,
    branchOf,
    settledBranch,
    /** The accepted app, and the app as each chat would change it. */
    versions(workspaceId: string, brimloId: number): Branch[] {
      const chatIds = chats.list(workspaceId).filter(({ id }) => codeStore.isChanging(workspaceId, id, brimloId));
      return [null, ...chatIds.map(({ id }) => id)].map((chatId) => ({ workspaceId, brimloId, chatId }));
    },
    filesOfBranch,
    subscribeToLogs({ signal }: Session, workspaceId: string, listener: RpcStub<ConsoleLogListener>) {
      const audience = logs.get(workspaceId) ?? new Listeners<RpcStub<ConsoleLogListener>>();
      logs.set(workspaceId, audience);
      return audience.add(listener, signal, () => {});
    },
    /** With a `failure`, the page can't be built, and its module fails with that. */
    async page(workspaceId: string, brimloId: number, chatId?: number | null): Promise<(UiBundle & { failure?: string }) | null> {
      const branch = await settledBranch(workspaceId, brimloId, chatId);
      const files = filesOfBranch(branch);
      const page = await bundle(files);
      if (page && running.missing) throw new Refusal(running.missing);
      if (!page) return null;
      const { chatId: now } = await settledBranch(workspaceId, brimloId, chatId);
      const stored = files.has("server.js") && { data: data.identity(workspaceId, brimloId, now) };
      return { jsCode: page.code, ...(page.failure && { failure: page.failure }), ...stored };
    },
    /** The app's object, as its page and the studio call it. */
    async connect(
      { signal }: Pick<Session, "signal">,
      workspaceId: string,
      brimloId: number,
      chatId?: number | null,
    ): Promise<BrimloConnection> {
      const branch = () => settledBranch(workspaceId, brimloId, chatId);
      const first = await branch();
      await running.refresh(first);
      return lendApp(lending, first, branch, signal, "workspace");
    },
    /** The accepted app's object for a visitor of its site, who reaches its data and none of its connections. */
    async connectStranger(
      signal: AbortSignal,
      workspaceId: string,
      brimloId: number,
      hear: (answer: Promise<unknown>) => void,
    ): Promise<BrimloConnection> {
      const branch = { workspaceId, brimloId, chatId: null };
      await running.refresh(branch);
      return lendApp(lending, branch, async () => branch, signal, "visitor", hear);
    },

    /** The same app on a copy of its data, in a process that ends with the release, after two minutes at the latest. */
    async connectForTrial({ signal }: Session, workspaceId: string, brimloId: number, chatId?: number | null) {
      const branch = branchOf(workspaceId, brimloId, chatId);
      const modules = serverModules(filesOfBranch(branch));
      if (!modules["server.js"])
        return callable(
          async () => {
            throw new Refusal("This app has no server.js yet.");
          },
          () => {},
        );
      const folder = data.copyForTrial(workspaceId, brimloId, branch.chatId);
      const remove = () => rmSync(folder, { recursive: true, force: true });
      const process = await processes
        .start({
          folder,
          modules,
          log: () => {},
          callConnection: async (name, method, input) => {
            const [app, id] = connectionOf(branch, name);
            return callConnection({ ...app, forTrial: true }, id, method, input);
          },
        })
        .catch((error) => {
          remove();
          throw error;
        });
      const end = () => void process.end("The trial is over.");
      const timer = setTimeout(end, TRIAL_LIMIT).unref();
      signal.addEventListener("abort", end, { once: true });
      void process.ended.then(() => {
        clearTimeout(timer);
        signal.removeEventListener("abort", end);
        remove();
      });
      return callable((name, values) => process.call(name, values), end);
    },

    /** What keeps the app from starting, in sentences. */
    async check(branch: Branch): Promise<string[]> {
      const files = filesOfBranch(branch);
      const problems: string[] = [];
      const page = await bundle(files);
      if (page === null) problems.push("The app has no page yet: write client.tsx.");
      else if (page.failure) problems.push(`The page can’t be built:\n${page.failure}`);
      if (files.has("server.js")) {
        await running.refresh(branch);
        const problem = await use(branch, "app", (process) => process.starts());
        if (problem) problems.push(`server.js doesn’t start: ${problem}`);
      }
      return problems;
    },

    /** Accepts what the chat proposes up to the sequence: the apps' code, and what they stored meanwhile. */
    async merge(
      workspaceId: string,
      chatId: number,
      author: ChatAuthor,
      through: unknown,
      options: { includeDraft?: boolean; acceptConflicts?: boolean } & AcceptedLoss,
    ) {
      // What people are writing goes along only when everything before it does.
      const isAll = codeStore.proposals(workspaceId, chatId).every(({ sequence }) => sequence <= Number(through));
      const before = codeStore.changedBefore(workspaceId, chatId, Number(through) + 1);
      const changed = changedBy(workspaceId, chatId).filter(({ id }) => (options.includeDraft && isAll) || before.has(id));
      /** Whether there is anything to accept. Fails with what a person has to agree to first. */
      function isReady(): boolean {
        const clashes = code.mergeable(workspaceId, chatId, through, options);
        if (!clashes) return false;
        const reasons: string[] = [];
        if (clashes.length && !options.acceptConflicts) {
          const files = clashes.join(", ");
          reasons.push(`Merge conflict: Since this chat wrote them, these files were changed elsewhere: ${files}.`);
        }
        const lost = options.acceptLoss ? [] : changed.filter(({ id }) => data.wouldLose(workspaceId, id, chatId));
        if (lost.length) {
          const entered = `What was entered in this chat’s version of ${inQuotes(lost)} goes`;
          reasons.push(`Entries lost: ${entered}: the accepted one was used meanwhile and keeps its own entries.`);
        }
        if (reasons.length) throw new Refusal(reasons.join(" "));
        return true;
      }
      if (!isReady()) return;
      const branches = changed.flatMap(({ id }) => [
        { workspaceId, brimloId: id, chatId },
        { workspaceId, brimloId: id, chatId: null },
      ]);
      await running.replace(branches, () => {
        // Looked at again: the chat may have gone on while open calls were finishing.
        if (!isReady()) return;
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
    lostWithout,
    refuseLoss,
    /** The workspace is being deleted. */
    async removeAll(workspaceId: string) {
      await running.endAll(workspaceId);
      data.drop(workspaceId);
    },
  };
}

/** Nobody presses anything so soon after a page has come. */
const OPENING_MS = 1_000;

/** An object whose methods are those of the app, whichever process runs it at the moment. Nothing of it outlives the signal. */
function lendApp(
  lending: Lending,
  branch: Branch,
  branchNow: () => Promise<Branch>,
  ended: AbortSignal,
  caller: Caller,
  hear?: (answer: Promise<unknown>) => void,
): BrimloConnection {
  let release = lending.keep(branch);
  let isReleased = false;
  /** Until then the page asks by itself, to have something to show: what the app stores by that, samples or a date, nobody entered. */
  let opensUntil = Date.now() + OPENING_MS;
  let isAnswered = false;
  class App extends RpcTarget {
    async call(name: string, values: unknown[]): Promise<{ value?: unknown; refusal?: Error }> {
      const doer = !values.length && Date.now() < opensUntil ? "app" : "person";
      try {
        const value = await lending.call(branch, name, values, doer, caller);
        // The app may have had to start first.
        if (doer === "app" && !isAnswered) opensUntil = Date.now() + OPENING_MS;
        isAnswered = true;
        return { value };
      } catch (error) {
        // As an answer, since a failure would arrive as one that is not for the person.
        if (error instanceof Refusal) return { refusal: error };
        throw error;
      }
    }
  }
  const app = lendUntil(ended, new App());
  async function call(name: string, values: unknown[]) {
    if (ended.aborted) throw whyEnded(ended);
    const now = await branchNow();
    if (now.chatId !== branch.chatId && !isReleased) {
      release();
      release = lending.keep(now);
    }
    branch = now;
    const { value, refusal } = await app.call(name, values);
    if (refusal) throw Object.assign(new Refusal(refusal.message), { name: refusal.name });
    return value;
  }
  const heard = (name: string, values: unknown[]) => {
    const answer = call(name, values);
    hear?.(answer);
    return answer;
  };
  return callable(heard, () => {
    isReleased = true;
    release();
  });
}

/** An object that passes every method on. */
function callable(call: (name: string, values: unknown[]) => unknown, release: () => void): BrimloConnection {
  class Connection extends RpcTarget {
    [Symbol.dispose]() {
      release();
    }
  }
  return new Proxy(new Connection(), {
    get(target, name) {
      // With a `then`, the object would be taken for a promise.
      if (typeof name === "symbol" || name === "then" || name in target) return Reflect.get(target, name, target);
      return (...values: unknown[]) => call(name, values);
    },
  }) as unknown as BrimloConnection;
}
