/** Installs the mobile runtime in Velmo's own folder. */
import { existsSync } from "node:fs";
import { mkdir, rm, rmdir } from "node:fs/promises";
import { dirname, join } from "node:path";
import { unpack } from "../../builds/toolchains/unpack.ts";
import { envForPrograms } from "../../common/child-environment.ts";
import { FOLDER_RETRIES, renameWhenFree } from "../../common/retry-busy.ts";
import { findProgram } from "../../programs/invocation.ts";
import { type Downloads, downloadTo, ensureTool, runtimeArchive, runtimeRepository } from "../downloads.ts";
import { runStep, type Step } from "../setup-step.ts";

export const RUNTIME_SIZE = "~900 MB";

const backupFolder = (home: string) => `${home}.before`;
const discardedFolder = (home: string) => `${home}.discarded`;

/**
 * Restores the previous runtime after a failed or interrupted installation. While the backup folder exists, the new runtime is incomplete.
 * The backup is an empty folder if there was no previous runtime.
 */
export async function restoreRuntime(home: string) {
  await rm(discardedFolder(home), { recursive: true, force: true });
  if (!existsSync(backupFolder(home))) return;
  await rm(home, { recursive: true, force: true });
  await renameWhenFree(backupFolder(home), home, FOLDER_RETRIES);
  // Succeeds only if the folder is empty: there was no previous runtime.
  await rmdir(home).catch(() => {});
}

type Installing = Downloads & {
  /** Starts a runtime once. Resolves with the reason if it fails, or null. */
  tryRuntime: (home: string, signal: AbortSignal) => Promise<string | null>;
};

/** Installs the runtime and starts it once. Restores the previous runtime if that fails. */
export async function installRuntime(home: string, { tryRuntime, ...given }: Installing) {
  const [aside, discarded] = [backupFolder(home), discardedFolder(home)];
  await restoreRuntime(home);
  // Install in the final folder: a Python environment contains absolute paths and can't be moved.
  await (existsSync(home) ? renameWhenFree(home, aside, FOLDER_RETRIES) : mkdir(aside, { recursive: true }));
  try {
    await build(home, given);
    given.progress.step("Start it for the first time…");
    const problem = await tryRuntime(home, given.signal);
    if (problem !== null) throw new Error(problem);
  } catch (error) {
    await restoreRuntime(home);
    throw error;
  }
  // Rename before deleting: a partially deleted backup must never be restored.
  await renameWhenFree(aside, discarded, FOLDER_RETRIES);
  await rm(discarded, { recursive: true, force: true });
}

async function build(home: string, given: Downloads) {
  const { manifest, toolsDir: tools, progress, signal } = given;
  const source = runtimeArchive(manifest);
  const run = (step: Step) => runStep(step, { progress, signal });
  if (!source) {
    const { git, uv } = findInstalledTools();
    for (const step of gitSteps(home, git, runtimeRepository(manifest))) await run(step);
    for (const step of pythonSteps(home, uv)) await run(step);
    return;
  }
  const uv = await ensureTool("uv", given);
  progress.step("Downloading the mobile runtime…");
  const archive = join(tools, "mobile-runtime.tar.gz");
  try {
    await downloadTo(archive, source, "mobile runtime", given);
    progress.step("Unpack the mobile runtime…");
    await unpack(archive, home, { format: "tar", layout: { single: true }, signal });
  } finally {
    await rm(archive, { force: true });
  }
  // Keep `uv` away from the person's own Python versions and cache.
  const uvEnv = {
    UV_PYTHON_PREFERENCE: "only-managed",
    UV_PYTHON_INSTALL_DIR: join(tools, "python"),
    UV_CACHE_DIR: join(tools, "uv-cache"),
  };
  for (const step of pythonSteps(home, uv, uvEnv)) await run(step);
}

const pythonSteps = (dir: string, command: string, env: NodeJS.ProcessEnv = {}): Step[] => [
  { name: "Set up Python 3.12", command, args: ["venv", "--python", "3.12"], dir, env },
  {
    name: "Install its dependencies",
    command,
    args: ["pip", "install", "-e", "."],
    dir,
    // Without this, the packages are installed into the person's active environment if Velmo was started from one.
    env: { ...env, VIRTUAL_ENV: join(dir, ".venv") },
  },
];

function findInstalledTools() {
  const [git, uv] = ["git", "uv"].map((name) => findProgram(name, envForPrograms()));
  if (!git || !uv) throw new Error("Downloading the runtime needs git and uv on this machine. On a Mac: brew install git uv");
  return { git, uv };
}

function gitSteps(home: string, command: string, { url, ref }: { url: string; ref: string | null }): Step[] {
  // Only HTTPS, also after redirects, and no invisible password prompt.
  const env = { GIT_ALLOW_PROTOCOL: "https", GIT_TERMINAL_PROMPT: "0" };
  const first = { name: "Download the mobile runtime", detail: RUNTIME_SIZE, command, dir: dirname(home), env };
  // `git clone` accepts names of branches and tags, but no commit hashes.
  if (!ref || !/^[\da-f]{40}$/.test(ref)) {
    return [{ ...first, args: ["clone", "--depth", "1", ...(ref ? ["--branch", ref] : []), url, home] }];
  }
  const inside = { command, dir: home, env };
  return [
    { ...first, args: ["init", "-q", home] },
    { ...inside, name: "Point at its source", args: ["remote", "add", "origin", url] },
    { ...inside, name: "Fetch the pinned version", args: ["fetch", "--depth", "1", "origin", ref] },
    { ...inside, name: "Check it out", args: ["checkout", "-q", "FETCH_HEAD"] },
  ];
}
