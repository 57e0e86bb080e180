import type { SlashCommand, SlashSelection } from "../../../server-api/index.ts";
import type { WorkspaceStub } from "../foundation/open-workspace.ts";

/** Gives the workspace that a message box works with; a home makes it when it is first needed. Keep it the same function. */
export type GetWorkspace = () => WorkspaceStub | PromiseLike<WorkspaceStub>;

/** Tells commands apart that have the same name. */
export const slashSelectionKey = ({ builtin, gatekeeperId, commandId }: SlashSelection) =>
  `${builtin ? "builtin" : gatekeeperId}:${commandId}`;

const lists = new WeakMap<GetWorkspace, Promise<SlashCommand[]>>();

/** A workspace's commands, asked for once however many ask here; a failure is forgotten. */
export function loadSlashCommands(getWorkspace: GetWorkspace): Promise<SlashCommand[]> {
  const known = lists.get(getWorkspace);
  if (known) return known;
  const list = (async () => await (await getWorkspace()).listSlashCommands())();
  lists.set(getWorkspace, list);
  list.catch(() => lists.delete(getWorkspace));
  return list;
}

/** A chat that doesn't exist yet has nothing that the workspace's own commands could work on. */
export const offeredCommands = (commands: readonly SlashCommand[], chatExists: boolean) =>
  chatExists ? commands : commands.filter(({ selection }) => !selection.builtin);

/** The commands in which the words occur. */
export function filterSlashCommands(commands: readonly SlashCommand[], query: string): SlashCommand[] {
  const words = query.toLowerCase();
  return commands.filter(({ name, description, providerLabel, resourceLabel }) =>
    [name, description, providerLabel, resourceLabel].some((text) => text?.toLowerCase().includes(words)),
  );
}

/** The commands with exactly this name. Several connections may each have one: then only a person can choose. */
export const exactSlashMatches = (commands: readonly SlashCommand[], query: string) =>
  commands.filter(({ name }) => name.toLowerCase() === query.toLowerCase());
