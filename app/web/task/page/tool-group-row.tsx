/*
 * Shows a group of tool calls as one summary line that expands to a list. While the group is at
 * work, the summary is worded by `workingSummary`, which counts finished calls only; otherwise the
 * block's own summary is used, followed by notes on what failed, timed out or wasn't run. In the
 * open list, each part is matched with its outcome by index, which decides the icon in `rowState`
 * and the wording in `ToolCallText`. A completed file change becomes a button if the parent passed
 * `onOpenChange`.
 */
import { useState } from "react";
import { toolCallErrorText, whyNotRun } from "../../../bridge/tool-call-errors.ts";
import type { ToolPart } from "../../engine/engine-records.ts";
import { ChevronRight, Spinner, Visible } from "../../ui/index.ts";
import { type TaskStatus, toolCallState } from "../task-status.ts";
import { TaskStatusIcon } from "../task-status-mark.tsx";
import type { ToolsBlock } from "../timeline.ts";
import {
  relativeToFolder,
  summarizeToolGroup,
  type ToolOutcome,
  toolCategory,
  toolProgressLabel,
  verbAndTarget,
} from "../tool-call-labels.ts";

type Props = {
  block: ToolsBlock;
  status: TaskStatus;
  /** A permission request is open. */
  isAsked: boolean;
  folder: string | null;
  /** Shows the changes of a file, by its path in the folder. */
  onOpenChange: ((path: string) => void) | null;
};

/** Summary during a turn. Tool calls that are still running aren't reported as done, because they may be denied. */
function workingSummary({ parts, outcomes, summary }: ToolsBlock, isAsked: boolean): string {
  // Failed and refused calls count as done as well. With the outcomes "failed" and "running", the
  // summary covers the first call only.
  const done = parts.filter((_, index) => outcomes[index] !== "running");
  if (done.length) return summarizeToolGroup(done);
  // Nothing has finished yet, so the first call stands for the group. A group without parts falls
  // back to the stored summary.
  const first = parts[0];
  if (!first) return summary;
  const isCommand = toolCategory(first.tool) === "command";
  if (isAsked) return isCommand ? "Wants to run a command" : "Waiting for your answer";
  return isCommand ? "Running a command" : toolProgressLabel(first).text;
}

/**
 * Both conditions are needed: `running` can still be set on a block after the task has ended, and
 * then no spinner may turn.
 */
const works = ({ running }: ToolsBlock, status: TaskStatus) => running && status === "running";
/** The group consists of open questions to the person, which are shown as a card. */
const onlyAsks = (block: ToolsBlock, status: TaskStatus) =>
  works(block, status) && block.parts.every(({ tool }) => tool === "question");

