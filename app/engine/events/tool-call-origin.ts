/** Finds the task that a tool call comes from. The engine's MCP calls don't contain it, so the call is matched with the engine's events. */
import { setTimeout as pause } from "node:timers/promises";
import { isDeepStrictEqual } from "node:util";
import { callStopped, currentCall } from "../../tools/call-context.ts";
import type { ToolArguments } from "../../tools/tool-server.ts";
import type { EngineFeed } from "./feed.ts";

/**
 * Timeout in ms for the matching event. The call arrives over MCP and its event over the event stream, in either order, and on a busy
 * computer seconds apart. Above the timeout, the event was lost with its connection.
 */
const WAIT_MS = 30_000;
const STEP_MS = 40;

export function createToolCallOrigins(feed: Pick<EngineFeed, "on" | "turns">) {
  const running = new Map<string, { tool: string; input: ToolArguments; task: string; isMatched?: boolean }>();
  /** Tasks of the calls that were matched with an event. */
  const matched = new WeakMap<object, string>();
  feed.on("event", ({ type, properties }) => {
    if (type !== "message.part.updated" || properties.part.type !== "tool") return;
    const { tool, state, sessionID, callID } = properties.part;
    const id = `${sessionID} ${callID}`;
    const task = feed.turns.taskOf(sessionID);
    if (state.status === "running") running.set(id, { ...running.get(id), tool, input: state.input, task });
    else if (state.status !== "pending") running.delete(id);
  });
  feed.turns.on("ended", ({ task }) => {
    for (const [id, call] of running) if (call.task === task) running.delete(id);
  });

  /** Returns the task, or null if several tasks start the same call at the same moment or no event matches. */
  return async function taskOf(tool: string, args: ToolArguments): Promise<string | null> {
    const only = feed.turns.onlyWorking();
    if (only) return only;
    // A tool may run another one, for which the engine sends no event.
    const call = currentCall();
    const asked = call ?? { tool, args };
    for (let waited = 0; waited <= WAIT_MS && !callStopped(); waited += STEP_MS) {
      const known = call && matched.get(call);
      if (known) return known;
      const calls = [...running.values()].filter(
        (call) => call.tool.endsWith(`_${asked.tool}`) && isDeepStrictEqual(call.input, asked.args),
      );
      // Several tasks may make the same call, such as reading a page. Each event belongs to one call.
      const [first, ...others] = calls.filter(({ isMatched }) => !isMatched);
      if (first && others.some(({ task }) => task !== first.task)) return null;
      if (first && call) {
        first.isMatched = true;
        matched.set(call, first.task);
      }
      if (first) return first.task;
      if (!feed.turns.working().length) return null;
      await pause(STEP_MS);
    }
    return null;
  };
}
