/** Connects the agent's phone to the application: tools for the coding engine, and items in the File menu. */
import { copyFileSync, mkdirSync, readdirSync, rmSync } from "node:fs";
import { join } from "node:path";
import { app, type BaseWindow, dialog, type MenuItemConstructorOptions, type MessageBoxOptions } from "electron";
import { errorText } from "../common/disk-full.ts";
import { withTimeout } from "../common/with-timeout.ts";
import { type McpEntries, TOOL_CALL_TIMEOUT } from "../engine/engine.ts";
import type { LocalEngine } from "../engine/set-up.ts";
import type { WorkspaceService } from "../local-work/set-up.ts";
import type { Questions } from "../questions/set-up.ts";
import type { Windows } from "../window/main-window.ts";
import { openExternal } from "../window/navigation-guards.ts";
import { askInWindow } from "./approval-window.ts";
import { adbOf, createAgentPhone } from "./device/phone.ts";
import { AGENT_SERIAL, agentSdk } from "./device/sdk.ts";
import { createMobileAutomation } from "./mobile-automation.ts";
import { type PhoneServer, startPhoneServer } from "./phone-server.ts";
import type { ApprovalMode } from "./policy.ts";
import { openProgressWindow } from "./progress/progress-window.ts";
import { restoreRuntime } from "./runtime/install-runtime.ts";
import { mobileMcpEntry, modelRoute, whyNotStarted } from "./runtime/runtime-entry.ts";
import { firstRuntime, inspectRuntimeHome } from "./runtime/runtime-folder.ts";
import { createSendFile } from "./send-file.ts";
import { phoneSettings } from "./settings.ts";

/** Time in ms that the coding engine, and so the first message to the agent, waits for the runtime. */
const STARTS_WITHIN = 30_000;

type Collaborators = {
  engine: Pick<LocalEngine, "codeServerOrigin" | "lendTools" | "lentTools" | "shutdownCodeAgent" | "startForStudio"> & {
    feed: Pick<LocalEngine["feed"], "on"> & { turns: Pick<LocalEngine["feed"]["turns"], "on" | "taskOf" | "working"> };
  };
  windows: Pick<Windows, "primaryWindow">;
  questions: Pick<Questions, "askOneAtATime">;
  workspace: Pick<WorkspaceService, "resolveToolDir">;
  appUrl: string;
  /** Folder of the application's own files. */
  folder: string;
  rebuildMenu: () => void;
  platform?: NodeJS.Platform;
  startsWithin?: number;
};

