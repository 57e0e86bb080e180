/** Connects the code workspace to the application: native dialogs, windows and the engine. */
import { join } from "node:path";
import { app, dialog, net, safeStorage, shell } from "electron";
import { envForPrograms } from "../common/child-environment.ts";
import { createPasswordVault } from "../common/password-vault.ts";
import { createSealing } from "../common/sealing.ts";
import { createSealingKeys } from "../common/sealing-keys.ts";
import type { setUpActivity } from "../engine/activity/set-up.ts";
import type { LocalEngine } from "../engine/set-up.ts";
import type { Windows } from "../window/main-window.ts";
import { openExternal } from "../window/navigation-guards.ts";
import { ChangeTracker } from "./changes/change-tracker.ts";
import { verifyPage } from "./check/verify-page.ts";
import { createCodeWorkspace } from "./code-workspace.ts";
import { createDrafts } from "./files/unsaved-files.ts";
import type { Dialogs } from "./folders.ts";
import { deleteAppPartition } from "./preview/app-partitions.ts";
import { ProjectRunner, type RunnerOptions } from "./project/runner.ts";
import { legacyCodeFolder, resolveDefaultCodeProject } from "./project-folder.ts";

/** Delay in ms before data of deleted projects is cleaned up, so that it doesn't slow down the start. */
const CLEAN_UP_DELAY_MS = 5 * 60_000;

type Collaborators = {
  windows: Pick<Windows, "sendToStudio">;
  engine: Pick<LocalEngine, "client" | "feed" | "lendTools" | "restart" | "titleOf">;
  /** URL of the product server. The network check requests it, unless `VELMO_NETWORK_PROBE_URL` is set. */
  appUrl: string;
  installNode: RunnerOptions["installNode"];
  activity: Pick<ReturnType<typeof setUpActivity>, "repo">;
  /** Whether the person has allowed projects' pages to connect to a host. */
  mayReach: (host: string) => boolean;
};

const dialogs: Dialogs = {
  async ask(window, options) {
    const { response } = await (window && !window.isDestroyed()
      ? dialog.showMessageBox(window, options)
      : dialog.showMessageBox(options));
    return response;
  },
  async chooseFolder(window, question) {
    const { canceled, filePaths } = await dialog.showOpenDialog(window, {
      ...question,
      properties: ["openDirectory", "createDirectory"],
    });
    return (!canceled && filePaths[0]) || null;
  },
  async nameNewFolder(window, question) {
    const { canceled, filePath } = await dialog.showSaveDialog(window, {
      ...question,
      properties: ["createDirectory", "showOverwriteConfirmation"],
    });
    return (!canceled && filePath) || null;
  },
};

/** Creates the only workspace of the application. Call after Electron's `ready` event, before the first window opens. */
export function setUpWorkspace({ windows, engine, appUrl, installNode, activity, mayReach }: Collaborators) {
  const dataFolder = app.getPath("userData");
  const env = envForPrograms();
  const changes = new ChangeTracker(join(dataFolder, "change-backups"), {
    trash: (item) => shell.trashItem(item),
    sealing: createSealing(createSealingKeys(safeStorage, join(dataFolder, "change-backups.key"))),
    titleOf: engine.titleOf,
  });
  const drafts = createDrafts(
    createPasswordVault({ file: join(dataFolder, "unsaved-edits.json"), safeStorage, what: "the unsaved edits" }),
  );
  const workspace = createCodeWorkspace({
    engine: engine.client,
    feed: engine.feed,
    lendTools: engine.lendTools,
    restartEngine: engine.restart,
    dataFolder,
    version: app.getVersion(),
    defaultFolder: resolveDefaultCodeProject(),
    probeUrl: process.env.VELMO_NETWORK_PROBE_URL || appUrl,
    systemOnline: () => net.isOnline(),
    sendToStudio: windows.sendToStudio,
    dialogs,
    showFolder: (dir) => shell.openPath(dir),
    openExternal,
    createRunner: (dir, options) =>
      new ProjectRunner(dir, {
        ...options,
        env,
        verify: (url, checks) => verifyPage(url, { ...checks, mayReach }),
        installNode,
      }),
    changes,
    onRepo: activity.repo,
    drafts,
  });
  changes.onChange = workspace.broadcast;
  setTimeout(() => {
    workspace.store
      .removeDeletedApps((storage) => deleteAppPartition(dataFolder, storage))
      .catch((error) => console.warn("[velmo] could not delete the data of deleted apps:", error.message));
  }, CLEAN_UP_DELAY_MS).unref();
  adoptEarlierFolder(workspace.store, legacyCodeFolder(dataFolder));
  return {
    ...workspace,
    drafts,
    /** Asks for confirmation if unsaved edits can't be stored for the next start. Returns whether the application may quit. */
    async mayEnd(): Promise<boolean> {
      const reason = await drafts.wouldLose();
      if (!reason) return true;
      const why =
        reason === "disk" ? "the disk doesn’t take them: it may be full" : "this computer has no safe place to keep them";
      const answer = await dialogs.ask(null, {
        message: "Quit without saving?",
        detail: `Some files have edits that are not saved, and ${why}. Quitting loses them.`,
        buttons: ["Keep Velmo open", "Quit without saving"],
        cancelId: 0,
        defaultId: 0,
      });
      return answer === 1;
    },
    shutdown() {
      drafts.end();
      return workspace.shutdown();
    },
  };
}

export type WorkspaceService = ReturnType<typeof setUpWorkspace>;

/** Migration, once: the folder of an older version becomes the current project. */
function adoptEarlierFolder(store: ReturnType<typeof createCodeWorkspace>["store"], dir: string | null) {
  if (!dir || store.currentFolder) return;
  store.approveFolder(dir);
  store.setCurrentFolder(dir);
}
