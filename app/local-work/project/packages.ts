import { existsSync, readdirSync, utimesSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import type { PackageManager } from "../../bridge/runner-records.ts";
import { modifiedAt } from "../../common/file-stats.ts";
import { isRecord } from "../../common/is-record.ts";
import { readJson } from "../../common/read-json.ts";

export type Manifest = Record<string, unknown>;

/** The first existing file counts. */
const LOCKFILES: [file: string, manager: PackageManager][] = [
  ["pnpm-lock.yaml", "pnpm"],
  ["yarn.lock", "yarn"],
  ["bun.lockb", "bun"],
  ["bun.lock", "bun"],
  ["package-lock.json", "npm"],
];
/** Lists the packages of a workspace, whose root may have no dependencies of its own. */
const PNPM_WORKSPACE = "pnpm-workspace.yaml";
const MANAGERS: readonly string[] = ["pnpm", "yarn", "npm", "bun"];

/** Yarn's Plug'n'Play format: this file replaces node_modules. */
const PACKED = ".pnp.cjs";
const NPM_MARKER = "node_modules/.package-lock.json";
/** Files that package managers write when an install is complete. */
const INSTALL_MARKERS = [
  "node_modules/.modules.yaml",
  NPM_MARKER,
  "node_modules/.yarn-integrity",
  "node_modules/.yarn-state.yml",
  PACKED,
];
/** Tolerance in ms: a package.json that the install itself has written isn't a later change. */
const SLACK_MS = 1_000;

export function readManifest(dir: string): Manifest | null {
  const manifest = readJson(join(dir, "package.json"));
  return isRecord(manifest) ? manifest : null;
}

const record = (value: unknown) => (isRecord(value) ? value : {});

export const scriptsOf = (manifest: Manifest | null) => record(manifest?.scripts);

/** Returns the project's direct dependencies, by name. */
export function dependenciesOf(manifest: Manifest | null): Record<string, unknown> {
  return { ...record(manifest?.dependencies), ...record(manifest?.devDependencies) };
}

function foldersIn(dir: string): string[] {
  try {
    const folders = readdirSync(dir, { withFileTypes: true }).filter((entry) => entry.isDirectory());
    return folders.flatMap(({ name }) => (name === "node_modules" || name.startsWith(".") ? [] : [join(dir, name)]));
  } catch {
    return [];
  }
}

/** Returns the script of this name in each package of a workspace. Packages are one or two folders below it. */
export function workspaceScripts(dir: string, name: string): string[] {
  return foldersIn(dir)
    .flatMap((folder) => [folder, ...foldersIn(folder)])
    .map((folder) => scriptsOf(readManifest(folder))[name])
    .filter((script) => typeof script === "string");
}

const isWorkspace = (dir: string) => existsSync(join(dir, PNPM_WORKSPACE)) || Boolean(readManifest(dir)?.workspaces);

/** Returns the folders in which a project's packages may be installed: its own, and that of the workspace around it. */
function homesOf(dir: string): string[] {
  for (let above = dirname(dir); above !== dirname(above); above = dirname(above)) if (isWorkspace(above)) return [dir, above];
  return [dir];
}

/** Returns the project's package manager, and the file or field that determines it. */
export function detectPackageManager(dir: string): { name: PackageManager; source: string } {
  for (const home of homesOf(dir)) {
    const lock = LOCKFILES.find(([file]) => existsSync(join(home, file)));
    if (lock) return { name: lock[1], source: lock[0] };
    const field = readManifest(home)?.packageManager;
    const named = typeof field === "string" ? field.split("@")[0]! : "";
    if (MANAGERS.includes(named)) return { name: named as PackageManager, source: "packageManager" };
    if (existsSync(join(home, PNPM_WORKSPACE))) return { name: "pnpm", source: PNPM_WORKSPACE };
  }
  return { name: "npm", source: "default" };
}

/** Returns the file that the last install wrote. */
function newestMarker(dir: string): { path: string; time: number } | undefined {
  for (const home of homesOf(dir)) {
    const markers = INSTALL_MARKERS.map((name) => ({ path: join(home, name), time: modifiedAt(join(home, name)) }));
    const newest = markers.reduce((best, marker) => (marker.time > best.time ? marker : best));
    if (newest.time) return newest;
  }
  return undefined;
}

/** Whether all direct dependencies are installed, even if the install ended with an error. */
export function hasPackages(dir: string, manifest = readManifest(dir)): boolean {
  const homes = homesOf(dir);
  const hold = (path: string) => homes.some((home) => existsSync(join(home, path)));
  const names = Object.keys(dependenciesOf(manifest));
  return hold(PACKED) || names.every((name) => hold(`node_modules/${name}/package.json`));
}

/** Whether packages are missing, or package.json has changed since they were installed. */
export function needsInstall(dir: string, manifest = readManifest(dir)): boolean {
  if (!hasPackages(dir, manifest)) return true;
  const marker = newestMarker(dir);
  if (marker) return modifiedAt(join(dir, "package.json")) > marker.time + SLACK_MS;
  // npm creates no node_modules for a project without dependencies.
  const asks = isWorkspace(dir) || Object.keys(record(manifest?.optionalDependencies)).length > 0;
  return asks && !homesOf(dir).some((home) => existsSync(join(home, "node_modules")));
}

/**
 * Returns variables that disable prompts and limit retries, so that an install can't hang for minutes without a connection. The person's
 * own retry and lockfile settings have priority.
 */
export function installEnv(manager: string, own: NodeJS.ProcessEnv): NodeJS.ProcessEnv {
  const settings: Record<string, string> = {
    npm_config_fetch_retries: "2",
    npm_config_fetch_retry_mintimeout: "2000",
    npm_config_fetch_retry_maxtimeout: "10000",
    // With CI set, pnpm and Yarn refuse to install packages that were just added to package.json.
    ...(manager === "pnpm" ? { npm_config_frozen_lockfile: "false", pnpm_config_frozen_lockfile: "false" } : {}),
    ...(manager === "yarn" ? { YARN_ENABLE_IMMUTABLE_INSTALLS: "false" } : {}),
  };
  const missing = Object.entries(settings).filter(([name]) => own[name] === undefined);
  return { CI: "1", npm_config_fund: "false", npm_config_audit: "false", ...Object.fromEntries(missing) };
}

/**
 * Records the result of an install in the package manager's marker file. Some package managers don't update it if nothing was downloaded,
 * and most write it before the last scripts, which may fail. After a failure, the marker gets a time before every package.json, so that the
 * next start installs again.
 */
export function recordInstall(dir: string, whole: boolean) {
  const marker = newestMarker(dir)?.path;
  const time = whole ? new Date() : new Date(SLACK_MS);
  try {
    // An interrupted install leaves no marker, though all packages may be there. npm ignores an empty marker.
    if (!marker && !whole) writeFileSync(join(dir, NPM_MARKER), "");
    if (marker || !whole) utimesSync(marker ?? join(dir, NPM_MARKER), time, time);
  } catch {
    // The next start installs again.
  }
}
