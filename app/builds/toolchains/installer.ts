/**
 * Installs toolchains into Velmo's own folder. `installed.json` lists them. A toolchain whose folder was deleted counts as not installed.
 */
import { existsSync, mkdirSync, readdirSync, rmSync, symlinkSync, writeFileSync } from "node:fs";
import { mkdir, rm, writeFile } from "node:fs/promises";
import { basename, delimiter, dirname, join } from "node:path";
import { freeBytesAt } from "../../common/disk-full.ts";
import { isRecord } from "../../common/is-record.ts";
import { JsonFile } from "../../common/json-file.ts";
import { FOLDER_RETRIES, renameWhenFree } from "../../common/retry-busy.ts";
import { findProgram, invocation } from "../../programs/invocation.ts";
import { startProgram } from "../../programs/program.ts";
import { type Archive, type Catalog, DIGESTS, type Download, type Licence, type Toolchain } from "./catalog.ts";
import { digestOfFile, fetchFile } from "./download.ts";
import { unpack } from "./unpack.ts";

/** An installed toolchain. Paths are relative to the toolchains folder. */
type Installed = { version: string; home: string; commands: Record<string, string>; variables: Record<string, string> };

type PlanRow = { name: string; label: string; version: string; size: number; licence: Licence | null };
export type InstallPlan = {
  /** Toolchains to install, dependencies first. Empty if everything is installed. */
  order: string[];
  rows: PlanRow[];
  /** Requested toolchains that don't exist for this computer. */
  unavailable: string[];
  platform: string;
  missingSystem: string[];
  enoughSpace: boolean;
  neededBytes: number;
  freeBytes: number;
  totalBytes: number;
  mustAccept: Licence[];
  licences: Licence[];
};

type InstallOptions = {
  licencesAccepted: boolean;
  onProgress: (progress: { toolchain: string; bytes: number }) => void;
  onLine: (line: string) => void;
  signal?: AbortSignal | undefined;
};

export const humanSize = (bytes: number): string => {
  if (bytes >= 1e9) return `${(bytes / 1e9).toFixed(1)} GB`;
  return `${Math.max(1, Math.round(bytes / 1e6))} MB`;
};

const isInstalled = (value: unknown): value is Installed =>
  isRecord(value) && typeof value.home === "string" && isRecord(value.commands) && isRecord(value.variables);

const fileOf = (root: string) =>
  new JsonFile<Record<string, Installed>>(join(root, "installed.json"), {
    what: "the list of installed toolchains",
    understand: (stored) =>
      isRecord(stored) && Object.values(stored).every(isInstalled) ? (stored as Record<string, Installed>) : null,
  });

/** Installed toolchains by name. */
function installedIn(root: string): Map<string, Installed> {
  return new Map(Object.entries(fileOf(root).load() ?? {}).filter(([, { home }]) => existsSync(join(root, home))));
}

const digestOf = (archive: Archive) => archive[DIGESTS.find((name) => archive[name])!]!.toLowerCase();

const binDirOf = (root: string) => join(root, "bin");

/**
 * Adds installed toolchains to this process's PATH and environment variables. The `bin` folder is added even if it's empty, so that already
 * running programs find toolchains installed later.
 */
export function applyToolchains(root: string) {
  const { env } = process;
  const installed = [...installedIn(root).values()];
  for (const { home, variables } of installed) {
    for (const [name, value] of Object.entries(variables)) env[name] = value.replace("{home}", () => join(root, home));
  }
  // On Windows, a bare name finds only `.exe` files, not the scripts in `bin`, so the programs' own folders are added too.
  const own = process.platform === "win32" ? installed.flatMap((one) => Object.values(one.commands).map(dirname)) : [];
  const first = [...new Set(own.map((folder) => join(root, folder))), binDirOf(root)];
  const rest = (env.PATH ?? "").split(delimiter).filter((folder) => folder && !first.includes(folder));
  env.PATH = [...first, ...rest].join(delimiter);
}

type Given = { root: string; manifest: Catalog; platform?: string };

