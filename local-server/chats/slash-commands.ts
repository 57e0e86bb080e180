/*
 * Lists the slash commands that a person can pick, and turns a picked one into prompt text. A
 * listed command carries no prompt, only a selection with ids, which expandSlashCommand later
 * looks up among the built-in commands or those of the settings. Compacting the chat has no prompt
 * at all, so isCompact recognizes its selection instead.
 */
import type { SlashCommand, SlashSelection } from "../../server-api/index.ts";
import type { Settings } from "../settings.ts";

/** Summarizes the chat, to shorten the agent's context. */
const COMPACT = { builtin: true, commandId: "compact" };
const OWN: Settings["slashCommands"] = [
  {
    id: "plan",
    name: "plan",
    description: "Think it through first: goal, steps and open questions",
    providerLabel: "Velmo",
    prompt:
      "Before doing anything, write a short plan for the following: the goal in one sentence, the steps in order, and what is still open.",
  },
  {
    id: "summarize",
    name: "summarize",
    description: "Sum up this chat or a text",
    providerLabel: "Velmo",
    prompt:
      "Summarize the following; when nothing follows, summarize this conversation. Keep decisions, numbers and open points.",
  },
  {
    id: "review",
    name: "review",
    description: "Look for mistakes and weak spots",
    providerLabel: "Velmo",
    prompt: "Review the following with care. Name each mistake or weak spot, why it matters, and what to write in its place.",
  },
];

/** The workspace's slash commands: the built-in ones, then those of the settings. */
export function listSlashCommands({ slashCommands }: Settings): SlashCommand[] {
  // The gatekeeper id records which list a command came from, so a settings command with the id
  // "plan" can stand beside the built-in one.
  const shown = (gatekeeperId: string) => (command: Settings["slashCommands"][number]) => {
    const { id, prompt: _, ...texts } = command;
    return { ...texts, selection: { gatekeeperId, commandId: id } };
  };
  const compact = {
    name: "compact",
    description: "Sum up this chat so far, so that Velmo reads less of it",
    providerLabel: "Velmo",
    selection: COMPACT,
  };
  return [...OWN.map(shown("velmo")), compact, ...slashCommands.map(shown("deployment"))];
}

export const isCompact = ({ builtin, commandId }: SlashSelection) => builtin === true && commandId === COMPACT.commandId;

/** The prompt of a slash command with its arguments. Null if the command doesn't exist. */
export function expandSlashCommand({ slashCommands }: Settings, selection: SlashSelection | undefined, args: string) {
  // Any gatekeeper id but "velmo", or none, searches the settings. Blank arguments leave the
  // prompt alone; others follow it untrimmed after an empty line.
  const command = (selection?.gatekeeperId === "velmo" ? OWN : slashCommands).find(({ id }) => id === selection?.commandId);
  return command ? { name: command.name, text: args.trim() ? `${command.prompt}\n\n${args}` : command.prompt } : null;
}
