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
 * The servers that the person set up, in one small file that is read once. Every change is on disk when its call returns;
 * every record handed out is a copy.
 */
export class HostStore {
  #file: JsonFile<Stored>;
  #forgetPassword: (id: string) => void;
  #servers: ServerRecord[];

  /** `forgetPassword` is told of each server whose remembered password has no use any more; nothing may be remembered. */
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

  /** The server with this id, else the one with this name in any case. */
  find(text: unknown): ServerRecord | null {
    const wanted = String(text ?? "").trim();
    return structuredClone(this.#byId(wanted) ?? this.#servers.find(({ name }) => sameName(name, wanted)) ?? null);
  }

  /**
   * Adds a server, or changes the one with this id. What the input leaves out of sites and ports stays as it was; a server
   * that moves to another address or port loses its confirmed identity and its approved folders.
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
    // Whoever wants to be asked from now on decides about each folder anew.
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

  /** Whether it is gone from the list, and from the disk. */
  remove(id: unknown): boolean {
    const server = this.#byId(id);
    if (!server) return false;
    if (!this.#replace(this.#servers.filter((item) => item !== server))) return false;
    this.#forgetPassword(server.id);
    return true;
  }

  /** Keeps the identity that the person confirmed. The key's type goes with it, since a server may have several keys. */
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

  /** The approved folder that a path lies in, the one approved first, or null. */
  workspaceFor(id: unknown, path: unknown): string | null {
    return this.#byId(id)?.workspaces.find((folder) => isInsideRemoteDir(path, folder)) ?? null;
  }

  #byId = (id: unknown) => this.#servers.find((server) => server.id === id);

  /** A confirmed identity or folder that can't be written holds for this run. */
  #save = () => this.#file.save({ version: VERSION, hosts: this.#servers });

  /** What the person saves or removes themselves is done only when it is on disk. */
  #replace(servers: ServerRecord[]): boolean {
    const before = this.#servers;
    this.#servers = servers;
    const saved = this.#save();
    if (!saved) this.#servers = before;
    return saved;
  }
}
