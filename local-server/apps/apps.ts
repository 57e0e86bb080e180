import { rmSync } from "node:fs";
import type { RpcStub } from "capnweb";
import { STALE_PAGE_ERROR } from "../../app/common/stale-page-error.ts";
import type { BrimloConnection, ConsoleLogEntry, ConsoleLogListener, UiBundle, Workpiece } from "../../server-api/index.ts";
import type { Session } from "../accounts/sessions.ts";
import type { Chats } from "../chats/chats.ts";
import { ListenersByTopic, releaseCall } from "../listeners.ts";
import { PublicError } from "../public-error.ts";
import { connectionsIn } from "./app-connections.ts";
import type { AppData, Branch, Doer } from "./app-data.ts";
import { type AppAccess, callable, createAppProxy } from "./app-proxy.ts";
import { type Brimlos, isFolderSite } from "./brimlos.ts";
import type { Code } from "./code.ts";
import type { CodeStore } from "./code-store.ts";
import { createDataCheckpoints, type Visitor } from "./data-checkpoints.ts";
import { type Files, filesOf, filesOfApp } from "./document.ts";
import { readingMethods } from "./formats.ts";
import type { createIdempotencyCache } from "./idempotency-cache.ts";
import { createPageBundles } from "./page-bundle.ts";
import type { AppProcess, AppProcesses } from "./process.ts";
import { type Caller, createRunningApps } from "./running-apps.ts";
import { digestOf, type ServerSide, serverModules, serverSide } from "./server-modules.ts";
import { LAST_PROGRAMS, OWN_PROGRAMS } from "./starters.ts";

const STRANGER: Visitor = { id: "", name: "a visitor" };
const TRIAL_LIMIT = 120_000;
/** How long in ms after a call an app may still store data that was entered by it. */
const LATE_MS = 2_000;

type Collaborators = {
  processes: AppProcesses;
  data: AppData;
  codeStore: CodeStore;
  code: Pick<Code, "mergeable">;
  brimlos: Brimlos;
  chats: Chats;
  keepEntries: Parameters<typeof createRunningApps>[0]["keepEntries"];
  once: ReturnType<typeof createIdempotencyCache>;
  maxRunning: () => number;
  ownerOf: (workspaceId: string) => string;
  /** Called when a person has changed an app's data. */
  worked: (workspaceId: string) => void;
  /** Calls a connection of the workspace for an app. */
  callConnection: (
    app: Branch & { title: string; forTrial?: true },
    gatekeeperId: string,
    method: string,
    input: unknown,
  ) => Promise<unknown>;
};

export type Apps = ReturnType<typeof createApps>;

