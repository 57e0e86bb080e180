import { useState } from "react";
import type { RejectedChange } from "../../../../bridge/records.ts";
import { Button, Checkbox, Notice } from "../../../ui/index.ts";
import type { TaskChanges } from "./use-task-changes.ts";

/** What "all" did not undo, since it may be somebody else's work: the person chooses. */
export function LeftOut({ files, changes }: { files: readonly RejectedChange[]; changes: TaskChanges }) {
  const paths = files.map(({ path }) => path);
  const [kept, setKept] = useState<ReadonlySet<string>>(
    () => new Set(files.filter(({ unfollowed }) => unfollowed).map(({ path }) => path)),
  );
  const isOne = paths.length === 1;
  const chosen = isOne ? paths : paths.filter((path) => !kept.has(path));
  function choose(path: string, isChosen: boolean) {
    const others = [...kept].filter((other) => other !== path);
    setKept(new Set(isChosen ? others : [...others, path]));
  }
  return (
    <Notice>
      {isOne
        ? "This file changed while something else was at work here, so it was left as it is:"
        : `${paths.length} files changed while something else was at work here, so they were left as they are. Tick what isn’t yours:`}
      <ul className="ui-scroll my-1.5 max-h-44">
        {paths.map((path) => (
          <li key={path} className="flex wrap-anywhere">
            {isOne ? (
              path
            ) : (
              <Checkbox label={path} checked={!kept.has(path)} onCheckedChange={(isChosen) => choose(path, isChosen)} />
            )}
          </li>
        ))}
      </ul>
      <Button size="small" disabled={changes.busy || chosen.length === 0} onClick={() => void changes.putBackShared(chosen)}>
        Undo {isOne ? "it" : chosen.length < paths.length ? `${chosen.length} of them` : "them"} too
      </Button>
    </Notice>
  );
}
