/*
 * Draws the buttons that accept or undo one file or all files, and hands the work to `changes`.
 * Accepting takes one click, undoing takes two. Which undo button waits for its second click is
 * asked from `changes` by path, with null for all files, so `PutBackButton` has no state of its
 * own. All of these buttons are disabled while `changes.busy` is set.
 */
import type { ReactNode } from "react";
import { baseName } from "../../../engine/paths.ts";
import { announce, Button, Check, type Icon, Undo2 } from "../../../ui/index.ts";
import type { ChangeRow } from "./change-rows.ts";
import { ignoreDoubleClick } from "./ignore-double-click.ts";
import type { TaskChanges } from "./use-task-changes.ts";

/** Buttons to accept or undo all changes. */
export function ReviewAll({ changes }: { changes: TaskChanges }) {
  return (
    <div className="ml-auto flex">
      <Button variant="quiet" size="small" disabled={changes.busy} onClick={ignoreDoubleClick(() => changes.keep(null))}>
        Accept all
      </Button>
      <PutBackButton changes={changes} path={null} question="Undo all?" className="min-w-32">
        Undo all changes
      </PutBackButton>
    </div>
  );
}

const BROUGHT = "Git brought changes of others into this file: an undo takes those out, too";
const WHILE_RUNNING = "It changed after the task’s work, while a program that this had left still ran";

/** Buttons to accept or undo the change of one file. */
export function FileReview({
  row: { path, edited, editedBy = "You", shared, whileRunning, brought },
  changes,
}: {
  /**
   * Without `editedBy`, the name "You" is assumed, and the badge compares with that word to choose
   * between "maybe yours" and "maybe another task’s".
   */
  row: ChangeRow;
  changes: TaskChanges;
}) {
  // `brought` wins over `whileRunning`, and either one replaces the titles of both badges. If
  // neither is set, this is falsy and the titles name `editedBy`.
  const why = brought ? BROUGHT : whileRunning && WHILE_RUNNING;
  return (
    <div className="ml-auto flex items-center">
      {shared && (
        <span
          className="px-1 text-small text-ink-soft"
          title={why || `${editedBy} may have saved it while a command of this task ran`}
        >
          {brought ? "also from others" : editedBy === "You" ? "maybe yours" : "maybe another task’s"}
        </span>
      )}
      {edited && (
        <span className="px-1 text-small text-warn" title={why || `${editedBy} changed this file after the task wrote it`}>
          edited since
        </span>
      )}
      <Button
        variant="quiet"
        size="small"
        disabled={changes.busy}
        aria-label={`Accept ${path}`}
        title={`Accept ${path}`}
        onClick={ignoreDoubleClick(() => changes.keep(path))}
      >
        <ShortText Icon={Check}>Accept</ShortText>
      </Button>
      <PutBackButton
        changes={changes}
        path={path}
        question={shared ? `Reject ${baseName(path)}?` : "Reject?"}
        label={`Reject ${path}`}
        className="@min-[440px]:min-w-18"
      >
        <ShortText Icon={Undo2}>Reject</ShortText>
      </PutBackButton>
    </div>
  );
}

/** Shows only an icon on a narrow panel, to leave space for the file name. */
const ShortText = ({ Icon, children }: { Icon: Icon; children: string }) => (
  <>
    <Icon className="@min-[440px]:hidden" />
    <span className="hidden @min-[440px]:inline">{children}</span>
  </>
);

/** The first click asks for confirmation, also by screen reader; the second click undoes. Give it a width that fits both labels. */
function PutBackButton({
  changes,
  path,
  question,
  label,
  className,
  children,
}: {
  changes: TaskChanges;
  /** Null for all files. */
  path: string | null;
  /**
   * Replaces the button's text while it is armed. It may be just "Reject?", so the announcement
   * for a single file names the full path instead.
   */
  question: string;
  /**
   * As `aria-label`, it hides the change of the visible text from screen readers, which is why the
   * question is also announced.
   */
  label?: string;
  className: string;
  children: ReactNode;
}) {
  const armed = changes.isArmed(path);
  return (
    <Button
      variant={armed ? "danger" : "quiet"}
      size="small"
      className={className}
      disabled={changes.busy}
      aria-label={label}
      title={label}
      onClick={ignoreDoubleClick(() => {
        // `armed` comes from the last render, so only the click that asks is announced. `putBack`
        // runs on both clicks, because the first one arms the button through it.
        if (!armed) announce(`${path === null ? question : `Reject ${path}?`} Press again to do it.`);
        changes.putBack(path);
      })}
    >
      {armed ? question : children}
    </Button>
  );
}
