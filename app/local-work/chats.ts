/** Lists the chats of a window, and opens one of them. */

import { existsSync } from "node:fs";
import { resolve } from "node:path";
import type { BaseWindow } from "electron";
import type { ActionAnswer } from "../bridge/workspace-actions.ts";
import type { ChatRow } from "../bridge/workspace-records.ts";
import { folderKey } from "../common/folders.ts";
import { type EngineClient, sessionRoute } from "../engine/client.ts";
import type { Tasks } from "./tasks.ts";
import type { WindowState, WorkspaceWindows } from "./windows.ts";
import { orderSessions, type WorkspaceStore } from "./workspace-state.ts";

/**
 * Everything but `id` is optional, since a session may be the engine's answer or be built from a
 * pin alone.
 */
type Session = {
  id: string;
  title?: string;
  directory?: string;
  parentID?: string;
  time?: { created?: number; updated?: number; archived?: number };
  missing?: true;
};

type Collaborators = {
  store: WorkspaceStore;
  engine: Pick<EngineClient, "call" | "getOrigin">;
  tasks: Pick<Tasks, "statusOf">;
  windows: Pick<WorkspaceWindows, "focus" | "broadcast">;
  isAllowedDirectory: (dir: unknown) => boolean;
};

export function createChats({ store, engine, tasks, windows, isAllowedDirectory }: Collaborators) {
  /** Returns a pinned chat of any folder. If the engine doesn't return the chat, uses the title and the folder stored with the pin. */
  async function pinnedChat(id: string): Promise<Session | null> {
    // The `!` holds because `list` passes only keys of `pinned`, and this lookup runs before
    // anything is awaited.
    const { title, dir } = store.data.pinned[id]!;
    const missing: Session = { id, title: title || "Pinned chat", directory: dir || undefined, missing: true };
    // A failed call and an answer without an id both give `missing`, so one unreachable pin can't
    // reject the `Promise.all` in `list`. A stored folder that isn't allowed is sent as null.
    return engine.call<Session>("GET", sessionRoute(id), { dir: isAllowedDirectory(dir) ? dir : null }).then(
      (session) => (session?.id ? session : missing),
      () => missing,
    );
  }

  return {
    async list(state: WindowState): Promise<ChatRow[]> {
      const { folder } = state;
      // Without a folder, or when the engine fails, the list still shows the pinned chats.
      const own = folder ? await engine.call<Session[]>("GET", "/session", { dir: folder }).catch(() => null) : null;
      const chats = (Array.isArray(own) ? own : []).filter((chat) => !chat.parentID);
      // Built after chats with a parent were removed: a pinned one of those isn't in this set, so
      // it is fetched on its own and still appears. A pinned chat already listed isn't fetched
      // twice.
      const listed = new Set(chats.map(({ id }) => id));
      const pins = await Promise.all(
        Object.keys(store.data.pinned)
          .filter((id) => !listed.has(id))
          .map(pinnedChat),
      );
      // Filtering after the merge hides archived pins too. A missing chat has no `time`, so it
      // stays visible.
      const shown = [...chats, ...pins].filter((chat) => chat !== null && !chat.time?.archived) as Session[];
      // A chat that has only `created: 5` gets `updated: 5`, and one without times gets 0.
      // `otherFolder` stays false if either folder is unknown.
      return orderSessions(shown, store.data.pinned).map(({ id, title, directory, time, pinned, missing }) => ({
        id,
        title: title || "Untitled chat",
        directory,
        updated: time?.updated ?? time?.created ?? 0,
        pinned,
        missing: missing === true,
        current: id === state.session,
        status: tasks.statusOf(id),
        otherFolder: Boolean(folder && directory && folderKey(folder) !== folderKey(directory)),
      }));
    },

    // Changes the window's state only after every check has passed, so a refused chat leaves the
    // current one open. Without `dir`, the window's own folder is used.
    async open(window: BaseWindow, state: WindowState, id: string, dir: string | null): Promise<ActionAnswer<"chats:open">> {
      const origin = await engine.getOrigin(window).catch(() => null);
      const folder = dir ? resolve(dir) : state.folder;
      if (!origin || !folder) return { ok: false };
      if (dir && !isAllowedDirectory(dir)) return { ok: false, message: "That chat’s folder is not one Velmo Code was given." };
      if (!existsSync(folder)) return { ok: false, message: "That chat’s folder no longer exists." };
      windows.focus(state, id, folder);
      windows.broadcast();
      return { ok: true, id, dir: folder };
    },
  };
}

export type Chats = ReturnType<typeof createChats>;
