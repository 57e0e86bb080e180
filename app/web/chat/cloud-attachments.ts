/** Destination for cloud chats: uploads each file to the chat's workspace while the person writes. */
import type { AttachmentRef } from "../../../server-api/index.ts";
import { pluralize } from "../../common/pluralize.ts";
import { sha256 } from "../foundation/base64.ts";
import { isDesktop } from "../foundation/desktop.ts";
import { errorMessageOr } from "../foundation/errors.ts";
import { MAX_ATTACHMENT_BYTES, MAX_ATTACHMENTS_PER_MESSAGE, MAX_ATTACHMENTS_TOTAL_BYTES } from "../foundation/limits.ts";
import type { addToast } from "../ui/index.ts";
import type { ComposerAttachment, Destination } from "./attachment-tray.ts";
import { detectMimeType } from "./attachment-types.ts";
import { addToTray, describeSkippedFiles, keysInTray, selectFolderFiles } from "./folder-intake.ts";
import { formatByteSize, prepareAttachment } from "./prepare-attachment.ts";

/** An uploaded file. `discard` deletes the upload. */
export type UploadedFile = { reference: AttachmentRef; discard: () => unknown };
type Collaborators = {
  upload: (file: { mimeType: string; content: Uint8Array; name: string }, isWanted: () => boolean) => Promise<UploadedFile>;
  notify: typeof addToast;
  maxAttachments?: number;
  prepare?: typeof prepareAttachment;
};

type Prepared = Awaited<ReturnType<typeof prepareAttachment>>;

const isPicture = (mimeType: string) => mimeType.startsWith("image/");
/** Total size in bytes, without images that aren't scaled down yet. */
const sizeOf = (items: readonly ComposerAttachment[]) =>
  items.reduce((sum, { size, mimeType, state }) => (state === "ready" || !isPicture(mimeType) ? sum + size : sum), 0);

export function cloudDestination({
  upload,
  notify,
  maxAttachments: most = MAX_ATTACHMENTS_PER_MESSAGE,
  prepare = prepareAttachment,
}: Collaborators): Destination {
  const showError = (title: string, description?: string) =>
    notify({ title, variant: "error", ...(description && { description }) });
  const full = () => showError(`You can attach up to ${most} attachments`);

  /** Cache of prepared files. The tray stores the original files, because the message may go to a task on this computer instead. */
  const cache = new WeakMap<File, Promise<Prepared>>();
  function prepareOnce(file: File): Promise<Prepared> {
    const known = cache.get(file) ?? prepare(file);
    cache.set(file, known);
    known.catch(() => cache.delete(file));
    return known;
  }
  /** Returns what is uploaded. Files of folders already have their type, and only their images are prepared. */
  const contentOf = async ({ source, mimeType, folder }: ComposerAttachment): Promise<Prepared> =>
    folder && !isPicture(mimeType) ? { blob: source, mimeType } : prepareOnce(source);

  /** Whether a file fits into the message, after those of the files before it that fit. Counts the sizes of prepared files. */
  async function isWithinTotal(size: number, before: readonly ComposerAttachment[]): Promise<boolean> {
    let total = 0;
    for (const file of before) {
      const { size } = await contentOf(file).then(
        ({ blob }) => blob,
        () => ({ size: 0 }),
      );
      if (total + size <= MAX_ATTACHMENTS_TOTAL_BYTES) total += size;
    }
    return total + size <= MAX_ATTACHMENTS_TOTAL_BYTES;
  }

  return {
    maxAttachments: most,
    words: {
      working: "Uploading",
      done: "uploaded",
      failure: (name, reason) =>
        `${name || "A file"} couldn’t upload: ${reason.replace(/\.$/, "")}. It won’t be sent; remove it or send without it.`,
    },

    async take(files, tray) {
      const room = most - tray.files().length;
      if (room <= 0) return full();
      if (files.length > room) {
        showError(room === 1 ? "Only the first attachment was attached" : `Only the first ${room} attachments were attached`);
      }
      const taken = files.slice(0, room);
      const prepared = await tray.wait(Promise.allSettled(taken.map(prepareOnce)));
      for (const [index, result] of prepared.entries()) {
        const source = taken[index] as File;
        const { name } = source;
        if (result.status === "rejected") {
          console.error("Failed to process chat attachment:", result.reason);
          showError(`${name} was not attached`, errorMessageOr(result.reason, "Failed to process attachment"));
          continue;
        }
        // Other files may have been added during the preparation.
        if (tray.files().length >= most) {
          full();
          continue;
        }
        const mimeType = detectMimeType(name, source.type);
        const previewUrl = isPicture(mimeType) ? URL.createObjectURL(result.value.blob) : undefined;
        tray.add([{ name, mimeType, source, ...(previewUrl && { previewUrl }) }]);
      }
    },

    takeFolder(files, tray) {
      const { folderName, accepted, skipped } = selectFolderFiles(files, {
        remainingFiles: most - tray.files().length,
        remainingBytes: MAX_ATTACHMENTS_TOTAL_BYTES - sizeOf(tray.files()),
        maxFileBytes: MAX_ATTACHMENT_BYTES,
        existingKeys: keysInTray(tray),
      });
      const total = formatByteSize(MAX_ATTACHMENTS_TOTAL_BYTES);
      if (skipped.overLimit) {
        // Rejects the folder as a whole: a part of it would look like the complete folder.
        const limit = `It has ${accepted.length + skipped.overLimit} files, and a message takes up to ${most} files and ${total}.`;
        const way = isDesktop()
          ? "To work with all of it, start a task on this computer and choose the folder for it."
          : "Attach the files that matter.";
        const toast = {
          title: `"${folderName}" is too much for a message`,
          description: `${limit} ${way}`,
          variant: "error",
        } as const;
        return notify(toast, { timeout: 0 });
      }
      const sentence = describeSkippedFiles(skipped, {
        maxFiles: most,
        maxBytesLabel: total,
        maxFileBytesLabel: formatByteSize(MAX_ATTACHMENT_BYTES),
      });
      if (!accepted.length) return showError(`Nothing to attach from "${folderName}"`, sentence ?? "The folder is empty.");
      if (sentence) {
        notify({
          title: `Attaching ${pluralize(accepted.length, "file")} from "${folderName}"`,
          description: sentence,
          variant: "info",
        });
      }
      addToTray(tray, { folderName, accepted });
    },

    // Checks files that come from a local task, which allows more files.
    refuses: (_file, others) => (others.length >= most ? `A message for the cloud takes up to ${most} files.` : null),

    async carry(file, before, isWanted) {
      const { name, folder } = file;
      try {
        const { blob, mimeType } = await contentOf(file);
        if (!(await isWithinTotal(blob.size, before))) {
          throw new Error(`Attached files must total ${formatByteSize(MAX_ATTACHMENTS_TOTAL_BYTES)} or less`);
        }
        const content = new Uint8Array(await blob.arrayBuffer());
        const uploading = upload({ mimeType, content, name }, isWanted);
        const [{ reference, discard }, hash] = await Promise.all([uploading, sha256(content)]);
        return { carried: { reference, hash }, size: blob.size, discard };
      } catch (error) {
        console.error("Failed to upload chat attachment:", error);
        if (!folder && isWanted()) showError(errorMessageOr(error, "Failed to upload attachment"));
        throw error;
      }
    },
  };
}

/** References of the uploaded files, as the server expects them. */
export const referencesOf = (carried: readonly ComposerAttachment["carried"][]): AttachmentRef[] =>
  carried.flatMap((item) => (item && "reference" in item ? [item.reference] : []));
