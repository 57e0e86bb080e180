/**
 * Actions that studio pages can call, one handler each. An action works in the calling window's folder, or in an approved folder that the
 * action names.
 */
import { existsSync } from "node:fs";
import { resolve } from "node:path";
import type { BaseWindow } from "electron";
import { isPageServed } from "../bridge/is-page-served.ts";
import type { LocalStart } from "../bridge/records.ts";
import type { ActionAnswer, ActionFields, ActionName, PublishedSite } from "../bridge/workspace-actions.ts";
import { isRecord } from "../common/is-record.ts";
import type { Turns } from "../engine/events/turns.ts";
import type { Chats } from "./chats.ts";
import { CHOOSE_FOLDER } from "./choose-folder.ts";
import type { Folders } from "./folders.ts";
import type { WorkspaceGit } from "./git.ts";
import type { NetworkWatch } from "./network-watch.ts";
import { fixRequest } from "./project/failures.ts";
import type { Runners } from "./project/runners.ts";
import type { Resume } from "./resume.ts";
import type { createSitePublisher } from "./site-publish.ts";
import type { Tasks } from "./tasks.ts";
import type { ProjectReader } from "./window-snapshot.ts";
import type { WindowState, WorkspaceWindows } from "./windows.ts";
import type { WorkspaceStore } from "./workspace-state.ts";

/** The calling window and its state. */
export type Asking = { window: BaseWindow; state: WindowState };
type Handler<Name extends ActionName> = (
  asking: Asking,
  fields: ActionFields<Name>,
) => ActionAnswer<Name> | Promise<ActionAnswer<Name>>;
export type Actions = { [Name in ActionName]: Handler<Name> };
type Of<Group extends string> = Pick<Actions, Extract<ActionName, `${Group}:${string}`>>;

type Collaborators = {
  store: WorkspaceStore;
  windows: WorkspaceWindows;
  tasks: Tasks;
  turns: Turns;
  folders: Folders;
  chats: Chats;
  runners: Runners;
  projects: Pick<ProjectReader, "runFingerprint" | "isRunAllowed">;
  network: NetworkWatch;
  resume: Resume;
  git: Pick<WorkspaceGit, "actions">;
  sites: ReturnType<typeof createSitePublisher>;
  /** Shows a folder in the system's file manager. */
  showFolder: (dir: string) => Promise<unknown>;
  /** Resolves with false if the system browser couldn't be opened. */
  openExternal: (url: string) => Promise<boolean>;
  restartEngine: (window: BaseWindow) => Promise<LocalStart>;
};

const DONE = { ok: true } as const;
const LOG_LINES = 500;
const text = (value: unknown) => (typeof value === "string" ? value : "");

/** Runs the handler for `action.type`. Returns a failed result for an unknown type. */
export function dispatch(actions: Actions, asking: Asking, action: { type?: unknown }): unknown {
  const type = text(action.type);
  if (!Object.hasOwn(actions, type)) return { ok: false, message: `Unknown action ${action.type}` };
  return (actions[type as ActionName] as Handler<never>)(asking, action as never);
}

export const createActions = (collaborators: Collaborators): Actions => ({
  ...folderActions(collaborators),
  ...siteActions(collaborators),
  ...chatActions(collaborators),
  ...runActions(collaborators),
  ...collaborators.git.actions,
});

function folderActions({ store, windows, folders, showFolder }: Collaborators): Of<"folder"> {
  return {
    "folder:pick": ({ window }) => folders.pickFolder(window),
    "folder:new": ({ window }) => folders.newProject(window),
    "folder:open": ({ window }, { dir }) => folders.openFolder(window, dir),
    "folder:forget"(_asking, { dir }) {
      if (text(dir)) store.forgetFolder(text(dir));
      windows.broadcast();
      return DONE;
    },
    async "folder:reveal"({ state }) {
      if (state.folder && existsSync(state.folder)) await showFolder(state.folder);
      return DONE;
    },
  };
}

function siteActions({ store, folders, sites }: Collaborators): Of<"site"> {
  const folderOf = ({ state }: Asking, dir: unknown) => {
    if (dir === undefined) return state.folder;
    return folders.isAllowedDirectory(dir) ? resolve(dir) : null;
  };
  return {
    "site:get"(asking, { dir }) {
      const folder = folderOf(asking, dir);
      const { site, siteUncertain } = folder ? store.publication(folder) : {};
      return { site: site ?? null, ...(site && siteUncertain && { uncertain: true }) };
    },
    "site:remember"(asking, { dir, site }) {
      const folder = folderOf(asking, dir);
      if (folder) store.setSite(folder, readSite(site), sites.buildOf(folder));
      return { ok: folder !== null };
    },
    "site:changed"(asking, { dir }) {
      const folder = folderOf(asking, dir);
      const { site, siteBuild: build } = folder ? store.publication(folder) : {};
      const keptBack = Object.entries(site?.shared ?? {}).flatMap(([path, isShared]) => (isShared ? [] : [path]));
      return { changed: build !== undefined && existsSync(folder!) && sites.hasChanged(folder!, build, keptBack) };
    },
    "site:build"(asking, { dir }) {
      const folder = folderOf(asking, dir);
      return folder ? sites.buildSite(folder) : CHOOSE_FOLDER;
    },
    "site:read": (asking, { dir, path }) => sites.readSiteFile(folderOf(asking, dir), path),
  };
}

