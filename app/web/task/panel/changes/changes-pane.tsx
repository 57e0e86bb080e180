/*
 * Loads one task's changes through `useTaskChanges` and splits them into open changes, files that
 * an undo kept, and files that a program changed later. The open rows drive the rest: their number
 * goes to `onCount`, a requested file is looked up among them, and whether any are left decides if
 * the header or the newest decision in the undo history shows the status and can take the focus.
 * `changes` is handed on to the child components, so their buttons share one `busy` state. While
 * the task is working, the buttons to accept, undo or revert are left out.
 */
import { Link } from "@tanstack/react-router";
import { type RefObject, useEffect, useMemo, useRef, useState } from "react";
import { pluralize } from "../../../../common/pluralize.ts";
import { Button, GitBranch, IconButton, LongList, Notice, RefreshCw, SquareTerminal } from "../../../ui/index.ts";
import { changedFileKey, type EditedFile } from "../../edited-files.ts";
import type { Asked } from "../panel-tabs.ts";
import { BackgroundProcesses } from "./background-processes.tsx";
import { type ChangeRow, engineRows, trackedRows } from "./change-rows.ts";
import { ChangedFile } from "./changed-file.tsx";
import { Failures } from "./failures.tsx";
import { ignoreDoubleClick } from "./ignore-double-click.ts";
import { FileReview, ReviewAll } from "./review-buttons.tsx";
import { KeptFile, KeptFiles, Line, UndoHistory } from "./undo-history.tsx";
import { useNextFile } from "./use-next-file.ts";
import { useTaskChanges } from "./use-task-changes.ts";

/** Maximum number of file names in a notice. */
const MAX_NAMED = 8;

const NOTHING = { decisions: [], lost: [], branch: undefined, committed: false };

export type ChangesPaneProps = {
  sessionId: string;
  folder: string;
  /** The list is loaded again when `refreshKey` or `revision` changes. */
  refreshKey: number;
  revision: number;
  /**
   * While true, the list can still be read, but not decided on, and `fromTurn` takes part in
   * building the rows.
   */
  working: boolean;
  /** Edits reported by the task's tool calls. */
  fromTools: readonly EditedFile[];
  /** Edits since the person's last message. The person may have already reviewed older edits. */
  fromTurn: readonly EditedFile[];
  workedOnServer: boolean;
  /** Undefined until the Git status of the folder is known. */
  gitRepo?: boolean;
  /** The file to expand and highlight. */
  focusChange: Asked<{ path: string }>;
  /**
   * Gets the number of open changes, without kept and later files. Not called before a list has
   * loaded.
   */
  onCount: (rows: number) => void;
  /** Called after at least one file was restored. */
  onFilesChanged: () => void;
  /**
   * Also called for a requested file that isn't among the open changes.
   */
  onOpenFile: (path: string) => void;
};

