/** Test fixture: a project folder with a change tracker, created for each test, and functions that simulate tasks. */
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  realpathSync,
  renameSync,
  rmSync,
  statSync,
  writeFileSync,
} from "node:fs";
import { tmpdir } from "node:os";
import { basename, dirname, join } from "node:path";
import { beforeEach } from "vitest";
import { createSealing } from "../../common/sealing.ts";
import { createSealingKeys } from "../../common/sealing-keys.ts";
import { ChangeTracker, type TrackerOptions } from "./change-tracker.ts";

export let base: string;
export let dir: string;
export let backups: string;
export let trash: string;
export let tracker: ChangeTracker;

beforeEach(() => {
  base = realpathSync(mkdtempSync(join(tmpdir(), "velmo-changes-")));
  dir = join(base, "project");
  backups = join(base, "change-backups");
  trash = join(base, "trash");
  for (const folder of [dir, trash]) mkdirSync(folder);
  restart();
});

let removed = 0;
/** Simulates a computer without a secret store. */
const noStore = () => {
  throw new Error("There is no keyring.");
};
/** Simulates a restart of the application after it quit or crashed. */
export function restart(options: Partial<TrackerOptions> = {}, folder = backups) {
  tracker = new ChangeTracker(folder, {
    trash: async (item) => renameSync(item, join(trash, `${++removed} ${basename(item)}`)),
    sealing: createSealing(createSealingKeys({ encryptString: noStore, decryptString: noStore }, join(base, "own.key"))),
    titleOf: async (task) => `Shop ${task}`,
    ...options,
  });
}
export const trashed = () =>
  readdirSync(trash)
    .map((name) => name.replace(/^\d+ /, ""))
    .sort();

export function put(path: string, content: string | Uint8Array) {
  mkdirSync(dirname(join(dir, path)), { recursive: true });
  writeFileSync(join(dir, path), content);
}
export const remove = (path: string) => rmSync(join(dir, path), { recursive: true });
export const text = (path: string) => readFileSync(join(dir, path), "utf8");
/** Returns all files in the folder, with their contents. */
export const everything = () =>
  Object.fromEntries(
    readdirSync(dir, { recursive: true, encoding: "utf8" })
      .sort()
      .map((path) => [path, statSync(join(dir, path)).isDirectory() ? "folder" : text(path)]),
  );

let calls = 0;
/** Simulates a tool call, after the backup of what it may replace: a command, or with `paths` a tool that writes these files. */
export async function tool(
  work: () => unknown,
  { task = "ses_1", paths = null as string[] | null, command = "", created = undefined as string | undefined } = {},
) {
  // Real tool calls are further apart than the resolution of file times.
  await new Promise((resolve) => setTimeout(resolve, 40));
  const id = `call_${++calls}`;
  const named = paths?.map((path) => join(dir, path));
  // Files that don't exist yet need no backup.
  const replaced = named?.filter((path) => existsSync(path));
  if (replaced?.length !== 0) await tracker.keepFirst(task, replaced ? { paths: replaced } : { command });
  const start = Date.now();
  tracker.toolBegan({ id, task, dir, start, paths: named ?? null, command });
  await work();
  return tracker.toolEnded(id, Date.now(), created && join(dir, created));
}
export async function turn(work: () => unknown, task = "ses_1") {
  await tracker.begin(task, dir);
  await tool(work, { task });
  return tracker.finish(task);
}
export const listed = async (task = "ses_1", folder = dir) =>
  (await tracker.list(task, folder)).changes.map(
    ({ path, from, status, edited, shared }) =>
      `${from ? `${from} →` : status} ${path}${edited ? " (edited)" : ""}${shared ? " (shared)" : ""}`,
  );
/** Returns the paths of the last undo. */
export async function putBack(): Promise<string[]> {
  const { decisions } = await tracker.list("ses_1", dir);
  return decisions.find(({ kind }) => kind === "undone")?.files.map(({ path }) => path) ?? [];
}