/** Validates the record of where a folder was published. Returns null if the value is invalid. */
function readSite(value: unknown): PublishedSite | null {
  const { workspaceId, brimloId, url, shared } = (value ?? {}) as Record<string, unknown>;
  if (typeof workspaceId !== "string" || !Number.isInteger(brimloId)) return null;
  const said = isRecord(shared) && Object.fromEntries(Object.entries(shared).map(([path, is]) => [path, is === true]));
  return {
    workspaceId,
    brimloId: brimloId as number,
    url: typeof url === "string" ? url : null,
    ...(said && { shared: said }),
  };
}

function chatActions({
  store,
  windows,
  tasks,
  turns,
  folders,
  chats,
  network,
  resume,
  restartEngine,
}: Collaborators): Of<"chats" | "engine" | "session" | "resume" | "network"> & Pick<Actions, "resume"> {
  return {
    "chats:list": ({ state }) => chats.list(state),
    "chats:open": ({ window, state }, { id, dir }) => chats.open(window, state, text(id), text(dir) || null),
    "chats:new": ({ state }) => ({ ok: state.folder !== null, dir: state.folder }),
    "chats:pin"(_asking, { id, title, dir }) {
      if (text(id)) store.pin(text(id), text(title), text(dir));
      return DONE;
    },
    "chats:unpin"(_asking, { id }) {
      store.unpin(text(id));
      return DONE;
    },

    "engine:restart": ({ window }) => restartEngine(window),

    /** Called when the studio shows a task. Switches the window to the task, and to the task's folder if that is approved and exists. */
    "session:focus"({ state }, action) {
      const id = text(action.id) || null;
      const dir = folders.isAllowedDirectory(action.dir) ? resolve(action.dir) : null;
      const changed = id !== state.session;
      const exists = dir !== null && existsSync(dir);
      windows.focus(state, id, exists ? dir : null);
      if (!exists) turns.folders.remember(id, dir);
      // If the engine doesn't respond, the previous plan remains.
      if (changed && id) void tasks.readPlan(id, exists ? dir : null).catch(() => {});
      windows.broadcast();
      return DONE;
    },
    "session:move": ({ window }, { id }) => folders.moveTask(window, text(id)),
    "session:blur"({ state }, { id }) {
      if (id === state.session) {
        state.session = null;
        windows.broadcast();
      }
      return DONE;
    },

    async resume({ state }) {
      const answer = await resume.byHand(state);
      windows.broadcast();
      return answer;
    },
    "resume:dismiss"({ state }) {
      resume.dismiss(state);
      windows.broadcast();
      return DONE;
    },
    "network:check": () => network.check(),
  };
}

function runActions(collaborators: Collaborators): Of<"preview" | "run"> {
  const { store, windows, tasks, folders, runners, projects, network, openExternal } = collaborators;
  const runnerOf = (dir: string | null) => (dir === null ? undefined : runners.runnerOf(dir));

  /** Creates a handler that changes the window's preview settings, then updates all windows. */
  const preview =
    <Fields>(change: (state: WindowState, fields: Fields) => void) =>
    ({ state }: Asking, fields: Fields) => {
      change(state, fields);
      windows.broadcast();
      return DONE;
    };

  return {
    "preview:toggle": preview((state) => {
      state.previewOpen = !state.previewOpen;
    }),
    "preview:close": preview((state) => {
      state.previewOpen = false;
    }),
    "preview:device": preview((state, { device }: ActionFields<"preview:device">) => {
      state.device = device === "mobile" || device === "tablet" ? device : "desktop";
    }),

    async "run:start"({ state }, { reinstall, plain, asInstalled }) {
      const dir = state.folder;
      if (!dir) return CHOOSE_FOLDER;
      state.previewOpen = true;
      windows.broadcast();
      const asked =
        plain === true
          ? { mayRun: () => projects.runFingerprint(dir) === null }
          : { byPerson: true, asInstalled: asInstalled === true };
      return runners.runnerFor(dir).start({ forceInstall: reinstall === true, offline: !network.online(), ...asked });
    },
    "run:allow"({ state }, { fingerprint }) {
      if (!state.folder || typeof fingerprint !== "string" || !projects.isRunAllowed(state.folder, fingerprint))
        return { ok: false };
      store.updateProject(state.folder, { runAllowed: fingerprint });
      windows.broadcast();
      return DONE;
    },
    "run:stop": ({ state }) => (state.folder ? runners.runnerFor(state.folder).stop() : null),
    "run:check"({ state }) {
      const runner = runnerOf(state.folder);
      if (!runner) return null;
      return runner.live && runner.state.url ? runner.reverify() : runner.snapshot();
    },
    "run:logs"({ state }) {
      const logs = runnerOf(state.folder)?.logs ?? [];
      return logs.slice(-LOG_LINES).map((entry) => ({ ...entry, dir: state.folder }));
    },
    async "run:open-external"({ state }, { dir }) {
      const named = folders.isAllowedDirectory(dir) ? runnerOf(dir) : undefined;
      const runner = named ?? runnerOf(state.folder);
      const run = runner?.state;
      if (runner?.live && run && !run.url)
        return { ok: false, message: "The app is running but has not said its address yet. Try again in a moment." };
      if (!run?.url || !isPageServed(run))
        return { ok: false, message: "The app is not running, so there is no page to open. Press Run first." };
      if (await openExternal(run.url)) return { ok: true, url: run.url };
      return { ok: false, message: `Your default browser could not be opened. The address is ${run.url}` };
    },
    async "run:fix"({ state }) {
      const { folder: dir } = state;
      const run = runnerOf(dir)?.state;
      if (!dir || !run?.error) return { ok: false, message: "There is no error to fix." };
      const request = fixRequest(run);
      if (!request.ok) return request;
      try {
        return { ok: true, sessionId: await tasks.askToFix(dir, request.text, state.session), dir };
      } catch (error) {
        return { ok: false, message: (error as Error).message };
      }
    },
  };
}