/** The Changes tab: files that the task changed in its folder, with buttons to accept or undo the changes. */
export function ChangesPane(props: ChangesPaneProps) {
  const { sessionId, folder, working, fromTools, fromTurn, onCount, focusChange, onOpenFile } = props;
  // The space keeps the two numbers apart: 1 and 12 give "1 12", 11 and 2 give "11 2", but without
  // it both would be "112" and the change would go unnoticed.
  const version = `${props.refreshKey} ${props.revision}`;
  const changes = useTaskChanges({ sessionId, folder }, version, props.onFilesChanged);
  const { listed, error, failures } = changes;
  // These fields are read only from a "shell" list. Before the first load and for an "engine"
  // list, the empty defaults keep the notices about lost files, branch and commit away.
  const { decisions, lost, branch, committed } = listed?.from === "shell" ? listed : NOTHING;
  // `rows` are the changes still to decide, `own` also has the kept files, and `later` has the
  // rest. Of 5 tracked files with 1 kept and 1 later, `own` gets 4, `rows` 3 and `later` 1. Until
  // a list has loaded, `rows` is null and not empty, so "not known yet" can be told from "no
  // changes".
  const [rows, own, later] = useMemo(() => {
    if (!listed) return [null, [], []];
    if (listed.from === "engine") {
      const reported = engineRows(listed.diff, fromTools, folder);
      return [reported, reported, []];
    }
    // Once the task is idle, the rows are built from the tracked changes alone.
    const all = trackedRows(listed.changes, working ? fromTurn : [], folder);
    // Needs both flags. A shared file without `whileRunning` stays in `own`, where it can be
    // reviewed.
    const isLater = ({ shared, whileRunning }: ChangeRow) => Boolean(shared && whileRunning);
    const own = all.filter((row) => !isLater(row));
    return [own.filter((row) => !row.kept), own, all.filter(isLater)];
  }, [listed, fromTools, fromTurn, working, folder]);
  // Files that an undo left unchanged keep their place among the open changes: below hundreds of files they would be missed.
  // Without open changes, they are shown in the undo history.
  const [inPlace, below] = rows?.length ? [own, []] : [[], own];
  // Remembers, as long as the component is mounted, that there once were rows. An empty list then
  // reads "Nothing left to review." and not "No changes yet." A ref is enough, because the new
  // `rows` already cause the render that reads it.
  const hadRows = useRef(false);
  hadRows.current ||= rows !== null && rows.length > 0;
  const reviewed = hadRows.current || fromTools.length > 0;
  // Skips null, or a list that is still loading would be reported as 0 changes.
  useEffect(() => {
    if (rows) onCount(rows.length);
  }, [rows, onCount]);

  // Holds paths and not row objects, so a file stays expanded when a refresh builds new rows.
  const [open, setOpen] = useState<ReadonlySet<string>>(new Set());
  // Builds a new Set each time, because React ignores a state update with the same object.
  const toggle = (path: string) => setOpen((paths) => new Set(paths.has(path) ? without(paths, path) : [...paths, path]));
  const marked = useFocusedChange(rows, folder, focusChange, {
    // Only adds the path. `toggle` would collapse a file that the person had already expanded.
    unfold: (path) => setOpen((paths) => new Set([...paths, path])),
    onMissing: onOpenFile,
  });
  const [showsLater, showLater] = useState(false);
  // Searches `inPlace` and not `rows`, because kept files in between shift the positions. A file
  // at index 40 gives the list a `least` of 41; without a mark it is -1 + 1 = 0.
  const markedAt = marked ? inPlace.findIndex(({ path }) => path === marked.path) : -1;
  const next = useNextFile(changes.busy);

  const dismiss = (
    <Button
      size="small"
      onClick={() => {
        // The button stands in the notice that is drawn only while there are failures, so it
        // disappears together with them, even if it has the focus.
        changes.dismissFailures();
        next.goOn();
      }}
    >
      Dismiss
    </Button>
  );
  // One managed row is enough. Before the list has loaded this is undefined, which hides the
  // buttons as well.
  const canReview = !working && rows?.some(({ managed }) => managed);
  const fileOf = (row: ChangeRow) => (
    <ChangedFile
      key={row.path}
      row={row}
      open={open.has(row.path)}
      onToggle={() => toggle(row.path)}
      marked={marked?.path === row.path ? marked.nonce : null}
      onOpenFile={() => onOpenFile(row.path)}
    >
      {!working && row.managed && <FileReview row={row} changes={changes} />}
    </ChangedFile>
  );
  const keptFileOf = (row: ChangeRow) => <KeptFile key={row.path} row={row} changes={changes} canDecide={!working} />;
  // The newest decision then replaces the header and takes over `next.summary`, so the ref has one
  // target at a time. Null `rows` don't count as empty: the header stays during the first load.
  const isDecided = rows?.length === 0 && decisions.length > 0;
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: it only notes where the keyboard is
    <div className="flex h-full flex-col" onFocus={next.onFocus}>
      {!isDecided && (
        <header className="flex min-h-10 flex-none flex-wrap items-center gap-x-1 border-b border-line py-1 pr-2.5 pl-4">
          <span
            ref={next.summary as RefObject<HTMLSpanElement | null>}
            tabIndex={-1}
            className="min-w-42 flex-1 text-ink-soft"
            role="status"
          >
            {(rows || !error) && summaryOf(rows, { reviewed, workedOnServer: props.workedOnServer })}
          </span>
          {/* On a narrow panel, the buttons with text wrap to the second line. */}
          <IconButton
            label="Refresh"
            aria-label="Refresh changes"
            size="small"
            className="@min-[440px]:order-last"
            onClick={changes.refresh}
          >
            <RefreshCw />
          </IconButton>
          {canReview && <ReviewAll changes={changes} />}
        </header>
      )}
      <div className="ui-scroll flex-1">
        <div className="flex flex-col gap-2 p-3 empty:hidden">
          {error && <Notice tone="bad">{error}</Notice>}
          {props.workedOnServer && (
            <Notice
              action={
                <Button size="small" asChild>
                  <Link to="/servers">Open Servers</Link>
                </Button>
              }
            >
              This task also worked on a server. What it did there stands under Servers, where changed files can be put back.
            </Notice>
          )}
          {failures.length > 0 && (
            <Notice tone="bad" action={dismiss}>
              <Failures files={failures} />
            </Notice>
          )}
          {listed?.from === "engine" && !listed.diff.length && fromTools.length > 0 && (
            <Notice>
              {props.gitRepo
                ? "The files this task edited. Git was started after these edits, so only the edits the task reported are listed."
                : "The files this task edited. This folder is not a Git repository, so only edits the task reported are listed; start one from the Git menu to track every change."}
            </Notice>
          )}
          {lost.length > 0 && (
            <Notice
              action={
                rows?.length === 0 &&
                !working && (
                  <Button size="small" disabled={changes.busy} onClick={ignoreDoubleClick(() => changes.keep(null))}>
                    Dismiss
                  </Button>
                )
              }
            >
              {pluralize(lost.length, "other file")} changed that can't be put back: {namesOf(lost.map((path) => ({ path })))}
            </Notice>
          )}
          {listed?.from === "shell" && listed.unsaved && (
            <Notice tone="bad">
              Velmo can't save what these files were before. Undo what you don't want before you close Velmo.
            </Notice>
          )}
          {listed?.from === "shell" && listed.truncated && (
            <Notice>
              This folder has more files than can be watched at once, so changes are listed for the files that were read. Changes
              to all others can't be undone.
            </Notice>
          )}
        </div>
        {!working && <BackgroundProcesses sessionId={sessionId} version={version} />}
        {branch && (
          <Line icon={<GitBranch />}>
            This task also switched Git’s branch from <b className="font-medium">{branch.from}</b> to{" "}
            <b className="font-medium">{branch.to}</b>. An undo leaves the branch.
          </Line>
        )}
        {committed && <Line icon={<GitBranch />}>This task also committed its work to Git. An undo leaves the commit.</Line>}
        {!working && <KeptFiles rows={own} changes={changes} />}
        <LongList items={inPlace} search="" least={markedAt + 1}>
          {(drawn) => (
            <ul ref={next.list}>{drawn.map((row) => (row.kept ? <li key={row.path}>{keptFileOf(row)}</li> : fileOf(row)))}</ul>
          )}
        </LongList>
        {later.length > 0 && (
          <Line
            icon={<SquareTerminal />}
            action={
              <Button variant="quiet" size="small" aria-expanded={showsLater} onClick={() => showLater(!showsLater)}>
                {showsLater ? "Hide" : "Show"}
              </Button>
            }
          >
            {pluralize(later.length, "file")} changed later, while a program of this task still ran. An undo leaves{" "}
            {later.length === 1 ? "it" : "them"}.
          </Line>
        )}
        {showsLater && (
          <LongList items={later} search="">
            {(drawn) => <ul>{drawn.map(fileOf)}</ul>}
          </LongList>
        )}
        <UndoHistory decisions={decisions} changes={changes} canDecide={!working} head={isDecided ? next.summary : undefined}>
          {below.map(keptFileOf)}
        </UndoHistory>
      </div>
    </div>
  );
}

