/** Follows the engine's tool calls. The engine reports each call repeatedly, as one part of a message, until the call has ended. */

import type { CommandEntry } from "../../bridge/records.ts";
import { toolCallErrorText, wasRefused, wasStopped } from "../../bridge/tool-call-errors.ts";
import type { Feed } from "./feed.ts";
import { bounded, type Fields, fieldsOf, firstText, numberOf } from "./fields.ts";
import { outputDelta } from "./output-delta.ts";
import { toolCallEntry } from "./tool-call-entry.ts";
import type { TurnEntries } from "./turns.ts";

const IGNORED_TOOLS = new Set(["todowrite", "todoread"]);
/** Prefix of the server tools. They are skipped here because they report their own work with live output. */
const SERVER_TOOLS = "velmo_remote_";
/** The engine's note after a command's output about why it ended the command. The tags are meant for the model and are removed. */
const ENGINE_NOTE = /\n<shell_metadata>\n([^<]*)\n<\/shell_metadata>$/;
const MAX_CALLS = 2000;
const CALLS_KEPT = 1500;

type Call = {
  status: "running" | "completed" | "error" | null;
  firstSeen: number;
  /** When the person allowed the call. The running time counts from here, because the engine's own start time includes the wait. */
  approvedAt: number | null;
  refused: boolean;
  output: string;
  seq: number;
  /** The command's entry as it was last sent. */
  command: Omit<CommandEntry, "at"> | null;
};

type Collaborators = { feed: Feed; turns: TurnEntries; taskOf: (sessionId: string) => string; now: () => number };

export function createToolCalls({ feed, turns, taskOf, now }: Collaborators) {
  const calls = new Map<string, Call>();
  /** Maps the engine's call id to the message part that reports the call. */
  const parts = new Map<string, string>();
  /** Maps each open permission request to the call that waits for it. */
  const questions = new Map<string, string>();

  const waits = (call: string) => [...questions.values()].includes(call);
  // Prefix with the session: some models restart their call ids in each conversation.
  const callName = (sessionId: unknown, callId: unknown) => (firstText(callId) ? `${sessionId} ${callId}` : null);

  function remember<Value>(map: Map<string, Value>, key: string, value: Value) {
    map.set(key, value);
    if (map.size <= MAX_CALLS) return;
    for (const oldest of [...map.keys()].slice(0, map.size - CALLS_KEPT)) map.delete(oldest);
  }

  function sendNewOutput(id: string, call: Call, output: unknown) {
    if (typeof output !== "string") return;
    const text = output.replace(ENGINE_NOTE, "\n$1");
    const added = outputDelta(call.output, text);
    call.output = text;
    if (added) feed.chunk({ id, seq: ++call.seq, stream: "combined", ...added });
  }

  /** Updates a running command's entry when it starts or stops waiting for permission. */
  function updateApprovalState(call: Call, startedAt: number | null, awaitingApproval: boolean) {
    if (call.command?.status !== "running") return;
    call.command = { ...call.command, startedAt, awaitingApproval };
    feed.entry(call.command);
  }

  return {
    /** Handles a report of a tool call. */
    part(part: Fields, directory: string | null) {
      const tool = firstText(part.tool) ?? "";
      const state = fieldsOf(part.state);
      const { status } = state;
      if (IGNORED_TOOLS.has(tool) || tool.startsWith(SERVER_TOOLS)) return;
      if (status !== "running" && status !== "completed" && status !== "error") return;
      const time = fieldsOf(state.time);
      const partId = String(part.id);
      const call = calls.get(partId) ?? {
        status: null,
        firstSeen: numberOf(time.start) ?? now(),
        approvedAt: null,
        refused: false,
        output: "",
        seq: 0,
        command: null,
      };
      const before = call.status;
      const hadEnded = before === "completed" || before === "error";
      // An event with the last output may arrive after the call has ended.
      if (hadEnded && status === "running") return;
      if (!before) remember(calls, partId, call);
      call.status = status;

      const name = callName(part.sessionID, part.callID);
      if (name) remember(parts, name, partId);
      const waiting = name !== null && waits(name);
      const startedAt = waiting || call.refused ? null : (call.approvedAt ?? numberOf(time.start) ?? call.firstSeen);
      const end = numberOf(time.end);
      const failure = firstText(state.error, state.output) ?? "The tool failed.";
      const error = status === "error" ? bounded(toolCallErrorText(failure), 1000) : undefined;
      const stopped = error !== undefined && (wasRefused(failure) || wasStopped(failure));
      const metadata = fieldsOf(state.metadata);
      const { step, counts } = toolCallEntry({
        tool,
        status,
        metadata,
        error,
        stopped,
        startedAt,
        waiting,
        input: fieldsOf(state.input),
        title: state.title,
        durationMs: startedAt === null || end === undefined ? null : Math.max(0, end - startedAt),
      });

      const id = `tool:${partId}`;
      const sessionId = firstText(part.sessionID) ? taskOf(part.sessionID as string) : null;
      const entry = { ...step, id, sessionId, directory, source: "engine" };
      const output = metadata.output ?? state.output;
      if (entry.kind === "command") call.command = entry;
      if (entry.kind === "command" && before && !hadEnded) sendNewOutput(id, call, output);
      if (status !== before || status !== "running") feed.entry(entry);
      if (entry.kind === "command" && !before) sendNewOutput(id, call, output);
      if (!hadEnded && counts) turns.count(sessionId, counts);
      // A call that the person stopped or rejected isn't an error, and the call's own entry already shows that. Tools without a card of
      // their own show errors in their entry, too.
      if (error !== undefined && !stopped && entry.kind !== "tool") {
        feed.entry({ kind: "error", id: `error:${partId}`, sessionId, directory, source: tool, message: error });
      }
      if (status === "running") return;
      // An ended call waits for no permission, and its output is no longer needed.
      for (const [question, held] of questions) if (held === name) questions.delete(question);
      call.output = "";
    },

    /** Handles a permission request for a call. */
    asked(permissionId: string, sessionId: unknown, callId: unknown) {
      const name = callName(sessionId, callId);
      if (!name) return;
      questions.set(permissionId, name);
      const call = calls.get(parts.get(name) ?? "");
      if (call) updateApprovalState(call, null, true);
    },

    replied(permissionId: string, reply: unknown) {
      const name = questions.get(permissionId);
      if (!name) return;
      questions.delete(permissionId);
      const call = calls.get(parts.get(name) ?? "");
      if (!call || waits(name)) return;
      if (reply === "reject") call.refused = true;
      else call.approvedAt = now();
      updateApprovalState(call, call.refused ? null : call.approvedAt, false);
    },

    /** Forgets all calls after the engine stopped. */
    forget() {
      calls.clear();
      parts.clear();
      questions.clear();
    },
  };
}
