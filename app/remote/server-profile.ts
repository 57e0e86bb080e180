/** Types and validation of saved servers. */

import { isAbsolute } from "node:path";
import { isRecord } from "../common/is-record.ts";
import { refuse } from "../common/refuse.ts";
import { isRemoteDir, normalizeRemoteDir } from "./server-folders.ts";
import { parsePreviewUrl } from "./site-address.ts";

/** What a server is used for. On production servers, websites are changed in a staging copy. */
export const ROLES = ["dev", "staging", "production"] as const;
export type Role = (typeof ROLES)[number];

export type ServerAuth =
  | { type: "key"; keyPath: string }
  /** The person is asked for the password in a separate window. Records of earlier versions may have a `keyPath`, which is used instead. */
  | { type: "password"; keyPath?: string }
  /**
   * Like the `ssh` command: the named key, the SSH agent, the default keys, then a password if the server asks. `formerKey`: the previous
   * key, still tried until `keyPath` has worked once.
   */
  | { type: "auto"; keyPath?: string; formerKey?: string }
  | { type: "agent" };

export type HostKey = { fingerprint: string; pinnedAt: number; keyType?: string };

/** A server that the person added. Contains no secrets: keys are stored as file paths. */
export type ServerRecord = {
  id: string;
  name: string;
  host: string;
  port: number;
  username: string;
  role: Role;
  /** The role wasn't set by the person. It is detected at the first connection. */
  roleUnsaid?: true;
  defaultDir: string | null;
  auth: ServerAuth;
  askBeforeChanges: boolean;
  previewUrl?: string;
  sites?: string[];
  tunnelPorts?: number[];
  /** Host key, confirmed by the person at the first connection. */
  hostKey: HostKey | null;
  /** Folders in which the agent may work. */
  workspaces: string[];
};

/** The fields that the person can edit. Omitted ones stay unchanged; a `previewUrl` of null removes the stored one. */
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

/** Validates input and converts it to the stored form. `error` is a sentence for the person. */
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

/** Returns a valid, unused server name. Addresses and SSH config aliases may contain characters that names can't. */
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

/** Whether signing in may need a password. */
export const usesPassword = ({ auth }: Pick<ServerRecord, "auth">): boolean =>
  auth?.type === "auto" || (auth?.type === "password" && !auth.keyPath);

/** Returns the sign-in settings with a new key. The previous key is still tried until the new one has worked. */
export function withKey({ auth }: Pick<ServerRecord, "auth">, keyPath: string): ServerAuth {
  const former = "keyPath" in auth && auth.keyPath !== keyPath ? auth.keyPath : undefined;
  return { type: "auto", keyPath, ...(former && { formerKey: former }) };
}

/** The agent may use every saved server, whatever its role. */
export const isAgentUsable = (server: ServerRecord | null | undefined): boolean => Boolean(server);

/** Formats the address, such as `me@shop.example:2222`. */
export const serverPlace = ({ username, host, port }: Pick<ServerRecord, "username" | "host" | "port">) =>
  `${username}@${host}${port === 22 ? "" : `:${port}`}`;

/** Formats the name and address of a server. */
export const serverLabel = (server: Pick<ServerRecord, "name" | "username" | "host" | "port">) =>
  `${server.name} (${serverPlace(server)})`;
