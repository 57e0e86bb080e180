/**
 * Redirects the agent's changes from a live site to its staging copy. The first change creates the copy, whichever tool makes it. Changes
 * that can't be made in a copy need the person's approval.
 */

import { AsyncLocalStorage } from "node:async_hooks";
import { randomUUID } from "node:crypto";
import { basename, join, relative } from "node:path/posix";
import type { Result } from "../../bridge/records.ts";
import { servesThisComputer } from "../../common/loopback.ts";
import { refuse } from "../../common/refuse.ts";
import { sitesOf, siteUrlOf } from "../agent-tools/known-sites.ts";
import { filesOf } from "../agent-tools/remote-files.ts";
import type { Place, ServerAccess, Target } from "../agent-tools/server-access.ts";
import { hasShell, runScript } from "../agent-tools/shell-script.ts";
import { fail, type ToolAnswer, type ToolArgs, textArg } from "../agent-tools/tool-answer.ts";
import { FILE_TOOLS } from "../agent-tools/tool-definitions.ts";
import { isInsideRemoteDir } from "../server-folders.ts";
import type { ServerRecord } from "../server-profile.ts";
import { isSameSite, parsePreviewUrl } from "../site-address.ts";
import { shellQuote } from "../ssh/shell-quote.ts";
import type { SshSession } from "../ssh/ssh-session.ts";
import { affectedSite, type Site, type Touched } from "./affected-site.ts";
import { isOnlyGit, placesUsed, resolvePlaces } from "./command-file-access.ts";
import FIND_SITE from "./scripts/find-site.sh?raw";
import { isNeverCopied, mapIntoStage } from "./site-folders.ts";
import type { Staging } from "./staging.ts";
import type { Staged } from "./staging-store.ts";
import { samePageAt, showsCopy } from "./staging-url.ts";

/** State of a tool call on a server with a staging copy. */
type Call = {
  /** Whether the tool changes a file, so that a staging copy is needed first. */
  changesFile?: boolean;
  host?: ServerRecord;
  site?: "copy" | "live";
  entry?: Staged;
  /** Path of the file or folder, relative to the site. */
  name?: string;
  /** What a command does besides printing: works inside the copy ("own"), reads the live site, or may change it. */
  does?: "own" | "reads" | "changes";
  /** Path of a list of the copy's files, made before a command starts. */
  begun?: string;
  /** Paths that a tool writes, or that a command writes according to its text. */
  writes?: string[];
  /** Message for the agent about a copy that this call has created. */
  note?: string;
};
/** Where a command runs. `first`: shell code to run before it. `live`: why the person must be asked. */
export type CommandPlace = Place & { command: string; live?: string; first?: string };
const isSite = (found: Awaited<ReturnType<typeof affectedSite>> | undefined): found is Site =>
  typeof found === "object" && found !== null;
/** Explains why a change needs a prompt while another site's copy is in use, and how to avoid the prompt. */
const waitFor = ({ liveDir }: Staged) =>
  `Changes to ${liveDir} still wait in this server’s staging copy. Deploy those first, and Velmo makes this one in a copy, too.`;
const MAX_STUCK = 10;
const CHANGING = new Set([...FILE_TOOLS, "exec", "git"]);
/** Matches `cd` at the beginning of a command. Only this folder can be replaced by the copy's. */
const ENTERS = /^\s*cd\s+((?:~(?=\/|\s)|\/)[\w./-]*)\s*&&\s*(?=\S)/;

/**
 * Exits with 0 if $1 is missing in the copy because the account can't read $2 in the live site $3. Without this check, the file would seem
 * not to exist.
 */
const UNREAD = `[ ! -e "$1" ] && [ ! -L "$1" ] || exit 1
up=$2
while [ "\${#up}" -gt "\${#3}" ]; do
  [ ! -e "$up" ] || [ -r "$up" ] || exit 0
  up=\${up%/*}
  [ ! -d "$up" ] || [ -x "$up" ] || exit 0
done
exit 1`;

const bareHost = (url: string) => new URL(url).hostname.toLowerCase().replace(/^www\./, "");

