import { FileText, IconButton, Spinner, Tooltip, X } from "../ui/index.ts";
import { type ComposerAttachment, summarizeAttachments } from "./attachment-tray.ts";
import { FolderUploadProgress } from "./folder-upload-progress.tsx";

/** The files that a message will carry: a card for each folder, then a tile for each file. */
export function AttachmentList({
  attachments,
  onRetry,
  onRemove,
}: {
  attachments: readonly ComposerAttachment[];
  onRetry: (ids: readonly string[]) => void;
  onRemove: (ids: readonly string[]) => void;
}) {
  if (!attachments.length) return null;
  const folders = new Map<string, ComposerAttachment[]>();
  for (const item of attachments) {
    if (item.folder) folders.set(item.folder.id, [...(folders.get(item.folder.id) ?? []), item]);
  }
  const single = attachments.filter(({ folder }) => !folder);
  const { failed } = summarizeAttachments(attachments);
  return (
    <div className="grid gap-2 px-3 pb-2">
      {[...folders].map(([id, files]) => (
        <FolderUploadProgress
          key={id}
          name={files[0]?.folder?.name ?? ""}
          files={files.map((file) => ({ id: file.id, path: file.name, state: file.uploadState, error: file.error }))}
          onRetry={onRetry}
          onRemove={onRemove}
        />
      ))}
      {single.length > 0 && (
        <ul className="flex flex-wrap gap-2">
          {single.map((file) => (
            <AttachmentTile key={file.id} file={file} onRemove={() => onRemove([file.id])} />
          ))}
        </ul>
      )}
      {single.length > 0 && failed.length > 0 && (
        <p role="alert" className="px-1 text-small text-bad [overflow-wrap:anywhere]">
          {failed.map(({ name, reason }) => `${name || "A file"} couldn’t upload: ${reason.replace(/\.$/, "")}.`).join(" ")} It
          won’t be sent; remove it or send without it.
        </p>
      )}
    </div>
  );
}

function AttachmentTile({ file, onRemove }: { file: ComposerAttachment; onRemove: () => void }) {
  const { name, previewUrl, uploadState, error = "Upload failed" } = file;
  return (
    <li className="composer-tile" data-state={uploadState}>
      <Tooltip label={uploadState === "error" ? `${name || "File"} failed to upload: ${error}` : name}>
        {previewUrl ? (
          <img src={previewUrl} alt={name} className="size-full object-cover" />
        ) : (
          <span className="grid size-full content-center justify-items-center gap-1 px-1.5">
            <FileText className="text-ink-soft" />
            <span className="w-full truncate text-center text-[11px] leading-4 text-ink-soft">{name}</span>
          </span>
        )}
      </Tooltip>
      {uploadState === "uploading" && (
        <span role="status" className="composer-tile-state">
          <Spinner />
          <span className="sr-only">Uploading</span>
        </span>
      )}
      {uploadState === "error" && (
        <span role="status" className="composer-tile-state text-bad">
          <span aria-hidden="true">Failed</span>
          <span className="sr-only">Upload failed: {error}</span>
        </span>
      )}
      <IconButton
        label="Remove attachment"
        size="small"
        className="absolute top-1 right-1 size-5 rounded-full bg-raised p-0 text-ink *:size-3"
        onClick={onRemove}
      >
        <X />
      </IconButton>
    </li>
  );
}
