/** Gives the code workspace its place in the application: dialogs, windows, the engine, and channels of its own. */
import { join } from "node:path";
import { app, dialog, net, shell } from "electron";
import type { WorkspaceAction } from "../bridge/workspace-records.ts";
import { envWithoutSshAgent } from "../common/child-environment.ts";
import type { EngineAccess } from "../engine/client.ts";
import type { Engine } from "../engine/engine.ts";
import { legacyCodeFolder, resolveDefaultCodeProject } from "../engine/project-folder.ts";
import type { Bridge } from "../handlers/bridge.ts";
import { openExternal } from "../window/guards.ts";
import { ChangeTracker } from "./changes/turn-changes.ts";
import { verifyPage } from "./check/verify-page.ts";
import { createCodeWorkspace } from "./code-workspace.ts";
import type { Dialogs } from "./folders.ts";
import { ProjectRunner } from "./project/runner.ts";
import type { GlobalEvent } from "./task-folder.ts";

type Collaborators = {
  bridge: Pick<Bridge, "handleFromStudio" | "sendToStudio">;
  engine: Pick<Engine, "ensureCodeAgent" | "checkEngine" | "codeServerOrigin" | "engineHeaders" | "events">;
  /** The product server: what "online" is measured against, unless the environment names another address. */
  appUrl: string;
  /** The folder with the shell's modules and the files that ship beside them. */
  folder: string;
  engineBridge: {
    /** Hears every event of the engine before the workspace acts on it. */
    onEngineEvent: (event: GlobalEvent) => void;
    scopeMessage: EngineAccess["scopeMessage"];
  };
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

/** Makes the one workspace of the application. Called when the platform is ready, before the first window. */
export function setUpWorkspace({ bridge, engine, appUrl, folder, engineBridge }: Collaborators) {
  const dataFolder = app.getPath("userData");
  const env = envWithoutSshAgent();
  const workspace = createCodeWorkspace({
    dataFolder,
    version: app.getVersion(),
    defaultFolder: resolveDefaultCodeProject(),
    instructionsFile: join(folder, "agent-instructions.md"),
    probeUrl: process.env.VELMO_NETWORK_PROBE_URL || appUrl,
    systemOnline: () => net.isOnline(),
    getOrigin: async (window) => engine.codeServerOrigin() ?? (window && (await engine.ensureCodeAgent(window)).origin),
    getAuthorization: () => engine.engineHeaders().Authorization ?? null,
    sendToStudio: bridge.sendToStudio,
    dialogs,
    showFolder: (dir) => shell.openPath(dir),
    openExternal,
    createRunner: (dir) => new ProjectRunner(dir, { env, verify: verifyPage }),
    changes: new ChangeTracker(join(dataFolder, "change-backups")),
    onEngineEvent: engineBridge.onEngineEvent,
    onEngineSilent: () => void engine.checkEngine(),
    scopeMessage: engineBridge.scopeMessage,
  });
  adoptEarlierFolder(workspace.store, legacyCodeFolder(dataFolder));
  engine.events.on("started", workspace.serverRestarted);
  engine.events.on("stopped", workspace.engineStopped);
  bridge.handleFromStudio("ws:get", ({ window }) => workspace.get(window));
  bridge.handleFromStudio("ws:action", ({ window }, action) => workspace.act(window, action as WorkspaceAction));
  return workspace;
}

export type LocalWorkspace = ReturnType<typeof setUpWorkspace>;

/** The folder that an older version worked in goes on being the project, once. */
function adoptEarlierFolder(store: ReturnType<typeof createCodeWorkspace>["store"], dir: string | null) {
  if (!dir || store.currentFolder) return;
  store.approveFolder(dir);
  store.setCurrentFolder(dir);
}
