/**
 * Staging: the agent works on a copy of a live site on the same server, and the person decides what is deployed or undone. The shell
 * scripts in `scripts/` do each step on the server.
 */

import type { Result } from "../../bridge/records.ts";
import { createKeyedQueue } from "../../common/keyed-queue.ts";
import { refuse } from "../../common/refuse.ts";
import { maskSecretValues } from "../../common/secret-masks.ts";
import { currentSignal } from "../../tools/call-context.ts";
import { homeFolder } from "../agent-tools/shell-files.ts";
import { hasShell, runScript, type ScriptRun } from "../agent-tools/shell-script.ts";
import { textKind } from "../agent-tools/tool-answer.ts";
import { isInsideRemoteDir, isRemoteDir, normalizeRemoteDir } from "../server-folders.ts";
import type { ServerRecord } from "../server-profile.ts";
import type { ServerAnswer, ServerQuestion } from "../server-questions.ts";
import type { SshSession } from "../ssh/ssh-session.ts";
import type { Tunnels } from "../ssh/tunnels.ts";
import { bytesOf, plainNames, recordsAfter, recordsOf } from "./nul-records.ts";
import PUT from "./scripts/apply-changes.sh?raw";
import SAVE from "./scripts/back-up-live.sh?raw";
import SINCE from "./scripts/changed-since-deploy.sh?raw";
import CHANGES from "./scripts/changes.sh?raw";
import COMPARE from "./scripts/compare.sh?raw";
import COPY from "./scripts/copy.sh?raw";
import DEPLOY from "./scripts/deploy.sh?raw";
import OUTCOME from "./scripts/deploy-status.sh?raw";
import LINES from "./scripts/diff.sh?raw";
import MEANT from "./scripts/record-changes.sh?raw";
import ROUTER from "./scripts/router.php?raw";
import SERVE from "./scripts/serve.sh?raw";
import SHARED from "./scripts/shared.sh?raw";
import STATIC_NODE from "./scripts/static-server.js?raw";
import STATIC_PYTHON from "./scripts/static-server.py?raw";
import STOP from "./scripts/stop.sh?raw";
import UNDO from "./scripts/undo.sh?raw";
import { liveDirCandidates, stagingPaths } from "./site-folders.ts";
import { type Staged, type StagingEntry, type StagingStore, siteOf } from "./staging-store.ts";

/** Maximum number of files for which changed lines are counted. */
const MAX_COUNTED = 300;
/** Maximum number of files whose diff is shown, and maximum size of each diff in bytes. */
const MAX_READ = 30;
const MAX_READ_BYTES = 20_000;
/** Maximum output in bytes: enough for the names of all files of a site. */
const MAX_NAMES_BYTES = 64_000_000;
const MAX_SERVE_TRIES = 3;

export type StagedChanges = {
  files: string[];
  /** Hashes of the listed files. Only this content is deployed, even if the copy changes while the person reads the list. */
  sums: ReadonlyMap<string, string>;
  deleted: string[];
  /** Conflicts: changed in the copy and on the live site. A deploy skips these. */
  left: string[];
  /** Deleted in the copy, but not deployed, because skipped files may need them. */
  kept: string[];
  /**
   * Changed or deleted while the copy's own pages ran, such as test orders. The lists above exclude those that always stay with the live
   * site, such as databases.
   */
  written: string[];
  /** Files that were live before, until their deploy was undone. */
  taken: string[];
  /** New files that the web server couldn't read, because of their permissions in the copy. */
  closed: string[];
  /** Deleted files that the web server couldn't read after an undo of the deploy. */
  lost: string[];
  /** Whether a command of the agent is still running in the copy after its call has ended. */
  working: boolean;
  /** Statistics, for the first `MAX_COUNTED` files only. */
  stats: Record<string, { added: number; removed: number } | { new: true } | { permissions: string }>;
};
type Shown = { url: string; remotePort: number };
/** `undecided`: the person must decide whether to run the copy's pages. */
type Served = Result<Shown, { undecided: Pick<Extract<ServerQuestion, { kind: "copy" }>, "liveDir" | "account" | "isGuarded"> }>;
type Begun = {
  liveDir: string;
  /** An earlier copy with undeployed changes is reused. */
  kept: boolean;
  wordpress: boolean;
  /** The account can't write to the live folder, so little or nothing can be deployed. */
  closed: boolean;
  /** Staging was already on. */
  already: boolean;
};
export type Started = Begun & ((Shown & { previewError?: undefined }) | { url: null; remotePort: null; previewError: string });

