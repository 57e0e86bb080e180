/*
 * Shows past decisions, the files that an undo kept, and the one-line notice that the pane uses,
 * too. `UndoHistory` finds the newest decision of each kind, and `Decision` derives from it
 * whether the whole decision can be reverted or just single files. The decisions must arrive
 * newest first, because their position alone tells which is the latest. Clicks call `changes`, and
 * the result comes back through new props; the state kept here is only about what is expanded.
 */
import { Fragment, type ReactNode, type RefObject, useState } from "react";
import type { ChangeDecision } from "../../../../bridge/records.ts";
import { pluralize } from "../../../../common/pluralize.ts";
import { Button, ChevronRight, GitBranch, LongList, User } from "../../../ui/index.ts";
import type { ChangeRow } from "./change-rows.ts";
import { ignoreDoubleClick } from "./ignore-double-click.ts";
import type { TaskChanges } from "./use-task-changes.ts";

/** Maximum numbers of files per decision and of decisions shown at first, so that the content below stays in view. */
const MAX_FILES = 8;
const MAX_DECISIONS = 6;

/**
 * Tells what became of the file, so an undo reverses the status: an added file was "Removed", a
 * deleted one "Restored".
 */
const LABELS = {
  accepted: { added: "Added", modified: "Changed", deleted: "Deleted" },
  undone: { added: "Removed", modified: "As before", deleted: "Restored" },
};
const WORDS = { accepted: "accepted", undone: "put back" };

type Props = {
  decisions: readonly ChangeDecision[];
  changes: TaskChanges;
  canDecide: boolean;
  /** Set if no other changes are left to review. The latest decision is then expanded, and gets the keyboard focus through this ref. */
  head: RefObject<HTMLElement | null> | undefined;
  /** Files that the latest undo left unchanged. */
  children: ReactNode;
};

/** What the person accepted and undid, latest first, with buttons to revert each decision. */
export function UndoHistory({ decisions, changes, canDecide, head, children }: Props) {
  const [isWhole, showWhole] = useState(false);
  // `find` stops at the first match, which is the latest because of the order. Searches all
  // decisions, not only those shown, so the result doesn't change when the list is expanded.
  const latest = { accepted: decisions.find(isOf("accepted")), undone: decisions.find(isOf("undone")) };
  const shown = isWhole ? decisions : decisions.slice(0, MAX_DECISIONS);
  // If nothing was undone, the kept files have no decision to follow and come first.
  return (
    <>
      {!latest.undone && children}
      {shown.map((decision, at) => (
        <Fragment key={`${decision.kind} ${decision.at}`}>
          <Decision
            decision={decision}
            head={at === 0 ? head : undefined}
            changes={changes}
            wayBack={canDecide && latest[decision.kind] === decision}
            canDecide={canDecide}
          />
          {decision === latest.undone && children}
        </Fragment>
      ))}
      {shown.length < decisions.length && (
        <Button variant="quiet" size="small" className="m-2" onClick={() => showWhole(true)}>
          Show {decisions.length - shown.length} earlier
        </Button>
      )}
    </>
  );
}
const isOf =
  (kind: ChangeDecision["kind"]) =>
  (decision: ChangeDecision): boolean =>
    decision.kind === kind;

