/** Converts tool calls into the fields of activity entries, by the kind of tool. */
import type { ActivityEntry, TurnSummary } from "../../bridge/records.ts";
import { commandTimeout } from "../../common/commands.ts";
import { isTestCommand } from "../../common/test-command.ts";
import { bounded, type Fields, fieldsOf, firstText, numberOf } from "./fields.ts";

/**
 * The conditional type applies `Omit` to each member of the union separately. A plain `Omit` on
 * the union would retain only the fields that all kinds share, and lose ones such as `command` or
 * `op`.
 */
type Without<Entry, Names extends PropertyKey> = Entry extends unknown ? Omit<Entry, Names> : never;
/** The fields of an entry that depend on its kind, without owner and time. */
export type Step = Without<ActivityEntry, "id" | "at" | "sessionId" | "directory" | "source">;

export type ToolCall = {
  tool: string;
  status: "running" | "completed" | "error";
  input: Fields;
  metadata: Fields;
  title: unknown;
  /** Why the call failed or was rejected. */
  error: string | undefined;
  /** The person stopped the call or rejected it. */
  stopped: boolean;
  startedAt: number | null;
  durationMs: number | null;
  /** The call waits for the person's permission. */
  waiting: boolean;
};

const EDIT_TOOLS = new Set(["edit", "multiedit", "patch", "apply_patch"]);
const SEARCH_TOOLS = new Set(["grep", "glob", "list"]);

/**
 * Tools name their path argument differently; the first of these that holds text is used.
 */
const pathOf = ({ filePath, file_path, path, file }: Fields) => bounded(firstText(filePath, file_path, path, file), 1000);

function labelOf({ tool, title, input }: ToolCall): string {
  const { url, command, pattern, description, query, path } = input;
  // The order sets which argument describes the call. Without a title, a tool `lookup` with the
  // query "cats" and a path is labelled "lookup cats".
  const about = firstText(url, command, pattern, description, query, path);
  return bounded(firstText(title) ?? (about ? `${tool} ${about}` : tool), 200);
}

/** Returns the call's entry, and the counter of the turn's summary that it increases. */
export function toolCallEntry(call: ToolCall): { step: Step; counts?: keyof TurnSummary | undefined } {
  const { tool, status, input, metadata, error, stopped, startedAt, durationMs } = call;
  // A call that the person stopped or rejected isn't presented as a failure.
  const failed = stopped ? "stopped" : "failed";
  const ended = status !== "running";
  if (tool === "bash") {
    // Null while no exit code is known. Null and 0 are both falsy, so neither makes the status
    // below a failure.
    const exit = numberOf(metadata.exit) ?? null;
    const command = bounded(input.command, 2000);
    const timedOut = metadata.timedOut === true;
    // The command's own result matters as well as the call's: a call with status "completed" but
    // exit code 1, or one that timed out, is shown as failed, or as stopped if the person ended
    // it.
    return {
      step: {
        kind: "command",
        command,
        label: bounded(input.description, 200),
        test: isTestCommand(command),
        streams: "combined",
        exit,
        error,
        startedAt,
        durationMs,
        status: !ended ? "running" : status === "error" || exit || timedOut ? failed : "completed",
        ...(timedOut && { timedOut }),
        ...(metadata.goesOn === true && { goesOn: true }),
        awaitingApproval: !ended && call.waiting,
        timeoutBudgetMs: commandTimeout(String(input.command), numberOf(input.timeout)),
      },
      counts: ended ? "commands" : undefined,
    };
  }
  // Shared by all kinds below. They have no exit code, so the call's status alone decides, and
  // success is called "done" instead of "completed".
  const state = { status: !ended ? "running" : status === "error" ? failed : "done", error, startedAt, durationMs } as const;
  if (tool === "read") {
    // A read counts once it has ended, even with an error.
    return { step: { kind: "file", op: "read", path: pathOf(input), ...state }, counts: ended ? "filesRead" : undefined };
  }
  if (tool === "write" || EDIT_TOOLS.has(tool)) {
    const { additions, deletions } = fieldsOf(metadata.filediff);
    // Only an explicit `false` means that the file is new. If the metadata doesn't tell, as may be
    // the case while the call runs, a write is shown as an edit.
    const op = tool === "write" && metadata.exists === false ? "create" : "edit";
    const lines = { additions: numberOf(additions), deletions: numberOf(deletions) };
    // Unlike a read, a change counts only if the call completed, so a failed or rejected edit
    // doesn't raise the number of changed files.
    return {
      step: { kind: "file", op, path: pathOf(input), ...state, ...lines },
      counts: status === "completed" ? "filesChanged" : undefined,
    };
  }
  if (SEARCH_TOOLS.has(tool)) {
    // Searches return no counter, so they appear in the feed but don't add to the turn's summary.
    return { step: { kind: "search", tool, label: bounded(firstText(input.pattern, input.path), 300), ...state } };
  }
  // Any tool not handled above ends up here, so an unknown one still gets an entry, with a label
  // made from its title or arguments.
  return { step: { kind: "tool", tool, label: labelOf(call), ...state }, counts: ended ? "otherTools" : undefined };
}
