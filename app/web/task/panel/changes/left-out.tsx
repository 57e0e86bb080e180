/*
 * Lists the files that were left alone and passes the chosen paths to `changes.putBackShared`. A
 * single file counts as chosen without a tick; with more files, nothing is ticked at first, and
 * the button stays disabled until something is.
 */
import { useState } from "react";
import type { RejectedChange } from "../../../../bridge/records.ts";
import { Button, Checkbox, Notice } from "../../../ui/index.ts";
import { firstPress } from "./first-press.ts";
import type { TaskChanges } from "./use-task-changes.ts";

/** What "all" did not undo, since it may be somebody else's work: the person chooses. */
export function LeftOut({ files, changes }: { files: readonly RejectedChange[]; changes: TaskChanges }) {
  const paths = files.map(({ path }) => path);
  const [ticked, setTicked] = useState<readonly string[]>([]);
  const isOne = paths.length === 1;
  // Filters the current paths by the ticks, so a ticked path that has since left `files` isn't
  // undone.
  const chosen = isOne ? paths : paths.filter((path) => ticked.includes(path));
  // Of 5 files, 2 ticks give "Undo 2 of them too", while 5 ticks or none give "Undo them too".
  const isAll = chosen.length === paths.length;
  // Takes the path out before adding it, so it can't be in the list twice.
  const choose = (path: string, isChosen: boolean) =>
    setTicked([...ticked.filter((other) => other !== path), ...(isChosen ? [path] : [])]);
  return (
    <Notice>
      {isOne
        ? "This file may be somebody else’s work, so it was left as it is:"
        : `${paths.length} files may be somebody else’s work, so they were left as they are. Tick what this task did:`}
      <ul className="ui-scroll my-1.5 max-h-44">
        {!isOne && (
          <li>
            <Checkbox label="All of them" checked={isAll} onCheckedChange={(isChosen) => setTicked(isChosen ? paths : [])} />
          </li>
        )}
        {paths.map((path) => (
          <li key={path} className="flex wrap-anywhere">
            {isOne ? (
              path
            ) : (
              <Checkbox label={path} checked={ticked.includes(path)} onCheckedChange={(isChosen) => choose(path, isChosen)} />
            )}
          </li>
        ))}
      </ul>
      <Button
        size="small"
        disabled={changes.busy || chosen.length === 0}
        onClick={firstPress(() => changes.putBackShared(chosen))}
      >
        Undo {isOne ? "it" : isAll || !chosen.length ? "them" : `${chosen.length} of them`} too
      </Button>
    </Notice>
  );
}
