/** The tool `connect`: connects to a server that the person named in a task. */
import { homedir } from "node:os";
import { basename, isAbsolute, join } from "node:path";
import { isFile } from "../../common/file-stats.ts";
import { isRemoteDir, normalizeRemoteDir } from "../server-folders.ts";
import {
  freeName,
  ROLES,
  type Role,
  type ServerAuth,
  type ServerRecord,
  serverLabel,
  serverPlace,
  validateProfile,
} from "../server-profile.ts";
import type { ResolvedConfig } from "../ssh/ssh-config.ts";
import { parseSshTarget, type SshTarget } from "../ssh/ssh-target.ts";
import type { Looks } from "./first-look.ts";
import type { ServerAccess } from "./server-access.ts";
import { hasShell, runScript } from "./shell-script.ts";
import type { SitePreview } from "./site-preview.ts";
import { fail, type ToolAnswer, type ToolArgs, textArg, UNTRUSTED } from "./tool-answer.ts";

export type ReadSshConfig = () => ((name: string) => ResolvedConfig | null) | null;

const NO_SERVER =
  "No server could be read from that. Ask the user for it as user@host (and the port, if it is not 22), for example `ssh -p 2222 me@203.0.113.7`. Do not guess, and do not ask for a password.";
const REFUSED =
  "The user did not allow connecting to that server, so nothing was saved or connected. Do not retry; ask them what they would like instead.";
const NEXT_STEPS =
  "Next, without waiting to be asked: work out from this what the project is and how it is built and run (read its README, manifest and configuration; never print secrets), then do what the user asked, step by step. Check your work as you go (run its tests or build, load the page or call the endpoint, read the logs), fix what fails, and finish with a report: what you found, what you changed (files and commands), how you checked it and the results, and anything still open.";

/** Expands `~` and `%USERPROFILE%` in the path of a key file. */
const expandHome = (path: string, home = homedir()): string =>
  path.replace(/%USERPROFILE%/gi, () => home).replace(/^~(?=$|[/\\])[/\\]?(.*)$/s, (_all, rest: string) => join(home, rest));

/** Returns the role that the person gave for a server, or null. */
function readRole(role: unknown): Role | null {
  if (role === "development") return "dev";
  return ROLES.find((one) => one === role) ?? null;
}

/** Until the role is detected, the server is treated as production, the stricter role. */
const UNSAID = { role: "production", roleUnsaid: true } as const;

/** The named key first, then the methods of the `ssh` command: the agent may hold the same key already unlocked. */
const signInWith = (keyPath: string | null): ServerAuth => {
  if (!keyPath) return { type: "auto" };
  // Type "key" makes the validation report a relative path as an error.
  return { type: isAbsolute(keyPath) ? "auto" : "key", keyPath };
};

type Collaborators = ServerAccess &
  Pick<Looks, "lookAround"> &
  Pick<SitePreview, "showPreview" | "openSiteOnConnect"> & { sshConfig: ReadSshConfig };

