/*
 * Shows a message's attachments as tiles, with a dialog for the one that was clicked. Tiles and
 * dialog both get their image from `usePicture`, whose three results steer what they draw: a URL
 * is the image, undefined is loading, and null is a plain file. Each of them holds an object URL
 * of its own, which is released when it unmounts or its attachment changes.
 */
import { useEffect, useState } from "react";
import type { ChatAttachment } from "../../../server-api/index.ts";
import { formatByteSize } from "../chat/prepare-attachment.ts";
import type { WorkspaceStub } from "../foundation/open-workspace.ts";
import { Button, Dialog, FileText, Spinner } from "../ui/index.ts";
import { loadImage } from "./attachments.ts";

/**
 * Tiles shown before the list is expanded. With 9 files, 8 are shown along with "Show all 9
 * files"; with exactly 8 there is no button.
 */
const FEW = 8;

type Source = {
  chatId: number;
  /** Must be the same function for the same workspace: it is an effect dependency. */
  getWorkspace: () => WorkspaceStub;
};
/** Returns an object URL for an image, undefined while it loads, and null for other files and after an error. */
function usePicture(attachment: ChatAttachment, { chatId, getWorkspace }: Source): string | null | undefined {
  // Goes by the declared type, not by the content.
  const isImage = attachment.mimeType.startsWith("image/");
  // Starts as undefined, which callers read as loading, so null must be set explicitly after an
  // error.
  const [url, setUrl] = useState<string | null>();
  useEffect(() => {
    if (!isImage) return;
    // Belongs to this run of the effect, so the cleanup releases the URL that this run made and
    // not a newer one.
    let made: string | null = null;
    let isWanted = true;
    loadImage(getWorkspace, chatId, attachment, () => isWanted).then(
      (image) => {
        // An image that arrives after the cleanup must not become an object URL, since nothing
        // would be left to revoke it.
        if (!image || !isWanted) return;
        made = URL.createObjectURL(image);
        setUrl(made);
      },
      (error) => {
        console.error("Failed to load an image of the chat:", error);
        setUrl(null);
      },
    );
    // Runs on unmount and before the effect runs again. Without revoking, the browser would keep
    // the image's data until the page is closed.
    return () => {
      isWanted = false;
      if (made) URL.revokeObjectURL(made);
    };
  }, [isImage, attachment, chatId, getWorkspace]);
  // Other files get null from the first render on, so they don't flash a loading text.
  return isImage ? url : null;
}

/** List of a message's attachments. */
export function MessageAttachments({
  attachments,
  source,
  onDownload,
}: {
  attachments: readonly ChatAttachment[];
  source: Source;
  onDownload: (attachment: ChatAttachment) => void;
}) {
  const [all, setAll] = useState(false);
  // Holds the attachment itself. The dialog is mounted only while this is set, so closing it also
  // runs the cleanup of its picture.
  const [shown, setShown] = useState<ChatAttachment | null>(null);
  return (
    <>
      <ul className="flex flex-wrap justify-end gap-2">
        {(all ? attachments : attachments.slice(0, FEW)).map((attachment) => (
          <li key={attachment.id}>
            <Tile attachment={attachment} source={source} onPreview={() => setShown(attachment)} />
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
      {shown && (
        <AttachmentPreviewDialog
          attachment={shown}
          source={source}
          onClose={() => setShown(null)}
          onDownload={() => onDownload(shown)}
        />
      )}
    </>
  );
}

function Tile({ attachment, source, onPreview }: { attachment: ChatAttachment; source: Source; onPreview: () => void }) {
  const picture = usePicture(attachment, source);
  // Set if the browser can't display the loaded data. `picture` is still a string then, so the
  // tile skips both the image and the loading text and falls through to the file icon and name.
  const [isBroken, setBroken] = useState(false);
  const { name } = attachment;
  return (
    <button
      type="button"
      aria-label={`Preview ${name || "attached file"}`}
      title={name}
      className="relative grid size-20 place-items-center overflow-hidden rounded-control border border-line bg-surface hover:bg-tint"
      onClick={onPreview}
    >
      {picture && !isBroken ? (
        <img src={picture} alt="" className="size-full object-cover" onError={() => setBroken(true)} />
      ) : picture === undefined ? (
        <span className="text-small text-ink-soft">Loading image…</span>
      ) : (
        <span className="grid w-full justify-items-center gap-1 px-1.5 text-small text-ink-soft">
          <FileText />
          <span className="w-full truncate text-center">{name || "Attached file"}</span>
        </span>
      )}
    </button>
  );
}

type PreviewProps = { attachment: ChatAttachment; source: Source; onClose: () => void; onDownload: () => void };
/**
 * It is mounted already open, so a change of its open state can only mean closing, and `onClose`
 * serves as the handler.
 */
function AttachmentPreviewDialog({ attachment, source, onClose, onDownload }: PreviewProps) {
  // While this is undefined the dialog is already large, so it keeps its size when the image
  // arrives. With null it is medium and shows type and size instead; a size of 0 is shown too.
  // Downloading is offered in all three states.
  const picture = usePicture(attachment, source);
  const { name, mimeType, size } = attachment;
  return (
    <Dialog
      open
      onOpenChange={onClose}
      title={name || "Attached file"}
      label={`Preview ${name || "Attached file"}`}
      size={picture === null ? "medium" : "large"}
      footer={<Button onClick={onDownload}>Download</Button>}
    >
      {picture ? (
        <img src={picture} alt={name} className="mx-auto max-h-[70vh] max-w-full object-contain" />
      ) : picture === undefined ? (
        <p role="status" className="flex items-center justify-center gap-2 text-ink-soft">
          <Spinner />
          Loading image…
        </p>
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
