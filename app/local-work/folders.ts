/** Controls which folders a window may work in: only folders that the person picked, created or approved. */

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
import { findMovedFolders, type MovedFolder } from "./moved-folders.ts";
import { newTaskFolderPath } from "./new-task-folder.ts";
import type { Tasks } from "./tasks.ts";
import type { WorkspaceWindows } from "./windows.ts";
import type { WorkspaceStore } from "./workspace-state.ts";

const LIST_TIMEOUT = 5_000;
/** Without a limit, the engine returns only the latest tasks. */
const ALL_TASKS = "/experimental/session?roots=true&archived=true&limit=100000";

type PathQuestion = { title: string; buttonLabel: string; defaultPath: string };
/** Native dialogs, attached to the calling window. A path is null if the person cancelled. */
export type Dialogs = {
  /** Resolves with the index of the clicked button. */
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
  /** Stops the folder's app, so that the next run uses the stored address and browser partition. */
  resetRun: (dir: string) => Promise<unknown>;
};

const NOT_USABLE: FolderRefusal = { ok: false, message: "That is not a folder path Velmo Code can use." };
const CANCELLED: FolderRefusal = { ok: false, cancelled: true };
/** Ignores leftovers of the write check, and `.DS_Store`: Finder creates it in each folder that it displays. */
const seenAmong = (names: string[]) => names.filter((name) => name !== ".DS_Store" && !name.startsWith(WRITE_CHECK));
const paragraphs = (...texts: string[]) => texts.join("\n\n");

export function createFolders(collaborators: Collaborators) {
  const { store, windows, tasks, turns, engine, dialogs, defaultFolder, changes, drafts, resetRun } = collaborators;
  const isAllowedDirectory = (dir: unknown): dir is string =>
    isPlainAbsoluteFolder(dir) &&
    misreadPart(dir) === null &&
    (store.isApprovedFolder(dir) || folderKey(dir) === folderKey(defaultFolder));

  /** Shows a dialog with Cancel as the default button. Returns whether the person clicked the other button. */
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
   * Opens a folder in the window. `chosen`: the person has just picked this folder in a dialog, which approves it. Symbolic links are
   * resolved, because the engine stores tasks by real path.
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

  /** Lists the tasks that use a folder: those of the engine, and those seen in this run, in case the engine doesn't respond. */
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
      // Continue with the tasks seen in this run.
    }
    for (const id of turns.seenIn(dir)) if (!found.has(id)) found.set(id, "A task");
    return { titles: [...found.values()], working: [...found.keys()].filter((id) => tasks.statusOf(id) !== "idle").length };
  }

  /** The app has run in the moved folder before the person said where it is. Returns whether it continues with the data from before the move. */
  async function choosesOldData(window: BaseWindow): Promise<boolean> {
    const answer = await dialogs.ask(window, {
      type: "question",
      message: "Which data should the app continue with?",
      detail:
        "The app has run in the old folder and in the new one. What you entered in it is stored separately for each of them.",
      buttons: ["Data from the old folder", "Data from the new folder"],
      defaultId: 0,
      cancelId: 1,
      noLink: true,
    });
    return answer === 0;
  }

  async function moveSession(window: BaseWindow | null, { id, directory }: Session, to: string) {
    if (id && directory) await changes.moveTask(id, directory, to);
    const body = { sessionID: id, destination: { directory: to } };
    await engine.call("POST", "/experimental/control-plane/move-session", { window, body });
  }

  async function moveSessions(sessions: Session[], moved: MovedFolder[]) {
    const targets = new Map(moved.map(({ from, to }) => [folderKey(from), to]));
    for (const session of sessions) {
      const to = session.directory && targets.get(folderKey(session.directory));
      if (!to) continue;
      await moveSession(null, session, to).catch((error) =>
        console.warn("[velmo] could not move a task to its moved folder:", (error as Error).message),
      );
    }
  }

  return {
    isAllowedDirectory,
    openFolder,

    pickFolder,

    /**
     * Moves a task to a folder that the person picks, because the task's own folder was moved. The same answer moves all tasks and projects
     * that were in this folder, or were moved with the same parent.
     */
    async moveTask(window: BaseWindow, id: string): Promise<OpenedFolder | null> {
      const picked = id ? await pickFolder(window) : null;
      if (!picked?.ok) return picked;
      const last = await engine.call<Session>("GET", sessionRoute(id), { window });
      const from = last?.directory;
      const isGone = from !== undefined && !existsSync(from);
      const sessions = (isGone && (await engine.call<Session[]>("GET", ALL_TASKS, { window }))) || [];
      const known = [...sessions.flatMap(({ directory }) => directory ?? []), ...store.knownFolders()];
      const moved = isGone ? findMovedFolders(from, picked.dir, known) : [];
      const replacesApp = isGone && store.haveOwnApps(from, picked.dir) && (await choosesOldData(window));
      if (replacesApp) await resetRun(picked.dir);
      // Tasks are last. If the application quits before all are moved, each remaining folder asks again.
      store.moveFolders(moved, picked.dir, replacesApp);
      for (const folder of moved) await drafts.move(folder.from, folder.to);
      await moveSession(window, { id, directory: from }, picked.dir);
      const others = sessions.filter((session) => session.id !== id);
      // In the background: hundreds of tasks take half a minute.
      void moveSessions(others, moved);
      return picked;
    },

    /** Creates a folder for a task that was started without one. */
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
      // Remove the extension that a save dialog may add.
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

    /** Confirms that a new task may use an existing folder with files or other tasks in it. */
    async confirmTaskFolder(window: BaseWindow | null, dir: unknown): Promise<OpenedFolder> {
      if (!isPlainAbsoluteFolder(dir)) return NOT_USABLE;
      const folder = realFolder(resolve(dir));
      const names = isAllowedDirectory(folder) ? await readdir(folder).catch(() => null) : null;
      // Not approved, missing or unreadable: `openFolder` asks for approval or shows the reason.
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
