/**
 * Activity entries for turns (the time in which the engine works on a request), with a summary of their work, and for the steps of the
 * plan.
 */
import type { EventProperties, TurnOutcome } from "../../bridge/engine-events.ts";
import type { MilestoneEntry, TurnSummary } from "../../bridge/records.ts";
import type { TurnEvents } from "../events/turns.ts";
import type { Feed } from "./feed.ts";
import { bounded, firstText } from "./fields.ts";

type Turn = { id: string; startedAt: number; summary: TurnSummary };

/** The text for each outcome of a turn. */
const ENDINGS: Record<TurnOutcome, string> = {
  completed: "Finished the request",
  failed: "Finished the request",
  stopped: "Stopped by you",
  interrupted: "Interrupted: the coding engine stopped",
};

export function createTurnEntries({ feed, now }: { feed: Feed; now: () => number }) {
  const open = new Map<string, Turn>();
  /** The last entry of each stopped turn, until its task works again: interrupted calls end after their turn and still count for it. */
  const cutOff = new Map<string, MilestoneEntry>();
  /** The status of each step of a task's plan, by the text of the step. */
  const plans = new Map<string, Map<string, string>>();

  return {
    began({ task: sessionId, folder: directory }: TurnEvents["began"][0]) {
      const startedAt = now();
      const id = `turn:${sessionId}:${startedAt.toString(36)}`;
      const summary = { commands: 0, filesRead: 0, filesChanged: 0, otherTools: 0 };
      open.set(sessionId, { id, startedAt, summary });
      cutOff.delete(sessionId);
      const text = "Working on your request";
      feed.entry({ kind: "milestone", id, sessionId, directory, text, state: "in_progress", turn: true });
    },

    ended({ task: sessionId, folder: directory, outcome }: TurnEvents["ended"][0]) {
      const turn = open.get(sessionId);
      if (!turn) return;
      open.delete(sessionId);
      const { id, startedAt, summary } = turn;
      const at = now();
      const last: MilestoneEntry = {
        kind: "milestone",
        id,
        at,
        sessionId,
        directory,
        text: ENDINGS[outcome],
        state: "completed",
        turn: true,
        outcome,
        startedAt,
        durationMs: Math.max(0, at - startedAt),
        summary,
      };
      if (outcome === "stopped") cutOff.set(sessionId, last);
      feed.entry(last);
    },

    /** Adds one to a counter of the task's turn, also of a turn that was just stopped. Without either, nothing is counted. */
    count(sessionId: string | null, what: keyof TurnSummary) {
      const turn = open.get(sessionId ?? "");
      if (turn) turn.summary[what]++;
      const last = cutOff.get(sessionId ?? "");
      if (!last) return;
      const { summary } = last;
      if (summary) last.summary = { ...summary, [what]: summary[what] + 1 };
      feed.entry({ ...last, at: now() });
    },

    plan({ sessionID: sessionId, todos }: EventProperties<"todo.updated">, directory: string | null) {
      const before = plans.get(sessionId);
      const steps = new Map<string, string>();
      for (const { content, status: given } of todos) {
        const text = bounded(content, 300);
        if (!text) continue;
        const status = firstText(given) ?? "pending";
        steps.set(text, status);
        if (status === before?.get(text) || (status !== "in_progress" && status !== "completed")) continue;
        feed.entry({ kind: "milestone", id: `plan:${sessionId}:${text}`, sessionId, directory, text, state: status });
      }
      plans.set(sessionId, steps);
    },
  };
}

export type TurnEntries = ReturnType<typeof createTurnEntries>;
