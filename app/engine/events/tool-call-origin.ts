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

type Call = { tool: string; args: ToolArguments };
type CallEvent = { tool: string; input: ToolArguments; task: string; isMatched: boolean };

const isEventOf = (call: Call, event: CallEvent) =>
  event.tool.endsWith(`_${call.tool}`) && isDeepStrictEqual(event.input, call.args);

export function createToolCallOrigins(feed: Pick<EngineFeed, "on" | "turns">) {
  /** Events of the running calls. Several tasks may make the same call, such as reading a page, so each event is matched with one call. */
  const running = new Map<string, CallEvent>();
  /** Calls that wait for their event, because several tasks work. */
  const waiting = new Set<Call>();
  /** Calls whose task was known before their event arrived. */
  const early = new Set<Call & { task: string }>();
  /** Tasks of calls. A tool may ask for its task several times. */
  const tasks = new WeakMap<Call, Promise<string | null>>();

  function takeEarlyCall(event: CallEvent): boolean {
    const call = [...early].find((call) => call.task === event.task && isEventOf(call, event));
    return call !== undefined && early.delete(call);
  }
  feed.on("event", ({ type, properties }) => {
    if (type !== "message.part.updated" || properties.part.type !== "tool") return;
    const { tool, state, sessionID, callID } = properties.part;
    const id = `${sessionID} ${callID}`;
    if (state.status === "running") {
      const event = { tool, input: state.input, task: feed.turns.taskOf(sessionID), isMatched: false };
      running.set(id, { ...event, isMatched: running.get(id)?.isMatched || takeEarlyCall(event) });
    } else if (state.status !== "pending") running.delete(id);
  });
  feed.turns.on("ended", ({ task }) => {
    for (const [id, event] of running) if (event.task === task) running.delete(id);
    for (const call of early) if (call.task === task) early.delete(call);
  });

  const unmatchedEvents = (call: Call) => [...running.values()].filter((event) => !event.isMatched && isEventOf(call, event));

  async function findTask(call: Call): Promise<string | null> {
    const only = feed.turns.busySessionId();
    if (only) {
      const event = unmatchedEvents(call).find(({ task }) => task === only);
      if (event) event.isMatched = true;
      else early.add({ ...call, task: only });
      return only;
    }
    for (let waited = 0; waited <= WAIT_MS && !callStopped(); waited += STEP_MS) {
      const events = unmatchedEvents(call);
      const equalCalls = [...waiting].filter(({ tool, args }) => tool === call.tool && isDeepStrictEqual(args, call.args));
      const [first, ...others] = events;
      // With fewer events than calls, the first event may belong to any of these calls.
      if (first && events.length >= equalCalls.length) {
        if (others.some(({ task }) => task !== first.task)) return null;
        first.isMatched = true;
        return first.task;
      }
      if (!feed.turns.working().length) return null;
      await pause(STEP_MS);
    }
    return null;
  }

  /** Returns the task, or null if several tasks make the same call at the same time or no event matches. */
  return function taskOf(tool: string, args: ToolArguments): Promise<string | null> {
    // A tool may run another one, for which the engine sends no event.
    const call = currentCall() ?? { tool, args };
    const known = tasks.get(call);
    if (known) return known;
    waiting.add(call);
    const task = findTask(call).finally(() => waiting.delete(call));
    tasks.set(call, task);
    return task;
  };
}
