import { join } from "node:path";
import { app, type BaseWindow } from "electron";
import { localTaskTitle } from "../common/local-task-title.ts";
import { PRODUCTION_SERVER } from "../flavor.ts";
import { killOnExit } from "../programs/kill-on-exit.ts";
import type { SessionStore } from "../session-token/session-store.ts";
import type { Windows } from "../window/main-window.ts";
import { isUiOrigin } from "../window/navigation-policy.ts";
import { createTokenReader } from "./account-token.ts";
import { sessionRoute } from "./client.ts";
import { engineFolder } from "./find-engine.ts";
import type { KeepFirst } from "./permissions/permission-requests.ts";
import { createInstructions } from "./prompts/instructions.ts";
import { createMessageScope } from "./prompts/message-scope.ts";
import { watchCodeRuns } from "./run-reports.ts";
import { createEngineNote } from "./stale-engines.ts";
import { createSupervisedEngine } from "./supervised-engine.ts";

type Collaborators = {
  windows: Windows;
  uiUrl: string;
  appUrl: string;
  session: SessionStore;
  /** The test flavour's engine reaches no public address. */
  offline: boolean;
  devEnv: (name: string) => string | undefined;
  /** The agent's instructions as they ship with the application. */
  instructionsFile: string;
  /** Local work: where it begins, and which folders the engine's existing tasks may keep. */
  workspace: () => {
    startFolder: () => string;
    seedApprovedFolders: (origin: string, authorization: string) => Promise<unknown>;
    changes: { keepFirst: KeepFirst };
    previewRunAutoAllowed: (folder: string, anew: boolean) => boolean;
    agreeToRun: (folder: string) => void;
  };
  /** Whether any server is saved. */
  hasServers: () => boolean;
  /** Told the account when another one, or none, is signed in. */
  identify: (account: string | null) => void;
};

/** The coding engine of this application: for the account that is signed in, until it signs out or the shell ends. */
export function setUpEngine(collaborators: Collaborators) {
  const { windows, uiUrl, appUrl, session, offline, devEnv, workspace, identify } = collaborators;
  const dataFolder = app.getPath("userData");
  const instructions = createInstructions(collaborators.instructionsFile);
  const note = createEngineNote(join(dataFolder, "code-server.json"));
  const brokeOff = note.isThere();
  const tokens = createTokenReader({
    kept: session.get,
    homePage: (window) => windows.homeView(window)?.webContents,
    isStudio: (url) => isUiOrigin(url, uiUrl),
    identify,
  });
  const currentCodeProject = () => workspace().startFolder();
  const scopeMessage = createMessageScope({
    file: join(dataFolder, "task-tool-groups.json"),
    instructionGroups: instructions.instructionGroups,
    hasServers: collaborators.hasServers,
    lentTools: () => host.lentTools(),
  });
  const { host, ...supervised } = createSupervisedEngine({
    dataFolder,
    routes: {
      code: devEnv("VELMO_CODE_PROXY_URL") ?? `${appUrl}/api/code/v1`,
      phone: `${appUrl}/api/code/phone/v1`,
    },
    // The person's own engine may have models of other providers.
    modelOverride: [process.env.VELMO_CODE_MODEL, process.env.OPENCODE_MODEL].find((id) => id?.startsWith("velmo/")) ?? null,
    offline,
    readToken: tokens.readAuthToken,
    findEngine: () =>
      engineFolder({
        override: devEnv("VELMO_OPENCODE_BIN"),
        shipped: app.isPackaged ? (process.resourcesPath ?? "") : app.getAppPath(),
      }),
    productSite: PRODUCTION_SERVER,
    projectFolder: currentCodeProject,
    instructionsPath: instructions.instructionsPath,
    beforeUse: (...access) => workspace().seedApprovedFolders(...access),
    note,
    scopeMessage,
    keepFirst: (...call) => workspace().changes.keepFirst(...call),
    previewRunAutoAllowed: (...run) => workspace().previewRunAutoAllowed(...run),
    agreeToRun: (folder) => workspace().agreeToRun(folder),
  });
  const { holdTo, abandon, ...engine } = host;
  process.once("exit", abandon);
  engine.events.once("started", () => void killOnExit());

  let workingFor = "";
  engine.events.on("started", ({ token }) => {
    workingFor = token;
  });
  watchCodeRuns({
    address: `${appUrl}/api/agent-runs`,
    token: () => workingFor,
    turns: supervised.feed.turns,
    onError: (error) => console.warn("[velmo] could not file a Code run:", error.message),
  });

  return {
    ...engine,
    ...supervised,
    /** The application's last run ended before its engine did. */
    brokeOff,
    scopeMessage,
    currentCodeProject,
    /** What a task is called. */
    titleOf: async (task: string) =>
      localTaskTitle((await supervised.client.call<{ title?: string }>("GET", sessionRoute(task)))?.title),
    readAuthToken: tokens.readAuthToken,
    /** Compares the engine's account with the one a window shows, and ends the engine of any other. */
    async lookAtToken(window: BaseWindow) {
      const token = await tokens.readAuthToken(window);
      if (!window.isDestroyed()) holdTo(token);
    },
    /** The same at once, when the studio has just signed in or out. */
    accountChanged() {
      const token = session.get();
      if (!token) tokens.forget();
      holdTo(token);
    },
  };
}

export type LocalEngine = ReturnType<typeof setUpEngine>;
