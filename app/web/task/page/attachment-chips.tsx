/*
 * Shows the attachments waiting to go out with the next message. `StagedFiles` splits them into
 * folder groups and single files, and the status of each item decides its icon and whether an
 * error appears. Nothing is stored here: retry and removal go to the `files` object, and the
 * display follows the `attachments` prop.
 */
import { FolderUploadProgress } from "../../chat/folder-upload-progress.tsx";
import { FileText, Spinner, TriangleAlert, X } from "../../ui/index.ts";
import type { PendingAttachment, TaskAttachments } from "./task-attachments.ts";

const FOLDER_PROGRESS_WORDS = { working: "Getting ready…", done: "ready" };

/** What the next message carries: a card for each folder, then the files that came one by one. */
export function StagedFiles({ attachments, files }: { attachments: readonly PendingAttachment[]; files: TaskAttachments }) {
  if (!attachments.length) return null;
  // Groups by id, so two folders with the same name stay apart. Cards follow the first file of
  // each folder: files from folders 1, 2, 1 give two cards, the first with two files.
  const folders = Map.groupBy(
    attachments.filter(({ folder }) => folder),
    ({ folder }) => folder!.id,
  );
  // A group has at least one item, so `items[0]` exists. The card's word for "preparing" is
  // "uploading"; other states pass unchanged.
  return (
    <div className="grid gap-2 px-3 pt-3">
      {[...folders].map(([id, items]) => (
        <FolderUploadProgress
          key={id}
          name={items[0]!.folder!.name}
          files={items.map((item) => ({
            ...{ id: item.id, path: item.name, error: item.error },
            state: item.status === "preparing" ? "uploading" : item.status,
          }))}
          words={FOLDER_PROGRESS_WORDS}
          onRetry={files.retry}
          onRemove={files.remove}
        />
      ))}
      <AttachmentChips attachments={attachments.filter(({ folder }) => !folder)} onRemove={(id) => files.remove([id])} />
    </div>
  );
}

type ChipsProps = { attachments: readonly PendingAttachment[]; onRemove: (id: string) => void };

function AttachmentChips({ attachments, onRemove }: ChipsProps) {
  // The list is empty when all attachments belong to folders. Without this check, an empty
  // labelled list would remain.
  if (!attachments.length) return null;
  return (
    <ul className="flex max-h-[28vh] flex-wrap gap-1.5 overflow-auto" aria-label="Attached files">
      {attachments.map((item) => {
        // An item with an error takes the full row, so its message has room to wrap. Others have a
        // width limit, and a cut-off name stays readable in its `title`.
        const { id, name, status, error } = item;
        return (
          <li
            key={id}
            className={`flex min-w-0 items-center gap-2 rounded-[10px] border py-1 pr-1 pl-2 ${
              error ? "w-full border-line" : "max-w-60 border-line bg-surface"
            }`}
          >
            <Sign item={item} />
            <span className="min-w-0 flex-1">
              <span className="block truncate" title={name}>
                {name}
              </span>
              {status === "error" && (
                <span role="alert" className="block text-small text-ink-soft [overflow-wrap:anywhere]">
                  {error}
                </span>
              )}
            </span>
            <button
              type="button"
              aria-label={`Remove ${name}`}
              className="grid size-6 flex-none place-content-center self-start rounded-md text-ink-soft hover:bg-tint hover:text-ink"
              onClick={() => onRemove(id)}
            >
              <X className="size-3.5" />
            </button>
          </li>
        );
      })}
    </ul>
  );
}

/**
 * The status is checked before `part`, so a preview appears only once the item is neither in
 * preparation nor failed. A part of another type, or none, gets the plain file icon.
 */
function Sign({ item: { status, part } }: { item: PendingAttachment }) {
  if (status === "preparing") return <Spinner label="Getting ready" />;
  if (status === "error") return <TriangleAlert className="mt-0.5 size-3.5 self-start text-bad" />;
  // The `alt` is empty because the name stands next to the image.
  if (part?.type === "file") return <img src={part.url} alt="" className="-ml-1 size-6 rounded-md object-cover" />;
  return <FileText className="size-3.5 text-ink-soft" />;
}
