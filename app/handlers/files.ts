import { spawn } from "node:child_process";
import { win32 } from "node:path";
import { shell } from "electron";
import type { DraftEdit } from "../bridge/records.ts";
import { SYSTEM32 } from "../common/commands.ts";
import { isRecord } from "../common/is-record.ts";
import type { PersonsWork } from "../local-work/changes/change-tracker.ts";
import {
  deletePath,
  FileBatch,
  locatePath,
  readPreviewFile,
  readTextFile,
  renamePath,
  searchFiles,
  writeTextFile,
} from "../local-work/files/local-files.ts";
import { runWindowsProgram } from "../programs/windows-programs.ts";
import { approvedFolder, noFolder } from "./approved-folder.ts";
import type { Bridge } from "./bridge.ts";
import type { ShellServices } from "./services.ts";

function isDraftEdit(edit: unknown): edit is DraftEdit {
  if (!isRecord(edit)) return false;
  const { version, bom, start, end, insert, saved } = edit;
  const isPlace = Number.isSafeInteger(start) && Number.isSafeInteger(end);
  const isVersion = version === null || typeof version === "string";
  return (
    isVersion && isPlace && typeof bom === "boolean" && typeof insert === "string" && /^(string|undefined)$/.test(typeof saved)
  );
}

/** Scripts that Windows runs instead of showing them, unless the person has chosen a program for their type. */
const RUN_BY_WINDOWS = /\.(?:jse?|vb[es]|ws[fh])$/i;
const CHOSEN_PROGRAMS = "HKCU\\Software\\Microsoft\\Windows\\CurrentVersion\\Explorer\\FileExts";

/** Opens a file in its program. Returns an error message, or "". */
async function openToRead(path: string): Promise<string> {
  const ending = process.platform === "win32" && RUN_BY_WINDOWS.exec(path)?.[0];
  if (!ending) return shell.openPath(path);
  const choice = runWindowsProgram("reg.exe", ["query", `${CHOSEN_PROGRAMS}\\${ending}\\UserChoice`]);
  if (await choice.catch(() => null)) return shell.openPath(path);
  // Detached: the editor must stay open when this application quits.
  const editor = spawn(win32.join(SYSTEM32, "notepad.exe"), [path], { detached: true, stdio: "ignore" });
  return new Promise((resolve) => {
    editor.once("error", ({ message }) => resolve(message)).once("spawn", () => resolve(""));
    editor.unref();
  });
}

/**
 * Handlers of the Files tab. They check that the folder is approved; the functions that they call keep every path inside it, also through
 * links.
 */
export function registerFileIpc({ handleFromStudio }: Bridge, services: ShellServices) {
  function inFolder<Answer>(dir: unknown, work: (folder: string) => Answer): Answer | typeof noFolder {
    const folder = approvedFolder(services, dir);
    return folder ? work(folder) : noFolder;
  }

  /** Attributes changes in this folder to the person, even if a task is working there. */
  const byPerson = <Answer>(folder: string, paths: unknown[], work: PersonsWork<Answer>): Promise<Answer> => {
    const named = paths.filter((path) => typeof path === "string");
    return services.codeWorkspace.changes.byPerson(folder, named, work);
  };

  handleFromStudio("local:file-read", (_message, { dir, path }) => inFolder(dir, (folder) => readTextFile(folder, path)));
  handleFromStudio("local:file-write", (_message, { dir, path, content, baseVersion, bom }) =>
    inFolder(dir, (folder) => {
      if (baseVersion !== null && typeof baseVersion !== "string")
        return { ok: false, error: "Nothing says which version this edits." } as const;
      return byPerson(folder, [path], (_leave, save) =>
        writeTextFile(folder, path, content, baseVersion, { bom: bom === true, onSave: (text) => save(String(path), text) }),
      );
    }),
  );
  handleFromStudio("local:drafts-read", ({ window }, { dir }) =>
    inFolder(dir, async (folder) => {
      return { ok: true as const, drafts: await services.codeWorkspace.drafts.read(window, folder) };
    }),
  );
  handleFromStudio("local:draft-keep", ({ window }, { dir, path, edit }) =>
    inFolder(dir, async (folder) => {
      if (typeof path !== "string" || !(edit === null || isDraftEdit(edit)))
        return { ok: false, error: "Those are no edits." } as const;
      return { ok: true as const, kept: await services.codeWorkspace.drafts.keep(window, folder, path, edit) };
    }),
  );
  handleFromStudio("local:file-search", (_message, { dir, query, from }) =>
    inFolder(dir, (folder) => searchFiles(folder, query, { from: Number.isSafeInteger(from) ? Number(from) : 0 })),
  );
  handleFromStudio("local:file-rename", (_message, { dir, path, name }) =>
    inFolder(dir, (folder) => byPerson(folder, [path, `${path}/../${name}`], () => renamePath(folder, path, name))),
  );
  /** Batches of files that are being copied, by folder and the page's id. */
  const batches = new Map<string, FileBatch>();
  const batchKey = (folder: string, id: unknown) => `${folder}\n${id}`;
  handleFromStudio("local:file-add", (_message, { dir, name, file, isAttached, batch: id, base64 }) =>
    inFolder(dir, (folder) => {
      const content = typeof base64 === "string" ? { bytes: Buffer.from(base64, "base64") } : null;
      const source = typeof file === "string" && file ? { path: file } : content;
      if (!source) return { ok: false, error: "This file could not be read.", hasPath: false } as const;
      const key = batchKey(folder, id);
      const batch = batches.get(key) ?? new FileBatch(folder, (paths, work) => byPerson(folder, paths, work));
      batches.set(key, batch);
      return batch.add(name, source, isAttached === true);
    }),
  );
  handleFromStudio("local:file-add-end", (_message, { dir, batch: id, isCancelled }) =>
    inFolder(dir, async (folder) => {
      const key = batchKey(folder, id);
      if (isCancelled === true) await batches.get(key)?.cancel();
      batches.delete(key);
      return { ok: true };
    }),
  );
  handleFromStudio("local:file-delete", (_message, { dir, path }) =>
    inFolder(dir, (folder) =>
      byPerson(folder, [path], () => deletePath(folder, path, { trash: (item) => shell.trashItem(item) })),
    ),
  );
  handleFromStudio("local:file-open", (_message, { dir, path }) =>
    inFolder(dir, async (folder) => {
      const located = await locatePath(folder, path);
      if (!located.ok) return located;
      const problem = await openToRead(located.abs);
      return problem ? { ok: false, error: `It could not be opened: ${problem}` } : { ok: true };
    }),
  );
  handleFromStudio("local:file-reveal", (_message, { dir, path }) =>
    inFolder(dir, async (folder) => {
      const located = await locatePath(folder, path);
      if (!located.ok) return located;
      shell.showItemInFolder(located.abs);
      return { ok: true };
    }),
  );
  handleFromStudio("local:file-preview", (_message, { dir, path }) => inFolder(dir, (folder) => readPreviewFile(folder, path)));
}
