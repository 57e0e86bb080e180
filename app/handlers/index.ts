import type { LocalEngine } from "../engine/set-up.ts";
import type { SessionStore } from "../session-token/session-store.ts";
import type { LocalTerminals } from "../terminals/local-terminals.ts";
import type { LocalWorkspace } from "../workspace/set-up.ts";
import { type ActivityStore, registerActivityIpc } from "./activity.ts";
import type { Bridge } from "./bridge.ts";
import { registerBrowserIpc, type SideBrowser } from "./browser.ts";
import { registerChangeIpc } from "./changes.ts";
import { registerExportIpc } from "./exports.ts";
import { registerFileIpc } from "./files.ts";
import { type GithubAuth, registerGithubIpc } from "./github.ts";
import { type EngineBridge, registerLocalTaskIpc } from "./local-tasks.ts";
import { type LocalPreview, registerPreviewIpc } from "./preview.ts";
import { type QuestionRelay, registerQuestionIpc } from "./questions.ts";
import { registerServerIpc, type ServerList } from "./servers.ts";
import { registerAuthIpc } from "./session.ts";
import { registerTerminalIpc } from "./terminals.ts";
import { registerWindowIpc } from "./window.ts";

/**
 * The services behind the channels. One that is made later, or not at all, is absent until then, and its handlers answer
 * for "not there yet"; so a handler reads its service from here on each call and never keeps it.
 */
export type ShellServices = {
  session: SessionStore;
  bringForward: () => void;
  workspace?: LocalWorkspace;
  engine?: Pick<LocalEngine, "startForStudio" | "accountChanged">;
  engineBridge?: EngineBridge;
  terminals?: LocalTerminals;
  activity?: ActivityStore;
  questions?: QuestionRelay;
  preview?: LocalPreview;
  browser?: SideBrowser;
  github?: GithubAuth;
  servers?: ServerList;
};

/** Registers every channel that the shell itself serves. Called once for the process, never for each window. */
export function registerShellIpc(bridge: Bridge, services: ShellServices) {
  registerAuthIpc(bridge, services);
  registerWindowIpc(bridge);
  registerLocalTaskIpc(bridge, services);
  registerTerminalIpc(bridge, services);
  registerFileIpc(bridge, services);
  registerChangeIpc(bridge, services);
  registerExportIpc(bridge);
  registerPreviewIpc(bridge, services);
  registerBrowserIpc(bridge, services);
  registerActivityIpc(bridge, services);
  registerGithubIpc(bridge, services);
  registerQuestionIpc(bridge, services);
  registerServerIpc(bridge, services);
}