/** One-sentence summary of a group of tool calls. Expands to the list of calls. */
export function ToolGroupRow({ block, status, isAsked, folder, onOpenChange }: Props) {
  const [open, setOpen] = useState(false);
  const { additions, deletions, failed, timedOut, refused } = block;
  // With 1 of 3 calls refused, the line ends in "1 not run". With 3 of 3, that count is left out.
  const allRefused = refused === block.parts.length;
  const summary = works(block, status) ? workingSummary(block, isAsked) : block.summary;
  const isOver = status !== "pending" && status !== "running";
  // Has to come after `useState`, because hooks must run in the same order in every render. The
  // component shows nothing while the questions are open, and appears once they are answered.
  if (onlyAsks(block, status)) return null;
  // Covers calls that were marked as interrupted and also a group that is still flagged as running
  // although the task is over.
  const brokeOff = isOver && (block.interrupted > 0 || block.running);
  return (
    <div className="text-ink-soft">
      <button
        type="button"
        aria-expanded={open}
        className="group flex w-full items-start gap-2 rounded-control text-left hover:text-ink"
        onClick={() => setOpen(!open)}
      >
        <span className="grid h-5 w-4 flex-none place-content-center">
          {works(block, status) ? (
            <Spinner className="size-3!" />
          ) : (
            <ChevronRight className={`size-3.5 transition-transform duration-100 ${open ? "rotate-90" : ""}`} />
          )}
        </span>
        <span className="min-w-0 [overflow-wrap:anywhere]">
          {/* Escapes bidirectional control characters: in a file name, they could reverse the whole sentence. */}
          <Visible text={summary} />
          {additions > 0 && <span className="text-good tabular-nums"> +{additions}</span>}
          {deletions > 0 && <span className="text-bad tabular-nums"> −{deletions}</span>}
          {brokeOff && ` · ${status === "failed" ? "failed" : "stopped"} before it finished`}
          {timedOut > 0 && ` · ${block.parts.length > 1 ? `${timedOut} ` : ""}timed out`}
          {failed > 0 && ` · ${failed} failed`}
          {refused > 0 && !allRefused && ` · ${refused} not run`}
        </span>
      </button>
      {open && (
        <ul className="mt-1.5 ml-[7px] grid gap-1 border-l border-line pl-[17px]">
          {block.parts.map((part, index) => {
            // Relies on `outcomes` having one entry for each part, in the same order.
            const outcome = block.outcomes[index]!;
            return (
              <li key={part.id} className="flex items-start gap-2">
                <span className="grid h-5 flex-none place-content-center">
                  <TaskStatusIcon muted status={rowState(outcome, part, status)} />
                </span>
                <ToolCallText part={part} folder={folder} outcome={outcome} onOpenChange={onOpenChange} />
              </li>
            );
          })}
        </ul>
      )}
    </div>
  );
}

/**
 * The outcome takes precedence over the state from the engine: a timeout gets the icon for
 * "failed" and a refusal the one for "stopped". Other outcomes are resolved from the state of the
 * part and the status of the task.
 */
function rowState(outcome: ToolOutcome | undefined, part: ToolPart, status: TaskStatus): TaskStatus {
  if (outcome === "failed" || outcome === "timedOut") return "failed";
  return outcome === "refused" ? "stopped" : toolCallState(part.state?.status, status);
}

/**
 * Tools whose completed calls can open the changes of a file. A part without a tool name is looked
 * up as "" and doesn't match.
 */
const FILE_TOOLS = new Set(["write", "edit", "multiedit", "patch", "apply_patch"]);

function ToolCallText({
  part,
  folder,
  outcome,
  onOpenChange,
}: { part: ToolPart; outcome: ToolOutcome } & Pick<Props, "folder" | "onOpenChange">) {
  const { verb, target } = verbAndTarget(part, outcome, folder);
  // Tool input has no guaranteed shape, so the path is tested to be a string below. Without one,
  // even a completed edit is shown as plain text.
  const path = part.state?.input?.filePath;
  if (onOpenChange && part.state?.status === "completed" && FILE_TOOLS.has(part.tool ?? "") && typeof path === "string") {
    return (
      <button
        type="button"
        className="min-w-0 truncate rounded-sm text-left underline decoration-transparent underline-offset-3 hover:text-ink hover:decoration-current"
        title={path}
        onClick={() => onOpenChange(relativeToFolder(path, folder))}
      >
        {verb} <Visible text={target} />
      </button>
    );
  }
  // Shown for failed and refused calls only. A timeout has its own fixed words instead.
  const error = part.state?.error;
  const isCode = toolCategory(part.tool) === "command";
  return (
    <span className="line-clamp-4 min-w-0 whitespace-pre-line [overflow-wrap:anywhere]">
      {verb} {isCode ? <code className="text-small">{target}</code> : <Visible text={target} />}
      {outcome === "timedOut" && <span className="text-bad"> — timed out</span>}
      {(outcome === "failed" || outcome === "refused") && error && (
        <span className={outcome === "refused" ? "text-ink-faint" : "text-bad"}>
          {" "}
          — {outcome === "refused" ? whyNotRun(error) : toolCallErrorText(error)}
        </span>
      )}
    </span>
  );
}
