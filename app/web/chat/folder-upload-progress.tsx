/*
 * Shows one folder of files as a header with a status line, a progress bar and a list of files.
 * All counts, texts and colors are derived from `files` on each render, so the only state kept
 * here is whether the list is open. Retrying and removing go to the parent as lists of file ids,
 * and the result comes back through new `files`.
 */
import { useState } from "react";
import { pluralize } from "../../common/pluralize.ts";
import {
  Button,
  ChevronDown,
  ChevronRight,
  CircleAlert,
  CircleCheck,
  Folder,
  IconButton,
  RotateCcw,
  Spinner,
  X,
} from "../ui/index.ts";

/**
 * The `id` is the list key and what the callbacks receive, so it must be unique within the folder.
 * `path` starts with the folder's name, which the list cuts off; a path without a slash is shown
 * whole. A missing `error` is shown as "Upload failed".
 */
type FolderFileState = { id: string; path: string; state: "preparing" | "ready" | "error"; error?: string };

/** Path without the name of the chosen folder. */
const pathInsideFolder = (path: string) => path.slice(path.indexOf("/") + 1);

/** Upload progress of a folder, with errors and a button to retry. */
export function FolderUploadProgress({
  name,
  files,
  words = { working: "Uploading…", done: "uploaded" },
  onRetry,
  onRemove,
}: {
  name: string;
  files: readonly FolderFileState[];
  /**
   * `done` appears only when some files failed and none is being prepared; if all are ready, the
   * status has fixed words.
   */
  words?: { working: string; done: string };
  /**
   * Gets all failed ids from the header button, which waits until no file is being prepared, or
   * one id from a row, which can be retried earlier.
   */
  onRetry: (ids: string[]) => void;
  /**
   * Gets the ids of all files, whatever their state, from the header button, or the id of one
   * failed file from its row.
   */
  onRemove: (ids: string[]) => void;
}) {
  const [open, setOpen] = useState(false);
  const count = (state: FolderFileState["state"]) => files.filter((file) => file.state === state).length;
  const [ready, working, failed] = [count("ready"), count("preparing"), count("error")];
  const total = files.length;
  const failures = failed ? ` · ${failed} failed` : "";
  // Running work comes first, then failures. With 6 ready, 3 preparing and 1 failed, it reads
  // "Uploading… 6 of 10 done · 1 failed".
  const status = working
    ? `${words.working} ${ready} of ${total} done${failures}`
    : failed
      ? `${ready} of ${total} ${words.done}${failures}`
      : `${pluralize(total, "file")} ready`;
  // Failed files don't count as progress: 2 ready of 3 gives 67, also when the third has failed.
  const percent = Math.round((ready / total) * 100);
  // Neutral color after all files are ready.
  const tone = failed ? "var(--warn)" : ready === total && "var(--line-strong)";
  // Failed files stay listed while the list is closed, so their errors and retry buttons remain
  // reachable.
  const listed = open ? files : files.filter(({ state }) => state === "error");
  const idsOf = (some: readonly FolderFileState[]) => some.map(({ id }) => id);
  return (
    <fieldset aria-label={`Folder ${name}`} className="composer-folder">
      <div className="flex items-center gap-2">
        <IconButton label={open ? "Hide files" : "Show files"} size="small" aria-expanded={open} onClick={() => setOpen(!open)}>
          {open ? <ChevronDown /> : <ChevronRight />}
        </IconButton>
        <Folder className="text-ink-soft" />
        <strong className="min-w-0 truncate font-medium">{name}</strong>
        <span role="status" className={`min-w-0 flex-1 truncate text-small ${failed && !working ? "text-bad" : "text-ink-soft"}`}>
          {status}
        </span>
        {failed > 0 && !working && (
          <Button size="small" onClick={() => onRetry(idsOf(files.filter(({ state }) => state === "error")))}>
            Retry failed
          </Button>
        )}
        <IconButton label={`Remove folder ${name}`} size="small" onClick={() => onRemove(idsOf(files))}>
          <X />
        </IconButton>
      </div>
      <div
        className="ui-progress"
        role="progressbar"
        aria-label={`${name} upload progress`}
        aria-valuemin={0}
        aria-valuemax={total}
        aria-valuenow={ready}
      >
        <div style={{ width: `${percent}%`, ...(tone && { background: tone }) }} />
      </div>
      {listed.length > 0 && (
        <ul className="max-h-40 overflow-auto">
          {listed.map(({ id, path, state, error }) => (
            <li key={id} className="flex min-h-7 items-center gap-2 text-small">
              {state === "ready" ? (
                <CircleCheck className="size-3.5 text-good" />
              ) : state === "error" ? (
                <CircleAlert className="size-3.5 text-bad" />
              ) : (
                <Spinner />
              )}
              <span className="min-w-0 truncate" title={path}>
                {pathInsideFolder(path)}
              </span>
              {state === "error" && (
                <>
                  <span className="min-w-0 flex-1 truncate text-bad" title={error}>
                    {error ?? "Upload failed"}
                  </span>
                  <IconButton label={`Retry ${path}`} size="small" onClick={() => onRetry([id])}>
                    <RotateCcw />
                  </IconButton>
                  <IconButton label={`Remove ${path}`} size="small" onClick={() => onRemove([id])}>
                    <X />
                  </IconButton>
                </>
              )}
            </li>
          ))}
        </ul>
      )}
    </fieldset>
  );
}