/** Tells the agent how to deploy its changes to files that are newer on the live site. */
function howToBring({ liveDir, paths }: Staged, stuck: readonly string[]): string {
  const [first] = stuck;
  if (first === undefined) return "";
  const command = `cp ${shellQuote(join(liveDir, first))} ${shellQuote(join(paths.dir, first))}`;
  return `Somebody changed ${stuck.slice(0, MAX_STUCK).join(", ")} on the live site as well, so a deploy leaves that as it is there. To bring your change, take over the live version (\`${command}\` with exec), and make the change in it again.`;
}

/** Tells the agent whether a call worked in the copy or on the live site. A command may have done more than its text shows. */
function whereItWorked(name: string, { liveDir }: Staged, { site, does }: Call): string {
  if (site === "live") {
    return `This is the live site itself: the staging copy of ${liveDir} has no part of its own for it.`;
  }
  if (name !== "exec") return `This is the staging copy of ${liveDir}; the live site is unchanged until the user deploys.`;
  const parts = [
    site === "copy" && `This command’s folder is in the staging copy of ${liveDir}.`,
    site === "copy" &&
      does !== undefined &&
      "What it changes there goes live when the user deploys, except for wp-config.php, .git, node_modules and caches: these are never deployed, and write and edit change the live ones. Live databases stay as they are, too. What pages write while they are tried is left out: where the site needs such a file, write it anew afterwards, as it is to begin.",
    does === "changes" && `It may reach the live site in ${liveDir} itself: whatever it changes there is live at once.`,
  ];
  return parts.filter(Boolean).join(" ");
}

