import { randomUUID } from "node:crypto";
import { isRecord } from "../common/is-record.ts";
import { JsonFile } from "../common/json-file.ts";
import { isInsideRemoteDir, isRemoteDir, normalizeRemoteDir } from "./server-folders.ts";
import { ROLES, type ServerRecord, usesPassword, validateProfile } from "./server-profile.ts";
import { isKeyType } from "./ssh/host-keys.ts";

const VERSION = 1;
const FINGERPRINT = /^SHA256:[A-Za-z0-9+/]{43}$/;

type Stored = { version: number; hosts: ServerRecord[] };

const sameName = (a: string, b: string) => a.toLowerCase() === b.toLowerCase();

function readServer(entry: unknown): ServerRecord | null {
  if (!isRecord(entry) || typeof entry.id !== "string" || !ROLES.some((role) => role === entry.role)) return null;
  const text = (value: unknown) => (typeof value === "string" ? value : "");
  const workspaces = Array.isArray(entry.workspaces) ? entry.workspaces.filter(isRemoteDir) : [];
  return {
    ...(entry as ServerRecord),
    name: text(entry.name),
    host: text(entry.host),
    username: text(entry.username),
    port: Number(entry.port) || 22,
    auth: isRecord(entry.auth) ? (entry.auth as ServerRecord["auth"]) : { type: "agent" },
    workspaces,
  };
}

/**
 * The list of the person's servers, stored in one JSON file that is read once. Changes are written synchronously. Returned records are
 * copies.
 */
export class HostStore {
  #file: JsonFile<Stored>;
  #forgetPassword: (id: string) => void;
  #servers: ServerRecord[];

  /** `forgetPassword`: called with the id of each server whose saved password is no longer used, even if none was saved. */
  constructor(file: string, forgetPassword?: (id: string) => void) {
    this.#forgetPassword = (id) => {
      try {
        forgetPassword?.(id);
      } catch (error) {
        console.error("[velmo] could not forget a saved password:", (error as Error).message);
      }
    };
    this.#file = new JsonFile(file, {
      what: "the server list",
      understand: (stored) =>
        isRecord(stored) && stored.version === VERSION && Array.isArray(stored.hosts) ? (stored as Stored) : null,
    });
    const known: unknown[] = this.#file.load()?.hosts ?? [];
    this.#servers = known.map(readServer).filter((server) => server !== null);
    if (this.#servers.length !== known.length) this.#file.keepOld();
  }

  list = (): ServerRecord[] => structuredClone(this.#servers);

  get(id: unknown): ServerRecord | null {
    return structuredClone(this.#byId(id) ?? null);
  }

  /** Finds a server by id, otherwise by name, ignoring case. */
  find(text: unknown): ServerRecord | null {
    const wanted = String(text ?? "").trim();
    return structuredClone(this.#byId(wanted) ?? this.#servers.find(({ name }) => sameName(name, wanted)) ?? null);
  }

  /**
   * Adds a server, or updates the one with this id. Omitted sites and ports stay unchanged. A new address or port resets the host key and
   * the approved folders.
   */
  upsert(id: string | null, input: unknown): { ok: true; host: ServerRecord } | { ok: false; error: string } {
    const checked = validateProfile(input);
    if (!checked.ok) return checked;
    const { previewUrl, sites, tunnelPorts, ...profile } = checked.profile;
    const namesake = this.#servers.find((server) => server.id !== id && sameName(server.name, profile.name));
    if (namesake) return { ok: false, error: `There is already a server called ${namesake.name}.` };
    const old = id ? this.#byId(id) : undefined;
    if (id && !old) return { ok: false, error: "That server is no longer in the list." };

    const stays = old && old.host === profile.host && old.port === profile.port ? old : null;
    // Turning on "ask before changes" revokes the approved folders.
    const asksNow = profile.askBeforeChanges && !old?.askBeforeChanges;
    const workspaces = asksNow ? [] : [...(stays?.workspaces ?? [])];
    if (profile.defaultDir && !workspaces.includes(profile.defaultDir)) workspaces.push(profile.defaultDir);
    const site = previewUrl === undefined ? old?.previewUrl : previewUrl;
    const next: ServerRecord = {
      id: old?.id ?? randomUUID(),
      ...profile,
      ...(site && { previewUrl: site }),
      ...((sites ?? old?.sites) && { sites: sites ?? old?.sites }),
      ...((tunnelPorts ?? old?.tunnelPorts) && { tunnelPorts: tunnelPorts ?? old?.tunnelPorts }),
      hostKey: stays?.hostKey ?? null,
      workspaces,
    };
    const changed = { ...old, ...next };
    if (!site) delete changed.previewUrl;
    if (!profile.roleUnsaid) delete changed.roleUnsaid;
    const servers = old ? this.#servers.map((server) => (server === old ? changed : server)) : [...this.#servers, changed];
    if (!this.#replace(servers)) return { ok: false, error: "The server list could not be written, so nothing was saved." };
    if (!usesPassword(next)) this.#forgetPassword(next.id);
    return { ok: true, host: structuredClone(next) };
  }

  /** Returns false if the server is unknown or the file can't be written. */
  remove(id: unknown): boolean {
    const server = this.#byId(id);
    if (!server) return false;
    if (!this.#replace(this.#servers.filter((item) => item !== server))) return false;
    this.#forgetPassword(server.id);
    return true;
  }

  /** Pins the host key that the person confirmed. The key type is stored too, because a server may have several keys. */
  pinHostKey(id: unknown, fingerprint: unknown, keyType: unknown = null): boolean {
    const server = this.#byId(id);
    if (!server || typeof fingerprint !== "string" || !FINGERPRINT.test(fingerprint)) return false;
    server.hostKey = { fingerprint, pinnedAt: Date.now(), ...(isKeyType(keyType) && { keyType }) };
    this.#save();
    return true;
  }

  approveWorkspace(id: unknown, path: unknown): boolean {
    const server = this.#byId(id);
    if (!server || !isRemoteDir(path)) return false;
    const folder = normalizeRemoteDir(path);
    if (folder === "/") return false;
    if (!server.workspaces.includes(folder)) server.workspaces.push(folder);
    this.#save();
    return true;
  }

  /** Returns the first approved folder that contains the path, or null. */
  workspaceFor(id: unknown, path: unknown): string | null {
    return this.#byId(id)?.workspaces.find((folder) => isInsideRemoteDir(path, folder)) ?? null;
  }

  #byId = (id: unknown) => this.#servers.find((server) => server.id === id);

  /** If the write fails, a pinned host key or approved folder is valid until the application quits. */
  #save = () => this.#file.save({ version: VERSION, hosts: this.#servers });

  /** Replaces the list. Undoes the change if the file can't be written. */
  #replace(servers: ServerRecord[]): boolean {
    const before = this.#servers;
    this.#servers = servers;
    const saved = this.#save();
    if (!saved) this.#servers = before;
    return saved;
  }
}
