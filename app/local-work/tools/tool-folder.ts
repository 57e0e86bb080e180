/** Finds the folder for an agent's tool call. It must be one that the person chose, also if the call names none. */

import { basename, resolve } from "node:path";
import { folderArgument } from "../../bridge/folder-argument.ts";
import { realFolder } from "../../common/file-stats.ts";
import { pinFolder } from "../../common/folder-pin.ts";
import { folderKey } from "../../common/folders.ts";
import type { Turns } from "../../engine/events/turns.ts";
import type { ToolArguments } from "../../tools/tool-server.ts";
import { checkFolder } from "../check-folder.ts";
import type { WorkspaceStore } from "../workspace-state.ts";

/** Input that all tools for a project have in common. */
export const DIRECTORY_INPUT = {
  directory: {
    type: "string",
    description:
      "Absolute path of the project folder: your working directory. Always pass it; when tasks in other folders are working at the same time, a call without it is refused.",
  },
};

/** Defines a tool that works in a project. */
export const folderTool = <const Name extends string>(
  name: Name,
  title: string,
  description: string,
  inputs: object,
  annotations: Record<string, boolean>,
) => ({
  name,
  title,
  description,
  annotations,
  inputSchema: { type: "object", properties: { ...DIRECTORY_INPUT, ...inputs }, additionalProperties: true },
});

type Collaborators = {
  store: WorkspaceStore;
  turns: Pick<Turns, "working" | "folders">;
  defaultFolder: string;
  /** Returns the folder in which the engine starts. */
  startFolder: () => string;
};

export function createToolFolder({ store, turns, defaultFolder, startFolder }: Collaborators) {
  /** Returns the only folder in which tasks are working, or else the engine's start folder. Throws if there are several. */
  function defaultToolDir(): string {
    const folders = new Map<string, string>();
    for (const dir of turns.working().map((id) => turns.folders.folderOf(id))) if (dir) folders.set(folderKey(dir), dir);
    const [only = startFolder()] = folders.values();
    if (folders.size <= 1) return only;
    const names = [...folders.values()].map((dir) => basename(dir)).join(", ");
    throw new Error(
      `Tasks in ${folders.size} folders are working at the same time (${names}), so which project this call is for cannot be told. Call it again with \`directory\` set to your working directory (the project’s absolute path).`,
    );
  }

  /** Throws with a sentence for the agent if the folder can't or may not be used. */
  return async function resolveToolDir(args: ToolArguments): Promise<string> {
    // Resolve links: the person's window shows the real folder.
    const folder = realFolder(resolve(folderArgument(args) ?? defaultToolDir()));
    const allowed = [
      ...[store.currentFolder, defaultFolder],
      ...[...store.data.recentFolders.map(({ dir }) => dir), ...store.data.approvedFolders, ...turns.folders.known()],
    ];
    if (!(await pinFolder(folder, allowed))) {
      console.warn(`[velmo] refused a tool folder the user did not choose: ${folder}`);
      throw new Error(`${folder} is not a folder chosen in Velmo. Work in the task's own folder (your working directory).`);
    }
    const check = await checkFolder(folder);
    if (!check.ok) throw new Error(`${folder}: ${check.message}`);
    return folder;
  };
}

export type ResolveToolDir = ReturnType<typeof createToolFolder>;
