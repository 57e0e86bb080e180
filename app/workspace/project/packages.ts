import { existsSync, statSync, utimesSync } from "node:fs";
import { join } from "node:path";
import type { PackageManager } from "../../bridge/runner-records.ts";
import { isRecord } from "../../common/is-record.ts";
import { readJson } from "../../common/read-json.ts";

export type Manifest = Record<string, unknown>;

/** The first one present decides. */
const LOCKFILES: [file: string, manager: PackageManager][] = [
  ["pnpm-lock.yaml", "pnpm"],
  ["yarn.lock", "yarn"],
  ["bun.lockb", "bun"],
  ["bun.lock", "bun"],
  ["package-lock.json", "npm"],
];
/** Names the packages of a workspace; its root may ask for nothing itself. */
const PNPM_WORKSPACE = "pnpm-workspace.yaml";
const MANAGERS: readonly string[] = ["pnpm", "yarn", "npm", "bun"];

/** What package managers write when an install is complete. Yarn's own way of installing has no node_modules, only the last one. */
const INSTALL_MARKERS = [
  "node_modules/.modules.yaml",
  "node_modules/.package-lock.json",
  "node_modules/.yarn-integrity",
  "node_modules/.yarn-state.yml",
  ".pnp.cjs",
];
/** A package.json written in the same breath as the install is no later change. */
const SLACK_MS = 1_000;

export function readManifest(dir: string): Manifest | null {
  const manifest = readJson(join(dir, "package.json"));
  return isRecord(manifest) ? manifest : null;
}

const record = (value: unknown) => (isRecord(value) ? value : {});

export const scriptsOf = (manifest: Manifest | null) => record(manifest?.scripts);

/** Everything a project asks for directly, by name. */
export function dependenciesOf(manifest: Manifest | null): Record<string, unknown> {
  return { ...record(manifest?.dependencies), ...record(manifest?.devDependencies) };
}

/** The project's own package manager, and what says so. */
export function detectPackageManager(dir: string, manifest: Manifest | null): { name: PackageManager; source: string } {
  const lock = LOCKFILES.find(([file]) => existsSync(join(dir, file)));
  if (lock) return { name: lock[1], source: lock[0] };
  const field = manifest?.packageManager;
  const named = typeof field === "string" ? field.split("@")[0]! : "";
  if (MANAGERS.includes(named)) return { name: named as PackageManager, source: "packageManager" };
  if (existsSync(join(dir, PNPM_WORKSPACE))) return { name: "pnpm", source: PNPM_WORKSPACE };
  return { name: "npm", source: "default" };
}

const modifiedAt = (path: string) => statSync(path, { throwIfNoEntry: false })?.mtimeMs ?? 0;

function newestMarker(dir: string): { path: string; time: number } | null {
  const markers = INSTALL_MARKERS.map((name) => join(dir, name)).map((path) => ({
    path,
    time: safely(() => modifiedAt(path), 0),
  }));
  const newest = markers.reduce((best, marker) => (marker.time > best.time ? marker : best));
  return newest.time ? newest : null;
}

/** Whether packages are missing or package.json has changed since they were installed. */
export function needsInstall(dir: string, manifest = readManifest(dir)): boolean {
  const names = Object.keys(dependenciesOf(manifest));
  const marker = newestMarker(dir);
  if (!existsSync(join(dir, "node_modules"))) {
    // npm makes no node_modules for a project that asks for nothing.
    const asks =
      names.length > 0 ||
      Object.keys(record(manifest?.optionalDependencies)).length > 0 ||
      manifest?.workspaces ||
      existsSync(join(dir, PNPM_WORKSPACE));
    if (!asks) return false;
    if (!marker) return true;
  } else if (names.some((name) => !existsSync(join(dir, "node_modules", name, "package.json")))) {
    // An install that stopped part-way.
    return true;
  }
  return marker !== null && safely(() => modifiedAt(join(dir, "package.json")), 0) > marker.time + SLACK_MS;
}

/** Keeps an install from asking, and from waiting minutes on a dead connection. The person's own settings win. */
export function installEnv(manager: string, own: NodeJS.ProcessEnv): NodeJS.ProcessEnv {
  const settings: Record<string, string> = {
    npm_config_fetch_retries: "2",
    npm_config_fetch_retry_mintimeout: "2000",
    npm_config_fetch_retry_maxtimeout: "10000",
    // With CI set these refuse to install what was just added to package.json.
    ...(manager === "pnpm" ? { npm_config_frozen_lockfile: "false", pnpm_config_frozen_lockfile: "false" } : {}),
    ...(manager === "yarn" ? { YARN_ENABLE_IMMUTABLE_INSTALLS: "false" } : {}),
  };
  const missing = Object.entries(settings).filter(([name]) => own[name] === undefined);
  return { CI: "1", npm_config_fund: "false", npm_config_audit: "false", ...Object.fromEntries(missing) };
}

/** Notes a finished install. Some package managers leave their marker as it was when there was nothing to fetch. */
export function noteInstalled(dir: string) {
  const marker = newestMarker(dir);
  const now = new Date();
  if (marker) safely(() => utimesSync(marker.path, now, now), undefined);
}

function safely<T>(read: () => T, otherwise: T): T {
  try {
    return read();
  } catch {
    return otherwise;
  }
}