export function createConnect(access: Collaborators) {
  const { store, connections, ask, activity, findRole, report, sshConfig, lookAround, showPreview, openSiteOnConnect } = access;

  /** Connects and returns a summary of the server for the agent. Throws if the server can't be reached. */
  async function connectedSummary(host: ServerRecord): Promise<string> {
    const { name, username, role, defaultDir } = host;
    const session = await connections.get(host.id).catch((error: Error) => {
      activity.connection({ host, ok: false, detail: error.message });
      throw error;
    });
    activity.connection({ host, ok: true, detail: serverPlace(host) });
    if (!(await hasShell(session))) {
      return `Connected to ${serverLabel(host)}; it is set up as ${role}. This account has file access only (SFTP): commands cannot run on it, so there is no first look and no exec, search or git here. Use list, read, write and edit to work on its files, and say so if the user asked for something that needs commands. Use it by the name “${name}”.`;
    }
    const { text } = await runScript(session, "whoami; uname -sr", [], { timeoutMs: 20_000 });
    const [who = "", system = ""] = text.trim().split("\n");
    // This text comes before the `UNTRUSTED` marker. Accept only short tokens, so that a server can't inject a prompt.
    const user = /^[A-Za-z_][\w.-]{0,31}$/.test(who) ? who : username;
    const on = /^\w{1,20} [\w.+~-]{1,60}$/.test(system) ? ` on ${system}` : "";
    const folder = defaultDir
      ? `Its project folder is ${defaultDir}.`
      : "It has no project folder: commands start in the account’s home, and paths can be absolute.";
    const head = `Connected to ${serverLabel(host)} as ${user}${on}; it is set up as ${role}. ${folder} Use it by the name “${name}”.`;
    if (host.askBeforeChanges) {
      const site = await openSiteOnConnect(host);
      return site ? `${head}\n\n${site}` : head;
    }

    const look = await lookAround(host, session);
    const site = await openSiteOnConnect(host);
    const intro = `First look at ${name}, taken by Velmo just now (read-only). ${UNTRUSTED}`;
    return [head, "", intro, look.text, "", ...(site ? [site, ""] : []), NEXT_STEPS].join("\n");
  }

  /** Shows the requested page, and returns the result as text. */
  async function previewNote(host: ServerRecord, { preview_url: url }: ToolArgs): Promise<string> {
    if (!textArg(url).trim()) return "";
    const { text, isError } = await showPreview(host, url);
    return `\n\n${isError ? "The page was not shown: " : ""}${text}`;
  }

  /** Adds the key and project folder from the person's message to the saved server. */
  function adopt(saved: ServerRecord, { keyPath }: Pick<SshTarget, "keyPath">, projectFolder: unknown): ServerRecord {
    let host = saved;
    const key = keyPath ? expandHome(keyPath) : "";
    const hasKey = "keyPath" in saved.auth && Boolean(saved.auth.keyPath);
    if (!hasKey && isAbsolute(key) && isFile(key)) {
      const changed = store.upsert(saved.id, { ...saved, auth: signInWith(key) });
      if (changed.ok) {
        host = changed.host;
        connections.renew(saved.id);
      }
    }
    const folder = normalizeRemoteDir(textArg(projectFolder).trim());
    // With "ask before changes" on, the person must approve folders.
    if (isRemoteDir(folder) && folder !== host.defaultDir && !host.askBeforeChanges) {
      const changed = store.upsert(host.id, { ...host, defaultDir: folder });
      if (changed.ok) host = changed.host;
    }
    return host;
  }

  /** Replaces the password sign-in by the key, once the key has worked. */
  async function dropPassword({ id, auth }: ServerRecord): Promise<string> {
    const { key } = await connections.get(id);
    const keyPath = "keyPath" in auth && auth.keyPath;
    if (!keyPath || !key || !("path" in key) || key.path !== keyPath) return "";
    if (!store.upsert(id, { ...store.get(id), auth: { type: "key", keyPath } }).ok) return "";
    return ` It signed in with a password until now; from now on it signs in with the key ${basename(keyPath)} only, and no password is asked for.`;
  }

  async function again(saved: ServerRecord, args: ToolArgs, target: Pick<SshTarget, "keyPath"> = {}): Promise<ToolAnswer> {
    const host = adopt(saved, target, args.project_folder);
    const opening = ({ role }: ServerRecord) =>
      `${serverLabel(host)} is already set up (${role}). Use it by that name with the other server tools.`;
    try {
      const known = await findRole(host);
      const summary = await connectedSummary(known);
      const switched = saved.auth.type === "password" ? await dropPassword(known) : "";
      return { text: `${opening(known)}${switched}\n\n${summary}${await previewNote(known, args)}` };
    } catch (error) {
      return fail(`${opening(host)} But it could not be reached: ${(error as Error).message}`);
    }
  }

  /** Servers that this tool added but couldn't reach, with the port of that attempt. */
  const failedPorts = new Map<string, number>();
  /** The port of the person's saved server. Undefined if the account has several there, or none. */
  function findPort(username: string, host: string): number | undefined {
    const [saved, ...others] = store.list().filter((one) => one.host === host && one.username === username);
    return others.length ? undefined : saved?.port;
  }

  return async function connect(args: ToolArgs): Promise<ToolAnswer> {
    const named = store.find(args.connection);
    if (named) return again(named, args);
    const target = parseSshTarget(textArg(args.connection), {
      resolve: sshConfig() ?? undefined,
      fileExists: (path) => isFile(expandHome(path)),
      findPort,
    });
    if (!target) {
      const names = store.list().map(({ name }) => name);
      return fail(
        names.length ? `${NO_SERVER} If they mean a server that is set up, use its name: ${names.join(", ")}.` : NO_SERVER,
      );
    }
    const { username, host, port, keyPath, jump, alias } = target;
    if (jump) {
      return fail(
        `That connection goes through a jump host (${jump}), which Velmo cannot use yet. Ask the user for the server's own address (reachable from this computer), or to set it up in Servers.`,
      );
    }
    const accounts = store.list().filter((one) => one.host === host && one.username === username);
    const saved = accounts.find((one) => one.port === port);
    if (saved) return again(saved, args, target);
    // After a failed attempt, the person probably corrects the port. Servers that the person added or reached since are left alone.
    const unreached = accounts.find((one) => !one.hostKey && failedPorts.get(one.id) === one.port);

    const others = store.list().filter(({ id }) => id !== unreached?.id);
    const name = freeName(textArg(args.name).trim() || unreached?.name || alias || host, others);
    const said = readRole(args.role);
    const role = said ? { role: said } : UNSAID;
    const folder = textArg(args.project_folder).trim() || unreached?.defaultDir || null;
    const auth = (!keyPath && unreached?.auth) || signInWith(keyPath ? expandHome(keyPath) : null);
    const profile = { ...role, ...unreached, name, host, port, username, auth, defaultDir: folder };
    const unsaved = (error: string) => fail(`The server could not be saved: ${error}`);
    // Validate first: don't ask the person about a server that can't be saved.
    const checked = validateProfile(profile);
    if (!checked.ok) return unsaved(checked.error);
    const candidate = {
      name,
      username,
      host,
      port,
      role: profile.role,
      ...(profile.roleUnsaid && { roleUnsaid: true as const }),
      signIn: keyPath ? ("key" as const) : ("auto" as const),
    };
    const answer = await ask({ kind: "connect", host: { ...candidate, ...(alias && { alias }) }, folder });
    if (answer === "no") {
      const reason = "not allowed";
      report({ kind: "connect", host: { id: "-", name, role: candidate.role }, decision: "refused", decidedBy: "user", reason });
      return fail(REFUSED);
    }
    // Without a prompt, the role comes only from the agent. Ignore it: a wrong one would remove the protection of a live site.
    const added = store.upsert(unreached?.id ?? null, { ...profile, ...(answer === "unasked" && !unreached && UNSAID) });
    if (!added.ok) return unsaved(added.error);
    report({ kind: "connect", host: added.host, decision: "allowed", decidedBy: "user" });
    try {
      const server = await findRole(added.host);
      return { text: (await connectedSummary(server)) + (await previewNote(server, args)) };
    } catch (error) {
      const { message } = error as Error;
      failedPorts.set(added.host.id, port);
      return fail(`${name} was saved, but could not be reached: ${message} The user can try again from Servers, or ask you to.`);
    }
  };
}
