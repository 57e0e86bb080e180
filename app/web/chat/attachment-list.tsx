/*
 * Shows the attachments of a message box and passes removals and retries on to the tray. Files
 * that share a folder id are gathered into one progress card, and the rest become tiles. Failures
 * are summarized below the tiles in the wording of the tray's current destination. The component
 * keeps no state of its own: what it draws follows from the attachments it is given and from that
 * destination.
 */
import { Button, FileText, IconButton, Spinner, Tooltip, X } from "../ui/index.ts";
import { type AttachmentTray, type ComposerAttachment, summarizeAttachments } from "./attachment-tray.ts";
import { FolderUploadProgress } from "./folder-upload-progress.tsx";

const MAX_NAMED = 3;
/** Joins file names for a message about several files. */
function namesOf(files: readonly { name: string }[]) {
  const names = files.slice(0, MAX_NAMED).map(({ name }) => name);
  // Five files a to e give "a, b, c and 2 more"; exactly three are all named, without a suffix.
  return files.length > MAX_NAMED ? `${names.join(", ")} and ${files.length - MAX_NAMED} more` : names.join(", ");
}

/** The attachments of a draft: a card for each folder, then a tile for each file. */
export function AttachmentList({
  attachments,
  tray,
  onRemoved,
}: {
  attachments: readonly ComposerAttachment[];
  tray: AttachmentTray;
  /** Called after a file was removed, because its remove button had the focus. */
  onRemoved: () => void;
}) {
  // Shared by tiles and folder cards. The tray changes first, so onRemoved runs when the files are
  // already gone from it.
  const remove = (ids: readonly string[]) => {
    tray.remove(ids);
    onRemoved();
  };
  if (!attachments.length) return null;
  const { words } = tray.destination();
  const folders = new Map<string, ComposerAttachment[]>();
  for (const item of attachments) {
    // Grouped by id, so two folders with the same name keep separate cards. A Map keeps insertion
    // order, so the cards follow the first file of each folder.
    if (item.folder) folders.set(item.folder.id, [...(folders.get(item.folder.id) ?? []), item]);
  }
  const single = attachments.filter(({ folder }) => !folder);
  // Covers the files of folders too. The message groups them by reason, so two files that failed
  // alike share one sentence instead of repeating it.
  const { failed } = summarizeAttachments(attachments);
  // Only single files count here, because the button below passes only their ids. It may pass all
  // of them: the tray's retry skips those that are not in the error state. Folder cards get their
  // own retry callback.
  const canRetry = single.some(({ state }) => state === "error");
  return (
    // Limited height, so that the text and the Send button stay visible.
    <div className="grid max-h-[min(176px,25vh)] gap-2 overflow-y-auto px-3 pb-2">
      {[...folders].map(([id, files]) => (
        <FolderUploadProgress
          key={id}
          name={files[0]?.folder?.name ?? ""}
          files={files.map((file) => ({ id: file.id, path: file.name, state: file.state, error: file.error }))}
          words={{ working: `${words.working}…`, done: words.done }}
          onRetry={tray.retry}
          onRemove={remove}
        />
      ))}
      {single.length > 0 && (
        <ul className="flex flex-wrap gap-2" aria-label="Attached files">
          {single.map((file) => (
            <AttachmentTile key={file.id} file={file} working={words.working} onRemove={() => remove([file.id])} />
          ))}
        </ul>
      )}
      {single.length > 0 && failed.length > 0 && (
        <p role="alert" className="px-1 text-small text-bad [overflow-wrap:anywhere]">
          {[...Map.groupBy(failed, ({ reason }) => reason)]
            .map(([reason, files]) => words.failure(namesOf(files), reason))
            .join(" ")}
          {canRetry && (
            <Button size="small" className="ml-2" onClick={() => tray.retry(single.map(({ id }) => id))}>
              Retry
            </Button>
          )}
        </p>
      )}
    </div>
  );
}

type TileProps = { file: ComposerAttachment; working: string; onRemove: () => void };

/**
 * A failed image shows its name and the failure instead of its preview, so that the error is
 * visible without opening the tooltip. The remove button is there in each state, also while the
 * file is being prepared.
 */
function AttachmentTile({ file, working, onRemove }: TileProps) {
  // The default text applies when a file failed without a message of its own.
  const { name, previewUrl, state, error = "Upload failed" } = file;
  return (
    <li className="composer-tile" data-state={state}>
      <Tooltip label={state === "error" ? `${name || "File"}: ${error}` : name}>
        {previewUrl && state !== "error" ? (
          <img src={previewUrl} alt={name} className="size-full object-cover" />
        ) : (
          <span className="grid size-full content-center justify-items-center gap-0.5 px-1.5">
            <FileText className="text-ink-soft" />
            <span className="w-full truncate text-center text-[11px] leading-4 text-ink-soft">{name}</span>
            {state === "error" && (
              <span role="status" className="text-[11px] leading-4 font-medium text-bad">
                <span aria-hidden="true">Failed</span>
                <span className="sr-only">Failed: {error}</span>
              </span>
            )}
          </span>
        )}
      </Tooltip>
      {state === "preparing" && (
        <span role="status" className="composer-tile-state">
          <Spinner />
          <span className="sr-only">{working}</span>
        </span>
      )}
      <IconButton
        label={`Remove ${name || "file"}`}
        size="small"
        className="absolute top-1 right-1 size-5 rounded-full bg-raised p-0 text-ink *:size-3"
        onClick={onRemove}
      >
        <X />
      </IconButton>
    </li>
  );
}