export function createToolchains({ root, manifest, platform = `${process.platform}-${process.arch}` }: Given) {
  const windows = platform.startsWith("win32");
  const record = (id: string): Toolchain => {
    const toolchain = Object.hasOwn(manifest.toolchains, id) ? manifest.toolchains[id] : undefined;
    if (!toolchain) throw new Error(`There is no toolchain named ${id}. velmo_toolchains_list has the names.`);
    return toolchain;
  };
  /** Returns the download for this platform. Null if there is none, or if a checksum is missing. */
  function downloadOf(id: string): Download | null {
    const { downloads } = record(id);
    const download = Object.hasOwn(downloads, platform) ? downloads[platform]! : null;
    const hasDigest = (archive: Archive) => DIGESTS.some((name) => archive[name]);
    return download && [download, ...(download.extras ?? [])].every(hasDigest) ? download : null;
  }
  const archivesOf = (id: string): Archive[] => [downloadOf(id) ?? [], downloadOf(id)?.extras ?? []].flat();
  /** Returns the bytes to download. If the size of an archive is unknown, the size on disk stands in. */
  function sizeOf(id: string): number {
    const { extraSize = 0, diskSize } = record(id);
    const sizes = archivesOf(id).map(({ size }) => size);
    return sizes.includes(undefined) ? diskSize : sizes.reduce((sum: number, size) => sum + size!, extraSize);
  }

  /** Commands and their paths in the home folder. */
  function commandsOf({ bins, winBins, winBinPaths, winExt = "" }: Toolchain, { bin = "" }: Download) {
    return Object.entries(bins).map(([name, path]) => {
      const whole = path === "{bin}" ? bin : `${path}${windows ? (winBins?.[name] ?? winExt) : ""}`;
      return [name, (windows && winBinPaths?.[name]) || whole] as const;
    });
  }

  /** Adds all dependencies, which come first. */
  function withRequired(ids: readonly string[]): string[] {
    const found = new Set<string>();
    const add = (id: string) => {
      for (const other of record(id).requires ?? []) if (!found.has(other)) add(other);
      found.add(id);
    };
    ids.forEach(add);
    return [...found];
  }

  async function plan(ids: readonly string[]): Promise<InstallPlan> {
    const installed = installedIn(root);
    const missing = withRequired(ids).filter((id) => !installed.has(id));
    const unavailable = missing.filter((id) => !downloadOf(id));
    const order = missing.filter((id) => downloadOf(id));
    const rows = order.map((id) => {
      const { label, version, licence } = record(id);
      return { name: id, label, version, size: sizeOf(id), licence };
    });
    const system = new Set(order.flatMap((id) => record(id).needsOnSystem ?? []));
    const totalBytes = rows.reduce((sum, { size }) => sum + size, 0);
    const neededBytes = order.reduce((sum, id) => sum + record(id).diskSize, totalBytes);
    const freeBytes = await freeBytesFor(root);
    const licences = rows.flatMap(({ licence }) => licence ?? []);
    return {
      order,
      rows,
      unavailable,
      platform,
      missingSystem: [...system].filter((name) => !findProgram(name, process.env)),
      enoughSpace: freeBytes >= neededBytes,
      neededBytes,
      freeBytes,
      totalBytes,
      mustAccept: licences.filter(({ mustAccept }) => mustAccept),
      licences,
    };
  }

  async function install(ids: readonly string[], options: InstallOptions) {
    const { order, mustAccept } = await plan(ids);
    if (mustAccept.length && !options.licencesAccepted) throw new Error("a licence was not accepted");
    for (const id of order) await installOne(id, options);
    await rm(join(root, ".downloads"), { recursive: true, force: true });
  }

  async function installOne(id: string, { onProgress, onLine, signal }: InstallOptions) {
    const toolchain = record(id);
    const download = downloadOf(id)!;
    const work = join(root, ".installing", id);
    const folder = join(work, "toolchain");
    await rm(work, { recursive: true, force: true });
    await mkdir(folder, { recursive: true });
    await mkdir(join(root, ".downloads"), { recursive: true });
    try {
      let bytes = 0;
      for (const archive of archivesOf(id)) {
        const name = basename(new URL(archive.url).pathname);
        // Partial downloads are preserved after a failure or Stop, and resumed later.
        const file = join(root, ".downloads", digestOf(archive));
        onLine(`downloading ${archive.url}`);
        await fetchChecked(archive, file, { signal, onBytes: (part) => onProgress({ toolchain: id, bytes: bytes + part }) });
        bytes += archive.size ?? 0;
        onLine(`unpacking ${name}`);
        const format = archive.format ?? (name.endsWith(".zip") ? "zip" : "tar");
        await unpack(file, folder, { format, layout: archive.layout, signal });
        await rm(file);
      }
      if (download.selfContained) await writeFile(join(folder, download.selfContained, "_sc_"), "");
      const { sdkPackages = [], extraSize = 0, licence } = toolchain;
      if (sdkPackages.length) {
        const onPart = (part: number) => onProgress({ toolchain: id, bytes: bytes + Math.round(part * extraSize) });
        await addSdkPackages(folder, sdkPackages, { licence, onLine, onPart, signal });
      }
      const inside = download.layout.sub ?? "";
      const commands = commandsOf(toolchain, download);
      const missing = commands.find(([, path]) => !existsSync(join(folder, inside, path)));
      if (missing) throw new Error(`${toolchain.label} came without its command ${missing[0]}`);

      const place = join(id, toolchain.version);
      await rm(join(root, id), { recursive: true, force: true });
      await mkdir(join(root, id), { recursive: true });
      await renameWhenFree(folder, join(root, place), FOLDER_RETRIES);
      const home = join(place, inside);
      const installed: Installed = {
        version: toolchain.version,
        home,
        commands: Object.fromEntries(commands.map(([name, path]) => [name, join(home, path)])),
        variables: toolchain.env,
      };
      const file = fileOf(root);
      if (!file.save({ ...file.load(), [id]: installed })) throw new Error("the list of what is installed could not be saved");
      writeShims();
      applyToolchains(root);
      onLine(`${toolchain.label} is installed`);
    } finally {
      await rm(work, { recursive: true, force: true }).catch(() => {});
    }
  }

  async function addSdkPackages(folder: string, packages: string[], { licence, onLine, onPart, signal }: SdkOptions) {
    // `sdkmanager` installs only if this file contains the hash of its current licence text. The hash is the one of the text that the
    // person accepted.
    if (licence?.version) {
      await mkdir(join(folder, "licenses"), { recursive: true });
      await writeFile(join(folder, "licenses/android-sdk-license"), `\n${licence.version}`);
    }
    const { env } = process;
    const manager = join(folder, "cmdline-tools/latest/bin", windows ? "sdkmanager.bat" : "sdkmanager");
    const { command, args } = invocation(manager, packages, { env });
    const run = startProgram(command, args, {
      dir: folder,
      env,
      signal,
      onLine(_stream, line) {
        const percent = /\b(\d{1,3})%/.exec(line)?.[1];
        if (percent) onPart(Math.min(100, Number(percent)) / 100);
        else if (line.trim()) onLine(line);
      },
    });
    const { code } = await run.exited;
    signal?.throwIfAborted();
    const missing = packages.filter((name) => !existsSync(join(folder, ...name.split(";"))));
    if (code === 0 && !missing.length) return;
    const said = run.text().trim().split("\n").slice(-5).join("\n");
    throw new Error(`the Android SDK's own installer did not finish${missing[0] ? ` (${missing[0]} is missing)` : ""}: ${said}`);
  }

  /**
   * Recreates the `bin` folder with the commands of all toolchains. Symbolic links, because wrapper scripts in `sh` can lose environment
   * variables.
   */
  function writeShims() {
    const folder = binDirOf(root);
    mkdirSync(folder, { recursive: true });
    for (const name of readdirSync(folder)) rmSync(join(folder, name), { force: true });
    for (const { commands } of installedIn(root).values()) {
      for (const [name, path] of Object.entries(commands)) {
        // Relative path, because `cmd.exe` reads scripts in a legacy code page and would garble non-ASCII characters in an absolute path.
        if (windows) {
          writeFileSync(join(folder, `${name}.cmd`), `@"%~dp0..\\${path}" %*\r\n`);
          // For the agent's shell: Git Bash doesn't find `.cmd` files by their bare name.
          writeFileSync(join(folder, name), `#!/bin/sh\nexec "\${0%/*}/../${path.replaceAll("\\", "/")}" "$@"\n`);
        } else symlinkSync(join(root, path), join(folder, name));
      }
    }
  }

  return {
    plan,
    install,
    /** Describes the installed commands and variables for the agent. */
    usage(ids: readonly string[]): string {
      const installed = installedIn(root);
      return withRequired(ids)
        .flatMap((id) => {
          const one = installed.get(id);
          if (!one) return [];
          const variables = Object.keys(one.variables);
          const set = variables.length ? `; ${variables.join(", ")} set` : "";
          return `${record(id).label}: ${Object.keys(one.commands).join(", ")} on PATH${set}.`;
        })
        .join("\n");
    },
    status() {
      const installed = installedIn(root);
      return Object.entries(manifest.toolchains).map(([name, { label, provides, requires = [], bins }]) => ({
        name,
        label,
        provides,
        requires,
        available: downloadOf(name) !== null,
        installed: installed.has(name),
        installedVersion: installed.get(name)?.version ?? null,
        size: sizeOf(name),
        commands: Object.keys(bins),
      }));
    },
  };
}

type SdkOptions = {
  licence: Licence | null;
  onLine: (line: string) => void;
  /** Progress from 0 to 1. */
  onPart: (part: number) => void;
  signal: AbortSignal | undefined;
};

/** Free space on the disk of the folder, which may not exist yet. */
async function freeBytesFor(root: string): Promise<number> {
  let folder = root;
  while (!existsSync(folder) && dirname(folder) !== folder) folder = dirname(folder);
  return freeBytesAt(folder);
}

type Fetching = { onBytes: (bytes: number) => void; signal: AbortSignal | undefined };

/** Downloads an archive and verifies its checksum. Deletes the file and throws if it's wrong. */
async function fetchChecked(archive: Archive, file: string, fetching: Fetching) {
  await fetchFile(archive.url, file, { ...fetching, size: archive.size });
  if ((await digestOfFile(file, DIGESTS.find((name) => archive[name])!, fetching.signal)) === digestOf(archive)) return;
  await rm(file, { force: true });
  throw new Error(`${archive.url} is not the file that its maker published, so it was deleted unopened. Try again later.`);
}
