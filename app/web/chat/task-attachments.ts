/** Destination for local tasks: files become parts of the message, or are copied into the folder of a new task. */
import { pluralize } from "../../common/pluralize.ts";
import { containsPrivateKey } from "../../common/private-keys.ts";
import type { LocalMessagePart } from "../engine/engine-records.ts";
import type { Attachment, Destination, NewAttachment } from "./attachment-tray.ts";
import { detectMimeType, isTextMime } from "./attachment-types.ts";
import { addToTray, keysInTray } from "./folder-intake.ts";
import {
  attachmentLimitError,
  attachmentSizeError,
  intakeFolder,
  MAX_PICTURES_PER_MESSAGE,
  pictureFilePart,
  privateKeyFileError,
  safeAttachmentName,
  textFilePart,
  UNSUPPORTED_FILE_MESSAGE,
} from "./local-message-parts.ts";
import { prepareAttachment } from "./prepare-attachment.ts";

type Collaborators = {
  /** Shows which files of a folder were skipped. Null hides the message. */
  say: (notice: string | null) => void;
  prepare?: typeof prepareAttachment;
  /** The task has no folder yet. Files that no message can contain are copied into its new folder. */
  isNew?: boolean;
};

const MAX_COPIED_BYTES = 50 * 1024 * 1024;
/** Number of bytes that are searched for a private key. */
const KEY_FILE_BYTES = 1024 * 1024;

const isPicture = (mimeType: string) => mimeType.startsWith("image/") && mimeType !== "image/svg+xml";
/** Size of a file for the limits. Images count as 0 until they are scaled down. */
const counted = ({ mimeType, size, state }: Attachment) => {
  const text = !isPicture(mimeType);
  return { text, size: text || state === "ready" ? size : 0 };
};

/** Returns whether a message can contain the file. Images are scaled down first. */
const fits = ({ mimeType, size }: Attachment) => isPicture(mimeType) || attachmentSizeError(mimeType, size) === null;

export function taskDestination({ say, prepare = prepareAttachment, isNew = false }: Collaborators): Destination {
  /** Returns why the message can't contain the file, or null. */
  function tooMuch({ mimeType, source }: NewAttachment, others: readonly Attachment[]) {
    const items = others.filter(fits).map(counted);
    if (isPicture(mimeType)) {
      const count = items.filter(({ text }) => !text).length;
      return count >= MAX_PICTURES_PER_MESSAGE ? `A message can carry up to ${MAX_PICTURES_PER_MESSAGE} pictures.` : null;
    }
    if (!isTextMime(mimeType)) return UNSUPPORTED_FILE_MESSAGE;
    return attachmentSizeError(mimeType, source.size) ?? attachmentLimitError(items, source.size, true);
  }

  async function picturePart({ source, name }: Attachment, others: readonly Attachment[]) {
    const { blob, mimeType } = await prepare(source).catch((error) => {
      throw error instanceof Error && error.message ? error : new Error("This picture could not be read.");
    });
    const bytes = new Uint8Array(await blob.arrayBuffer());
    const error = attachmentLimitError(others.map(counted), bytes.length, false);
    if (error) throw new Error(error);
    return { size: bytes.length, part: pictureFilePart(mimeType, bytes, name || undefined) };
  }
  async function textPart({ source, name }: Attachment) {
    const bytes = await source.arrayBuffer().catch(() => {
      throw new Error(`${safeAttachmentName(name)} could not be read.`);
    });
    return { size: bytes.byteLength, part: textFilePart(name, new Uint8Array(bytes)) };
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
      const held = tray.files().filter(({ state }) => state !== "error");
      const { folderName, accepted, note } = intakeFolder(files, held.map(counted), keysInTray(tray));
      if (!accepted.length) return say(`Nothing to attach from "${folderName}". ${note ?? "The folder is empty."}`);
      say(note && `Attached ${pluralize(accepted.length, "file")} from "${folderName}". ${note}`);
      addToTray(tray, { folderName, accepted });
    },

    refuses: (file, others) => (isNew && file.source.size <= MAX_COPIED_BYTES ? null : tooMuch(file, others)),

    async carry(file, others) {
      if (isNew && tooMuch(file, others)) {
        if (containsPrivateKey(await file.source.slice(0, KEY_FILE_BYTES).text()))
          throw new Error(privateKeyFileError(file.name));
        return { carried: { forFolder: file.source } };
      }
      const { size, part } = await (isPicture(file.mimeType) ? picturePart(file, others) : textPart(file));
      return { carried: { part }, size, ...(part.type === "file" && { previewUrl: part.url }) };
    },
  };
}

/** Prompt parts of the attached files. */
export const partsOf = (carried: readonly Attachment["carried"][]): LocalMessagePart[] =>
  carried.flatMap((item) => (item && "part" in item ? [item.part] : []));