type Collaborators = {
  store: StagingStore;
  connections: { get: (id: string) => Promise<SshSession> };
  tunnels: Pick<Tunnels, "open" | "close">;
  /** Approves the copy's folder for the agent. */
  approve: (hostId: string, folder: string) => void;
  /** Asks the person whether to run the copy's pages. */
  ask: (question: Extract<ServerQuestion, { kind: "copy" }>) => Promise<ServerAnswer>;
  /** Reports files written by the copy's pages that were replaced by live versions. They were moved to `folder`. */
  tellReplaced: (host: ServerRecord, files: readonly string[], folder: string) => void;
  /** Running tasks. */
  working: () => readonly string[];
  randomPort?: () => number;
};

type Wanted = {
  siteUrl?: string | null;
  liveDir?: string | null;
  /** Whether the person turned staging on. Omitted: unchanged. */
  always?: boolean;
};
type Ending = Pick<ScriptRun, "code" | "bytes" | "text" | "error">;
const OFF = refuse("Staging is not on for this server.");
const LONGEST_WORDS = 300;
/** Matches the program name at the beginning of an error message, which the person doesn't need. */
const TOOL = /^[\w./-]+: /;
/** Converts the output of a failed script to a sentence for the person. */
export function scriptErrorText({ error, text, code }: Pick<Ending, "error" | "text" | "code">): string {
  const said = error || (code === null ? "the server did not say how it ended" : text.replaceAll("\0", " "));
  const lines = said.split("\n").flatMap((line) => line.trim() || []);
  const own = lines.findLast((line) => !TOOL.test(line)) ?? lines.at(-1)?.replace(TOOL, "") ?? "";
  const isFull = /No space left|Wrote only|quota exceeded/i.test(said);
  const sentence = (own || "it ended early").slice(0, LONGEST_WORDS).replace(/(?<![.!?…])$/, ".");
  return `${sentence}${isFull ? " The server’s disk is full." : ""}`;
}
/** Parses a file's change statistics. Null for a record that isn't a deployable file. */
function statOf(kind = "", before = "", after = ""): StagedChanges["stats"][string] | null {
  if (kind === "new") return { new: true };
  if (kind === "permissions") return { permissions: `${before} → ${after}` };
  return kind === "changed" ? { added: Number(before), removed: Number(after) } : null;
}
/** Returns the folders of a deploy, which may belong to another site than the copy in use. */
const deployPaths = ({ home }: Staged, { site: { liveDir } }: NonNullable<Staged["lastDeploy"]>) => ({
  liveDir,
  paths: stagingPaths(home, liveDir),
});
/** Result of a script whose connection was lost: its exit code is unknown. */
const lost = ({ message }: Error): Ending => ({ code: null, bytes: Buffer.alloc(0), text: "", error: message });

/** Messages for a deploy whose result wasn't received, by the output of `deploy-status.sh`. */
const ENDINGS: Record<string, (name: string) => string> = {
  going: (name) => `The connection ended before the deploy did, which goes on by itself on ${name}.`,
  stopped: (name) => `The deploy was ended on ${name} before it was done.`,
  unknown: (name) => `The connection ended before the deploy did, and ${name} does not answer how far it came.`,
};

