/**
 * Sends what the agent does in a live site to the site's staging copy. On a server that asks first, or is in production, the first
 * change of a site makes the copy.
 */

import { AsyncLocalStorage } from "node:async_hooks";
import { basename, join, relative } from "node:path/posix";
import type { Result } from "../../bridge/records.ts";
import { servesThisComputer } from "../../common/loopback.ts";
import { type Answer, fail, type ToolArgs, textArg } from "../agent-tools/answers.ts";
import { addressOf, sitesOf } from "../agent-tools/known-sites.ts";
import { filesOf } from "../agent-tools/remote-files.ts";
import type { Place, ServerAccess } from "../agent-tools/server-access.ts";
import { runScript } from "../agent-tools/shell-script.ts";
import { FILE_TOOLS } from "../agent-tools/tool-table.ts";
import { isInsideRemoteDir } from "../server-folders.ts";
import type { ServerRecord } from "../server-profile.ts";
import { isSameSite, parsePreviewUrl } from "../site-address.ts";
import type { SshSession } from "../ssh/ssh-session.ts";
import { placesUsed, reachOf } from "./command-reach.ts";
import { samePageAt } from "./page-in-copy.ts";
import { isNeverCopied, mapIntoStage, stagingRootFor } from "./site-folders.ts";
import type { Staging } from "./staging.ts";
import type { Staged } from "./staging-store.ts";

/** Where a tool call came to work while a copy is in use. */
type Call = {
  host?: ServerRecord;
  site?: "copy" | "live";
  entry?: Staged;
  /** What a command may do to the live site; undefined when it only prints. */
  live?: "changes" | "reads" | null;
};
type Protection = { note?: string; refused?: Answer };

/** Whether the copy $1 lacks what this account may not read of the live site, as $2: it would seem not to be there. */
const UNREAD = `[ ! -e "$1" ] && [ ! -L "$1" ] || exit 1
up=$2
while [ "$up" ] && [ ! -e "$up" ]; do up=\${up%/*}; done
if [ -d "$up/" ]; then [ ! -x "$up/" ]; else [ ! -r "$up" ]; fi`;

const bareHost = (url: string) => new URL(url).hostname.toLowerCase().replace(/^www\./, "");

/** What the agent has to know of a call's place, before its answer. A command may have done more than its text says. */
function whereItWorked(name: string, { liveDir }: Staged, { site, live }: Call): string {
  if (site === "live") {
    return `This is the live site itself: the staging copy of ${liveDir} has no part of its own for it.`;
  }
  if (name !== "exec") return `This is the staging copy of ${liveDir}; the live site is unchanged until the user deploys.`;
  const parts = [
    site === "copy" && `This command’s folder is in the staging copy of ${liveDir}.`,
    site === "copy" &&
      live !== undefined &&
      "What it changes there goes live when the user deploys, except for wp-config.php, .git, node_modules and caches: these are never deployed, and write and edit change the live ones. Live databases stay as they are, too.",
    live === "changes" && `It may reach the live site in ${liveDir} itself: whatever it changes there is live at once.`,
  ];
  return parts.filter(Boolean).join(" ");
}

