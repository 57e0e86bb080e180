import { spawn } from "node:child_process";
import { appendFileSync, existsSync, lstatSync, mkdirSync, renameSync, rmSync, writeFileSync } from "node:fs";
import { cp, rm } from "node:fs/promises";
import { homedir } from "node:os";
import { basename, dirname, join, resolve } from "node:path";

/** Opens a file or URL in the desktop's program. If `VELMO_HOST_OPENED` names a file, the target is written there instead, one per line. */
async function open(target: string): Promise<void> {
  const note = process.env.VELMO_HOST_OPENED;
  if (note) return appendFileSync(note, `${target}\n`);
  if (!process.env.DISPLAY && !process.env.WAYLAND_DISPLAY) {
    console.log(`[host] would open ${target}`);
    return;
  }
  await new Promise<void>((done, fail) => {
    const child = spawn("xdg-open", [target], { detached: true, stdio: "ignore" });
    child.once("error", () => fail(new Error("No application is known to open this.")));
    child.once("spawn", () => {
      child.unref();
      done();
    });
  });
}

export const shell = {
  openExternal: (url: string) => open(url),
  openPath: (path: string) =>
    open(path).then(
      () => "",
      (error: Error) => error.message,
    ),
  showItemInFolder: (path: string) => void open(dirname(path)).catch(() => {}),
  /** Moves an item to the desktop's trash folder, with an info file that lets a file manager restore it. */
  async trashItem(path: string) {
    const item = resolve(path);
    if (!lstatSync(item, { throwIfNoEntry: false })) throw new Error("Failed to move item to trash");
    const trash = join(process.env.XDG_DATA_HOME || join(homedir(), ".local", "share"), "Trash");
    mkdirSync(join(trash, "files"), { recursive: true });
    mkdirSync(join(trash, "info"), { recursive: true });
    let name = basename(item);
    for (let number = 2; existsSync(join(trash, "info", `${name}.trashinfo`)); number++) name = `${basename(item)} ${number}`;
    const date = new Date().toISOString().slice(0, 19);
    const note = join(trash, "info", `${name}.trashinfo`);
    writeFileSync(note, `[Trash Info]\nPath=${encodeURI(item)}\nDeletionDate=${date}\n`, { flag: "wx" });
    try {
      await moveTo(item, join(trash, "files", name));
    } catch (error) {
      rmSync(note);
      throw error;
    }
  },
};

/** Moves a file or folder, also to another disk. The original is deleted only after it was copied completely. */
async function moveTo(from: string, to: string) {
  try {
    renameSync(from, to);
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== "EXDEV") throw error;
    try {
      await cp(from, to, { recursive: true, preserveTimestamps: true, verbatimSymlinks: true });
    } catch (failure) {
      await rm(to, { recursive: true, force: true });
      throw failure;
    }
    await rm(from, { recursive: true });
  }
}
