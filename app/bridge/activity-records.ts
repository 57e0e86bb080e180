/** Entries of the activity feed, which shows what the agent does in a task. */

import type { TurnOutcome } from "./engine-events.ts";

export type ActivityStream = "combined" | "stdout" | "stderr";
/** "stopped": the person stopped or declined the step, or its result is unknown. `error` contains the reason. */
export type ActivityStepStatus = "running" | "done" | "failed" | "stopped";

type Entry<Kind extends string, Fields> = {
  id: string;
  kind: Kind;
  /** When this message was created. All times here are Unix timestamps in ms. */
  at: number;
  /** Id of the task. Null if the entry belongs to no task. */
  sessionId: string | null;
  directory?: string | null;
  /** "engine", "ssh" for work on a server, or the name of the failed tool. */
  source?: string;
} & Fields;

/** Null while the step waits for the person's approval. */
type Timed = { startedAt?: number | null; durationMs?: number | null };

export type CommandEntry = Entry<
  "command",
  Timed & {
    command: string;
    label: string;
    /** The command runs tests. */
    test: boolean;
    /** "combined" if stdout and stderr arrive as one stream. */
    streams: "combined" | "separate";
    status: "running" | "completed" | "failed" | "stopped";
    exit: number | null;
    /** Timeout in ms. */
    timeoutBudgetMs?: number;
    error?: string;
    awaitingApproval?: boolean;
    /** Name of the server that runs the command. */
    host?: string;
    signal?: string | null;
    timedOut?: boolean;
    /** The tool call has ended, but the command continues in the background. */
    goesOn?: boolean;
  }
>;
export type FileEntry = Entry<
  "file",
  Timed & {
    op: "read" | "create" | "edit" | "delete";
    path: string;
    status: ActivityStepStatus;
    error?: string;
    additions?: number;
    deletions?: number;
    host?: string;
  }
>;
export type SearchEntry = Entry<"search", Timed & { tool: string; label: string; status: ActivityStepStatus; error?: string }>;
export type ToolEntry = Entry<"tool", Timed & { tool: string; label: string; status: ActivityStepStatus; error?: string }>;
export type ErrorEntry = Entry<"error", { message: string }>;
export type TurnSummary = { commands: number; filesRead: number; filesChanged: number; otherTools: number };
/** A step of the agent's plan. With `turn`, the coding engine's work on one request, which has an `outcome` at its end. */
export type MilestoneEntry = Entry<
  "milestone",
  Timed & { text: string; state: "in_progress" | "completed"; turn?: true; outcome?: TurnOutcome; summary?: TurnSummary }
>;
/** `reply` is the value sent to the coding engine, or "stopped" if the person stopped the task instead. */
export type PermissionEntry = Entry<
  "permission",
  | { state: "asked"; permission: string; patterns: string[] }
  | { state: "replied"; reply: string; permission?: string; patterns?: string[] }
>;
export type ConnectionEntry = Entry<
  "connection",
  { target: "ssh" | "repo"; name: string; detail: string; status: "connected" | "failed" | "info" }
>;
export type ActivityEntry =
  CommandEntry | FileEntry | SearchEntry | ToolEntry | ErrorEntry | MilestoneEntry | PermissionEntry | ConnectionEntry;

/** A part of a command's output. `seq` counts the parts of a command from 1, across both streams. */
export type OutputPiece = { seq: number; stream: ActivityStream; text: string };

/**
 * An "entry" is new or updates the entry with the same `id`: missing fields keep their values, and its position stays. A "chunk" appends to
 * a command's output or, with `reset`, replaces it.
 */
export type ActivityMessage =
  { type: "entry"; entry: ActivityEntry } | ({ type: "chunk"; id: string; reset?: true } & OutputPiece);

/**
 * All entries up to now. It may include live messages that the page has already received: skip a chunk if its `seq` isn't higher than the
 * last one here.
 */
export type ActivitySnapshot = { entries: ActivityEntry[]; output: Record<string, OutputPiece[]> };
