/** Destination for local tasks: files are copied into the task's folder, and the model gets small copies of the first ones. */
import { pluralize } from "../../common/pluralize.ts";
import { containsPrivateKey } from "../../common/private-keys.ts";
import type { LocalMessagePart } from "../engine/engine-records.ts";
import type { ComposerAttachment, Destination, NewAttachment, PreparedAttachment } from "./attachment-tray.ts";
import { detectMimeType, isPictureMime, isTextMime } from "./attachment-types.ts";
import { addToTray, describeSkippedFiles, selectFolderFiles } from "./folder-intake.ts";
import {
  MAX_PICTURES_PER_MESSAGE,
  MAX_PICTURES_TOTAL_BYTES,
  MAX_TEXT_FILES_PER_MESSAGE,
  MAX_TEXT_TOTAL_BYTES,
  pictureFilePart,
  privateKeyFileError,
  SentFile,
  textFilePart,
} from "./local-message-parts.ts";
import { prepareAttachment } from "./prepare-attachment.ts";

type Collaborators = {
  /** Shows which files of a folder were skipped. Null hides the message. */
  say: (notice: string | null) => void;
  prepare?: typeof prepareAttachment;
};

/** Number of bytes that are searched for a private key. */
const KEY_FILE_BYTES = 1024 * 1024;

export function taskDestination({ say, prepare = prepareAttachment }: Collaborators): Destination {
  async function picturePart({ source, name }: ComposerAttachment, before: readonly ComposerAttachment[]) {
    if (before.filter(({ mimeType }) => isPictureMime(mimeType)).length >= MAX_PICTURES_PER_MESSAGE) return null;
    // A damaged image is copied like any other file.
    const small = await prepare(source).catch(() => null);
    return small && pictureFilePart(small.mimeType, new Uint8Array(await small.blob.arrayBuffer()), name || undefined);
  }

  async function textPart({ source, name, mimeType }: ComposerAttachment, before: readonly ComposerAttachment[]) {
    const texts = before.filter((file) => isTextMime(file.mimeType) && file.size <= MAX_TEXT_TOTAL_BYTES);
    const total = texts.reduce((sum, { size }) => sum + size, source.size);
    const fits = isTextMime(mimeType) && texts.length < MAX_TEXT_FILES_PER_MESSAGE && total <= MAX_TEXT_TOTAL_BYTES;
    const part = fits ? textFilePart(name, new Uint8Array(await source.arrayBuffer())) : null;
    if (!part && containsPrivateKey(await source.slice(0, KEY_FILE_BYTES).text())) throw new Error(privateKeyFileError(name));
    return part;
  }

  return {
    words: {
      working: "Getting ready",
      done: "ready",
      failure: (name, reason) => (reason.startsWith(name) ? reason : `${name}: ${reason}`),
    },

    take(files, tray) {
      say(null);
      tray.add(
        files.map((source): NewAttachment => {
          return { name: source.name || "Pasted picture", mimeType: detectMimeType(source.name, source.type), source };
        }),
      );
    },

    takeFolder(files, tray) {
      const unlimited = Number.POSITIVE_INFINITY;
      const { folderName, accepted, skipped } = selectFolderFiles(files, {
        remainingFiles: unlimited,
        remainingBytes: unlimited,
        maxFileBytes: unlimited,
        // Another folder may have the same name. Identical files are recognized when they are copied.
        existingKeys: new Set(),
        isCopied: true,
      });
      const note = describeSkippedFiles(skipped);
      if (!accepted.length) return say(`Nothing to attach from "${folderName}". ${note ?? "The folder is empty."}`);
      say(note && `Attached ${pluralize(accepted.length, "file")} from "${folderName}". ${note}`);
      addToTray(tray, { folderName, accepted });
    },

    async carry(file, before) {
      if (file.source instanceof SentFile) {
        const { parts, previewUrl } = file.source;
        return { carried: { parts }, previewUrl };
      }
      const part = await (isPictureMime(file.mimeType) ? picturePart(file, before) : textPart(file, before)).catch((error) => {
        // The browser's own message for a file that was moved or deleted isn't meant for people.
        throw error instanceof DOMException ? new Error(`${file.name} could not be read.`) : error;
      });
      const carried = { source: file.source, path: file.name, part };
      return { carried, ...(part?.type === "file" && { previewUrl: part.url }) };
    },
  };
}

/** Parts of the message that show the attached files to the model. Leaves out images above the limit for one message. */
export function partsOf(attachments: readonly (PreparedAttachment | undefined)[]): LocalMessagePart[] {
  let room = MAX_PICTURES_TOTAL_BYTES;
  const parts = attachments.flatMap((item) =>
    item && "parts" in item ? item.parts : item && "part" in item ? (item.part ?? []) : [],
  );
  return parts.flatMap((part) => {
    if (part.type !== "file") return part;
    // Base64 has four characters for three bytes.
    const bytes = part.url.length * 0.75;
    if (bytes > room) return [];
    room -= bytes;
    return part;
  });
}