/**
 * Exactly 8 files are joined without an ellipsis; of 10 files, the first 8 are named, followed by
 * " …".
 */
const namesOf = (named: readonly { path: string }[]) =>
  named
    .slice(0, MAX_NAMED)
    .map(({ path }) => path)
    .join(", ") + (named.length > MAX_NAMED ? " …" : "");
const without = (paths: ReadonlySet<string>, path: string) => [...paths].filter((other) => other !== path);

/** `reviewed`: there were changes, and the person has accepted or undone all of them. */
function summaryOf(
  rows: readonly ChangeRow[] | null,
  { reviewed, workedOnServer }: { reviewed: boolean; workedOnServer: boolean },
): string {
  // If the first load fails, the caller leaves this text out, so it doesn't stand next to the
  // error.
  if (!rows) return "Reading changes…";
  if (rows.length > 0) return `${pluralize(rows.length, "file")} changed by this task`;
  // Comes before the server text: once there was something to review, that it is done matters more
  // than where the task worked.
  if (reviewed) return "Nothing left to review.";
  return workedOnServer ? "No changes in this folder." : "No changes yet.";
}

/**
 * Expands and highlights the requested file after the list has loaded. Handles each request once. Calls `onMissing` if the file has no
 * change.
 */
function useFocusedChange(
  rows: readonly ChangeRow[] | null,
  folder: string,
  request: ChangesPaneProps["focusChange"],
  { unfold, onMissing }: { unfold: (path: string) => void; onMissing: (path: string) => void },
): ChangesPaneProps["focusChange"] {
  const [marked, setMarked] = useState<ChangesPaneProps["focusChange"]>(null);
  // A ref, because noting a request as handled needs no render.
  const used = useRef<number | null>(null);
  useEffect(() => {
    // A request that arrives before the list isn't marked as used, so it is handled once `rows` is
    // set. The pane passes a new `unfold` on each render, which runs this effect again; without
    // the nonce check, a file that the person has collapsed would expand again.
    if (!rows || !request || request.nonce === used.current) return;
    const key = changedFileKey(request.path, folder);
    const row = rows.find(({ path }) => changedFileKey(path, folder) === key);
    // Set before the result of the search matters, so a request without a match is used up, too,
    // and a refresh doesn't call `onMissing` again.
    used.current = request.nonce;
    // Kept and later files aren't in `rows`, so a request for one of them also ends here. An
    // earlier mark stays.
    if (!row) return onMissing(request.path);
    unfold(row.path);
    // Takes the path from the row, because the pane compares the mark with `row.path`. The new
    // nonce lets a second request for the same file reach the row as a changed prop.
    setMarked({ path: row.path, nonce: request.nonce });
  }, [rows, request, folder, unfold, onMissing]);
  return marked;
}