export function createStaging({ store, connections, tunnels, approve, ask, tellReplaced, working, ...more }: Collaborators) {
  const { randomPort = () => 18_100 + Math.floor(Math.random() * 800) } = more;
  const inTurn = createKeyedQueue();
  const shownInTurn = createKeyedQueue();
  /** Tasks that have worked on each server. */
  const workers = new Map<string, Set<string | null>>();
  /** Running tool calls per server. */
  const calls = new Map<string, Set<Promise<void>>>();
  /** Conflicting files per server, from the last listing: changed in the copy and on the live site. */
  const stuck = new Map<string, readonly string[]>();

  /** Queues steps per server. Exceptions become error results. */
  const step = <Value extends object>({ id }: ServerRecord, work: () => Promise<Result<Value>>): Promise<Result<Value>> =>
    inTurn(id, work).catch((error: Error) => refuse(error.message));

  /** Runs one of the scripts for the copy of a live folder. Without `timeoutMs`, only its end or a lost connection ends it: sites can be large. */
  async function run(
    host: ServerRecord,
    script: string,
    { liveDir, paths }: Pick<Staged, "liveDir" | "paths">,
    { args = [], ...options }: { args?: unknown[]; timeoutMs?: number; input?: Buffer; signal?: AbortSignal | undefined } = {},
  ): Promise<ScriptRun> {
    const begin = 'command -v bash > /dev/null || { echo "The server has no bash." >&2; exit 9; }\nexec bash -c "$@"';
    const words = [`${SHARED}\n${script}`, "velmo-staging", liveDir, paths.root, ...args];
    return runScript(await connections.get(host.id), begin, words, {
      timeoutMs: Infinity,
      maxBytes: MAX_NAMES_BYTES,
      ...options,
    });
  }

  /** Updates the stored entry of the copy in use. */
  function note(hostId: string, more: Partial<StagingEntry>) {
    const { paths: _paths, ...now } = store.get(hostId)!;
    store.set(hostId, { ...now, ...more });
  }

  /** Starts the copy's web server. If the person must be asked first, other steps on the server aren't blocked meanwhile. */
  const show = (host: ServerRecord): Promise<Result<Shown>> =>
    shownInTurn(host.id, async () => {
      const shown: Served = await step(host, () => serve(host));
      if (shown.ok || !shown.undecided) return shown;
      const { liveDir, isGuarded } = shown.undecided;
      const isAllowed = (await ask({ kind: "copy", host, ...shown.undecided })) === "yes";
      return step(host, async () => {
        if (store.get(host.id)?.liveDir !== liveDir) return OFF;
        note(host.id, { runsPages: !isAllowed ? "no" : isGuarded ? "guarded" : "unguarded" });
        return serve(host);
      });
    }).catch((error: Error) => refuse(error.message));

  /** Starts the copy's web server and opens a tunnel to its port. */
  async function serve(host: ServerRecord): Promise<Served> {
    for (let tries = 0; tries < MAX_SERVE_TRIES; tries++) {
      const entry = store.get(host.id);
      if (!entry) return OFF;
      const wanted = (tries === 0 && entry.port) || randomPort();
      const isSecure = entry.siteUrl?.startsWith("https:") ? "yes" : "";
      const allowed = entry.runsPages === "no" ? "" : entry.runsPages;
      const args = [wanted, ROUTER, STATIC_PYTHON, STATIC_NODE, allowed ?? "", isSecure];
      const ran = await run(host, SERVE, entry, { args, timeoutMs: 30_000 });
      const [said = "", guard, account = host.username] = recordsOf(ran.bytes);
      if (said === "no-server") return refuse(`${host.name} has neither php, python3 nor node to serve the copy with.`);
      if (said === "no-php") {
        return refuse(
          `${host.name} has no php to run the copy’s pages with, and any other server would show their source to every account there.`,
        );
      }
      if (said === "as-root") {
        return refuse(
          `Velmo is signed in to ${host.name} as root, and the copy’s pages would run with all rights there. Sign in with another account to see them.`,
        );
      }
      if (said === "ask") {
        const no = refuse(`The copy’s pages are programs that were not allowed on ${host.name}, so they are not run.`);
        const undecided = { liveDir: entry.liveDir, account, isGuarded: guard === "guarded" };
        return entry.runsPages === "no" ? no : { ...no, undecided };
      }
      if (ran.code === 6) return refuse(scriptErrorText(ran));
      const port = Number(/^port (\d+)$/.exec(said)?.[1]);
      if (!port) continue;
      if (entry.port !== port) note(host.id, { port });
      const tunnel = await tunnels.open(host, port);
      return tunnel.ok ? { ok: true, url: tunnel.url, remotePort: port } : tunnel;
    }
    return refuse("The copy’s server did not start (its ports were taken).");
  }

  async function findLiveDir(session: SshSession, host: ServerRecord, home: string, siteUrl: string | null) {
    const site = siteUrl ? new URL(siteUrl).hostname : "";
    const folders = liveDirCandidates(home, site, host.defaultDir).filter((dir) => !isInsideRemoteDir(home, dir));
    const script = 'for dir; do [ ! -d "$dir" ] || { printf %s "$dir"; exit 0; }; done; exit 1';
    const { code, text } = await runScript(session, script, folders, { timeoutMs: 20_000 });
    return code === 0 ? text : null;
  }

  /**
   * Creates the copy of a live folder, or updates an existing one: files that are unchanged in the copy are replaced by the live versions.
   */
  async function copy(
    host: ServerRecord,
    { liveDir, paths }: Pick<Staged, "liveDir" | "paths">,
    args: ["in use"?] = [],
  ): Promise<Result<{ records: string[] }>> {
    const copied = await run(host, COMPARE + COPY, { liveDir, paths }, { args, signal: currentSignal() });
    const records = recordsOf(copied.bytes);
    const replaced = plainNames(recordsAfter(records, "replaced"));
    if (replaced.length) tellReplaced(host, replaced, `${paths.root}/replaced`);
    stuck.set(host.id, plainNames(recordsAfter(records, "stuck")));
    if (copied.code === 0 && (records.includes("kept") || records.includes("copied"))) return { ok: true, records };
    return refuse(`The copy could not be made: ${scriptErrorText(copied)}`);
  }

  async function begin(host: ServerRecord, { siteUrl = null, liveDir: given = null, always }: Wanted): Promise<Result<Begun>> {
    const on = store.get(host.id);
    if (on && given && given !== on.liveDir) {
      return refuse(`Staging is on for ${on.liveDir} on ${host.name}. Deploy and stop it first.`);
    }
    if (on) return { ok: true, liveDir: on.liveDir, kept: true, wordpress: false, closed: false, already: true };
    const session = await connections.get(host.id);
    if (!(await hasShell(session)))
      return refuse(`${host.name} gives this account file access only (SFTP), so it cannot keep a copy.`);
    const home = normalizeRemoteDir((await homeFolder(session)) ?? "");
    if (!isRemoteDir(home)) return refuse("The account’s home folder could not be read.");
    const liveDir = normalizeRemoteDir(given ?? (await findLiveDir(session, host, home, siteUrl)) ?? "");
    if (!liveDir) {
      return refuse(
        `The folder that serves ${siteUrl ?? "this site"} was not found on ${host.name}. Set the server’s project folder to it and try again.`,
      );
    }
    const paths = stagingPaths(home, liveDir);
    const copied = await copy(host, { liveDir, paths });
    if (!copied.ok) return copied;
    const { records } = copied;
    if (host.askBeforeChanges) approve(host.id, paths.dir);
    const before = store.last(host.id);
    const isSame = before?.liveDir === liveDir;
    const entry: StagingEntry = {
      liveDir,
      home,
      siteUrl: siteUrl ?? (isSame ? before.siteUrl : null),
      port: null,
      startedAt: new Date().toISOString(),
      lastDeploy: before?.lastDeploy ?? null,
      realDir: recordsAfter(records, "real")[0] ?? liveDir,
      always: always ?? before?.always ?? false,
      ...(isSame && before.runsPages && { runsPages: before.runsPages }),
    };
    store.set(host.id, entry);
    const [wordpress, closed] = ["wordpress", "closed"].map((word) => records.includes(word)) as [boolean, boolean];
    return { ok: true, liveDir, kept: records.includes("kept"), wordpress, closed, already: false };
  }

  async function listChanges(host: ServerRecord, entry: Staged): Promise<Result<StagedChanges>> {
    const ran = await run(host, COMPARE + CHANGES, entry, { args: [MAX_COUNTED] });
    if (ran.code !== 0 || !ran.whole) return refuse(`The changes could not be listed: ${scriptErrorText(ran)}`);
    const records = recordsOf(ran.bytes);
    const found = records.flatMap((record) => {
      const [, kind, added, removed, sum = "", name = ""] = /^(\w+) (\d+) (\d+) (\S+) \.\/(.+)$/s.exec(record) ?? [];
      return name ? [{ kind, name, sum, stat: statOf(kind, added, removed) }] : [];
    });
    const changed = found.filter(({ stat }) => stat);
    const names = (wanted: string) => found.flatMap(({ kind, name }) => (kind === wanted ? [name] : []));
    const written = new Set(names("written"));
    stuck.set(
      host.id,
      names("left").filter((name) => !written.has(name)),
    );
    const counted = changed.slice(0, MAX_COUNTED);
    return {
      ok: true,
      files: changed.map(({ name }) => name),
      sums: new Map(changed.map(({ name, sum }) => [name, sum])),
      deleted: names("deleted"),
      left: names("left"),
      kept: names("kept"),
      written: names("written"),
      taken: names("taken"),
      closed: names("closed"),
      lost: names("lost"),
      working: records.includes("working"),
      stats: Object.fromEntries(counted.flatMap(({ name, stat }) => (stat ? [[name, stat]] : []))),
    };
  }

  /** Stops the copy's web server. The copy itself stays on the server. */
  async function endServer(host: ServerRecord, entry: Staged) {
    if (entry.port) tunnels.close(host.id, entry.port);
    // The server may be unreachable.
    await run(host, STOP, entry, { timeoutMs: 20_000 }).catch(() => {});
  }

  return {
    get: (hostId: string) => store.get(hostId),
    last: (hostId: string) => store.last(hostId),
    map: (hostId: string, file: string) => store.map(hostId, file),
    follow: store.follow,
    stuck: (hostId: string) => stuck.get(hostId) ?? [],

    /** Records that a task works on a server. Null: unknown task. */
    worksOn: (hostId: string, task: string | null) =>
      void workers.set(hostId, (workers.get(hostId) ?? new Set<string | null>()).add(task)),
    /** Runs a tool call. The server's copy doesn't end before the call has finished. */
    during<Value>(hostId: string, work: () => Promise<Value>): Promise<Value> {
      const running = calls.get(hostId) ?? new Set();
      calls.set(hostId, running);
      const call = work();
      const end = () => void running.delete(over);
      const over = call.then(end, end);
      running.add(over);
      return call;
    },
    /** Whether a task that has worked on the server is still running. */
    isWorkedOn(hostId: string): boolean {
      const [tasks, now] = [workers.get(hostId), working()];
      return now.some((task) => tasks?.has(task) || tasks?.has(null));
    },

    /** Deletes the entry after the server was removed or its address changed. */
    forget(hostId: string) {
      try {
        store.set(hostId, null);
      } catch (error) {
        console.error("[velmo] staging:", (error as Error).message);
      }
    },

    /** Creates the copy, or resumes an earlier one with undeployed changes. From then on, the agent's changes go to the copy. */
    async start(host: ServerRecord, wanted: Wanted = {}): Promise<Result<Started>> {
      const begun = await step(host, () => begin(host, wanted));
      if (!begun.ok) return begun;
      // Staging is on even if the copy can't be shown.
      const shown = await show(host);
      if (shown.ok) return { ...shown, ...begun };
      return { ...begun, url: null, remotePort: null, previewError: shown.error };
    },

    /**
     * Shows the copy again, after a restart of the application or server. `asked`: the person requests it, so an earlier "no" to running
     * pages is discarded.
     */
    resume(host: ServerRecord, { asked = false } = {}) {
      if (asked && store.get(host.id)?.runsPages === "no") note(host.id, { runsPages: undefined });
      return show(host);
    },

    /** Updates files in the copy that changed only on the live site. */
    catchUp: (host: ServerRecord) =>
      step<object>(host, async () => {
        const entry = store.get(host.id);
        if (!entry) return OFF;
        const copied = await copy(host, entry, ["in use"]);
        // The live folder may be a link to the latest release.
        const [realDir] = copied.ok ? recordsAfter(copied.records, "real") : [];
        if (realDir && realDir !== entry.realDir) note(host.id, { realDir });
        return copied;
      }),

    /**
     * Records changes made by Velmo, as opposed to the copy's pages. `files`: changed files. `begun`: list of the copy's files before a
     * command, to detect everything else that the command changed.
     */
    meant: (host: ServerRecord, files: readonly string[], begun = "") =>
      step<object>(host, async () => {
        const entry = store.get(host.id);
        if (entry) await run(host, MEANT, entry, { input: bytesOf(files), args: [begun], timeoutMs: 60_000 });
        return { ok: true };
      }),

    changed: (host: ServerRecord) =>
      step<StagedChanges>(host, async () => {
        const entry = store.get(host.id);
        return entry ? listChanges(host, entry) : OFF;
      }),

    /** Returns unified diffs by file name. Binary files are omitted. */
    lines: (host: ServerRecord, files: readonly string[]) =>
      step<{ lines: ReadonlyMap<string, string> }>(host, async () => {
        const entry = store.get(host.id);
        if (!entry) return OFF;
        const input = bytesOf(files.slice(0, MAX_READ).map((name) => `./${name}`));
        const ran = await run(host, LINES, entry, { input, args: [MAX_READ_BYTES], timeoutMs: 30_000 });
        if (ran.code !== 0) return refuse(scriptErrorText(ran));
        const said = recordsOf(ran.bytes);
        const lines = new Map<string, string>();
        for (let at = 0; at + 1 < said.length; at += 2) {
          const [name] = plainNames([said[at]!]);
          const patch = said[at + 1]!.replace(/\n$/, "");
          if (name && patch) lines.set(name, maskSecretValues(patch, textKind(name)));
        }
        return { ok: true, lines };
      }),

    /**
     * Ends staging if nothing is left to deploy. If tool calls are still running, `later` resolves when a retry makes sense. The last
     * deploy can still be undone. Files written only by the copy's pages are preserved for the next start.
     */
    endIfDone: (host: ServerRecord) =>
      step<{ ended: boolean; later?: Promise<unknown> }>(host, async () => {
        const entry = store.get(host.id);
        if (!entry) return { ok: true, ended: true };
        const listed = await listChanges(host, entry);
        if (!listed.ok) return listed;
        const { files, deleted, left, kept } = listed;
        const written = new Set(listed.written);
        if ([...files, ...deleted, ...left, ...kept].some((name) => !written.has(name))) return { ok: true, ended: false };
        const running = calls.get(host.id);
        if (running?.size) return { ok: true, ended: false, later: Promise.all(running) };
        if (listed.working) return { ok: true, ended: false };
        const { paths: _paths, ...now } = entry;
        store.set(host.id, { ...now, ended: true });
        await endServer(host, entry);
        return { ok: true, ended: true };
      }),

    /**
     * Deploys the `listed` changes, except those in `without`. If a file differs from the list, nothing is deployed. Files that change on
     * the live site at the last moment are skipped and returned, as are files that the copy's pages are still writing (`later`).
     */
    deploy: (host: ServerRecord, listed: Pick<StagedChanges, "files" | "deleted" | "sums">, without: readonly string[] = []) =>
      step<Pick<StagedChanges, "files" | "deleted" | "left" | "kept"> & { backup: string; later: string[] }>(host, async () => {
        const entry = store.get(host.id);
        if (!entry) return OFF;
        const stays = new Set(without);
        const wanted = (names: readonly string[]) => names.filter((name) => !stays.has(name));
        const [files, deleted] = [wanted(listed.files), wanted(listed.deleted)];
        if (!files.length && !deleted.length) return refuse("There is nothing to deploy.");
        const input = bytesOf([
          ...files.map((name) => `+${listed.sums.get(name)}  ./${name}`),
          ...deleted.map((name) => `-./${name}`),
        ]);
        const lastDeploy = entry.lastDeploy?.site.liveDir === entry.liveDir ? entry.lastDeploy : null;
        const saved = await run(host, COMPARE + SAVE, entry, { input, args: [lastDeploy?.backup ?? ""] });
        const records = recordsOf(saved.bytes);
        const [backup] = recordsAfter(records, "backup");
        if (saved.code !== 0 || !backup) return refuse(`The deploy did not begin: ${scriptErrorText(saved)}`);
        const [bring = [], remove = []] = ["bring", "remove"].map((word) => plainNames(recordsAfter(records, word)));
        if (!bring.length && !remove.length) return refuse("Nothing was deployed: the live site has all of it already.");
        const { paths, ...before } = entry;
        // Store the deploy before it starts, so that a partial one can be undone.
        const unfinished =
          lastDeploy && records.includes("unfinished") ? [lastDeploy.backup, ...(lastDeploy.unfinished ?? [])] : [];
        const now = { site: siteOf(entry), backup, files: bring.length, at: new Date().toISOString(), unfinished };
        store.set(host.id, { ...before, lastDeploy: now });
        let done = await run(host, PUT + DEPLOY, entry, { args: [backup] }).catch(lost);
        let outcome = "";
        // The connection was lost, or the script was killed.
        if (done.code === null || done.code > 128) {
          const asked = await run(host, OUTCOME, entry, { args: [backup], timeoutMs: 20_000 }).catch(lost);
          outcome = recordsOf(asked.bytes)[0] ?? "unknown";
          if (outcome === "done") done = asked;
        }
        if (done.code === 0) {
          const said = recordsOf(done.bytes);
          const [left = [], all = [], later = []] = ["left", "kept", "later"].map((word) => plainNames(recordsAfter(said, word)));
          const stayed = new Set([...left, ...all, ...later]);
          const kept = remove.filter((name) => stayed.has(name) && !left.includes(name));
          const [made = [], removed = []] = [bring, remove].map((names) => names.filter((name) => !stayed.has(name)));
          if (made.length || removed.length) return { ok: true, backup, files: made, deleted: removed, left, kept, later };
          store.set(host.id, before);
          return refuse("Nothing was deployed: all of it was changed at this very moment.");
        }
        if (done.code === 4 || outcome === "unbegun") {
          store.set(host.id, before);
          return refuse(`The deploy stopped before it changed anything: ${scriptErrorText(done)}`);
        }
        if (outcome) return refuse(`${ENDINGS[outcome]?.(host.name)} “Undo deploy” puts back what it replaces.`);
        return refuse(
          `The deploy stopped: ${scriptErrorText(done)} Files copied before it stopped are live; the saved live versions are in ${paths.backups}.`,
        );
      }),

    /**
     * Returns what has changed on the live site since the last deploy: `files` would be lost by an undo, `entries` may be from visitors and
     * are optional, `left` always stays.
     */
    changedSince: (host: ServerRecord) =>
      step<{ files: string[]; entries: string[]; left: string[] }>(host, async () => {
        const entry = store.last(host.id);
        if (!entry?.lastDeploy) return refuse("There is no deploy to undo.");
        const { backup, unfinished = [] } = entry.lastDeploy;
        const ran = await run(host, SINCE, deployPaths(entry, entry.lastDeploy), { args: [backup, ...unfinished] });
        if (ran.code !== 0 || !ran.whole) return refuse(scriptErrorText(ran));
        const said = recordsOf(ran.bytes);
        const [files = [], entries = [], left = []] = ["goes", "entry", "stays"].map((word) =>
          plainNames(recordsAfter(said, word)),
        );
        return { ok: true, files, entries, left };
      }),

    /** Undoes the last deploy. `sparing`: keeps data that visitors may have added since. */
    undoDeploy: (host: ServerRecord, { sparing = false } = {}) =>
      step<{ saved: string; left: string[] }>(host, async () => {
        const entry = store.last(host.id);
        if (!entry?.lastDeploy) return refuse("There is no deploy to undo.");
        const { paths: _paths, lastDeploy, ...now } = entry;
        const place = deployPaths(entry, lastDeploy);
        const places: string[] = [];
        const left: string[] = [];
        for (const backup of [lastDeploy.backup, ...(lastDeploy.unfinished ?? [])]) {
          const undo = () => run(host, PUT + UNDO, place, { args: [backup, sparing ? "sparing" : ""] }).catch(lost);
          let undone: Ending = await undo();
          // After a lost connection, the script continues on the server. The second call waits for it, then returns its result or completes
          // the undo.
          if (undone.code === null) undone = await undo();
          const records = recordsOf(undone.bytes);
          const [saved] = recordsAfter(records, "saved");
          if (undone.code !== 0 || !saved || !records.includes("restored")) {
            return refuse(`It could not be undone: ${scriptErrorText(undone)}`);
          }
          places.push(saved);
          left.push(...plainNames(recordsAfter(records, "left")));
        }
        // The undone changes are in the copy again: immediately, or when that site is staged next.
        const isOther = place.liveDir !== now.liveDir;
        const again = isOther ? { ...lastDeploy.site, port: null, runsPages: undefined, ended: false } : { ended: false };
        store.set(host.id, { ...now, lastDeploy: null, ...((!isOther || now.ended) && again) });
        return { ok: true, saved: places.join(" and "), left };
      }),

    /** Stops staging: the agent's changes are live again. The copy stays on the server. */
    stop: (host: ServerRecord) =>
      step<object>(host, async () => {
        const entry = store.last(host.id);
        if (!entry) return { ok: true };
        if (!entry.ended) await endServer(host, entry);
        store.set(host.id, null);
        return { ok: true };
      }),
  };
}

export type Staging = ReturnType<typeof createStaging>;
