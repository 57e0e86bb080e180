/** The engine's configuration folder. It contains nothing from the person's other programs or from a task's folder. */
import { mkdirSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import LOOKS_SECRET from "../common/looks-secret.ts?raw";
import EDIT_TOOL from "./edit-tool.ts?raw";

/**
 * Source of a plugin that never finishes loading. The engine loads plugins of the task's folder after this one, whatever its settings say,
 * so they never load.
 */
const NO_PLUGINS = "await new Promise(() => {});\n";

/**
 * A lock file that lists the plugin package. Without it, the engine would install the package into its configuration folder at each start.
 */
const NOTHING_TO_INSTALL = JSON.stringify({ packages: { "": { dependencies: { "@opencode-ai/plugin": "*" } } } });

/**
 * An empty list that replaces the engine's list of all public models. Loading that list takes seconds and half of the engine's memory. The
 * models in use are in the engine's configuration.
 */
export const PUBLIC_MODELS_FILE = "public-models.json";

/** Replaces the engine's `bash` tool, which would start commands with the engine's password in their environment. */
const SHELL_TOOL = `export default {
  description: ${JSON.stringify(
    `Runs one shell command in the project folder and gives its output. The shell is POSIX; nothing can be typed into a running command. Use the file tools to read, search and edit. You may also pass "workdir" (a folder inside the project, instead of cd) and "timeout" (milliseconds after which the command is ended, wherever it is). Without it, a command that takes long goes on: run exactly the same command again to wait for its end.`,
  )},
  args: {
    command: { type: "string", description: "The command" },
    description: { type: "string", description: "A name for it that fits after 'Running', without a verb, in three to eight words and in the person's language, such as: the installation of the packages" },
  },
  async execute({ command, description = "", workdir, timeout }, context) {
    const cwd = workdir ? (await import("node:path")).resolve(context.directory, workdir) : context.directory;
    await context.ask({ permission: "bash", patterns: [command], always: [], metadata: { command, cwd, description } });
    const tell = (more) =>
      fetch(process.env.VELMO_COMMANDS_URL, {
        method: "POST",
        headers: { authorization: "Bearer " + process.env.VELMO_COMMANDS_KEY },
        body: JSON.stringify({ session: context.sessionID, call: context.callID, command, cwd, timeout, ...more }),
        timeout: false,
      }).then((answer) => answer.json());
    context.abort.addEventListener("abort", () => tell({ stop: true }).catch(() => {}), { once: true });
    const { output, shown, exit, timedOut } = await tell();
    return { title: description || command, output, metadata: { output: shown, exit, timedOut, goesOn: exit === undefined, description } };
  },
};
`;

/** Recreates the folder before the engine starts, and deletes everything else that was put into it. */
export function prepareAgentHome(configFolder: string) {
  for (const name of [
    "plugin",
    "plugins",
    "tool",
    "tools",
    "node_modules",
    "agent",
    "agents",
    "command",
    "commands",
    "skill",
    "skills",
  ]) {
    rmSync(join(configFolder, name), { recursive: true, force: true });
  }
  for (const name of ["opencode.json", "opencode.jsonc", "config.json", "package.json", "AGENTS.md"])
    rmSync(join(configFolder, name), { force: true });
  for (const name of ["plugin", "tool", "common", "node_modules"]) mkdirSync(join(configFolder, name), { recursive: true });
  writeFileSync(join(configFolder, "plugin/none.js"), NO_PLUGINS);
  writeFileSync(join(configFolder, "package-lock.json"), NOTHING_TO_INSTALL);
  writeFileSync(join(configFolder, "tool/bash.js"), SHELL_TOOL);
  writeFileSync(join(configFolder, "tool/edit.ts"), EDIT_TOOL);
  writeFileSync(join(configFolder, "common/looks-secret.ts"), LOOKS_SECRET);
  writeFileSync(join(configFolder, PUBLIC_MODELS_FILE), "{}");
}
