/*
 * Picks the card for an activity entry by its `kind`. Commands and files go to components of their
 * own, which also receive the callbacks; the other kinds are put together here from ActivityCard,
 * with an icon, a tone, a title and a time or duration. An unknown kind renders nothing, so one
 * odd entry can't break the list.
 */
import { memo, type ReactNode } from "react";
import type { ActivityEntry, ConnectionEntry, MilestoneEntry, OutputPiece, PermissionEntry } from "../../../../bridge/records.ts";
import {
  CircleCheck,
  CircleX,
  GitBranch,
  ListChecks,
  Search,
  Server,
  ShieldCheck,
  TriangleAlert,
  Wrench,
} from "../../../ui/index.ts";
import { ActivityCard } from "./activity-card.tsx";
import { answerText, entryTime, formatDuration, questionText, toolTitle, turnSummaryText } from "./activity-labels.ts";
import { CommandActivityCard } from "./command-card.tsx";
import { FileActivityCard } from "./file-card.tsx";

/**
 * The parent decides what opening means; the cards only report which path or entry was clicked.
 */
export type EntryActions = {
  /** `changed`: the task created or edited the file. False if it only read the file. */
  onOpenFile: (path: string, changed: boolean) => void;
  /** Shows the full output of a command, by entry id. */
  onOpenOutput: (entryId: string) => void;
};

const Strong = ({ children }: { children: ReactNode }) => <strong className="font-medium text-ink">{children}</strong>;
const Code = ({ children }: { children: ReactNode }) => <code className="text-small text-ink">{children}</code>;
/**
 * One shared array, so that a card without output gets the same reference on each render. A new
 * `[]` each time would make the memoized tail in CommandActivityCard run again.
 */
const NO_OUTPUT: readonly OutputPiece[] = [];

/** Card of an activity entry. */
export const ActivityEntryCard = memo(function ActivityEntryCard({
  entry,
  output = NO_OUTPUT,
  folder,
  onOpenFile,
  onOpenOutput,
}: { entry: ActivityEntry; output?: readonly OutputPiece[]; folder: string } & EntryActions) {
  const time = entryTime(entry.at);
  // Each case narrows `entry` to its own type, which is what lets the special cards take it
  // without a cast.
  switch (entry.kind) {
    case "command":
      return <CommandActivityCard entry={entry} output={output} onOpenOutput={onOpenOutput} />;
    case "file":
      return <FileActivityCard entry={entry} folder={folder} onOpenFile={onOpenFile} />;
    case "connection":
      return <ConnectionCard entry={entry} time={time} />;
    // The label is what was searched for and is set as code; without one, the name of the tool
    // takes its place.
    case "search":
      return (
        <ActivityCard
          Icon={Search}
          tone={entry.status === "failed" ? "bad" : "muted"}
          meta={time}
          title={<>Searched {entry.label ? <Code>{entry.label}</Code> : entry.tool}</>}
        />
      );
    // The duration replaces the word "running" once the status changes. The title is a plain
    // string here, so an error is appended to it after a dash.
    case "tool": {
      const running = entry.status === "running";
      return (
        <ActivityCard
          Icon={Wrench}
          busy={running}
          tone={entry.status === "failed" ? "bad" : "muted"}
          meta={running ? "running" : formatDuration(entry.durationMs)}
          title={toolTitle(entry) + (entry.error ? ` — ${entry.error}` : "")}
        />
      );
    }
    // An entry without a session id gets a prefix, so that it isn't taken for an error of this
    // task.
    case "error":
      return (
        <ActivityCard
          Icon={TriangleAlert}
          tone="bad"
          meta={time}
          title={(entry.sessionId ? "" : "Velmo Code (not from this task): ") + entry.message}
        />
      );
    case "permission":
      return <ActivityCard Icon={ShieldCheck} meta={time} title={<PermissionTitle entry={entry} />} />;
    case "milestone":
      return <MilestoneCard entry={entry} time={time} />;
    default:
      // A newer shell may send unknown kinds of entries.
      return null;
  }
});

function ConnectionCard({ entry, time }: { entry: ConnectionEntry; time: string }) {
  const { target, status, name, detail } = entry;
  const failed = status === "failed";
  // For "ssh" only "failed" changes the words, and for other targets only "connected" does. A
  // failed ssh entry named "web1" reads "Could not connect to web1", while a failed repository
  // reads "Repository, " and its name, with the bad tone and the detail telling the rest.
  const what =
    target === "ssh"
      ? failed
        ? "Could not connect to "
        : "Connected to "
      : status === "connected"
        ? "Repository "
        : "Repository, ";
  return (
    <ActivityCard
      Icon={target === "ssh" ? Server : GitBranch}
      tone={failed ? "bad" : "ok"}
      meta={time}
      title={
        <>
          {what}
          <Strong>{name}</Strong>
          {detail && ` · ${detail}`}
        </>
      }
    />
  );
}

function PermissionTitle({ entry }: { entry: PermissionEntry }) {
  // Both helpers return a pair: the sentence, and the subject that is set as code if there is one.
  // Any state other than "replied" is shown as a question.
  const [words, about] = entry.state === "replied" ? answerText(entry) : questionText(entry);
  return (
    <>
      {words} {about && <Code>{about}</Code>}
    </>
  );
}

function MilestoneCard({ entry, time }: { entry: MilestoneEntry; time: string }) {
  const done = entry.state === "completed";
  // Failure is checked before completion below, so a milestone that is completed with the outcome
  // "failed" gets the cross and the bad tone, not the check mark.
  const failed = entry.outcome === "failed";
  // Only an unfinished milestone with `turn` set is shown as busy. The corner shows the duration,
  // or the time of the entry if the duration formats to an empty text.
  return (
    <ActivityCard
      Icon={failed ? CircleX : done ? CircleCheck : ListChecks}
      busy={!done && entry.turn}
      tone={failed ? "bad" : done ? "ok" : "muted"}
      meta={formatDuration(entry.durationMs) || time}
      title={
        <>
          <Strong>{entry.text}</Strong>
          {entry.summary && ` · ${turnSummaryText(entry.summary)}`}
        </>
      }
    />
  );
}
