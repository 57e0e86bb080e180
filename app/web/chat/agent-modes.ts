import { type AgentMode, DEFAULT_AGENT_MODE, isAgentMode } from "../foundation/limits.ts";
import { defineSetting } from "../foundation/setting.ts";

/** Modes that limit what the agent may do without approval. */
export const AGENT_MODE_CHOICES = [
  { value: "chat", label: "Chat", description: "Answers and explains. Cannot edit or build." },
  { value: "build", label: "Build", description: "Builds and edits. You accept the changes." },
  { value: "agent", label: "Agent", description: "Works to a finish, accepting its own changes." },
] as const satisfies readonly { value: AgentMode; label: string; description: string }[];

/** The last chosen mode, stored on this device. */
export const { get: loadAgentMode, set: saveAgentMode } = defineSetting<AgentMode>("lastSelectedAgentMode", (stored) =>
  isAgentMode(stored) ? stored : DEFAULT_AGENT_MODE,
);