export function createStagedAccess(access: ServerAccess, staging: Staging) {
  const { store, context, preview, reach, report } = access;
  const calls = new AsyncLocalStorage<Call>();
  /** Tasks for whose current turn the copy was updated from the live site, and tasks that have shown the copy in the Preview. */
  const [caughtUp, shown] = [new Set<string>(), new Set<string>()];
  const taskOn = async ({ id }: ServerRecord) => `${await access.taskNow()} ${id}`;
  /** Whether live sites on the server get a staging copy before they are changed. */
  const hasCopies = (host: ServerRecord) =>
    access.isGuarded(host) || [host, ...access.sameFiles(host)].some(({ id }) => staging.last(id)?.always);

  /** Converts a path in the copy to the live path, even if the copy has ended. */
  const livePath = (hostId: string, path: string) => {
    const entry = staging.last(hostId);
    return (entry && mapIntoStage(path, entry.paths.dir, entry.liveDir)) ?? path;
  };
  /** Converts the agent's path to the live path: the agent may have read a path of the copy in earlier output. */
  const given = (name: unknown, path: unknown) => (typeof path === "string" ? livePath(store.find(name)?.id ?? "", path) : path);

  /**
   * Returns the path in the copy for a live path. Returns the live path if the copy doesn't contain the file, or only as a link that leads
   * out of the copy.
   */
  async function locate(
    host: ServerRecord,
    session: SshSession,
    path: string,
  ): Promise<{ path: string; site?: "copy" | "live" }> {
    const entry = staging.get(host.id);
    if (!entry) return { path };
    const { liveDir, paths } = entry;
    const files = await filesOf(session);
    let rel = isInsideRemoteDir(path, liveDir) ? relative(liveDir, path) : null;
    if (rel === null) {
      // The path may lead to the live site through a symbolic link.
      const [live, real] = (await files.realPaths(session, [liveDir, path])) ?? [];
      if (!live || !real || !isInsideRemoteDir(real, live)) return { path };
      rel = relative(live, real);
    }
    const staged = join(paths.dir, rel);
    const [copy, real] = isNeverCopied(rel) ? [] : ((await files.realPaths(session, [paths.dir, staged])) ?? []);
    const isWithin = copy && real && isInsideRemoteDir(real, copy) && !isNeverCopied(relative(copy, real));
    const isInCopy = isWithin && (await runScript(session, UNREAD, [staged, join(liveDir, rel), liveDir])).code !== 0;
    Object.assign(calls.getStore() ?? {}, { host, entry, site: isInCopy ? "copy" : "live", name: rel });
    return isInCopy ? { path: staged, site: "copy" } : { path, site: "live" };
  }
  const workspaceIn = (host: ServerRecord) => staging.get(host.id)?.paths.dir ?? "";

  async function target(args: ToolArgs, options?: { folder?: boolean }): Promise<Result<Target>> {
    const made = calls.getStore()?.changesFile ? await protectFile(args) : null;
    if (made?.ok === false) return made;
    const at = await access.target({ ...args, path: given(args.host, args.path) }, options);
    if (!at.ok) return at;
    const { path: file, site } = await locate(at.host, at.session, at.file);
    if (site === "copy" && made) Object.assign(calls.getStore() ?? {}, { writes: [file] });
    const entry = staging.get(at.host.id);
    const isOther = !site && entry && made && (await siteOf(at)) === "other";
    return {
      ...at,
      ...(site && { file, site }),
      ...(site === "copy" && { workspace: workspaceIn(at.host) }),
      ...(isOther ? { instead: waitFor(entry) } : made?.error && { instead: made.error }),
    };
  }

  /** Resolves a command's working directory on the live site, ignoring any copy. */
  const livePlace = (args: ToolArgs) => access.place({ ...args, cwd: given(args.host, args.cwd) });
  async function place(args: ToolArgs) {
    const at = await livePlace(args);
    if (!at.ok || !at.cwd || !staging.get(at.host.id)) return at;
    const reached = await reach(at.host);
    if (!reached.ok) return reached;
    const { path: cwd, site } = await locate(at.host, reached.session, at.cwd);
    return { ...at, ...(site && { cwd, site }), ...(site === "copy" && { workspace: workspaceIn(at.host) }) };
  }

  const homeOf = async (host: ServerRecord, session: SshSession) => {
    const found = await access.homeOf(host, session);
    return found.ok ? found.home : null;
  };

  async function changedBy(host: ServerRecord, session: SshSession, touched: readonly Touched[] | null) {
    const home = await homeOf(host, session);
    if (!home) return "any";
    const realPath = async (folder: string) => (await (await filesOf(session)).realPaths(session, [folder]))?.[0] ?? null;
    const copy = staging.last(host.id);
    // The live folder may be a link to the latest release, and have changed since the copy ended.
    if (copy?.ended) copy.realDir = (await realPath(copy.liveDir)) ?? copy.realDir;
    return affectedSite(touched, {
      known: { home, projectDir: host.defaultDir, sites: sitesOf(host, context.get(host.id)) },
      copy,
      isLive: access.isGuarded(host),
      realPath,
      findSite: async (top, folders) => {
        const found = (await hasShell(session)) ? await runScript(session, FIND_SITE, [top, ...folders]) : null;
        const [root = top, others] = found?.code === 0 ? found.text.split("\n") : [];
        return { root, isOneOfSeveral: others !== undefined };
      },
    });
  }

  /**
   * Returns which live site a command changes, what it writes, and whether it reads from the live site. Null if the command only prints.
   */
  async function reachOf(cwd: string, host: ServerRecord, command: string, session: SshSession) {
    const places = placesUsed(command, cwd);
    if (places?.every(({ use }) => use === "read")) return null;
    const reached = places && (await resolvePlaces(session, places));
    const isRead = ({ use }: { use: string }) => use === "read" || use === "carried";
    const live = staging.get(host.id)?.realDir;
    const written = reached?.filter((one) => !isRead(one)) ?? null;
    return {
      site: await changedBy(host, session, written),
      writes: written?.flatMap(({ use, real }) => (use === "write" ? real : [])) ?? [],
      takesOver: reached?.some((one) => isRead(one) && isInsideRemoteDir(one.real, live)) ?? false,
    };
  }

  /**
   * Resolves a command's working directory. Creates the copy before the first command that changes a live site. Changes that a copy can't
   * take need a prompt. If the command contains the path of the live site, the agent must rewrite it.
   */
  async function placeOf(given: ToolArgs, written: string): Promise<Result<CommandPlace>> {
    const host = store.find(given.host);
    if (!host || !(hasCopies(host) || staging.get(host.id))) {
      const at = await place(given);
      return at.ok ? { ...at, command: written } : at;
    }
    const reached = await reach(host);
    if (!reached.ok) return reached;
    const { session } = reached;
    const home = await homeOf(host, session);
    const [enters = "", entered = ""] = ENTERS.exec(written) ?? [];
    const folder = entered.replace(/^~/, () => home ?? "~");
    // With "ask before changes" on, only approved folders are used here. Otherwise the person would be asked about the whole folder instead
    // of the command.
    const isApart = folder !== "" && (!host.askBeforeChanges || store.workspaceFor(host.id, folder) !== null);
    const command = isApart ? written.slice(enters.length) : written;
    const args = isApart ? { ...given, cwd: folder } : given;
    // The staging copy isn't a Git repository, so Git commands run in the live folder.
    const placed = await (isOnlyGit(command) ? livePlace(args) : place(args));
    if (!placed.ok) return placed;
    let at: CommandPlace & { ok: true } = { ...placed, command };
    // Without a shell, the tool returns its own error.
    if (!home || placesUsed(command, "/")?.length === 0 || !(await hasShell(session))) return at;
    let reaches = await reachOf(at.cwd ?? home, host, command, session);
    if (isSite(reaches?.site) && !staging.get(host.id)) {
      const made = await protect(host, reaches.site);
      if (!made.ok) return access.isGuarded(host) ? { ...at, live: made.error } : made;
      const inCopy = await place(args);
      if (!inCopy.ok) return inCopy;
      at = { ...inCopy, command };
      reaches = await reachOf(at.cwd ?? home, host, command, session);
    }
    if (!reaches) return at;
    const { site, takesOver, writes } = reaches;
    const entry = staging.get(host.id);
    const call = calls.getStore() ?? {};
    if (isSite(site) && entry) {
      const { note = "" } = call;
      return refuse(
        `Nothing was run. The command names the live site by its own path, and changes belong into its staging copy in ${entry.paths.dir}. Run it again with that path in place of ${entry.liveDir}, or with paths that are relative to \`cwd\`. ${note}`.trim(),
      );
    }
    const does = site ? "changes" : takesOver ? "reads" : "own";
    if (entry) {
      const begun = join(entry.paths.root, `begun.${randomUUID()}`);
      Object.assign(call, { host, entry, begun, writes, does });
      // Rename the list only when complete: files missing in it would count as created by the command.
      const first = `find ${shellQuote(`${entry.paths.dir}/`)} -type d -printf './%P/\\0' -o -printf './%P\\0' > ${shellQuote(`${begun}.new`)} 2>/dev/null; mv ${shellQuote(`${begun}.new`)} ${shellQuote(begun)}`;
      at = { ...at, first };
    }
    if (site === "other" && entry) return { ...at, live: "It changes another live site.", instead: waitFor(entry) };
    return site ? { ...at, live: "Velmo can’t tell what it changes, or can’t keep that in a copy of the site." } : at;
  }

  /** Shows the copy in the Preview, or the reason why it can't be shown. */
  function open(host: ServerRecord, copy: { url: string; remotePort: number } | { url: null; previewError: string }) {
    if (copy.url !== null) return preview.open(host, copy.url, { remotePort: copy.remotePort });
    return preview.open(host, staging.get(host.id)?.siteUrl ?? "", null, copy.previewError);
  }
  /** Opens the copy at the page that corresponds to a URL. */
  async function openCopy(host: ServerRecord, address?: string): Promise<Result<{ page: string }>> {
    const copy = await staging.resume(host);
    if (!copy.ok) {
      open(host, { url: null, previewError: copy.error });
      return { ok: false, error: `Staging is on for ${host.name}, but its copy could not be shown: ${copy.error}` };
    }
    const page = address ? samePageAt(copy.url, address) : copy.url;
    const opened = open(host, { ...copy, url: page });
    return opened.ok ? { ok: true, page } : opened;
  }
  /** Shows the copy once per task, replacing any other page of that server in the Preview. */
  async function showToTask(host: ServerRecord) {
    const task = await taskOn(host);
    if (shown.has(task)) return;
    shown.add(task);
    const entry = staging.get(host.id);
    const now = preview.showing(host.id);
    if (now && showsCopy(entry, now)) return;
    const isItsPage = now && entry?.siteUrl && isSameSite(entry.siteUrl, now.url);
    await openCopy(host, isItsPage ? now.url : undefined);
  }

  /** Updates the copy from the live site, once before each turn that works on it. */
  async function catchUp(host: ServerRecord) {
    const task = await taskOn(host);
    if (caughtUp.has(task) || !staging.get(host.id)) return;
    caughtUp.add(task);
    await staging.catchUp(host);
  }

  /** Creates the staging copy of a live site. */
  async function protect(host: ServerRecord, { root, site }: Site): Promise<Result> {
    const started = await staging.start(host, { liveDir: root, siteUrl: site && siteUrlOf(host, site) });
    if (!started.ok) return started;
    const task = await taskOn(host);
    caughtUp.add(task);
    // A parallel call has already created the copy.
    if (started.already) return { ok: true };
    report({ kind: "staging", host, cwd: root, decision: "allowed", decidedBy: "rule" });
    shown.add(task);
    open(host, started);
    const kind =
      host.role === "production"
        ? "a production server"
        : host.askBeforeChanges
          ? "a server set to ask before changes"
          : access.isGuarded(host)
            ? "also set up as a server whose live sites are protected"
            : "a server whose changes the user stages";
    const note = [
      `${host.name} is ${kind}, so its live files are protected: Velmo made a staging copy of ${root}, and this change and the ones after it go to the copy.`,
      started.url === null
        ? `The copy cannot be shown in the Preview (${started.previewError}).`
        : "The Preview now shows the copy, and reloads after each change.",
      "Nothing on the live site changes until the user deploys from the Preview (they review the changed files there first).",
      started.kept && "Earlier changes that were not deployed are still in the copy.",
      started.wordpress &&
        "It is a WordPress site: the copy shares the live database, so do not change posts, options or settings through it (wp-admin, wp commands); those would change the live site at once. Say so if the user asks for such a change.",
      started.closed
        ? `Velmo’s account may not write in ${root}, so this can’t be deployed yet. Tell the user what you changed, and that the account first needs the group of that folder, with the right to write there.`
        : "Tell the user what you changed and that it is ready to review.",
    ];
    Object.assign(calls.getStore() ?? {}, { note: note.filter(Boolean).join(" ") });
    return { ok: true };
  }

  /** Returns the live site that a file belongs to. */
  async function siteOf({ host, session, file }: Target) {
    const [real] = (await (await filesOf(session)).realPaths(session, [file])) ?? [];
    return changedBy(host, session, real ? [{ name: file, real }] : null);
  }

  /** Creates the copy before the first change to a live site. `error`: why the live file itself would be changed, with the person's approval. */
  async function protectFile(args: ToolArgs): Promise<Result<{ error?: string }>> {
    const host = store.find(args.host);
    if (!host || !hasCopies(host) || staging.get(host.id)) return { ok: true };
    const at = await access.target({ ...args, path: given(args.host, args.path) });
    if (!at.ok) return at;
    const site = await siteOf(at);
    const made: Result = isSite(site) ? await protect(host, site) : { ok: true };
    // If the copy couldn't be created, the tool asks the person about the change itself.
    return !made.ok && access.isGuarded(host) ? { ok: true, error: made.error } : made;
  }

  return {
    ...access,
    target,
    placeOf,
    livePlace,
    /** Whether the site of the copy is inside the folder, or contains it. */
    hasCopyOf({ host, cwd }: Place): boolean {
      const entry = staging.get(host.id);
      const folder = cwd ?? entry?.home;
      return (
        entry !== null &&
        [entry.liveDir, entry.realDir].some((dir) => isInsideRemoteDir(dir, folder) || isInsideRemoteDir(folder, dir))
      );
    },
    /** Whether a path is in the copy in use. */
    isStaged: (host: ServerRecord, file: string) => isInsideRemoteDir(file, workspaceIn(host)),
    meant: staging.meant,
    /** Resumes the copy that contains a path, if it is the server's last one. */
    async takeUpAgain(host: ServerRecord, file: string): Promise<boolean> {
      const last = staging.last(host.id);
      if (!last?.ended || !isInsideRemoteDir(file, last.paths.dir)) return false;
      return (await staging.start(host, { liveDir: last.liveDir })).ok;
    },
    livePath,
    // The copy and the live file share one entry: an agent that has read one of them knows both.
    seen: (host: ServerRecord, file: string) => access.seen(host, livePath(host.id, file)),

    /** Shows the copy instead of its live site, at the same page. Returns null if the URL isn't part of that site. */
    async showStaged(host: ServerRecord, address: unknown): Promise<ToolAnswer | null> {
      const entry = staging.get(host.id);
      const asked = textArg(address).trim() ? parsePreviewUrl(address) : null;
      if (!entry || asked?.ok === false) return null;
      const { siteUrl, liveDir } = entry;
      if (asked && !(siteUrl && bareHost(siteUrl) === bareHost(asked.url))) return null;
      const opened = await openCopy(host, asked?.url);
      if (!opened.ok) return fail(opened.error);
      const { page } = opened;
      const folder = `…/${basename(liveDir)}`;
      return {
        text: `Showing the staging copy of ${siteUrl ? new URL(siteUrl).hostname : folder} (${page}) in the Preview: staging is on for ${host.name}, so file changes go to the copy in ${folder}’s staging folder and the live site is unchanged until the user deploys. It reloads by itself after write or edit.`,
      };
    },

    /**
     * Shows the copy for a URL of its live site, or for an earlier localhost URL of the copy: the tunnel's port may have changed. Returns
     * null for other URLs.
     */
    async returnToStaged(host: ServerRecord, address: unknown): Promise<Result | null> {
      const url = textArg(address);
      const entry = staging.get(host.id);
      const wasCopy = !url || (URL.canParse(url) && servesThisComputer(new URL(url).hostname));
      if (!entry || !(wasCopy || (entry.siteUrl && isSameSite(entry.siteUrl, url)))) return null;
      // Errors are shown in the Preview.
      await openCopy(host, url);
      return { ok: true };
    },

    /** The live site may change until the task's next turn, which must update the copy again. */
    turnEnded(task: string) {
      for (const key of caughtUp) if (key.startsWith(`${task} `)) caughtUp.delete(key);
    },

    /**
     * Runs a tool call. Prepares the server and its copy first, and adds to the result whether the call worked in the copy or on the live
     * site.
     */
    guard: (name: string, args: ToolArgs, work: () => Promise<ToolAnswer>): Promise<ToolAnswer> => {
      const call: Call = { changesFile: FILE_TOOLS.has(name) };
      const server = name === "hosts" ? null : store.find(args.host);
      const inCall = async () => {
        // The host key and the files on the server show whether it has a site that needs protection.
        if (server && CHANGING.has(name) && (server.roleUnsaid || !(server.hostKey || access.isGuarded(server)))) {
          const reached = await reach(server);
          if (!reached.ok) return fail(reached.error);
          await access.findRole(server);
        }
        if (server) {
          staging.worksOn(server.id, await access.taskNow());
          await catchUp(server);
        }
        const answer = await work();
        const { host, site, entry, does, note } = call;
        if (!host || !entry) return answer;
        if (call.begun || (call.writes && !answer.isError)) await staging.meant(host, call.writes ?? [], call.begun);
        if (site === "copy" && (FILE_TOOLS.has(name) || does)) await showToTask(host);
        if (site === "copy" && does) preview.changed(host);
        // The command may have copied live files to the copy, so list the changes again.
        if (does === "reads" || does === "changes") await staging.changed(host);
        if (does === "changes") caughtUp.delete(await taskOn(host));
        if (site === "copy" && note && !answer.isError) return { ...answer, text: `${answer.text}\n\n${note}` };
        const stuck = site === "copy" ? staging.stuck(host.id).filter((file) => name === "exec" || file === call.name) : [];
        const where = [whereItWorked(name, entry, call), howToBring(entry, stuck)].filter(Boolean).join(" ");
        return where ? { ...answer, text: `${where}\n${answer.text}` } : answer;
      };
      return calls.run(call, () => (server ? staging.during(server.id, inCall) : inCall()));
    },
  };
}

export type StagedAccess = ReturnType<typeof createStagedAccess>;
