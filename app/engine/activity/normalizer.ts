/**
 * Converts events of the engine, Git and the server tools into entries of the activity feed. Every entry comes from one such event; nothing
 * is inferred. The feed only observes: its callers catch its errors and continue.
 */
import type { EngineEvent, EventProperties } from "../../bridge/engine-events.ts";
import type { ActivityMessage } from "../../bridge/records.ts";
import { formatSessionStorageError } from "../../common/session-storage-error.ts";
import { isAbortError, type TurnEvents } from "../events/turns.ts";
import { createFeed } from "./feed.ts";
import { bounded, fieldsOf, firstText, listOf } from "./fields.ts";
import { createServerWork } from "./server-activity.ts";
import { createToolCalls } from "./tool-calls.ts";
import { createTurnEntries } from "./turns.ts";

type Collaborators = {
  /** Receives every message, in order. */
  emit: (message: ActivityMessage) => void;
  now?: () => number;
  /** Returns the task of an engine session. The sessions of subagents belong to their parent's task. */
  taskOf?: (sessionId: string) => string;
  /** Whether the person stopped the task. Its open permission requests are then rejected automatically. */
  isStopped?: (task: string) => boolean;
  /** Returns the task that server tools are working for now. */
  sessionForRemote?: () => string | null;
};

export type RepositoryState = {
  directory: string;
  branch: string | null;
  /** URL of the remote, without credentials. */
  remote: string | null;
  ahead: number;
  behind: number;
  changes: number;
};

export function createActivityNormalizer(collaborators: Collaborators) {
  const { emit, now = Date.now, taskOf = (sessionId) => sessionId, sessionForRemote = () => null } = collaborators;
  const { isStopped = () => false } = collaborators;
  const feed = createFeed({ emit, now });
  const turns = createTurnEntries({ feed, now });
  const toolCalls = createToolCalls({ feed, turns, taskOf, now });

  function failed({ sessionID, error: given }: EventProperties<"session.error">, directory: string | null) {
    if (isAbortError(given)) return;
    const error = fieldsOf(given);
    const told = firstText(formatSessionStorageError(given), fieldsOf(error.data).message, error.message, error.name);
    const message = bounded(told ?? "The request failed.", 1000);
    const sessionId = sessionID ? taskOf(sessionID) : null;
    feed.entry({ kind: "error", id: feed.newId("error"), sessionId, directory, source: "engine", message });
  }

  function asked({ id, sessionID, permission, patterns, tool }: EventProperties<"permission.asked">, directory: string | null) {
    const first = listOf(patterns).slice(0, 5);
    feed.entry({
      kind: "permission",
      id: `permission:${id}`,
      sessionId: taskOf(sessionID),
      directory,
      state: "asked",
      permission: bounded(permission, 80),
      patterns: first.map((pattern) => bounded(pattern, 200)),
    });
    toolCalls.asked(id, sessionID, tool?.callID);
  }

  function replied({ requestID: id, sessionID, reply }: EventProperties<"permission.replied">, directory: string | null) {
    feed.entry({
      kind: "permission",
      id: `permission:${id}`,
      sessionId: taskOf(sessionID),
      directory,
      state: "replied",
      reply: reply === "reject" && isStopped(taskOf(sessionID)) ? "stopped" : bounded(reply, 20),
    });
    toolCalls.replied(id, reply);
  }

  return {
    /** Handles each event of the engine. */
    engine({ type, directory, properties }: EngineEvent) {
      if (type === "message.part.updated" && properties.part.type === "tool") toolCalls.part(properties.part, directory);
      // Plans of subagents aren't shown.
      else if (type === "todo.updated" && taskOf(properties.sessionID) === properties.sessionID)
        turns.plan(properties, directory);
      else if (type === "session.error") failed(properties, directory);
      else if (type === "permission.asked") asked(properties, directory);
      else if (type === "permission.replied") replied(properties, directory);
    },

    turnBegan: turns.began,
    turnEnded(turn: TurnEvents["ended"][0]) {
      // The engine stopped, and all its work with it.
      if (turn.outcome === "interrupted") feed.interrupted("The coding engine stopped before this finished.");
      turns.ended(turn);
    },

    /** Handles a change of a folder's Git state. */
    repo({ directory, branch, remote, ahead, behind, changes }: RepositoryState) {
      const count = (number: number, what: string) => (Number.isFinite(number) && number > 0 ? `${number} ${what}` : null);
      const facts = [
        branch ? `branch ${branch}` : null,
        ...[count(ahead, "to push"), count(behind, "to pull"), count(changes, "uncommitted")],
      ];
      feed.entry({
        kind: "connection",
        id: `repo:${directory}`,
        sessionId: null,
        directory,
        target: "repo",
        name: bounded(remote || "no remote", 200),
        detail: facts.filter(Boolean).join(", "),
        status: remote ? "connected" : "info",
      });
    },

    /** Handlers for the reports of the server tools. */
    remote: createServerWork({ feed, turns, now, sessionForRemote }),

    /** Ends all entries of the engine after it stopped. */
    engineStopped() {
      feed.interrupted("The coding engine stopped before this finished.");
      toolCalls.forget();
    },
  };
}
