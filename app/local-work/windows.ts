/** The studio's windows as the workspace knows them: each with its own folder, its own task and its own preview pane. */

import { existsSync } from "node:fs";
import { resolve } from "node:path";
import type { BaseWindow } from "electron";
import type { EventChannel, EventOf } from "../bridge/channels.ts";
import type { PreviewDevice, WorkspaceSnapshot } from "../bridge/workspace-records.ts";
import { folderKey } from "../common/folders.ts";
import type { TaskFolders } from "../engine/events/task-folders.ts";
import type { WorkspaceStore } from "./workspace-state.ts";

/** What one window works on. */
export type WindowState = { folder: string | null; session: string | null; previewOpen: boolean; device: PreviewDevice };

type Collaborators = {
  store: WorkspaceStore;
  folders: Pick<TaskFolders, "remember">;
  /** Delivered only while the window shows the studio. */
  sendToStudio: <Channel extends EventChannel>(window: BaseWindow, channel: Channel, payload: EventOf<Channel>) => void;
  snapshotOf: (state: WindowState) => WorkspaceSnapshot;
  /** A window begins to work in a folder, or comes back to it. */
  onFolder: (dir: string) => void;
};

export function createWorkspaceWindows({ store, folders, sendToStudio, snapshotOf, onFolder }: Collaborators) {
  const attached = new Map<BaseWindow, WindowState>();
  let queued = false;

  const open = () => [...attached].filter(([window]) => !window.isDestroyed());
  const inFolder = (dir: string) =>
    open().filter(([, state]) => state.folder !== null && folderKey(state.folder) === folderKey(dir));

  /** Each folder once, however many windows show it. */
  function foldersOf(counts: (state: WindowState) => boolean): string[] {
    const found = new Map<string, string>();
    for (const [, state] of open()) if (state.folder !== null && counts(state)) found.set(folderKey(state.folder), state.folder);
    return [...found.values()];
  }

  /** Tells every window how it stands, once for all changes of this turn of the event loop. */
  function broadcast() {
    if (queued) return;
    queued = true;
    setImmediate(() => {
      queued = false;
      for (const [window, state] of open()) sendToStudio(window, "ws:state", snapshotOf(state));
    });
  }

  function enter(state: WindowState, dir: string) {
    state.folder = dir;
    onFolder(dir);
  }

  return {
    broadcast,
    enter,
    attach(window: BaseWindow) {
      if (!attached.has(window)) {
        const folder = store.currentFolder && existsSync(store.currentFolder) ? store.currentFolder : null;
        attached.set(window, { folder, session: null, previewOpen: false, device: "desktop" });
        window.once("closed", () => attached.delete(window));
        if (folder) onFolder(folder);
      }
      broadcast();
    },
    stateOf: (window: BaseWindow | null | undefined) => (window ? attached.get(window) : undefined),
    /** The folders that windows work in now. */
    folders: () => foldersOf(() => true),
    /** The folders of the windows that have a task open. */
    taskFolders: () => foldersOf(({ session }) => session !== null),
    /** Moves a window to a task, and to the task's folder when one is given. */
    focus(state: WindowState, sessionId: string | null, dir: string | null) {
      if (sessionId && dir) folders.remember(sessionId, dir);
      if (dir) {
        const folder = resolve(dir);
        enter(state, folder);
        if (!store.currentFolder || folderKey(store.currentFolder) !== folderKey(folder)) store.setCurrentFolder(folder);
      }
      state.session = sessionId;
    },
    /** Sends to the windows that work in the folder, and to no other. */
    sendToFolder<Channel extends EventChannel>(dir: string, channel: Channel, payload: EventOf<Channel>) {
      for (const [window] of inFolder(dir)) sendToStudio(window, channel, payload);
    },
    /** A run in the folder has something to show. */
    showPreview(dir: string) {
      for (const [, state] of inFolder(dir)) state.previewOpen = true;
    },
  };
}

export type WorkspaceWindows = ReturnType<typeof createWorkspaceWindows>;
