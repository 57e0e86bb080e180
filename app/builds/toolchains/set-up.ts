import { join } from "node:path";
import { app } from "electron";
import type { Engine } from "../../engine/engine.ts";
import type { NodeWanted } from "../../local-work/project/runner.ts";
import type { Questions } from "../../questions/set-up.ts";
import type { Windows } from "../../window/main-window.ts";
import { openExternal } from "../../window/navigation-guards.ts";
import { createToolchainTools, TOOLS } from "./agent-tools.ts";
import { loadCatalog } from "./catalog.ts";
import { applyToolchains } from "./installer.ts";

type Collaborators = {
  windows: Pick<Windows, "primaryWindow" | "notifyStudios">;
  engine: Pick<Engine, "lendTools">;
  questions: Pick<Questions, "askOneAtATime">;
  appUrl: string;
  /** Resolves when `process.env.PATH` contains the folders of the person's login shell. */
  shellPath: Promise<void>;
  /** Folder of the application's own files. */
  folder: string;
  capture: (event: string, properties: Record<string, unknown>) => void;
};

/** Connects the toolchain installer to the application and provides its tools to the agent. */
export function setUpToolchains({ windows, engine, questions, appUrl, shellPath, folder, capture }: Collaborators) {
  const root = join(app.getPath("userData"), "toolchains");
  const log = (line: string) => console.log(`[velmo] ${line}`);
  applyToolchains(root);
  // The login shell's folders come first in PATH then, and may contain another Node.js.
  void shellPath.then(() => applyToolchains(root));
  const shippedFile = join(folder, "downloads-manifest/toolchains.json");
  const toolchainTools = createToolchainTools({
    root,
    catalog: () => loadCatalog({ shippedFile, appUrl, log, loopback: !app.isPackaged }),
    ask: questions.askOneAtATime,
    openExternal,
    onInstalled: (names) => capture("toolchains_installed", { toolchains: names }),
    onProgress(progress) {
      windows.primaryWindow()?.setProgressBar(progress.active ? progress.fraction : -1);
      windows.notifyStudios("build:toolchains", progress);
    },
    log,
  });
  engine.lendTools({
    key: "velmo_toolchains",
    label: "toolchain tools",
    spec: {
      title: "Velmo toolchains",
      tools: TOOLS,
      call: toolchainTools.call,
    },
  });
  return {
    ensure: toolchainTools.ensure,
    /**
     * Installs Node.js for a project that needs it. `problem` is a message for the person if that failed and they can do something about
     * it.
     */
    async installNode({ project, ...asked }: NodeWanted): Promise<{ problem?: string }> {
      // Name the project: the person may be looking at another one.
      const reason = `The project “${project}” runs on Node.js.`;
      const { declined, unavailable, problem, forPerson } = await toolchainTools.ensure(["node"], { reason, ...asked });
      if (declined) {
        return {
          problem: "This project needs Node.js, which isn’t installed. Run it again, and Velmo asks whether to install it.",
        };
      }
      if (problem !== undefined) return { problem: `Node.js could not be installed. ${problem}` };
      // For example, there isn't enough disk space.
      return forPerson && !unavailable ? { problem: forPerson } : {};
    },
  };
}
