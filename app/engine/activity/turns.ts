/** The spans in which the engine works on a request, what each did, and the steps of its plan. */
import type { TurnSummary } from "../../bridge/records.ts";
import type { Feed } from "./feed.ts";
import { bounded, fieldsOf, firstText, listOf } from "./fields.ts";

type Turn = { id: string; startedAt: number; summary: TurnSummary; stopped: boolean };

export function createTurns({ feed, now }: { feed: Feed; now: () => number }) {
  const open = new Map<string, Turn>();
  /** The turns that the person stopped, until the task works again: what a stop cuts off ends only after its turn. */
  const cutOff = new Map<string, ReturnType<typeof closing> & { directory: string | null; summary: TurnSummary }>();
  /** The status of each step of a task's plan, by its text. */
  const plans = new Map<string, Map<string, string>>();

  const closing = (sessionId: string, { id, startedAt }: Turn, text: string) => {
    const durationMs = Math.max(0, now() - startedAt);
    return { kind: "milestone", id, sessionId, text, state: "completed", turn: true, startedAt, durationMs } as const;
  };

  return {
    status(sessionId: unknown, type: unknown, directory: string | null) {
      if (typeof sessionId !== "string" || !sessionId) return;
      const turn = open.get(sessionId);
      if (type === "busy" && !turn) {
        const startedAt = now();
        const id = `turn:${sessionId}:${startedAt.toString(36)}`;
        const summary = { commands: 0, filesRead: 0, filesChanged: 0, otherTools: 0 };
        open.set(sessionId, { id, startedAt, summary, stopped: false });
        cutOff.delete(sessionId);
        const text = "Working on your request";
        feed.entry({ kind: "milestone", id, sessionId, directory, text, state: "in_progress", turn: true });
      } else if (type === "idle" && turn) {
        open.delete(sessionId);
        const text = turn.stopped ? "Stopped by you" : "Finished the request";
        const last = { ...closing(sessionId, turn, text), directory, summary: turn.summary };
        if (turn.stopped) cutOff.set(sessionId, last);
        feed.entry(last);
      }
    },

    stopped(sessionId: unknown) {
      const turn = open.get(String(sessionId));
      if (turn) turn.stopped = true;
    },

    /** Adds one thing to what the task's turn did; without a turn it counts nowhere. */
    count(sessionId: string | null, what: keyof TurnSummary) {
      const turn = open.get(sessionId ?? "");
      if (turn) turn.summary[what]++;
      const last = cutOff.get(sessionId ?? "");
      if (!last) return;
      last.summary = { ...last.summary, [what]: last.summary[what] + 1 };
      feed.entry(last);
    },

    plan(sessionId: unknown, todos: unknown, directory: string | null) {
      if (typeof sessionId !== "string" || !sessionId) return;
      const before = plans.get(sessionId);
      const steps = new Map<string, string>();
      for (const todo of listOf(todos)) {
        const { content, status: given } = fieldsOf(todo);
        const text = bounded(content, 300);
        if (!text) continue;
        const status = firstText(given) ?? "pending";
        steps.set(text, status);
        if (status === before?.get(text) || (status !== "in_progress" && status !== "completed")) continue;
        feed.entry({ kind: "milestone", id: `plan:${sessionId}:${text}`, sessionId, directory, text, state: status });
      }
      plans.set(sessionId, steps);
    },

    interrupted() {
      for (const [sessionId, turn] of open) feed.entry(closing(sessionId, turn, "Interrupted: the coding engine stopped"));
      open.clear();
    },
  };
}

export type Turns = ReturnType<typeof createTurns>;