/** The running apps of all workspaces, with their pages and RPC objects. */
export function createApps({
  processes,
  data,
  codeStore,
  code,
  brimlos,
  chats,
  worked,
  callConnection,
  maxRunning,
  ownerOf,
  keepEntries,
  once,
}: Collaborators) {
  data.tidyUp(codeStore.newestVersion);
  const bundle = createPageBundles();
  const logs = new ListenersByTopic<RpcStub<ConsoleLogListener>>();

  function filesOfBranch({ workspaceId, brimloId, chatId }: Branch) {
    const files = chatId === null ? codeStore.accepted(workspaceId).files : filesOf(codeStore.branch(workspaceId, chatId));
    return filesOfApp(files, brimloId);
  }
  /** Cached server-side code of the accepted apps, until their workspace's code changes. */
  const accepted = new WeakMap<Files, Map<number, ServerSide>>();
  function codeOf(branch: Branch): ServerSide {
    if (branch.chatId !== null) return serverSide(filesOfBranch(branch));
    const { files } = codeStore.accepted(branch.workspaceId);
    const known = accepted.get(files) ?? new Map<number, ServerSide>();
    const code = known.get(branch.brimloId) ?? serverSide(filesOfApp(files, branch.brimloId));
    accepted.set(files, known.set(branch.brimloId, code));
    return code;
  }
  /** Number of calls that apps have made to their connections. */
  let asked = 0;
  const running = createRunningApps({
    processes,
    data,
    codeOf,
    log: ({ workspaceId, chatId }, entry) => log(workspaceId, chatId, [entry]),
    async callConnection(branch, name, method, input) {
      asked++;
      return callConnection(...connectionOf(branch, name), method, input);
    },
    maxRunning,
    ownerOf,
    hasConnections: (branch) => Object.keys(connectionsIn(filesOfBranch(branch))).length > 0,
    keepEntries,
  });
  function connectionOf(branch: Branch, name: string): [Branch & { title: string }, string] {
    const id = connectionsIn(filesOfBranch(branch))[name];
    if (id === "") throw new PublicError(`“${name}” isn’t connected yet. Connect it in this app’s Connections tab.`);
    if (!id) throw new PublicError(`This app has no connection “${name}”.`);
    return [{ ...branch, title: brimlos.get(branch.workspaceId, branch.brimloId).title }, id];
  }
  function log(workspaceId: string, chatId: number | null, entries: ConsoleLogEntry[]) {
    logs.of(workspaceId).tell((listener) => releaseCall(listener.event(chatId, entries)));
  }

  const { whileVisited, endVisit } = createDataCheckpoints(data, brimlos.tellAgain);
  /** Per process: its start, who used it last, and until when data that it stores is attributed to them. */
  const lives = new WeakMap<AppProcess, { start: Promise<unknown>; doer: Doer; until: number }>();
  /** Uses the app's process, and records who causes it to store data. */
  const use = <Result>(
    branch: Branch,
    doer: Doer,
    work: (process: AppProcess, code: ServerSide) => Promise<Result>,
    page?: Caller,
    isGiven = true,
  ) =>
    running.use(
      branch,
      async (process, code) => {
        const life = lives.get(process) ?? {
          start: data.storing(branch, process.starts, { doer: "app" }),
          doer: "app",
          until: 0,
        };
        lives.set(process, life);
        await life.start;
        if (doer === "agent") endVisit(process);
        const isLate = () => Date.now() < life.until;
        const by = () => (doer === "app" && isLate() ? life.doer : doer);
        const isEntering = doer !== "app" && isGiven;
        if (isEntering) {
          if (doer === "person" || !isLate()) life.doer = doer;
          life.until = Number.POSITIVE_INFINITY;
        }
        try {
          return await data.storing(branch, () => work(process, code), { doer, by, isGiven });
        } finally {
          if (isEntering) life.until = Date.now() + LATE_MS;
        }
      },
      page,
    );
  /**
   * Identifies the meaning of a page's calls: the digest of the app's server code, or the starter's name. All versions of a starter accept
   * the calls of older pages.
   */
  const meaningOf = ({ digest }: ServerSide) => OWN_PROGRAMS.get(digest) ?? digest;
  /**
   * The version string of a page: its server code, the page's own code, and the id of a chat's data. A call of an outdated page may mean
   * something else to changed server code. If the data was replaced, the page shows content that no longer exists.
   */
  const versionOf = (code: ServerSide, page: string, chatData: string) => [meaningOf(code), digestOf(page), chatData].join("~");
  async function isOld(branch: Branch, pageVersion: string, code: ServerSide) {
    const [server = "", page, chatData] = pageVersion.split("~");
    if (chatData) {
      const { id, copyOf } = await data.identity(branch);
      if (chatData !== id && chatData !== copyOf) return true;
    }
    if ([server, LAST_PROGRAMS.get(server)].includes(meaningOf(code))) return false;
    const now = await bundle(filesOfBranch(branch));
    return !now || page !== digestOf(now.code);
  }
  const onceFor = (app: Workpiece) => (readingMethods(app) ? undefined : once(app.id));
  /** Calls the app. Returns the result first, then checks whether the call changed the app's data. */
  const callAs =
    (person: Visitor, app: Workpiece): AppAccess["call"] =>
    (branch, name, values, doer, caller, pageVersion, over) =>
      new Promise((answer, fail) => {
        let isChanged = false;
        const askedBefore = asked;
        const done = use(
          branch,
          doer,
          async (process, code) => {
            if (pageVersion && (await isOld(branch, pageVersion, code))) throw new PublicError(STALE_PAGE_ERROR);
            const call = () => process.call(name, values, caller === "visitor").then(answer, fail);
            if (doer === "app" || readingMethods(app)?.includes(name)) return call();
            const work = async (before: string, changed?: () => void) => {
              await call();
              await new Promise(setImmediate);
              const state = data.stateOf(branch);
              if (state === before) return state;
              isChanged = true;
              changed?.();
              if (caller === "workspace") worked(branch.workspaceId);
              return state;
            };
            const isKept = branch.chatId === null && !isFolderSite(app);
            if (isKept) await whileVisited(branch, process, person, work);
            else await work(data.stateOf(branch));
          },
          caller,
          values.length > 0,
        );
        done.catch(fail).then(() => over?.(isChanged || asked !== askedBefore));
      });

  /** The version of an app that a chat's page shows: the chat's own version if the chat changes the app, otherwise the accepted one. */
  function branchOf(workspaceId: string, brimloId: number, chatId: number | null | undefined): Branch {
    const changed = typeof chatId === "number" && codeStore.isChanging(workspaceId, chatId, brimloId);
    return { workspaceId, brimloId, chatId: changed ? chatId : null };
  }
  /**
   * Like `branchOf`, but waits while changes are being accepted or discarded. Otherwise data could be stored in a version that is about to
   * be deleted.
   */
  async function settledBranch(workspaceId: string, brimloId: number, chatId: number | null | undefined): Promise<Branch> {
    for (;;) {
      const branch = branchOf(workspaceId, brimloId, chatId);
      await running.free(branch);
      if (branchOf(workspaceId, brimloId, chatId).chatId === branch.chatId) return branch;
    }
  }

  /** Updates the data of a chat's version from the accepted app, as long as nothing was entered there. */
  async function bringUpToDate(branch: Branch) {
    if (data.isBehind(branch)) await running.replace([branch], () => data.renew(branch));
  }

  return {
    running,
    use,
    branchOf,
    settledBranch,
    bringUpToDate,
    /** The accepted app, and its version in each chat that changes it. */
    versions(workspaceId: string, brimloId: number): Branch[] {
      const chatIds = chats.list(workspaceId).filter(({ id }) => codeStore.isChanging(workspaceId, id, brimloId));
      return [null, ...chatIds.map(({ id }) => id)].map((chatId) => ({ workspaceId, brimloId, chatId }));
    },
    filesOfBranch,
    subscribeToLogs: ({ signal }: Session, workspaceId: string, listener: RpcStub<ConsoleLogListener>) =>
      logs.of(workspaceId).add(listener, signal, () => {}),
    isPageBroken: async (branch: Branch) => Boolean((await bundle(filesOfBranch(branch)))?.failure),
    /** The app's page as a module. If `failure` is set, the page couldn't be built, and the module throws that error. */
    async page(workspaceId: string, brimloId: number, chatId?: number | null): Promise<(UiBundle & { failure?: string }) | null> {
      const branch = await settledBranch(workspaceId, brimloId, chatId);
      const files = filesOfBranch(branch);
      const page = await bundle(files);
      if (page && running.missing) throw new PublicError(running.missing);
      if (!page) return null;
      const shown = await settledBranch(workspaceId, brimloId, chatId);
      await bringUpToDate(shown);
      const now = shown.chatId;
      const stored = files.has("server.js") && { data: await data.identity(shown) };
      const version = versionOf(serverSide(files), page.code, stored && now !== null ? stored.data.id : "");
      const bundled = { jsCode: page.code, version, knowsKeys: true as const, isChats: now !== null, ...stored };
      if (!page.failure) return bundled;
      const clashes = now === null ? null : code.mergeable(workspaceId, now, Number.POSITIVE_INFINITY, { includeDraft: true });
      return { ...bundled, failure: page.failure, isClash: Boolean(clashes?.length) };
    },
    /** Whether the accepted app has newer entries that the chat's version lacks. */
    hasNewerEntries: (workspaceId: string, brimloId: number, chatId?: number | null) =>
      data.lacksNewEntries(branchOf(workspaceId, brimloId, chatId)),
    /** The app's RPC object, for its page and for the studio. */
    async connect(
      { signal }: Pick<Session, "signal">,
      person: Visitor,
      workspaceId: string,
      brimloId: number,
      chatId?: number | null,
      pageVersion?: string,
    ): Promise<BrimloConnection> {
      const branch = async () => {
        const now = await settledBranch(workspaceId, brimloId, chatId);
        if (!data.isBehind(now)) return now;
        await running.replaceIfIdle(now, () => data.renew(now));
        return settledBranch(workspaceId, brimloId, chatId);
      };
      const first = await branch();
      await running.refresh(first);
      const app = brimlos.get(workspaceId, brimloId);
      return createAppProxy(
        { keep: running.keep, call: callAs(person, app), once: onceFor(app) },
        first,
        branch,
        signal,
        "workspace",
        pageVersion,
      );
    },
    /** The accepted app's RPC object for a visitor of its site. It can use the app's data, but no connections. */
    async connectStranger(
      signal: AbortSignal,
      workspaceId: string,
      brimloId: number,
      pageVersion: string | undefined,
    ): Promise<BrimloConnection> {
      const branch = { workspaceId, brimloId, chatId: null };
      await running.refresh(branch);
      const app = brimlos.get(workspaceId, brimloId);
      const allowed = readingMethods(app);
      const callApp = callAs(STRANGER, app);
      const call: AppAccess["call"] = async (branch, name, ...rest) => {
        if (allowed && !allowed.includes(name)) throw new PublicError("Visitors can only read this.");
        return callApp(branch, name, ...rest);
      };
      return createAppProxy(
        { keep: running.keep, call, once: onceFor(app) },
        branch,
        async () => branch,
        signal,
        "visitor",
        pageVersion,
      );
    },

    /** Lets the accepted app's own `fetch` handle a visitor's request. The process keeps running until `work` ends. */
    visit: <Result>(workspaceId: string, brimloId: number, work: (process: AppProcess) => Promise<Result>) =>
      use({ workspaceId, brimloId, chatId: null }, "person", work, "visitor"),

    /**
     * Runs the app on a copy of its data, for a trial. The process ends when the object is released, or after `limit` ms: a page may forget
     * to release it.
     */
    async connectForTrial(
      { signal }: Session,
      workspaceId: string,
      brimloId: number,
      chatId?: number | null,
      { limit = TRIAL_LIMIT }: { limit?: number | null } = {},
    ) {
      const branch = branchOf(workspaceId, brimloId, chatId);
      const modules = serverModules(filesOfBranch(branch));
      if (!modules["server.js"])
        return callable(
          async () => {
            throw new PublicError("This app has no server.js yet.");
          },
          () => {},
        );
      const folder = await data.copyForTrial(branch);
      const remove = () => rmSync(folder, { recursive: true, force: true });
      const start = () =>
        processes.start({
          workspaceId,
          folder,
          modules,
          log: () => {},
          callConnection: async (name, method, input) => {
            const [app, id] = connectionOf(branch, name);
            return callConnection({ ...app, forTrial: true }, id, method, input);
          },
        });
      const process = await running.startTrial(branch, start).catch((error) => {
        remove();
        throw error;
      });
      const end = () => void process.end("The trial is over.");
      const timer = limit === null ? undefined : setTimeout(end, limit).unref();
      signal.addEventListener("abort", end, { once: true });
      void process.ended.then(() => {
        clearTimeout(timer);
        signal.removeEventListener("abort", end);
        remove();
      });
      return callable((name, values) => process.call(name, values), end);
    },

    /** The reasons why the app doesn't start. `needsPage: false` accepts an app without a page. */
    async check(branch: Branch, { needsPage = true } = {}): Promise<string[]> {
      const files = filesOfBranch(branch);
      const problems: string[] = [];
      const page = await bundle(files);
      if (page === null) needsPage && problems.push("The app has no page yet: write client.tsx.");
      else if (page.failure) problems.push(`The page can’t be built:\n${page.failure}`);
      if (files.has("server.js")) {
        await running.refresh(branch);
        const problem = await use(branch, "app", (process) => process.starts());
        if (problem) problems.push(`server.js doesn’t start: ${problem}`);
      }
      return problems;
    },
    /** Ends the apps of a workspace and deletes their data. */
    async removeAll(workspaceId: string) {
      await running.endAll(workspaceId);
      data.drop(workspaceId);
    },
  };
}
