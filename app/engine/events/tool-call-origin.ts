/** Finds out which task a tool call comes from: the engine passes calls on without a word about that. */
import { setTimeout as pause } from "node:timers/promises";
import { isDeepStrictEqual } from "node:util";
import type { ToolArguments } from "../../tools/tool-server.ts";
import type { EngineFeed } from "./feed.ts";

/** The engine tells of a call on another road than it makes it. */
const WAIT_MS = 400;
const STEP_MS = 40;

export function createToolCallOrigins(feed: Pick<EngineFeed, "on" | "turns">) {
  const running = new Map<string, { tool: string; input: ToolArguments; task: string }>();
  feed.on("event", ({ type, properties }) => {
    if (type !== "message.part.updated" || properties.part.type !== "tool") return;
    const { tool, state, sessionID, callID } = properties.part;
    const id = `${sessionID} ${callID}`;
    if (state.status === "running") running.set(id, { tool, input: state.input, task: feed.turns.taskOf(sessionID) });
    else if (state.status !== "pending") running.delete(id);
  });
  feed.turns.on("ended", ({ task }) => {
    for (const [id, call] of running) if (call.task === task) running.delete(id);
  });

  /** The task; null when several make the very same call, or none is heard of. */
  return async function taskOf(tool: string, args: ToolArguments): Promise<string | null> {
    const only = feed.turns.onlyWorking();
    if (only) return only;
    for (let waited = 0; waited <= WAIT_MS; waited += STEP_MS) {
      const calls = [...running.values()].filter((call) => call.tool.endsWith(`_${tool}`) && isDeepStrictEqual(call.input, args));
      const tasks = new Set(calls.map(({ task }) => task));
      if (tasks.size) return tasks.size === 1 ? [...tasks][0]! : null;
      if (!feed.turns.working().length) return null;
      await pause(STEP_MS);
    }
    return null;
  };
}
