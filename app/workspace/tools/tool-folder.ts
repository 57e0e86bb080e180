/** The folder that an agent's tool call works in: one that the person chose, found also when the call names none. */
import { basename, resolve } from "node:path";
import { namedFolder } from "../../bridge/named-folder.ts";
import { pinFolder } from "../../common/folder-pin.ts";
import type { ToolArguments } from "../../tools/tool-server.ts";
import { toolFolders } from "../task-folder.ts";
import type { Tasks } from "../tasks.ts";
import { checkFolder } from "../workspace-logic.ts";
import { folderKey, type WorkspaceStore } from "../workspace-state.ts";

/** The input that every tool working in a project shares. */
export const DIRECTORY_INPUT = {
  directory: {
    type: "string",
    description:
      "Absolute path of the project folder: your working directory. Always pass it; when tasks in other folders are working at the same time, a call without it is refused.",
  },
};

type Collaborators = {
  store: WorkspaceStore;
  tasks: Pick<Tasks, "working" | "folders">;
  defaultFolder: string;
  /** Where the engine starts. */
  startFolder: () => string;
};

export function createToolFolder({ store, tasks, defaultFolder, startFolder }: Collaborators) {
  /** The one folder in which tasks work now, else the one the engine starts in. */
  function defaultToolDir(): string {
    const folders = new Map<string, string>();
    for (const dir of tasks.working().map((id) => tasks.folders.folderOf(id))) if (dir) folders.set(folderKey(dir), dir);
    const [only = startFolder()] = folders.values();
    if (folders.size <= 1) return only;
    const names = [...folders.values()].map((dir) => basename(dir)).join(", ");
    throw new Error(
      `Tasks in ${folders.size} folders are working at the same time (${names}), so which project this call is for cannot be told. Call it again with \`directory\` set to your working directory (the project’s absolute path).`,
    );
  }

  /** Fails with a sentence for the agent when the folder may not or cannot be used. */
  return async function resolveToolDir(args: ToolArguments): Promise<string> {
    const folder = resolve(namedFolder(args) ?? defaultToolDir());
    const allowed = toolFolders({
      current: store.currentFolder,
      start: defaultFolder,
      recent: [...store.data.recentFolders.map(({ dir }) => dir), ...store.data.approvedFolders],
      tasks: tasks.folders.known(),
    });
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
