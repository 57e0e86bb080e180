/** What a saved server is, and which servers may be saved. */

import { isAbsolute } from "node:path";
import { isRecord } from "../common/is-record.ts";
import { refuse } from "../common/refuse.ts";
import { isRemoteDir, normalizeRemoteDir } from "./server-folders.ts";
import { parsePreviewUrl } from "./site-address.ts";

/** What a server is for. In production, its live sites are changed in a copy. */
export const ROLES = ["dev", "staging", "production"] as const;
export type Role = (typeof ROLES)[number];

export type ServerAuth =
  | { type: "key"; keyPath: string }
  /** Asked for in a window of the shell's own. Records of earlier versions may name a key as well, which then counts. */
  | { type: "password"; keyPath?: string }
  /**
   * As the `ssh` command signs in: the named key, the agent, the default keys, a password if the server asks. `formerKey` is the one
   * that signed in until now, while the named key has yet to show that it does.
   */
  | { type: "auto"; keyPath?: string; formerKey?: string }
  | { type: "agent" };

export type HostKey = { fingerprint: string; pinnedAt: number; keyType?: string };

/** A server that the person set up. It holds no secret: a key is named by its path. */
export type ServerRecord = {
  id: string;
  name: string;
  host: string;
  port: number;
  username: string;
  role: Role;
  /** Nobody has said the role yet: it is found out at the first use. */
  roleUnsaid?: true;
  defaultDir: string | null;
  auth: ServerAuth;
  askBeforeChanges: boolean;
  previewUrl?: string;
  sites?: string[];
  tunnelPorts?: number[];
  /** The server's identity, confirmed by the person at the first connection. */
  hostKey: HostKey | null;
  /** The folders approved on it. */
  workspaces: string[];
};

/** What the person decides about a server. What the input didn't mention is absent; a preview address of null takes it away. */
export type ServerProfile = Omit<ServerRecord, "id" | "hostKey" | "workspaces" | "previewUrl"> & { previewUrl?: string | null };

const LONGEST_NAME = 60;
const LABEL = "[a-z0-9](?:[a-z0-9-]{0,61}[a-z0-9])?";
const HOST_NAME = new RegExp(`^(?=.{1,253}$)${LABEL}(?:\\.${LABEL})*$`);
const IPV6 = /^(?=.*:)[0-9a-f:]+$/;

const asText = (value: unknown) => String(value ?? "").trim();
const isPort = (value: number) => Number.isInteger(value) && value >= 1 && value <= 65_535;
const lastOnes = <Item>(items: Item[], most: number) => [...new Set(items)].slice(-most);

function readAuth(auth: unknown): ServerAuth {
  const { type, keyPath, formerKey } = isRecord(auth) ? auth : {};
  const path = asText(keyPath);
  if (type === "key") return { type, keyPath: path };
  if (type === "password") return { type };
  const former = asText(formerKey);
  if (type === "auto") return isAbsolute(path) ? { type, keyPath: path, ...(former && { formerKey: former }) } : { type };
  return { type: "agent" };
}

function readSites(sites: unknown): string[] {
  const read = (Array.isArray(sites) ? sites : []).map(parsePreviewUrl);
  return lastOnes(
    read.flatMap((site) => (site.ok ? [site.url] : [])),
    20,
  );
}

/** Checks what is to be saved as a server and puts it into its stored form, or says in one sentence what is wrong. */
export function validateProfile(input: unknown): { ok: true; profile: ServerProfile } | { ok: false; error: string } {
  if (!isRecord(input)) return refuse("Nothing to save.");
  const name = asText(input.name);
  if (!/^[\p{L}\p{M}\p{N} ._()-]{1,60}$/u.test(name))
    return refuse("Give the server a short name (letters, numbers, spaces, . _ - ( )).");
  const host = asText(input.host).toLowerCase();
  if (!HOST_NAME.test(host) && !IPV6.test(host))
    return refuse("The address must be a host name or an IP address, without user@ or a port.");
  const port = Number(input.port ?? "") || (asText(input.port) ? Number.NaN : 22);
  if (!isPort(port)) return refuse("The port must be a number from 1 to 65535.");
  const username = asText(input.username);
  if (!/^[A-Za-z_][A-Za-z0-9_.-]{0,31}$/.test(username))
    return refuse("The user name may use letters, numbers, _ . - and must not start with a number.");
  const role = ROLES.find((item) => item === input.role);
  if (!role) return refuse("Choose what the server is for: development, staging or production.");
  const defaultDir = input.defaultDir ? normalizeRemoteDir(asText(input.defaultDir)) : null;
  if (defaultDir !== null && !isRemoteDir(defaultDir))
    return refuse("The project folder must be an absolute path, such as /home/me/app.");
  if (defaultDir === "/") return refuse("Choose the project’s own folder, not the whole server.");
  const auth = readAuth(input.auth);
  if (auth.type === "key" && !isAbsolute(auth.keyPath)) return refuse("Choose the private key file.");

  const askBeforeChanges = input.askBeforeChanges === true;
  const profile: ServerProfile = { name, host, port, username, role, defaultDir, auth, askBeforeChanges };
  if (input.roleUnsaid === true) profile.roleUnsaid = true;
  if (input.previewUrl === null || input.previewUrl === "") profile.previewUrl = null;
  else if (input.previewUrl !== undefined) {
    const site = parsePreviewUrl(input.previewUrl);
    if (!site.ok) return site;
    profile.previewUrl = site.url;
  }
  if (input.sites !== undefined) profile.sites = readSites(input.sites);
  if (input.tunnelPorts !== undefined) {
    const ports = Array.isArray(input.tunnelPorts) ? input.tunnelPorts.map(Number) : [];
    profile.tunnelPorts = lastOnes(ports.filter(isPort), 50);
  }
  return { ok: true, profile };
}

/** A name that the list takes and no server has: an address or a config's name may hold what a server's name must not. */
export function freeName(wanted: string, servers: readonly ServerRecord[]): string {
  const name = wanted.replace(/[^\p{L}\p{M}\p{N} ._()-]+/gu, "-");
  const taken = new Set(servers.map((server) => server.name.toLowerCase()));
  for (let number = 1; ; number++) {
    const end = number > 1 ? ` ${number}` : "";
    const candidate =
      [...name]
        .slice(0, LONGEST_NAME - end.length)
        .join("")
        .trim() + end;
    if (!taken.has(candidate.toLowerCase())) return candidate;
  }
}

/** Whether the server can still ask the person for a password. */
export const usesPassword = ({ auth }: Pick<ServerRecord, "auth">): boolean =>
  auth?.type === "auto" || (auth?.type === "password" && !auth.keyPath);

/** Signs in with another key from now on; what worked before still does, until that key has signed in itself. */
export function withKey({ auth }: Pick<ServerRecord, "auth">, keyPath: string): ServerAuth {
  const former = "keyPath" in auth && auth.keyPath !== keyPath ? auth.keyPath : undefined;
  return { type: "auto", keyPath, ...(former && { formerKey: former }) };
}

/** Every saved server is the agent's to use, whatever its role. */
export const isAgentUsable = (server: ServerRecord | null | undefined): boolean => Boolean(server);

/** Where a server is, as people write it. */
export const serverPlace = ({ username, host, port }: Pick<ServerRecord, "username" | "host" | "port">) =>
  `${username}@${host}${port === 22 ? "" : `:${port}`}`;

/** A server as people know it: its name, and where it is. */
export const serverLabel = (server: Pick<ServerRecord, "name" | "username" | "host" | "port">) =>
  `${server.name} (${serverPlace(server)})`;
