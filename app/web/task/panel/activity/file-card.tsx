/*
 * Draws a file operation as a card: the verb, the path, the line counts, the host and any error.
 * The path is shortened relative to the task's folder, and that result also decides whether it is
 * a button that calls `onOpenFile` or plain text.
 */
import { Fragment } from "react";
import type { FileEntry } from "../../../../bridge/records.ts";
import { getLocalFilesBridge } from "../../../files/files-bridge.ts";
import { FilePlus, FileText, Pencil, Trash2, Visible } from "../../../ui/index.ts";
import { relativeToFolder } from "../../tool-call-labels.ts";
import { LineCounts } from "../line-counts.tsx";
import { ActivityCard } from "./activity-card.tsx";
import { entryTime, fileVerb } from "./activity-labels.ts";

const ICONS = { read: FileText, create: FilePlus, edit: Pencil, delete: Trash2 };

/** Card of a file that the agent read or changed. Files in the task's folder can be opened. */
export function FileActivityCard({
  entry,
  folder,
  onOpenFile,
}: {
  entry: FileEntry;
  folder: string;
  onOpenFile: (path: string, changed: boolean) => void;
}) {
  const { op, host, status, error, additions = 0, deletions = 0 } = entry;
  // A path on a host is shown as reported, since the folder is a local one and says nothing about
  // it.
  const path = host ? entry.path : relativeToFolder(entry.path, folder);
  // Covers deletions too. It selects the tooltip and tells `onOpenFile` whether to show a change
  // or the file.
  const changed = op !== "read";
  // A path counts as inside the folder if relativeToFolder changed it. Deleted, failed, stopped
  // and remote files stay plain text, but a running operation can already be a link. A file that
  // was only read also needs the local files bridge, while a changed one doesn't.
  const leads =
    !host &&
    status !== "failed" &&
    status !== "stopped" &&
    op !== "delete" &&
    path !== entry.path &&
    (changed || getLocalFilesBridge() !== null);
  // `<wbr>` lets long paths wrap after a folder instead of inside a name.
  const shown = path.split(/(?<=[\\/])/).map((part, at) => (
    <Fragment key={at}>
      <wbr />
      <Visible text={part} />
    </Fragment>
  ));
  // An operation without an icon of its own falls back to the pencil. Counts default to 0 and are
  // left out only if both are 0.
  return (
    <ActivityCard
      Icon={ICONS[op] ?? Pencil}
      busy={status === "running"}
      tone={status === "failed" ? "bad" : "muted"}
      meta={entryTime(entry.at)}
      title={
        <>
          {fileVerb(entry)}{" "}
          {leads ? (
            <button
              type="button"
              className="text-left text-ink hover:underline"
              title={changed ? "Show the change" : "Open the file"}
              onClick={() => onOpenFile(path, changed)}
            >
              {shown}
            </button>
          ) : (
            <span className="text-ink">{shown}</span>
          )}
          {(additions !== 0 || deletions !== 0) && (
            <>
              {" "}
              <LineCounts additions={additions} deletions={deletions} />
            </>
          )}
          {host && ` on ${host}`}
          {error && ` — ${error}`}
        </>
      }
    />
  );
}
