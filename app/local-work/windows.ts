/** The state of each studio window: its folder, its task and its preview pane. */

import { existsSync } from "node:fs";
import { resolve } from "node:path";
import type { BaseWindow } from "electron";
import type { EventChannel, EventOf } from "../bridge/channels.ts";
import type { PreviewDevice, WorkspaceSnapshot } from "../bridge/workspace-records.ts";
import { folderKey } from "../common/folders.ts";
import type { TaskFolders } from "../engine/events/task-folders.ts";
import type { WorkspaceStore } from "./workspace-state.ts";

export type WindowState = { folder: string | null; session: string | null; previewOpen: boolean; device: PreviewDevice };

type Collaborators = {
  store: WorkspaceStore;
  folders: Pick<TaskFolders, "remember">;
  /** Drops the event if the window doesn't show the studio. */
  sendToStudio: <Channel extends EventChannel>(window: BaseWindow, channel: Channel, payload: EventOf<Channel>) => void;
  snapshotOf: (state: WindowState) => WorkspaceSnapshot;
  /** Called when a window opens a folder or returns to it. */
  onFolder: (dir: string) => void;
};

export function createWorkspaceWindows({ store, folders, sendToStudio, snapshotOf, onFolder }: Collaborators) {
  const attached = new Map<BaseWindow, WindowState>();
  let queued = false;

  const open = () => [...attached].filter(([window]) => !window.isDestroyed());
  const inFolder = (dir: string) =>
    open().filter(([, state]) => state.folder !== null && folderKey(state.folder) === folderKey(dir));

  /** Returns the folders of the matching windows, without duplicates. */
  function foldersOf(counts: (state: WindowState) => boolean): string[] {
    const found = new Map<string, string>();
    for (const [, state] of open()) if (state.folder !== null && counts(state)) found.set(folderKey(state.folder), state.folder);
    return [...found.values()];
  }

  /** Sends every window its snapshot. Several calls in one turn of the event loop cause one update. */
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
    /** Folders of all windows. */
    folders: () => foldersOf(() => true),
    /** Folders of the windows with an open task. */
    taskFolders: () => foldersOf(({ session }) => session !== null),
    /** Switches a window to a task, and to `dir` if given. */
    focus(state: WindowState, sessionId: string | null, dir: string | null) {
      if (sessionId && dir) folders.remember(sessionId, dir);
      if (dir) {
        const folder = resolve(dir);
        enter(state, folder);
        if (!store.currentFolder || folderKey(store.currentFolder) !== folderKey(folder)) store.setCurrentFolder(folder);
      }
      state.session = sessionId;
    },
    /** Sends an event to all windows that work in this folder. */
    sendToFolder<Channel extends EventChannel>(dir: string, channel: Channel, payload: EventOf<Channel>) {
      for (const [window] of inFolder(dir)) sendToStudio(window, channel, payload);
    },
    /** Opens the preview pane in all windows that work in this folder. */
    showPreview(dir: string) {
      for (const [, state] of inFolder(dir)) state.previewOpen = true;
    },
  };
}

export type WorkspaceWindows = ReturnType<typeof createWorkspaceWindows>;
