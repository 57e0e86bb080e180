import { spawn } from "node:child_process";
import { appendFileSync, existsSync, lstatSync, mkdirSync, renameSync, writeFileSync } from "node:fs";
import { homedir } from "node:os";
import { basename, dirname, join, resolve } from "node:path";

/** Hands something to the desktop. VELMO_HOST_OPENED names a file that gets one line for each thing opened, in place of opening it. */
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
  /** The desktop's own trash folder, with the note that lets a file manager put the item back. */
  async trashItem(path: string) {
    const item = resolve(path);
    if (!lstatSync(item, { throwIfNoEntry: false })) throw new Error("Failed to move item to trash");
    const trash = join(process.env.XDG_DATA_HOME || join(homedir(), ".local", "share"), "Trash");
    mkdirSync(join(trash, "files"), { recursive: true });
    mkdirSync(join(trash, "info"), { recursive: true });
    let name = basename(item);
    for (let number = 2; existsSync(join(trash, "info", `${name}.trashinfo`)); number++) name = `${basename(item)} ${number}`;
    const date = new Date().toISOString().slice(0, 19);
    writeFileSync(join(trash, "info", `${name}.trashinfo`), `[Trash Info]\nPath=${encodeURI(item)}\nDeletionDate=${date}\n`, {
      flag: "wx",
    });
    renameSync(item, join(trash, "files", name));
  },
  beep: () => {},
};
