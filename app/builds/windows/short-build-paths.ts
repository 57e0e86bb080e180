/**
 * Workaround for the 260-character path limit of native compilers on Windows. Builds with long paths run in short folders at the top of the
 * drive: a copy of the project, and a separate Gradle home.
 */
import { existsSync } from "node:fs";
import { readdir, rm, writeFile } from "node:fs/promises";
import { join, win32 } from "node:path";
import { SYSTEM32 } from "../../common/commands.ts";
import { isRecord } from "../../common/is-record.ts";
import { readJson } from "../../common/read-json.ts";
import { sha256 } from "../../common/sha256.ts";
import { run, ToolFailure } from "../signing/run.ts";
import { claimFolder, type Privacy, windowsPrivateDir } from "./private-folder.ts";

const SHORT_PATH_MAX = 40;
const GRADLE_HOME_MAX = 24;
const MIRROR_KEEP_MS = 30 * 24 * 60 * 60_000;
const MIRROR_MARKER = ".velmo-mirror.json";
const GRADLE_MARKER = ".velmo-gradle-home.json";
const LIMIT = "native builds may hit Windows' 260-character limit.";

/** Mirrors a folder: copies changes and deletes missing files. The folders in `without` are left alone on both sides. */
type Copy = (from: string, to: string, without: readonly string[], signal: AbortSignal) => Promise<void>;

type Options = {
  /** Returns the parent folder of all short folders, on the same drive as the path. */
  rootOf?: (path: string) => string;
  privacy?: Privacy;
  copy?: Copy;
  now?: () => number;
};

export type ShortFolders = ReturnType<typeof createShortFolders>;

export function createShortFolders(options: Options = {}) {
  const { rootOf = topOfDrive, privacy = windowsPrivateDir, copy = robocopyMirror, now = Date.now } = options;

  /** Returns a short Gradle home if the given path is too long, and a note for the build log. */
  async function resolveGradleHome(long: string): Promise<{ home: string; note: string | null }> {
    if (long.length <= GRADLE_HOME_MAX) return { home: long, note: null };
    const home = join(rootOf(long), "g");
    const marker = join(home, GRADLE_MARKER);
    try {
      const isOurs = existsSync(marker) || !(await holdsAnything(home));
      const reason = isOurs ? await claimFolder(home, privacy) : `${home} exists and is not Velmo's`;
      if (reason) return { home: long, note: `${reason}, so the long Gradle home is used; ${LIMIT}` };
      const purpose = "Velmo's shared Gradle home (short path for Windows native builds)";
      if (!existsSync(marker)) await writeMarker(marker, { purpose, instead: long });
    } catch (error) {
      const why = (error as Error).message;
      return { home: long, note: `The short Gradle home ${home} could not be made (${why}); the long one is used.` };
    }
    return { home, note: `Gradle home: ${home} (a short path, so native builds stay under Windows' 260-character limit)` };
  }

  /**
   * Returns the folder to build in: the project or its short copy. `always`: use a copy even if the path is short. Folders in `without`
   * aren't copied, and the copy keeps its own. Throws if the copy's path is in use.
   */
  async function buildFolder(
    dir: string,
    { always, without, signal }: { always: boolean; without: readonly string[]; signal: AbortSignal },
  ) {
    if (!always && dir.length <= SHORT_PATH_MAX) return { dir, note: null };
    const root = rootOf(dir);
    const mirror = join(root, sha256(dir.toLowerCase()).slice(0, 8));
    const isNew = !(await holdsAnything(mirror));
    const reason = await claimFolder(mirror, privacy);
    if (reason) return { dir, note: `${reason}, so the project is built in its own folder; ${LIMIT}` };
    if (!isNew && String(markerOf(mirror).source).toLowerCase() !== dir.toLowerCase()) {
      throw new Error(`${mirror} exists and is not Velmo's build folder for this project; move it away and build again.`);
    }
    await writeMarker(join(mirror, MIRROR_MARKER), { source: dir, usedAt: new Date(now()).toISOString() });
    await copy(dir, mirror, without, signal);
    await pruneMirrors(root).catch(() => {});
    const what = "a copy of this folder kept for builds (Windows: long paths, and the live preview's open files)";
    return { dir: mirror, note: `building in ${mirror}, ${what}; the APK and AAB come back to dist/ here` };
  }

  async function pruneMirrors(root: string) {
    for (const name of await readdir(root)) {
      const usedAt = Date.parse(String(markerOf(join(root, name)).usedAt));
      if (now() - usedAt > MIRROR_KEEP_MS) await rm(join(root, name), { recursive: true });
    }
  }

  return { gradleHome: resolveGradleHome, buildFolder };
}

const topOfDrive = (path: string) => win32.join(win32.parse(path).root, "velmo-b");

const holdsAnything = async (folder: string) => existsSync(folder) && (await readdir(folder)).length > 0;

function markerOf(mirror: string): Record<string, unknown> {
  const marker = readJson(join(mirror, MIRROR_MARKER));
  return isRecord(marker) ? marker : {};
}

const writeMarker = (file: string, marker: object) => writeFile(file, `${JSON.stringify(marker, null, 2)}\n`);

/** robocopy returns exit codes below 8 for success. */
const ROBOCOPY_FAILED = 8;

const robocopyMirror: Copy = async (from, to, without, signal) => {
  const kept = [from, to].flatMap((folder) => without.map((name) => win32.join(folder, name)));
  const quietly = ["/R:1", "/W:1", "/NFL", "/NDL", "/NJH", "/NJS", "/NP"];
  const args = [from, to, "/MIR", "/XJ", ...quietly, "/XD", ...kept, "/XF", MIRROR_MARKER];
  try {
    await run(win32.join(SYSTEM32, "robocopy.exe"), args, { signal });
  } catch (error) {
    signal.throwIfAborted();
    const code = (error instanceof ToolFailure && error.code) || 16;
    if (code < ROBOCOPY_FAILED) return;
    const said = error instanceof ToolFailure ? error.output.stdout : "";
    const lines = said.trim().split(/\r?\n/).slice(-2).join(" ");
    throw new Error(`Copying the project to its short build folder failed (robocopy ${code}): ${lines}`);
  }
};
