import type { SlashCommand, SlashSelection } from "../server-api/index.ts";
import type { Settings } from "./settings.ts";

const BUILT_IN: Settings["slashCommands"] = [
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
      "Summarise the following; when nothing follows, summarise this conversation. Keep decisions, numbers and open points.",
  },
  {
    id: "review",
    name: "review",
    description: "Look for mistakes and weak spots",
    providerLabel: "Velmo",
    prompt: "Review the following with care. Name each mistake or weak spot, why it matters, and what to write in its place.",
  },
];

/** The commands that a workspace offers after "/": the built-in ones, then those of the settings. */
export function listSlashCommands({ slashCommands }: Settings): SlashCommand[] {
  const shown = (builtin: boolean) => (command: Settings["slashCommands"][number]) => {
    const { id, prompt: _, ...texts } = command;
    return { ...texts, selection: builtin ? { builtin, commandId: id } : { gatekeeperId: "deployment", commandId: id } };
  };
  return [...BUILT_IN.map(shown(true)), ...slashCommands.map(shown(false))];
}

/** What a chosen command tells the model, with what the person wrote beside it; null for a command that isn't offered. */
export function expandSlashCommand({ slashCommands }: Settings, selection: SlashSelection | undefined, args: string) {
  const command = (selection?.builtin ? BUILT_IN : slashCommands).find(({ id }) => id === selection?.commandId);
  return command ? { name: command.name, text: args.trim() ? `${command.prompt}\n\n${args}` : command.prompt } : null;
}