export function createStagedAccess(access: ServerAccess, staging: Staging) {
  const { store, context, preview, reach, report } = access;
  const calls = new AsyncLocalStorage<Call>();
  /** The servers whose copy was put into the Preview in this run. */
  const shown = new Set<string>();

  /** The live path of a place in the copy. */
  const livePath = (hostId: string, path: string) => {
    const entry = staging.get(hostId);
    return (entry && mapIntoStage(path, entry.paths.dir, entry.liveDir)) ?? path;
  };
  /** The agent may name a place in the copy, which it has read somewhere. */
  const given = (name: unknown, path: unknown) => (typeof path === "string" ? livePath(store.find(name)?.id ?? "", path) : path);

  /** The path to work on instead of a live one. What the copy lacks, and what its links lead out to, is the live site itself. */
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
      // A link may be another way into it.
      const [live, real] = (await files.realPaths(session, [liveDir, path])) ?? [];
      if (!live || !real || !isInsideRemoteDir(real, live)) return { path };
      rel = relative(live, real);
    }
    const staged = join(paths.dir, rel);
    const [copy, real] = isNeverCopied(rel) ? [] : ((await files.realPaths(session, [paths.dir, staged])) ?? []);
    const isWithin = copy && real && isInsideRemoteDir(real, copy) && !isNeverCopied(relative(copy, real));
    const isInCopy = isWithin && (await runScript(session, UNREAD, [staged, join(liveDir, rel)])).code !== 0;
    Object.assign(calls.getStore() ?? {}, { host, entry, site: isInCopy ? "copy" : "live" });
    return isInCopy ? { path: staged, site: "copy" } : { path, site: "live" };
  }
  const workspaceIn = (host: ServerRecord) => staging.get(host.id)?.paths.dir ?? "";

  async function target(args: ToolArgs, options?: { folder?: boolean }) {
    const at = await access.target({ ...args, path: given(args.host, args.path) }, options);
    if (!at.ok) return at;
    const { path: file, site } = await locate(at.host, at.session, at.file);
    return { ...at, ...(site && { file, site }), ...(site === "copy" && { workspace: workspaceIn(at.host) }) };
  }

  async function place(args: ToolArgs) {
    const at = await access.place({ ...args, cwd: given(args.host, args.cwd) });
    if (!at.ok || !at.cwd || !staging.get(at.host.id)) return at;
    const reached = await reach(at.host);
    if (!reached.ok) return reached;
    const { path: cwd, site } = await locate(at.host, reached.session, at.cwd);
    return { ...at, ...(site && { cwd, site }), ...(site === "copy" && { workspace: workspaceIn(at.host) }) };
  }

  /** Why the person is asked about a command while the live site is protected; null when it leaves that as it is. */
  async function touchesLiveSite({ host, cwd }: Place, command: string): Promise<string | null> {
    const entry = staging.get(host.id);
    const places = entry && placesUsed(command, cwd ?? entry.home);
    if (!entry || places?.length === 0) return null;
    const reached = await reach(host);
    const live = reached.ok ? await reachOf(reached.session, places, entry) : "changes";
    Object.assign(calls.getStore() ?? {}, { host, entry, live });
    return live === "changes" ? `It may change the live site in ${entry.liveDir}, which a staging copy protects.` : null;
  }
  /** Whether the live site lies in the folder that a call is about. */
  function isAroundLiveSite({ host, cwd }: Place) {
    const entry = staging.get(host.id);
    return entry !== null && [entry.liveDir, entry.realDir].some((dir) => isInsideRemoteDir(dir, cwd ?? entry.home));
  }

  /** Shows the copy, or why it can't be seen, beside the buttons that belong to it. */
  function open(host: ServerRecord, copy: { url: string; remotePort: number } | { url: null; previewError: string }) {
    shown.add(host.id);
    if (copy.url !== null) return preview.open(host, copy.url, { remotePort: copy.remotePort });
    return preview.open(host, staging.get(host.id)?.siteUrl ?? "", null, copy.previewError);
  }
  /** Opens the copy at the same page as an address. */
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
  async function showAgain(host: ServerRecord) {
    if (shown.has(host.id) || preview.showing(host.id)) return;
    const copy = await staging.resume(host);
    open(host, copy.ok ? copy : { url: null, previewError: copy.error });
  }

  async function protectLive(args: ToolArgs): Promise<Protection> {
    const host = store.find(args.host);
    if (!host || !(host.askBeforeChanges || host.role === "production") || staging.get(host.id)) return {};
    const at = await access.target(args);
    if (!at.ok) return { refused: fail(at.error) };
    const home = await access.homeOf(host, at.session);
    if (!home.ok) return {};
    const known = { home: home.home, projectDir: host.defaultDir, sites: sitesOf(host, context.get(host.id)) };
    const found = stagingRootFor(at.file, known);
    if (!found || isNeverCopied(relative(found.root, at.file))) return {};
    const { root } = found;
    // A server's only site is the one that its web folder holds.
    const site = found.site ?? (known.sites.length === 1 ? known.sites[0] : null);
    const started = await staging.start(host, { liveDir: root, siteUrl: site && addressOf(host, site) });
    // Without a copy, the person is asked about the change itself.
    if (!started.ok || started.already) return {};
    report({ kind: "staging", host, cwd: root, decision: "allowed", decidedBy: "rule" });
    open(host, started);
    const kind = host.role === "production" ? "a production server" : "a server set to ask before changes";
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
    return { note: note.filter(Boolean).join(" ") };
  }

  return {
    ...access,
    target,
    place,
    touchesLiveSite,
    isAroundLiveSite,
    /** Whether a path lies in the copy that is in use. */
    isStaged: (host: ServerRecord, file: string) => isInsideRemoteDir(file, workspaceIn(host)),
    livePath,
    // What the agent has read of the live file, it knows of the copy's as well.
    seen: (host: ServerRecord, file: string) => access.seen(host, livePath(host.id, file)),

    /** Shows the copy in place of its live site, at the same page. Null when the address isn't that site's. */
    async showStaged(host: ServerRecord, address: unknown): Promise<Answer | null> {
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
     * Shows the copy at a page of its live site, or where it was shown before, by its address of then: the tunnel may lead through
     * another port now. Null for any other page.
     */
    async returnToStaged(host: ServerRecord, address: unknown): Promise<Result | null> {
      const url = textArg(address);
      const entry = staging.get(host.id);
      const wasCopy = !url || (URL.canParse(url) && servesThisComputer(new URL(url).hostname));
      if (!entry || !(wasCopy || (entry.siteUrl && isSameSite(entry.siteUrl, url)))) return null;
      // What stands in the way is shown in its place.
      await openCopy(host, url);
      return { ok: true };
    },

    /** Runs a tool, after the copy was made that its change may need, and has the answer say which of the two it was about. */
    guard: (name: string, args: ToolArgs, work: () => Promise<Answer>): Promise<Answer> => {
      const call: Call = {};
      return calls.run(call, async () => {
        const { note, refused } = FILE_TOOLS.has(name) ? await protectLive(args) : {};
        if (refused) return refused;
        const answer = await work();
        const { host, site, entry } = call;
        if (!host || !entry) return answer;
        if (site === "copy" && FILE_TOOLS.has(name)) await showAgain(host);
        // It may have taken live files over into the copy: changes are measured by those from here on.
        if (call.live) await staging.changed(host);
        if (site === "copy" && note && !answer.isError) return { ...answer, text: `${answer.text}\n\n${note}` };
        const where = whereItWorked(name, entry, call);
        return where ? { ...answer, text: `${where}\n${answer.text}` } : answer;
      });
    },
  };
}

export type StagedAccess = ReturnType<typeof createStagedAccess>;