/** So far, the mobile runtime is supported only on macOS. */
export function setUpPhone(collaborators: Collaborators) {
  const { engine, windows, questions, workspace, appUrl, folder, rebuildMenu, platform = process.platform } = collaborators;
  let { startsWithin = STARTS_WITHIN } = collaborators;
  const data = app.getPath("userData");
  const settings = phoneSettings(join(data, "mobile-runtime.json"));
  const sdk = agentSdk(data, process.arch);
  const ending = new AbortController();
  const guardFolder = join(data, "mobile-guard");
  const sendFileFromCode = createSendFile({
    adb: (...asked) => adbOf(sdk)(...asked),
    resolveToolDir: workspace.resolveToolDir,
    ask: questions.askOneAtATime,
  });
  /** Resolves after the leftovers of an interrupted installation were cleaned up. */
  const ready =
    platform === "darwin"
      ? restoreRuntime(join(data, "mobile-runtime")).catch((error) =>
          console.warn("[velmo] could not put the runtime back:", error),
        )
      : Promise.resolve();
  let hasGuard = false;
  let phoneServer: PhoneServer | null = null;
  /** Number of the coding engine's starts so far. */
  let starts = 0;
  /** Whether the running coding engine was configured for the agent's own phone. */
  let knowsPhone = false;

  type Use = { config: string; isOn: () => boolean; proxy?: { url: string; key: string } };
  /** Starts the server for the guard, and returns how to start the runtime. The caller must close the server. */
  async function guardedRuntime(home: string, { config, isOn, proxy }: Use) {
    // Copy the guard to the data folder: Python writes compiled files next to it, which would break the application's signature. Copy only
    // once, because a task may start Python at any time.
    if (!hasGuard) {
      // Copy each file separately: in the installed application they are in an `.asar` archive, where copying a folder fails.
      const shipped = join(folder, "mobile-guard");
      mkdirSync(guardFolder, { recursive: true });
      const files = readdirSync(shipped).filter((name) => name.endsWith(".py"));
      for (const name of files) copyFileSync(join(shipped, name), join(guardFolder, name));
    }
    hasGuard = true;
    const own = await startPhoneServer({
      getMode: settings.approvalMode,
      isOn,
      decide: askInWindow,
      sendFile: sendFileFromCode,
      version: app.getVersion(),
    });
    const environment = {
      ...(sdk.hasAdb() && sdk.env),
      ...(sdk.hasPhone() && { ANDROID_SERIAL: AGENT_SERIAL }),
      // Without the coding engine there is no AI proxy. A test start needs no models.
      ...modelRoute(home, config, proxy ?? { url: own.guardUrl, key: "none" }),
    };
    return { own, runtime: mobileMcpEntry({ home, guardFolder, server: own, environment }) };
  }

  async function tryRuntime(home: string, signal: AbortSignal): Promise<string | null> {
    const checked = inspectRuntimeHome(home);
    if (!checked.ok) return checked.reason;
    const config = join(data, "mobile-runtime-check.json");
    try {
      const { own, runtime } = await guardedRuntime(home, { config, isOn: () => true });
      return await whyNotStarted(runtime, { signal }).finally(own.close);
    } catch (error) {
      return errorText(error);
    } finally {
      rmSync(config, { force: true });
    }
  }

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
    tryRuntime,
    runningTasks: () => engine.feed.turns.working().length,
    async restartEngine(window) {
      await engine.shutdownCodeAgent();
      // A failed start is reported when the person sends the next message.
      await engine.startForStudio(window);
    },
    lacksTools: () => engine.codeServerOrigin() !== null && !engine.lentTools().includes("velmo_mobile"),
    lacksPhone: () =>
      engine.codeServerOrigin() !== null && engine.lentTools().includes("velmo_mobile") && !knowsPhone && sdk.hasPhone(),
    askAgain: () => phoneServer?.askAgain(),
    refreshApprovalMenu: rebuildMenu,
  });

  if (platform === "darwin") {
    const { feed } = engine;
    /**
     * Arguments of the phone tools that each task has called in this turn. They identify work that continues on the phone after the task
     * was stopped.
     */
    const onPhone = new Map<string, Set<unknown>>();
    feed.on("event", ({ type, properties }) => {
      if (type !== "message.part.updated" || properties.part.type !== "tool") return;
      const { tool, sessionID, state } = properties.part;
      if (!tool.startsWith("velmo_mobile_")) return;
      const task = feed.turns.taskOf(sessionID);
      onPhone.set(task, new Set([...(onPhone.get(task) ?? []), ...Object.values(state.input ?? {})]));
    });
    feed.turns.on("stopped", (task) => {
      const own = onPhone.get(task);
      if (!own) return;
      const others = [...onPhone.values()].filter((told) => told !== own);
      const isIn = (all: Set<unknown>, words: string) => [...all].some((one) => typeof one === "string" && one.includes(words));
      // Preserve work on the phone that only another task has requested.
      phoneServer?.stopTasks((words) => words !== "" && !isIn(own, words) && others.some((other) => isIn(other, words)));
    });
    feed.turns.on("ended", ({ task }) => onPhone.delete(task));
    feed.turns.on("written", () => phoneServer?.personWrote());

    engine.lendTools({
      label: "phone server",
      async start({ proxy }) {
        await ready;
        const home = firstRuntime([process.env.VELMO_MOBILE_RUNTIME, settings.home()])?.home;
        if (!home) return { entries: {} };
        const isForced = firstRuntime([process.env.VELMO_MOBILE_RUNTIME]) !== null;
        const { own, runtime } = await guardedRuntime(home, {
          config: join(data, "mobile-runtime-config.json"),
          isOn: () => isForced || settings.home() !== null,
          proxy,
        });
        const begun = Date.now();
        const start = ++starts;
        const starting = whyNotStarted(runtime, { signal: ending.signal }).then((problem) => ({ problem }));
        const started = await withTimeout(starting, startsWithin);
        if (!started) {
          void starting.then(async ({ problem }) => {
            await own.close();
            if (problem !== null) return console.warn(`[velmo] ${home}: ${problem}`);
            // The next start may take as long, also on a busy computer.
            startsWithin = Math.max(startsWithin, 2 * (Date.now() - begun));
            if (start === starts) await automation.runtimeStartedLate(windows.primaryWindow());
          });
          throw new Error(`${home}: The mobile runtime is still starting.`);
        }
        if (started.problem !== null) {
          await own.close();
          throw new Error(`${home}: ${started.problem}`);
        }
        phoneServer = own;
        knowsPhone = "ANDROID_SERIAL" in runtime.environment;
        const entries: McpEntries = {
          velmo_mobile: runtime,
          ooahz_gczmf: {
            type: "remote",
            url: own.mcpUrl,
            headers: { Authorization: `Bearer ${own.mcpToken}` },
            enabled: true,
            timeout: TOOL_CALL_TIMEOUT,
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
    /** Items for the File menu, with the current state. */
    menuItems(): MenuItemConstructorOptions[] {
      const setUp: MenuItemConstructorOptions = {
        label: "Mobile Automation (Beta)…",
        click: (_item, window) => void ready.then(() => automation.setUp(over(window))),
      };
      if (platform !== "darwin") return [setUp];
      const modes = [mode("ask", "Ask Before Posting, Sending, Deleting or Buying"), mode("uninterrupted", "Uninterrupted Mode")];
      return [setUp, { label: "Agent Phone Approvals", submenu: modes }];
    },
    /** Cancels a running setup. The phone keeps running. */
    stop: () => ending.abort(),
  };
}
