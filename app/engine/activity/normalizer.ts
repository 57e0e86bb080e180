/**
 * Turns what the engine, Git and the server tools report into the entries of the activity feed. Every entry stems from one
 * such report; nothing is inferred. The feed only watches: whoever reports to it catches its failures and goes on.
 */
import type { ActivityMessage, EngineEvent } from "../../bridge/records.ts";
import { formatSessionStorageError } from "../engine-failures.ts";
import { createFeed } from "./feed.ts";
import { bounded, fieldsOf, firstText, listOf } from "./fields.ts";
import { createServerWork } from "./server-work.ts";
import { createToolCalls } from "./tool-calls.ts";
import { createTurns } from "./turns.ts";

type Collaborators = {
  /** Gets every message, in order. */
  emit: (message: ActivityMessage) => void;
  now?: () => number;
  /** The task that work on a server belongs to now. */
  sessionForRemote?: () => string | null;
};

export type RepositoryState = {
  directory: string;
  branch: string | null;
  /** Where it is pushed to, without credentials. */
  remote: string | null;
  ahead: number;
  behind: number;
  changes: number;
};

export function createActivityNormalizer({ emit, now = Date.now, sessionForRemote = () => null }: Collaborators) {
  const feed = createFeed({ emit, now });
  const turns = createTurns({ feed, now });
  const toolCalls = createToolCalls({ feed, turns, now });

  const handlers: Record<string, (properties: Record<string, unknown>, directory: string | null) => void> = {
    "message.part.updated"(properties, directory) {
      const part = fieldsOf(properties.part);
      if (part.type === "tool") toolCalls.part(part, directory);
    },
    "todo.updated": ({ sessionID, todos }, directory) => turns.plan(sessionID, todos, directory),
    "session.status": ({ sessionID, status }, directory) => turns.status(sessionID, fieldsOf(status).type, directory),
    "session.idle": ({ sessionID }, directory) => turns.status(sessionID, "idle", directory),
    "session.error"({ sessionID, error: given }, directory) {
      const error = fieldsOf(given);
      if (/abort/i.test(firstText(error.name) ?? "")) return turns.stopped(sessionID);
      const told = firstText(formatSessionStorageError(given), fieldsOf(error.data).message, error.message, error.name);
      const message = bounded(told ?? "The request failed.", 1000);
      const sessionId = firstText(sessionID) ?? null;
      feed.entry({ kind: "error", id: feed.newId("error"), sessionId, directory, source: "engine", message });
    },
    "permission.asked"({ id: given, sessionID, permission, patterns, tool }, directory) {
      const id = String(given);
      const asked = listOf(patterns).slice(0, 5);
      feed.entry({
        ...{ kind: "permission", id: `permission:${id}`, sessionId: firstText(sessionID) ?? null, directory, state: "asked" },
        ...{ permission: bounded(permission, 80), patterns: asked.map((pattern) => bounded(pattern, 200)) },
      });
      toolCalls.asked(id, sessionID, fieldsOf(tool).callID);
    },
    "permission.replied"({ requestID, id: given, sessionID, reply }, directory) {
      const id = String(requestID ?? given);
      const sessionId = firstText(sessionID) ?? null;
      feed.entry({
        ...{ kind: "permission", id: `permission:${id}`, sessionId, directory, state: "replied" },
        reply: bounded(reply, 20),
      });
      toolCalls.replied(id, reply);
    },
  };

  return {
    /** Takes an event of the engine, as the studio gets it. */
    engine({ type, directory = null, properties }: EngineEvent) {
      if (Object.hasOwn(handlers, type)) handlers[type]?.(fieldsOf(properties), directory);
    },

    /** Takes a folder's Git state, each time it changed. */
    repo({ directory, branch, remote, ahead, behind, changes }: RepositoryState) {
      const count = (number: number, what: string) => (Number.isFinite(number) && number > 0 ? `${number} ${what}` : null);
      const facts = [
        branch ? `branch ${branch}` : null,
        ...[count(ahead, "to push"), count(behind, "to pull"), count(changes, "uncommitted")],
      ];
      feed.entry({
        ...{ kind: "connection", id: `repo:${directory}`, sessionId: null, directory, target: "repo" },
        ...{ name: bounded(remote || "no remote", 200), detail: facts.filter(Boolean).join(", ") },
        status: remote ? "connected" : "info",
      });
    },

    /** What the server tools report. */
    remote: createServerWork({ feed, turns, now, sessionForRemote }),

    /** The person stopped the task's turn. */
    stopped: (sessionId: string) => turns.stopped(sessionId),

    /** The engine ended, and with it everything it did. */
    engineStopped() {
      feed.interrupted("The coding engine stopped before this finished.");
      turns.interrupted();
      toolCalls.forget();
    },
  };
}

export type ActivityNormalizer = ReturnType<typeof createActivityNormalizer>;
