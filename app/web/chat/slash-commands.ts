import type { SlashCommand, SlashSelection } from "../../../server-api/index.ts";
import type { WorkspaceStub } from "../foundation/open-workspace.ts";

/** Returns the workspace of a message box. The home page creates the workspace at the first call. Must have a stable identity. */
export type GetWorkspace = () => WorkspaceStub | PromiseLike<WorkspaceStub>;

/** Unique key, because several connections may have commands with the same name. */
export const slashSelectionKey = ({ builtin, gatekeeperId, commandId }: SlashSelection) =>
  `${builtin ? "builtin" : gatekeeperId}:${commandId}`;

const lists = new WeakMap<GetWorkspace, Promise<SlashCommand[]>>();

/** Loads a workspace's commands. Caches the result, but not errors. */
export function loadSlashCommands(getWorkspace: GetWorkspace): Promise<SlashCommand[]> {
  const known = lists.get(getWorkspace);
  if (known) return known;
  const list = (async () => await (await getWorkspace()).listSlashCommands())();
  lists.set(getWorkspace, list);
  list.catch(() => lists.delete(getWorkspace));
  return list;
}

/** Built-in commands work on an existing chat, so they aren't offered for a new one. */
export const offeredCommands = (commands: readonly SlashCommand[], chatExists: boolean) =>
  chatExists ? commands : commands.filter(({ selection }) => !selection.builtin);

/** Returns the commands that contain the text in their name, description or labels. */
export function filterSlashCommands(commands: readonly SlashCommand[], query: string): SlashCommand[] {
  const words = query.toLowerCase();
  return commands.filter(({ name, description, providerLabel, resourceLabel }) =>
    [name, description, providerLabel, resourceLabel].some((text) => text?.toLowerCase().includes(words)),
  );
}

/** Returns the commands with exactly this name. If several connections have one, the person must choose. */
export const exactSlashMatches = (commands: readonly SlashCommand[], query: string) =>
  commands.filter(({ name }) => name.toLowerCase() === query.toLowerCase());
