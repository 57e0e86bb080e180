/** Resolves the server and folder of a tool call, and checks whether the agent may work there. */

import { dirname, join } from "node:path/posix";
import type { RemotePreviewState, Result } from "../../bridge/records.ts";
import { isSecretFile } from "../../common/looks-secret.ts";
import { refuse } from "../../common/refuse.ts";
import { hideKeyLines, maskSecretValues, scrubSecrets } from "../../common/secret-masks.ts";
import type { ActivityReports } from "../../engine/activity/set-up.ts";
import type { AuditLog } from "../audit-log.ts";
import type { BackupStore } from "../change-backups.ts";
import type { HostStore } from "../hosts.ts";
import type { ServerContext } from "../server-context.ts";
import { isInsideRemoteDir, isRemoteDir, normalizeRemoteDir } from "../server-folders.ts";
import type { ServerRecord } from "../server-profile.ts";
import type { ServerAnswer, ServerQuestion } from "../server-questions.ts";
import type { SshSession } from "../ssh/ssh-session.ts";
import type { Tunnels } from "../ssh/tunnels.ts";
import { createFindRole } from "./find-role.ts";
import { createReadTracker, type TaskOf } from "./read-before-write.ts";
import { confirmInside, filesOf, plainPath, relativeTo, resolveInWorkspace } from "./remote-files.ts";
import { CHANGED_FILE, FOUND_SETTING, type ToolArgs, textArg, textKind } from "./tool-answer.ts";
import { createReports } from "./tool-call-log.ts";

/** The Preview panel of the window in which the agent works. */
export type PreviewPanel = {
  /** Opens a page. If `error` is set, the error is shown instead. */
  open: (host: ServerRecord, url: string, tunnel?: RemotePreviewState["tunnel"], error?: string) => Result;
  close: () => void;
  /** Reloads the page after a file on the server was changed. Returns true if it wasn't reloaded because that would submit a form again. */
  changed: (host: Pick<ServerRecord, "id">) => boolean;
  /** The visible page of a server, or null. */
  showing: (id: string) => Pick<RemotePreviewState, "url" | "tunnel"> | null;
};

export type Collaborators = {
  store: HostStore;
  connections: {
    get: (id: string, options?: { user?: boolean }) => Promise<SshSession>;
    isConnected: (id: string) => boolean;
    /** Passwords in use for a server, which must be masked in all results. */
    secretsFor: (id: string) => string[];
    renew: (id: string) => void;
  };
  audit: Pick<AuditLog, "write">;
  ask: (question: ServerQuestion) => Promise<ServerAnswer>;
  taskOf: TaskOf;
  activity: ActivityReports;
  /** Cached results of the first look at each server. */
  context: ServerContext;
  backups: BackupStore;
  tunnels: Tunnels;
  preview: PreviewPanel;
};

/** Where a command runs. `cwd` null: the folder in which the account's shell starts. */
export type Place = { host: ServerRecord; workspace: string | null; cwd: string | null } & InStaging;
type InStaging = {
  /** Set if the path is in a website with a staging copy. "live": the file is never copied. */
  site?: "copy" | "live";
  /** Why the change isn't made in a staging copy, or what would make the prompt unnecessary. */
  instead?: string;
};
export type Target = InStaging & {
  host: ServerRecord;
  /** Base folder of relative paths. */
  workspace: string;
  file: string;
  /** The path for messages. */
  rel: string;
  session: SshSession;
};

/** Returns why the person must be asked before the agent reads or changes a file, or null. */
export function fileQuestion(kind: "read" | "write", rel: string): string | null {
  const path = `/${rel}`;
  if (isSecretFile(path) || /\/\.ssh(?:\/|$)/.test(path)) return `${rel} looks like a secret (keys, passwords, .env).`;
  if (!/\/\.git(?:\/|$)/.test(path)) return null;
  return kind === "read"
    ? `${rel} is inside .git, where credentials can live.`
    : `${rel} is inside .git: changing it can change what git runs.`;
}

/**
 * Returns why the person must be asked before the agent reads a file, or null. All ways of reading use this check, for the path as written
 * and for the resolved one.
 */
export const readQuestion = (...paths: { folder: string; file: string }[]): string | null =>
  paths.map(({ folder, file }) => fileQuestion("read", relativeTo(folder, file))).find(Boolean) ?? null;

