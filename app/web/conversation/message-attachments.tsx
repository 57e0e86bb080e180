import { useEffect, useMemo, useState } from "react";
import type { ChatAttachment } from "../../../server-api/index.ts";
import { formatByteSize } from "../chat/prepare-attachment.ts";
import { Button, Dialog, FileText } from "../ui/index.ts";

const FEW = 8;

/** Returns an object URL for an image whose content is loaded; null for other files. */
function usePicture({ mimeType, content }: ChatAttachment): string | null {
  const url = useMemo(
    () =>
      content && mimeType.startsWith("image/") ? URL.createObjectURL(new Blob([content as BlobPart], { type: mimeType })) : null,
    [content, mimeType],
  );
  useEffect(() => () => void (url && URL.revokeObjectURL(url)), [url]);
  return url;
}

/** List of a message's attachments. */
export function MessageAttachments({
  attachments,
  onDownload,
}: {
  attachments: readonly ChatAttachment[];
  onDownload: (attachment: ChatAttachment) => void;
}) {
  const [all, setAll] = useState(false);
  const [shown, setShown] = useState<ChatAttachment | null>(null);
  return (
    <>
      <ul className="flex flex-wrap justify-end gap-2">
        {(all ? attachments : attachments.slice(0, FEW)).map((attachment) => (
          <li key={attachment.id}>
            <Tile attachment={attachment} onPreview={() => setShown(attachment)} />
          </li>
        ))}
        {attachments.length > FEW && (
          <li className="self-center">
            <Button variant="quiet" size="small" onClick={() => setAll(!all)}>
              {all ? "Show fewer" : `Show all ${attachments.length} files`}
            </Button>
          </li>
        )}
      </ul>
      {shown && <Preview attachment={shown} onClose={() => setShown(null)} onDownload={() => onDownload(shown)} />}
    </>
  );
}

function Tile({ attachment, onPreview }: { attachment: ChatAttachment; onPreview: () => void }) {
  const picture = usePicture(attachment);
  const [state, setState] = useState<"loading" | "shown" | "broken">("loading");
  const { name } = attachment;
  return (
    <button
      type="button"
      aria-label={`Preview ${name || "attached file"}`}
      title={name}
      className="relative grid size-20 place-items-center overflow-hidden rounded-control border border-line bg-surface hover:bg-tint"
      onClick={onPreview}
    >
      {picture && state !== "broken" ? (
        <>
          <img
            src={picture}
            alt=""
            loading="lazy"
            className="size-full object-cover"
            onLoad={() => setState("shown")}
            onError={() => setState("broken")}
          />
          {state === "loading" && (
            <span className="absolute inset-0 grid place-items-center text-small text-ink-soft">Loading image…</span>
          )}
        </>
      ) : (
        <span className="grid w-full justify-items-center gap-1 px-1.5 text-small text-ink-soft">
          <FileText />
          <span className="w-full truncate text-center">{name || "Attached file"}</span>
        </span>
      )}
    </button>
  );
}

type PreviewProps = { attachment: ChatAttachment; onClose: () => void; onDownload: () => void };
function Preview({ attachment, onClose, onDownload }: PreviewProps) {
  const picture = usePicture(attachment);
  const { name, mimeType, size } = attachment;
  return (
    <Dialog
      open
      onOpenChange={onClose}
      title={name || "Attached file"}
      label={`Preview ${name || "Attached file"}`}
      size={picture ? "large" : "medium"}
      footer={<Button onClick={onDownload}>Download</Button>}
    >
      {picture ? (
        <img src={picture} alt={name} className="mx-auto max-h-[70vh] max-w-full object-contain" />
      ) : (
        <div className="text-ink-soft">
          <p>
            {mimeType || "Unknown file type"}
            {size !== undefined && ` · ${formatByteSize(size)}`}
          </p>
          <p>This file can’t be previewed here.</p>
        </div>
      )}
    </Dialog>
  );
}
