/** Gives the agent's phone its place in the application: tools for the engine, and the person's way to it in the File menu. */
import { cpSync } from "node:fs";
import { join } from "node:path";
import { app, type BaseWindow, dialog, type MenuItemConstructorOptions, type MessageBoxOptions } from "electron";
import type { Engine, McpEntries } from "../engine/engine.ts";
import type { Questions } from "../questions/set-up.ts";
import { openExternal } from "../window/guards.ts";
import type { Windows } from "../window/main-window.ts";
import type { WorkspaceService } from "../workspace/set-up.ts";
import { askInWindow } from "./approval-window.ts";
import { adbOf, createAgentPhone } from "./device/phone.ts";
import { AGENT_SERIAL, agentSdk } from "./device/sdk.ts";
import { createMobileAutomation } from "./mobile-automation.ts";
import { type PhoneServer, startPhoneServer } from "./phone-server.ts";
import type { ApprovalMode } from "./policy.ts";
import { openProgressWindow } from "./progress/progress-window.ts";
import { putBackRuntime } from "./runtime/install-runtime.ts";
import { CALL_TIMEOUT, listsTools, modelRoute, runtimeEntry } from "./runtime/runtime-entry.ts";
import { firstRuntime } from "./runtime/runtime-folder.ts";
import { createSendFile } from "./send-file.ts";
import { phoneSettings } from "./settings.ts";

type Collaborators = {
  engine: Pick<Engine, "lendTools" | "shutdownCodeAgent">;
  windows: Pick<Windows, "primaryWindow">;
  questions: Pick<Questions, "askOneAtATime">;
  workspace: Pick<WorkspaceService, "resolveToolDir">;
  appUrl: string;
  /** Where the shell's own files lie. */
  folder: string;
  rebuildMenu: () => void;
  platform?: NodeJS.Platform;
};

/** The phone that a mobile runtime drives, so far on a Mac alone. */
export function setUpPhone(collaborators: Collaborators) {
  const { engine, windows, questions, workspace, appUrl, folder, rebuildMenu, platform = process.platform } = collaborators;
  const data = app.getPath("userData");
  const settings = phoneSettings(join(data, "mobile-runtime.json"));
  const sdk = agentSdk(data, process.arch);
  const ending = new AbortController();
  let server: PhoneServer | null = null;

  const automation = createMobileAutomation({
    data,
    appUrl,
    settings,
    sdk,
    phone: createAgentPhone(sdk),
    computer: { platform, arch: process.arch },
    fetch: globalThis.fetch,
    signal: ending.signal,
    ask: (window, options: MessageBoxOptions) =>
      window && !window.isDestroyed() ? dialog.showMessageBox(window, options) : dialog.showMessageBox(options),
    async chooseFolder(window, asked) {
      const options = { ...asked, properties: ["openDirectory" as const] };
      const { filePaths } = await (window && !window.isDestroyed()
        ? dialog.showOpenDialog(window, options)
        : dialog.showOpenDialog(options));
      return filePaths[0] ?? null;
    },
    openProgress: openProgressWindow,
    openExternal,
    restartEngine: engine.shutdownCodeAgent,
    askAgain: () => server?.askAgain(),
    refreshMenu: rebuildMenu,
  });

  if (platform === "darwin") {
    const ready = putBackRuntime(join(data, "mobile-runtime"));
    const guardFolder = join(data, "mobile-guard");
    const sendFile = createSendFile({
      adb: (...asked) => adbOf(sdk)(...asked),
      resolveToolDir: workspace.resolveToolDir,
      ask: questions.askOneAtATime,
    });
    engine.lendTools({
      label: "phone server",
      async start({ proxy }) {
        await ready;
        const home = firstRuntime([process.env.VELMO_MOBILE_RUNTIME, settings.home()])?.home;
        if (!home) return { entries: {} };
        // Python keeps what it compiles beside these files, and the signed application must stay as it is.
        cpSync(join(folder, "mobile-guard"), guardFolder, { recursive: true });
        const own = await startPhoneServer({
          getMode: settings.approvalMode,
          decide: askInWindow,
          sendFile,
          version: app.getVersion(),
        });
        const environment = {
          ...(sdk.hasAdb() && sdk.env),
          ...(sdk.isReady() && { ANDROID_SERIAL: AGENT_SERIAL }),
          ...modelRoute(home, join(data, "mobile-runtime-config.json"), proxy),
        };
        const runtime = runtimeEntry({ home, guardFolder, server: own, environment });
        if (!(await listsTools(runtime))) {
          await own.close();
          throw new Error(`the mobile runtime in ${home} did not list its tools in time`);
        }
        server = own;
        const entries: McpEntries = {
          velmo_mobile: runtime,
          ooahz_gczmf: {
            type: "remote",
            url: own.mcpUrl,
            headers: { Authorization: `Bearer ${own.mcpToken}` },
            enabled: true,
            timeout: CALL_TIMEOUT,
          },
        };
        return { entries, close: own.close };
      },
    });
  }

  const over = (window: BaseWindow | undefined) => window ?? windows.primaryWindow();
  const mode = (approvals: ApprovalMode, label: string): MenuItemConstructorOptions => ({
    label,
    type: "radio",
    checked: settings.approvalMode() === approvals,
    click: (_item, window) => void automation.setApprovalMode(approvals, over(window)),
  });
  return {
    /** What the File menu says of it now. */
    menuItems(): MenuItemConstructorOptions[] {
      const setUp: MenuItemConstructorOptions = {
        label: "Mobile Automation (Beta)…",
        click: (_item, window) => void automation.setUp(over(window)),
      };
      if (platform !== "darwin") return [setUp];
      const modes = [mode("ask", "Ask Before Posting, Sending, Deleting or Buying"), mode("uninterrupted", "Uninterrupted Mode")];
      return [setUp, { label: "Agent Phone Approvals", submenu: modes }];
    },
    /** Ends a set-up that still runs. The phone itself goes on. */
    stop: () => ending.abort(),
  };
}
