/** How a window comes to work in a folder: only one that the person picked, made, approved before, or allows now. */

import { existsSync } from "node:fs";
import { mkdir, readdir } from "node:fs/promises";
import { basename, dirname, join, resolve } from "node:path";
import type { BaseWindow, MessageBoxOptions } from "electron";
import type { FolderRefusal, OpenedFolder } from "../bridge/workspace-actions.ts";
import { realFolder } from "../common/file-stats.ts";
import { folderKey, isPlainAbsoluteFolder, misreadPart } from "../common/folders.ts";
import { pluralize } from "../common/pluralize.ts";
import { type EngineClient, sessionRoute } from "../engine/client.ts";
import type { Turns } from "../engine/events/turns.ts";
import { checkFolder, WRITE_CHECK } from "./check-folder.ts";
import { newTaskFolderPath } from "./new-task-folder.ts";
import type { Tasks } from "./tasks.ts";
import type { WorkspaceWindows } from "./windows.ts";
import type { WorkspaceStore } from "./workspace-state.ts";

const LIST_TIMEOUT = 5_000;

type PathQuestion = { title: string; buttonLabel: string; defaultPath: string };
/** The system's own dialogs, attached to the window that asks. A path is null when the person chose none. */
export type Dialogs = {
  /** The index of the button that was chosen. */
  ask: (window: BaseWindow | null, options: MessageBoxOptions) => Promise<number>;
  chooseFolder: (window: BaseWindow, question: PathQuestion) => Promise<string | null>;
  nameNewFolder: (window: BaseWindow, question: PathQuestion & { nameFieldLabel: string }) => Promise<string | null>;
};

type Session = { id?: string; title?: string; parentID?: string; directory?: string; time?: { archived?: number } };

type Collaborators = {
  store: WorkspaceStore;
  windows: WorkspaceWindows;
  tasks: Pick<Tasks, "statusOf">;
  turns: Pick<Turns, "seenIn">;
  engine: Pick<EngineClient, "call">;
  dialogs: Dialogs;
  defaultFolder: string;
  changes: { moveTask: (task: string, from: string, to: string) => Promise<unknown> };
  drafts: { move: (from: string, to: string) => Promise<unknown> };
};

const NOT_USABLE: FolderRefusal = { ok: false, message: "That is not a folder path Velmo Code can use." };
const CANCELLED: FolderRefusal = { ok: false, cancelled: true };
/** A Mac's own window leaves a note in each folder that it showed, also in an empty one. */
const seenAmong = (names: string[]) => names.filter((name) => name !== ".DS_Store" && !name.startsWith(WRITE_CHECK));
const paragraphs = (...texts: string[]) => texts.join("\n\n");