type DecisionProps = {
  decision: ChangeDecision;
  head: Props["head"];
  /** One click can revert the whole decision. */
  wayBack: boolean;
  changes: TaskChanges;
  canDecide: boolean;
};
function Decision({ decision: { kind, files }, head, wayBack, changes, canDecide }: DecisionProps) {
  // Null until the person clicks. Up to then `isNewest` decides, so the decision collapses by
  // itself when a newer one takes its place; after a click, the person's choice wins.
  const [isChosenOpen, setOpen] = useState<boolean | null>(null);
  const [isWhole, showWhole] = useState(false);
  // `head` has two jobs: it is the ref to attach, and its presence marks the first decision when
  // nothing is left to review.
  const isNewest = head !== undefined;
  // Set if there is exactly one file. The decision is then a plain line that names it, with
  // nothing to expand.
  const [only] = files.length === 1 ? files : [];
  const isOpen = !only && (isChosenOpen ?? isNewest);
  // Single files can be reverted only in an undo. An accepted decision is taken back as a whole,
  // and only the latest one.
  const canBringBack = canDecide && kind === "undone";
  const isSaved = (savedBetween = false) => savedBetween && kind === "undone";
  // Null brings back the whole latest undo. The button of an older undo is drawn only if it has a
  // single file, so `only` is set whenever its path is read here.
  const takeBack = () => (kind === "accepted" ? changes.takeBack() : changes.bringBack(wayBack ? null : only!.path));
  // Of 20 files, 8 are shown at first, and a button offers the other 12.
  const shown = isWhole ? files : files.slice(0, MAX_FILES);
  return (
    <section className="border-b border-line">
      <div className="flex min-h-12 items-center gap-2 pr-2.5 pl-4">
        {only ? (
          <p
            ref={head as RefObject<HTMLParagraphElement | null>}
            tabIndex={-1}
            className="min-w-0 flex-1 truncate pl-5.5"
            title={only.path}
            role={isNewest ? "status" : undefined}
          >
            <Path path={only.path} />: {WORDS[kind]}.
          </p>
        ) : (
          <button
            ref={head as RefObject<HTMLButtonElement | null>}
            type="button"
            className="flex h-12 min-w-0 flex-1 items-center gap-2 text-left font-medium -outline-offset-2"
            aria-expanded={isOpen}
            onClick={() => setOpen(!isOpen)}
          >
            <ChevronRight className={`size-3.5! text-ink-faint transition-transform ${isOpen ? "rotate-90" : ""}`} />
            <span role={isNewest ? "status" : undefined}>
              {pluralize(files.length, "file")} {WORDS[kind]}
            </span>
          </button>
        )}
        {(wayBack || (only && canBringBack)) && (
          <Button
            variant={isNewest ? "secondary" : "quiet"}
            size="small"
            disabled={changes.busy}
            aria-label={only && `${kind === "accepted" ? "Take back" : "Bring back"} ${only.path}`}
            onClick={ignoreDoubleClick(takeBack)}
          >
            {kind === "accepted" ? "Take back" : only ? "Bring back" : "Bring all back"}
          </Button>
        )}
      </div>
      {isOpen && (
        <div className="pb-2">
          <LongList items={shown} search="">
            {(drawn) => (
              <ul>
                {drawn.map(({ path, status, savedBetween, moreInTrash }) => (
                  <li key={path} className="flex h-8.25 items-center gap-3 pr-2.5 pl-9.5">
                    <span className="min-w-0 flex-1 truncate" title={path}>
                      <Path path={path} />
                    </span>
                    <span
                      className="text-small text-ink-soft"
                      title={
                        isSaved(savedBetween)
                          ? "It may still hold some of what the task did before that"
                          : moreInTrash
                            ? "A text that it held while the task worked is in the trash, and may be yours"
                            : undefined
                      }
                    >
                      {isSaved(savedBetween) ? "As it was in between" : LABELS[kind][status]}
                      {moreInTrash && kind === "undone" && " · more in the trash"}
                    </span>
                    {canBringBack && (
                      <Button
                        variant="quiet"
                        size="small"
                        disabled={changes.busy}
                        aria-label={`Bring back ${path}`}
                        onClick={ignoreDoubleClick(() => {
                          // Keeps the list expanded, because the person probably wants to restore more of its files.
                          setOpen(true);
                          // Sends just this path, so the other files of the decision stay undone.
                          void changes.bringBack(path);
                        })}
                      >
                        Bring back
                      </Button>
                    )}
                  </li>
                ))}
              </ul>
            )}
          </LongList>
          {shown.length < files.length && (
            <Button variant="quiet" size="small" className="ml-7" onClick={() => showWhole(true)}>
              Show {pluralize(files.length - shown.length, "more file")}
            </Button>
          )}
        </div>
      )}
    </section>
  );
}

