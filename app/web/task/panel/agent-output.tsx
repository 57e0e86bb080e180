import type { ComponentType } from "react";

export type AgentOutputViewProps = { sessionId: string; focusedId: string | null };

/** Everything the agent's commands printed. Not built yet: the Terminal tab shows the person's shells alone. */
export const AgentOutputView = null as ComponentType<AgentOutputViewProps> | null;
