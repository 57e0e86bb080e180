import { registerActivityIpc } from "./activity.ts";
import type { Bridge } from "./bridge.ts";
import { registerBrowserIpc } from "./browser.ts";
import { registerBuildIpc } from "./builds.ts";
import { registerChangeIpc } from "./changes.ts";
import { registerExportIpc } from "./exports.ts";
import { registerFileIpc } from "./files.ts";
import { registerGithubIpc } from "./github.ts";
import { registerLocalTaskIpc } from "./local-tasks.ts";
import { registerPreviewIpc } from "./preview.ts";
import { registerQuestionIpc } from "./questions.ts";
import { registerServerSiteIpc } from "./server-sites.ts";
import { registerServerIpc } from "./servers.ts";
import type { ShellServices } from "./services.ts";
import { registerAuthIpc } from "./session.ts";
import { registerTerminalIpc } from "./terminals.ts";
import { registerWindowIpc } from "./window.ts";
import { registerWorkspaceIpc } from "./workspace.ts";

/** Registers all channels of the main process. Call this once per process, not per window. */
export function registerShellIpc(bridge: Bridge, services: ShellServices) {
  registerAuthIpc(bridge, services);
  registerWindowIpc(bridge, services);
  registerLocalTaskIpc(bridge, services);
  registerWorkspaceIpc(bridge, services);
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
  registerServerSiteIpc(bridge, services);
  registerBuildIpc(bridge, services);
}