/** A file that an undo left unchanged, because it was saved since or because Git merged other authors' changes into it. */
export function KeptFile({
  row: { path, edited, editedBy, whileRunning, brought },
  changes,
  canDecide,
}: {
  row: ChangeRow;
  changes: TaskChanges;
  canDecide: boolean;
}) {
  // The first reason that applies is shown: `brought`, `editedBy`, `whileRunning`, `edited`, and
  // last the guess that the person saved the file. A file with both `editedBy` and `edited` thus
  // names who wrote it. The warning about what an undo takes out always applies to `brought`; for
  // an edit it is left out if `whileRunning` is set. In the name, a leading T or A becomes
  // lowercase, because it stands in the middle of a sentence.
  return (
    <Line
      icon={brought ? <GitBranch /> : <User />}
      action={
        canDecide && (
          <Button
            variant="quiet"
            size="small"
            disabled={changes.busy}
            aria-label={`Undo it too: ${path}`}
            onClick={ignoreDoubleClick(() => changes.putBackSaved([path]))}
          >
            Undo it too
          </Button>
        )
      }
    >
      <Path path={path} />:{" "}
      {brought
        ? "kept, since Git brought changes of others into it."
        : editedBy
          ? `kept, since ${editedBy.replace(/^[TA]/, (first) => first.toLowerCase())} wrote it.`
          : whileRunning
            ? "kept, since it changed later, while a program of this task still ran."
            : edited
              ? "kept as you saved it."
              : "kept, since you may have saved it while the task worked."}{" "}
      {(brought || ((edited || editedBy) && !whileRunning)) && (
        <span className="text-ink-soft">An undo takes {brought ? "those" : editedBy ? "that" : "your own lines"} out, too.</span>
      )}
    </Line>
  );
}

/** A button to undo all files at once that an undo left unchanged, because the person may have saved them during a command. */
export function KeptFiles({ rows, changes }: { rows: readonly ChangeRow[]; changes: TaskChanges }) {
  // Takes only files that were kept on the mere guess that the person saved them. A file with a
  // known later edit, or with changes that Git brought, is left to its own button, because its
  // undo also takes out work that isn't the task's.
  const paths = rows.flatMap(({ path, kept, shared, edited, editedBy, brought }) =>
    kept && shared && !edited && !editedBy && !brought ? [path] : [],
  );
  // A single file already has the same action on its own line.
  if (paths.length < 2) return null;
  return (
    <Line
      icon={<User />}
      action={
        <Button size="small" disabled={changes.busy} onClick={ignoreDoubleClick(() => changes.putBackSaved(paths))}>
          Undo them too
        </Button>
      }
    >
      {pluralize(paths.length, "file")} kept, since they may hold your own edits.
    </Line>
  );
}

/** A notice with an optional button. */
export function Line({ icon, action, children }: { icon: ReactNode; action?: ReactNode; children: ReactNode }) {
  // `action` may also be false, as when the caller's condition fails; React then draws nothing in
  // its place.
  return (
    <div className="flex min-h-12 items-center gap-2 border-b border-line py-1.5 pr-2.5 pl-4">
      <span className="flex-none text-ink-soft *:size-3.5">{icon}</span>
      <p className="min-w-0 flex-1 wrap-anywhere">{children}</p>
      {action}
    </div>
  );
}

function Path({ path }: { path: string }) {
  // For "src/a.ts" the slash is at 3, so the name starts at 4: "src/" is drawn softer than "a.ts".
  // Without a slash, -1 + 1 = 0 makes the whole path the name.
  const start = path.lastIndexOf("/") + 1;
  return (
    <>
      <span className="text-ink-soft">{path.slice(0, start)}</span>
      <span className="font-medium">{path.slice(start)}</span>
    </>
  );
}
