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
import type { RequestSettings } from "./permissions/permission-requests.ts";
import type { JudgeSettings } from "./permissions/tool-policy.ts";
import { createInstructions } from "./prompts/instructions.ts";
import { createMessageScope } from "./prompts/message-scope.ts";
import { watchCodeRuns } from "./run-reports.ts";
import { createEnginePortFile } from "./stale-engines.ts";
import { createSupervisedEngine } from "./supervised-engine.ts";

type Collaborators = {
  windows: Windows;
  uiUrl: string;
  appUrl: string;
  session: SessionStore;
  /** True for the test flavour, whose engine must not reach public addresses. */
  offline: boolean;
  devEnv: (name: string) => string | undefined;
  /** Path of the agent's instructions that ship with the application. */
  instructionsFile: string;
  /** Functions of the local workspace that the engine needs, such as its start folder and its backups. */
  workspace: () => {
    startFolder: () => string;
    seedApprovedFolders: (origin: string, authorization: string) => Promise<unknown>;
    changes: Pick<RequestSettings, "keepFirst">;
  } & Pick<Required<JudgeSettings>, "previewRunAutoAllowed" | "projectRun"> &
    Pick<RequestSettings, "agreeToRun">;
  /** Whether the person has saved a server. */
  hasServers: () => boolean;
  /** Called with the account when it changes, or with null after a sign-out. */
  identify: (account: string | null) => void;
};

/** Creates the application's coding engine. It runs for the account that is signed in, until the sign-out or the end of the application. */
export function setUpEngine(collaborators: Collaborators) {
  const { windows, uiUrl, appUrl, session, offline, devEnv, workspace, identify } = collaborators;
  const dataFolder = app.getPath("userData");
  const instructions = createInstructions(collaborators.instructionsFile);
  const portFile = createEnginePortFile(join(dataFolder, "code-server.json"));
  const brokeOff = portFile.hasSavedPort();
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
    // Use only Velmo's models: the variables may be meant for an engine of the person's own, with other providers.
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
    portFile,
    scopeMessage,
    keepFirst: (...call) => workspace().changes.keepFirst(...call),
    previewRunAutoAllowed: (...run) => workspace().previewRunAutoAllowed(...run),
    projectRun: (...run) => workspace().projectRun(...run),
    agreeToRun: (run) => workspace().agreeToRun(run),
  });
  const { holdTo, abandon, ...engine } = host;
  process.once("exit", abandon);
  engine.events.once("started", () => void killOnExit());

  let codeAgentToken = "";
  const runReports = watchCodeRuns({
    address: `${appUrl}/api/agent-runs`,
    token: () => codeAgentToken,
    file: join(dataFolder, "unconfirmed-run-reports.json"),
    turns: supervised.feed.turns,
    onError: (error) => console.warn("[velmo] could not report an engine run:", error.message),
  });
  engine.events.on("started", ({ token }) => {
    codeAgentToken = token;
    runReports.sendUnconfirmed();
  });

  return {
    ...engine,
    ...supervised,
    /** Whether the application's last run ended before its engine did. */
    brokeOff,
    scopeMessage,
    currentCodeProject,
    /** Returns the title of a task. */
    titleOf: async (task: string) =>
      localTaskTitle((await supervised.client.call<{ title?: string }>("GET", sessionRoute(task)))?.title),
    readAuthToken: tokens.readAuthToken,
    /** Reads the account that a window shows, and ends the engine if it belongs to another one. */
    async lookAtToken(window: BaseWindow) {
      const token = await tokens.readAuthToken(window);
      if (!window.isDestroyed()) holdTo(token);
    },
    /** Does the same immediately after the studio signed in or out. */
    accountChanged() {
      const token = session.get();
      if (!token) tokens.forget();
      holdTo(token);
    },
  };
}

export type LocalEngine = ReturnType<typeof setUpEngine>;