export function createFolders({ store, windows, tasks, turns, engine, dialogs, defaultFolder, changes, drafts }: Collaborators) {
  const isAllowedDirectory = (dir: unknown): dir is string =>
    isPlainAbsoluteFolder(dir) &&
    misreadPart(dir) === null &&
    (store.isApprovedFolder(dir) || folderKey(dir) === folderKey(defaultFolder));

  /** Asks with "Cancel" as both the default and the way out; true for the other button. */
  const allows = async (window: BaseWindow | null, message: string, detail: string, button: string) =>
    (await dialogs.ask(window, {
      type: "question",
      message,
      detail,
      buttons: [button, "Cancel"],
      defaultId: 1,
      cancelId: 1,
      noLink: true,
    })) === 0;

  const tellFailure = (window: BaseWindow, message: string, dir: string, error: unknown) =>
    dialogs.ask(window, { type: "error", message, detail: paragraphs(dir, (error as Error).message) });

  /**
   * `chosen`: the person picked this very folder in a dialog just now, which allows it. Named by a link, it is opened where it really
   * lies: there the engine keeps its tasks.
   */
  async function openFolder(window: BaseWindow | null, dir: unknown, { chosen = false } = {}): Promise<OpenedFolder> {
    if (!isPlainAbsoluteFolder(dir)) return NOT_USABLE;
    const folder = realFolder(resolve(dir));
    if (!chosen && !isAllowedDirectory(folder)) {
      const detail =
        "The coding agent will be able to read and change the files in it and run commands there. Only allow a folder you meant to open.";
      const allowed = await allows(window, "Let Velmo Code work in this folder?", paragraphs(folder, detail), "Allow");
      if (!allowed) return CANCELLED;
    }
    const check = await checkFolder(folder);
    if (!check.ok) {
      const unreadable = process.platform !== "win32" && check.exists && check.readable === false;
      const hint = "On macOS, allow it in System Settings → Privacy & Security → Files and Folders → Velmo.";
      const detail = paragraphs(dir, check.message ?? "", ...(unreadable ? [hint] : []));
      await dialogs.ask(window, { type: "warning", message: "Velmo Code can’t use that folder", detail });
      return { ...check, ok: false };
    }
    store.approveFolder(folder);
    store.setCurrentFolder(folder);
    const state = window?.isDestroyed() ? undefined : windows.stateOf(window);
    if (state) {
      if (!state.folder || folderKey(state.folder) !== folderKey(folder)) state.session = null;
      windows.enter(state, folder);
    }
    windows.broadcast();
    return { ok: true, dir: folder };
  }

  async function pickFolder(window: BaseWindow | null): Promise<OpenedFolder | null> {
    if (!window || window.isDestroyed()) return null;
    const current = windows.stateOf(window)?.folder ?? store.currentFolder;
    const picked = await dialogs.chooseFolder(window, {
      title: "Choose a project folder",
      buttonLabel: "Use this folder",
      defaultPath: current && existsSync(current) ? current : defaultFolder,
    });
    return picked ? openFolder(window, picked, { chosen: true }) : null;
  }

  /** The tasks that use a folder: those the engine keeps, and those seen in this run should it not answer. */
  async function tasksIn(window: BaseWindow | null, dir: string) {
    const key = folderKey(dir);
    const found = new Map<string, string>();
    try {
      const kept = (await engine.call<Session[]>("GET", "/session", { dir, window, timeout: LIST_TIMEOUT })) ?? [];
      for (const { id, title, parentID, directory, time } of kept) {
        const elsewhere = typeof directory === "string" && folderKey(directory) !== key;
        if (id && !parentID && !time?.archived && !elsewhere) found.set(id, title || "Untitled task");
      }
    } catch {
      // What this run has seen still counts.
    }
    for (const id of turns.seenIn(dir)) if (!found.has(id)) found.set(id, "A task");
    return { titles: [...found.values()], working: [...found.keys()].filter((id) => tasks.statusOf(id) !== "idle").length };
  }

  return {
    isAllowedDirectory,
    openFolder,

    pickFolder,

    /** Has a task go on in the folder that the person picks now: its own was moved. */
    async moveTask(window: BaseWindow, id: string): Promise<OpenedFolder | null> {
      const picked = id ? await pickFolder(window) : null;
      if (!picked?.ok) return picked;
      const last = await engine.call<Session>("GET", sessionRoute(id), { window });
      const body = { sessionID: id, destination: { directory: picked.dir } };
      await engine.call("POST", "/experimental/control-plane/move-session", { window, body });
      if (last?.directory) {
        if (!existsSync(last.directory)) store.movePublication(last.directory, picked.dir);
        await drafts.move(last.directory, picked.dir);
        await changes.moveTask(id, last.directory, picked.dir);
      }
      return picked;
    },

    /** A folder of its own for a task that the person starts without choosing one. */
    async newTaskFolder(window: BaseWindow | null, text: string): Promise<OpenedFolder | null> {
      if (!window || window.isDestroyed()) return null;
      let folder = defaultFolder;
      try {
        folder = newTaskFolderPath(defaultFolder, text);
        await mkdir(folder, { recursive: true });
      } catch (error) {
        await tellFailure(window, "Could not create a folder for the new task", folder, error);
        return null;
      }
      return openFolder(window, folder, { chosen: true });
    },

    async newProject(window: BaseWindow | null): Promise<OpenedFolder | null> {
      if (!window || window.isDestroyed()) return null;
      const current = windows.stateOf(window)?.folder ?? store.currentFolder;
      const path = await dialogs.nameNewFolder(window, {
        title: "Create a new project",
        buttonLabel: "Create project",
        nameFieldLabel: "Project name:",
        defaultPath: join(current ? dirname(current) : defaultFolder, "my-app"),
      });
      if (!path) return null;
      // A save dialog may add an extension, which no folder needs.
      const folder = path.replace(/(?<=[^\\/])\.[^\\/.]+$/, "");
      try {
        if (existsSync(folder) && seenAmong(await readdir(folder)).length) {
          const answer = await dialogs.ask(window, {
            type: "question",
            message: `${basename(folder)} already exists and is not empty.`,
            detail: "Velmo will work with the files that are already there. Nothing is deleted.",
            buttons: ["Open existing folder", "Cancel"],
            defaultId: 0,
            cancelId: 1,
            noLink: true,
          });
          if (answer !== 0) return null;
        }
        await mkdir(folder, { recursive: true });
      } catch (error) {
        await tellFailure(window, "Could not create the project folder", folder, error);
        return null;
      }
      return openFolder(window, folder, { chosen: true });
    },

    /** Asked before a new task starts in a folder that the person named: it may share it with other work. */
    async confirmTaskFolder(window: BaseWindow | null, dir: unknown): Promise<OpenedFolder> {
      if (!isPlainAbsoluteFolder(dir)) return NOT_USABLE;
      const folder = realFolder(resolve(dir));
      const names = isAllowedDirectory(folder) ? await readdir(folder).catch(() => null) : null;
      // Not allowed yet, gone or unreadable: opening it asks, or says why.
      if (!names) return openFolder(window, folder);
      const entries = seenAmong(names).length;
      const { titles, working } = await tasksIn(window, folder);
      if (titles.length || entries) {
        const warning =
          "The new task will read and change those files, and share this folder’s settings (.env), database, Git and preview. To keep a new app separate, cancel and choose New folder.";
        const detail = paragraphs(folder, titles.length ? usedBy(titles, working) : holds(entries), warning);
        if (!(await allows(window, "Use an existing folder for this task?", detail, "Use this folder"))) return CANCELLED;
      }
      return openFolder(window, folder);
    },
  };
}

export type Folders = ReturnType<typeof createFolders>;

const MAX_NAMES = 5;

function usedBy(titles: string[], working: number): string {
  const more = titles.length - MAX_NAMES;
  const names = titles
    .slice(0, MAX_NAMES)
    .map((title) => `“${title}”`)
    .join(", ");
  const tasks = `Already used by ${pluralize(titles.length, "task")}: ${names}`;
  const busy = working ? ` ${working} ${working === 1 ? "is" : "are"} working there now.` : "";
  return `${tasks}${more > 0 ? ` and ${more} more` : ""}.${busy}`;
}

const holds = (entries: number) => `It already has ${pluralize(entries, "file or folder", "files or folders")} in it.`;
