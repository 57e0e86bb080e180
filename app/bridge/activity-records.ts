/** The activity feed: what the agent really does in a task, as a page gets it. */

export type ActivityStream = "combined" | "stdout" | "stderr";
/** "stopped": the person stopped it, or did not allow it, or nobody knows how it went on. `error` says which. */
export type ActivityStepStatus = "running" | "done" | "failed" | "stopped";

type Entry<Kind extends string, Fields> = {
  id: string;
  kind: Kind;
  /** When this message was made, in ms since 1970, like every other time here. */
  at: number;
  /** The task; null for what belongs to none. */
  sessionId: string | null;
  directory?: string | null;
  /** "engine", "ssh" for work on a server, or the name of the tool that failed. */
  source?: string;
} & Fields;

/** Null while the step waits for the person's answer: no time runs. */
type Timed = { startedAt?: number | null; durationMs?: number | null };

export type CommandEntry = Entry<
  "command",
  Timed & {
    command: string;
    label: string;
    /** It runs tests. */
    test: boolean;
    /** Whether its two output streams arrive as one. */
    streams: "combined" | "separate";
    status: "running" | "completed" | "failed" | "stopped";
    exit: number | null;
    /** How long it may run before it is stopped. */
    timeoutBudgetMs?: number;
    error?: string;
    awaitingApproval?: boolean;
    /** The server that it runs on. */
    host?: string;
    signal?: string | null;
    timedOut?: boolean;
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
/** A step of the agent's plan, or with `turn` the engine's work on one request. */
export type MilestoneEntry = Entry<
  "milestone",
  Timed & { text: string; state: "in_progress" | "completed"; turn?: true; summary?: TurnSummary }
>;
/** `reply` is the engine's word for the answer, or "stopped" when the person stopped the task instead. */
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

/** A command's output. `seq` counts a command's pieces from 1, whatever their stream. */
export type OutputPiece = { seq: number; stream: ActivityStream; text: string };

/**
 * An entry is new, or updates the one with its `id`: fields that it lacks keep their value, and its place stays. A chunk
 * continues a command's output, or with `reset` replaces all of it.
 */
export type ActivityMessage =
  { type: "entry"; entry: ActivityEntry } | ({ type: "chunk"; id: string; reset?: true } & OutputPiece);

/**
 * Everything up to now. Live messages that a page kept meanwhile may be in it already: a chunk is, when its `seq` is not
 * above the last one here.
 */
export type ActivitySnapshot = { entries: ActivityEntry[]; output: Record<string, OutputPiece[]> };
