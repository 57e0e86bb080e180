/** Gives each message to a task the tools and instructions that it needs, from what the person has and did before. */
import type { Instructions } from "./instructions.ts";
import { scopePrompt } from "./prompt-scope.ts";
import { UsedGroups } from "./used-groups.ts";

type Collaborators = {
  /** Where the tool groups of each task are kept. */
  file: string;
  instructionGroups: () => Instructions;
  /** The saved servers, and whether each is connected now. */
  savedServers: () => { name: string; connected: boolean }[];
};

export function createMessageScope({ file, instructionGroups, savedServers }: Collaborators) {
  const usedGroups = new UsedGroups(file);

  function scoped(sessionId: string, message: unknown): unknown {
    const servers = savedServers();
    const { body, chosen } = scopePrompt(message, {
      instructions: instructionGroups(),
      before: usedGroups.get(sessionId),
      serverNames: servers.map(({ name }) => name),
      serverConnected: servers.some(({ connected }) => connected),
    });
    usedGroups.set(sessionId, chosen);
    return body;
  }

  /** The message as it is sent. One that can't be scoped goes as it is, with every tool. */
  return (sessionId: string, message: unknown): unknown => {
    if (process.env.VELMO_FULL_TOOLS === "1") return message;
    try {
      return scoped(sessionId, message);
    } catch (error) {
      console.warn("[velmo] prompt scope:", (error as Error).message);
      return message;
    }
  };
}