export function createServerAccess({ audit, ...given }: Collaborators) {
  const { store, connections, ask, activity } = given;
  const report = createReports(audit, activity);
  const homes = new Map<string, string>();
  const seenFiles = createReadTracker(given.taskOf);

  /** Masks secrets in text from a server. */
  const clean = (host: ServerRecord, text: string, kind?: Parameters<typeof maskSecretValues>[1]): string =>
    maskSecretValues(scrubSecrets(text, connections.secretsFor(host.id)), kind);

  /** Like `clean`, for search results and diffs: each line is masked by the rules of its file's type. */
  const cleanFound = (host: ServerRecord, text: string, kind?: Parameters<typeof maskSecretValues>[1]): string =>
    hideKeyLines(clean(host, text, kind))
      .replace(CHANGED_FILE, (part, name) => maskSecretValues(part, textKind(name.replace(/"$/, ""))))
      .replace(FOUND_SETTING, (_line, from, rest) => from + maskSecretValues(rest, "configuration"));

  function usableHost(name: unknown): Result<{ host: ServerRecord }> {
    const host = store.find(name);
    if (host) return { ok: true, host };
    const names = store.list().map((server) => server.name);
    if (!names.length) return refuse("The user has not set up any servers in Velmo yet. Ask them to add one (Servers).");
    return refuse(`There is no server called “${name ?? ""}”. The servers are: ${names.join(", ")}.`);
  }

  async function reach(host: ServerRecord): Promise<Result<{ session: SshSession }>> {
    try {
      return { ok: true, session: await connections.get(host.id) };
    } catch (error) {
      return refuse(`Could not reach ${host.name}: ${(error as Error).message}`);
    }
  }

  /** Returns the account's home folder. Cached only if the server reported it: a guess would send later changes to a wrong folder. */
  async function homeOf(host: ServerRecord, session: SshSession): Promise<Result<{ home: string }>> {
    // The cache key includes the account, since each has its own home.
    const key = `${host.id} ${host.username}@${host.host}:${host.port}`;
    const known = homes.get(key);
    if (known) return { ok: true, home: known };
    const unreachable = (why: string) => refuse(`Could not reach ${host.name}: ${why}`);
    try {
      const found = await (await filesOf(session)).homeFolder(session);
      const home = found && normalizeRemoteDir(found);
      if (!isRemoteDir(home)) return unreachable("it did not say where the account’s home folder is.");
      homes.set(key, home);
      return { ok: true, home };
    } catch (error) {
      return unreachable((error as Error).message);
    }
  }

  /** Returns the approved folder that contains `cwd`. Asks the person to approve a new one. */
  async function approve(host: ServerRecord, cwd: string): Promise<Result<{ workspace: string }>> {
    const approved = store.workspaceFor(host.id, cwd);
    if (approved) return { ok: true, workspace: approved };
    const yes = (await ask({ kind: "folder", host, cwd })) === "yes";
    report({ kind: "folder", host, cwd, decision: yes ? "approved" : "refused", decidedBy: "user" });
    if (yes && store.approveWorkspace(host.id, cwd)) return { ok: true, workspace: cwd };
    return refuse(`The user did not approve ${cwd} on ${host.name}. Work in an approved folder, or ask the user.`);
  }

  /** Resolves the server and working directory of a command. */
  async function place({ host: name, cwd }: ToolArgs): Promise<Result<Place>> {
    const found = usableHost(name);
    if (!found.ok) return found;
    const { host } = found;
    const given = textArg(cwd).trim() && normalizeRemoteDir(textArg(cwd));
    const folder = given || host.defaultDir;
    if (!host.askBeforeChanges) {
      if (given && !isRemoteDir(given)) return refuse("cwd must be an absolute folder (without ..).");
      return { ok: true, host, workspace: folder, cwd: folder };
    }
    if (!folder) return refuse(`${host.name} has no project folder set. Pass \`cwd\` with an absolute folder on it.`);
    if (!isRemoteDir(folder) || folder === "/") return refuse("cwd must be an absolute folder (not / and without ..).");
    const approved = await approve(host, folder);
    return approved.ok ? { ok: true, host, workspace: approved.workspace, cwd: folder } : approved;
  }

  /** Resolves the server and path of a file tool. `folder`: without a path, the project folder is used. */
  async function target({ host: name, path }: ToolArgs, { folder = false } = {}): Promise<Result<Target>> {
    const found = usableHost(name);
    if (!found.ok) return found;
    const { host } = found;
    const given = textArg(path);
    if (!given && !folder) return refuse("Give the path of the file.");
    return host.askBeforeChanges ? fencedTarget(host, given, folder) : openTarget(host, given);
  }

  /** Expands a leading "~" to the account's home. */
  async function fromHome(host: ServerRecord, session: SshSession, path: string): Promise<Result<{ path: string }>> {
    if (!/^~(?:\/|$)/.test(path)) return { ok: true, path };
    const found = await homeOf(host, session);
    return found.ok ? { ok: true, path: join(found.home, path.slice(1)) } : found;
  }

  async function openTarget(host: ServerRecord, given: string): Promise<Result<Target>> {
    const reached = await reach(host);
    if (!reached.ok) return reached;
    const { session } = reached;
    const base = host.defaultDir ? { ok: true as const, home: host.defaultDir } : await homeOf(host, session);
    if (!base.ok) return base;
    const named = await fromHome(host, session, given);
    if (!named.ok) return named;
    const workspace = base.home;
    const written = named.path.startsWith("/") ? named.path : join(workspace, named.path);
    const file = plainPath(written);
    if (!isRemoteDir(file)) return refuse(`${written} is not a path Velmo Code can use.`);
    const rel = isInsideRemoteDir(file, workspace) ? relativeTo(workspace, file) : file;
    return { ok: true, host, workspace, file, rel, session };
  }

  async function fencedTarget(host: ServerRecord, given: string, folder: boolean): Promise<Result<Target>> {
    let path = given;
    if (/^~(?:\/|$)/.test(given)) {
      const reached = await reach(host);
      const named = reached.ok ? await fromHome(host, reached.session, given) : reached;
      if (!named.ok) return named;
      path = named.path;
    }
    if (!path.startsWith("/")) {
      if (!host.defaultDir) return refuse(`${host.name} has no project folder set: give an absolute path.`);
      path = join(host.defaultDir, path);
    }
    const file = plainPath(path);
    const around = folder ? file : dirname(file);
    const unusable = !isRemoteDir(file) || file === "/" || (around === "/" && !store.workspaceFor(host.id, file));
    if (unusable) return refuse(`${path} is not a path Velmo Code can use.`);
    const approved = store.workspaceFor(host.id, file);
    const allowed = approved ? { ok: true as const, workspace: approved } : await approve(host, around);
    if (!allowed.ok) return allowed;
    const { workspace } = allowed;
    if (!resolveInWorkspace(workspace, file)) return refuse(`${file} is outside the approved folder ${workspace}.`);
    const reached = await reach(host);
    if (!reached.ok) return reached;
    const inside = await confirmInside(reached.session, workspace, file);
    if (!inside.ok) return inside;
    return { ok: true, host, workspace, file, rel: relativeTo(workspace, file), session: reached.session };
  }

  /** Returns other saved servers that are the same machine, by address or host key, and whose files this account can change. */
  function sameFiles({ id, host, port, username }: ServerRecord): ServerRecord[] {
    const key = store.get(id)?.hostKey?.fingerprint;
    return store
      .list()
      .filter(
        (other) =>
          other.id !== id &&
          ((other.host === host && other.port === port) || (key && other.hostKey?.fingerprint === key)) &&
          (username === other.username || username === "root"),
      );
  }

  /**
   * Whether changes need protection, because the server or another entry for the same machine is in production or has "ask before changes"
   * on.
   */
  const isGuarded = (host: ServerRecord): boolean =>
    [host, ...sameFiles(host)].some(({ askBeforeChanges, role }) => askBeforeChanges || role === "production");

  return {
    inCall: seenFiles.during,
    taskNow: seenFiles.task,
    sameFiles,
    isGuarded,
    findRole: createFindRole({ store, connections, isGuarded }),
    /** Tracks which version of a file the agent has read. */
    seen: (host: ServerRecord, file: string) => seenFiles.file(`${host.id} ${file}`),
    ...given,
    report,
    clean,
    cleanFound,
    usableHost,
    reach,
    homeOf,
    place,
    target,
  };
}

export type ServerAccess = ReturnType<typeof createServerAccess>;
