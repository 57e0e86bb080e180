/** The files of a task's message box, each checked and prepared by itself while the person writes. */
import { detectMimeType, isTextMime } from "../../chat/attachment-types.ts";
import {
  type AttachedItem,
  attachmentLimitError,
  attachmentSizeError,
  intakeFolder,
  type LocalMessagePart,
  MAX_PICTURES_PER_MESSAGE,
  pictureFilePart,
  safeAttachmentName,
  textFilePart,
  UNSUPPORTED_FILE_MESSAGE,
} from "../../chat/local-attachments.ts";
import { prepareAttachment } from "../../chat/prepare-attachment.ts";

/**
 * An item starts as "preparing" and ends as "ready" or "error"; a refused file starts as "error".
 * `part` is set together with "ready", and `size` then changes from the file's size to that of the
 * prepared bytes.
 */
export type PendingAttachment = {
  id: string;
  /** The file's path as given. */
  name: string;
  size: number;
  /** Kept for another try. */
  source: File;
  /**
   * Files from the same `addFolder` call share the `id`. The `sourceKey` tells a later call which
   * files are already in the list.
   */
  folder?: { id: string; name: string; sourceKey: string };
  /** False for a picture. */
  text: boolean;
  status: "preparing" | "ready" | "error";
  /** A sentence for the person. */
  error?: string;
  part?: LocalMessagePart;
};
export type TaskAttachments = ReturnType<typeof createTaskAttachments>;

type Incoming = { file: File; name: string; mimeType: string; folder?: PendingAttachment["folder"] };
type State = { attachments: readonly PendingAttachment[]; notice: string | null };

/**
 * An SVG image isn't treated as a picture, so it goes through the checks for text files.
 */
const isPicture = (mimeType: string) => mimeType.startsWith("image/") && mimeType !== "image/svg+xml";
const sentenceOf = (error: unknown, otherwise: string) => (error instanceof Error && error.message) || otherwise;
/**
 * The type comes from the file's own name, even if `name` is a different one, such as a path in a
 * folder.
 */
const incoming = (file: File, name = file.name): Incoming => ({ file, name, mimeType: detectMimeType(file.name, file.type) });

/**
 * A small store outside React: `get` returns the current state and `subscribe` reports changes.
 * Each file goes through `take`, which checks it, adds it to the list and then prepares it
 * independently of the others, so one failure doesn't stop the rest. `prepare` is a parameter, so
 * a caller can replace the preparation of pictures.
 */
export function createTaskAttachments(prepare: typeof prepareAttachment = prepareAttachment) {
  let state: State = { attachments: [], notice: null };
  const listeners = new Set<() => void>();
  function change(next: Partial<State>) {
    // Replaces the state object and never changes it in place, so that a subscriber can detect a
    // change by comparing references. Listeners run after the swap and read the new state.
    state = { ...state, ...next };
    for (const listener of listeners) listener();
  }
  const has = (id: string) => state.attachments.some((item) => item.id === id);
  const update = (id: string, fields: Partial<PendingAttachment>) =>
    change({ attachments: state.attachments.map((item) => (item.id === id ? { ...item, ...fields } : item)) });
  /** What the limits count: a file that failed goes nowhere. */
  const counting = () => state.attachments.filter(({ status }) => status !== "error");

  async function preparePicture(id: string, { file, name }: Incoming) {
    const { blob, mimeType } = await prepare(file);
    const bytes = new Uint8Array(await blob.arrayBuffer());
    // The size of a picture is known only after its preparation, so the limit is checked here,
    // against the other items that are ready.
    const others = state.attachments.filter((item) => item.id !== id && item.status === "ready");
    const error = attachmentLimitError(others, bytes.length, false);
    // `take` catches this and shows the message on the item.
    if (error) throw new Error(error);
    return { size: bytes.length, part: pictureFilePart(mimeType, bytes, name || undefined) };
  }
  async function prepareText({ file, name }: Incoming) {
    const bytes = await file.arrayBuffer().catch(() => {
      throw new Error(`${safeAttachmentName(name)} could not be read.`);
    });
    return { size: bytes.byteLength, part: textFilePart(name, new Uint8Array(bytes)) };
  }

  // Runs before the file is in the list, so the count doesn't include it and `>=` refuses the
  // first picture above the maximum.
  function refusal({ file, mimeType }: Incoming, picture: boolean): string | null {
    const items: AttachedItem[] = counting();
    if (picture) {
      const count = items.filter(({ text }) => !text).length;
      return count >= MAX_PICTURES_PER_MESSAGE ? `A message can carry up to ${MAX_PICTURES_PER_MESSAGE} pictures.` : null;
    }
    if (!isTextMime(mimeType)) return UNSUPPORTED_FILE_MESSAGE;
    return attachmentSizeError(mimeType, file.size) ?? attachmentLimitError(items, file.size, true);
  }

  // Runs without a pause up to the first `await`. When `add` loops over several files, each one is
  // therefore in the list before the next is checked against the limits.
  async function take(next: Incoming) {
    const id = crypto.randomUUID();
    const picture = isPicture(next.mimeType);
    const error = refusal(next, picture);
    const item: PendingAttachment = {
      ...{ id, name: next.name || "Pasted picture", size: next.file.size, source: next.file, text: !picture },
      ...(next.folder && { folder: next.folder }),
      ...(error === null ? { status: "preparing" } : { status: "error", error }),
    };
    change({ attachments: [...state.attachments, item] });
    if (error !== null) return;
    try {
      const prepared = await (picture ? preparePicture(id, next) : prepareText(next));
      // The person may have removed the item during the preparation. Its result is then dropped,
      // without a needless call of the listeners.
      if (has(id)) update(id, { ...prepared, status: "ready" });
    } catch (failure) {
      const otherwise = picture ? "This picture could not be read." : "This file could not be read.";
      if (has(id)) update(id, { status: "error", error: sentenceOf(failure, otherwise) });
    }
  }
  const remove = (ids: readonly string[]) => change({ attachments: state.attachments.filter(({ id }) => !ids.includes(id)) });

  return {
    get: () => state,
    subscribe(listener: () => void) {
      listeners.add(listener);
      return () => void listeners.delete(listener);
    },
    add(files: readonly File[]) {
      change({ notice: null });
      for (const file of files) void take(incoming(file));
    },
    /** Takes what a chosen folder holds, as far as a message can carry it, and says what stays behind. */
    addFolder(files: readonly File[]) {
      // Pictures are passed with size 0, so that only the bytes of text files count here.
      const items = counting().map(({ text, size }) => ({ text, size: text ? size : 0 }));
      // Includes files that failed, unlike `items`. Attachments without a folder add no key.
      const keys = new Set(state.attachments.flatMap(({ folder }) => folder?.sourceKey ?? []));
      const { folderName: name, accepted, note } = intakeFolder(files, items, keys);
      if (!accepted.length) return change({ notice: `Nothing to attach from "${name}". ${note ?? "The folder is empty."}` });
      const count = accepted.length === 1 ? "1 file" : `${accepted.length} files`;
      // Without a note this sets null, which clears an earlier notice.
      change({ notice: note && `Attached ${count} from "${name}". ${note}` });
      const id = crypto.randomUUID();
      for (const { file, path, mimeType, sourceKey } of accepted) {
        void take({ file, name: path, mimeType, folder: { id, name, sourceKey } });
      }
    },
    /** What is still being prepared for them comes to nothing. */
    remove,
    // Ids of items that didn't fail are ignored. The failed ones are removed first and then taken
    // again as new items, with new ids and at the end of the list.
    retry(ids: readonly string[]) {
      const failed = state.attachments.filter(({ id, status }) => status === "error" && ids.includes(id));
      remove(failed.map(({ id }) => id));
      for (const { source, name, folder } of failed) {
        // A file from a folder keeps its path as the name. Others use the file's own name, so that
        // the label "Pasted picture" isn't passed on as a file name.
        void take({ ...incoming(source, folder ? name : source.name), ...(folder && { folder }) });
      }
    },
    forgetNotice: () => change({ notice: null }),
  };
}

/**
 * Keeps the order of the list and leaves out items that are still being prepared or failed.
 */
export const readyParts = (attachments: readonly PendingAttachment[]): LocalMessagePart[] =>
  attachments.flatMap(({ status, part }) => (status === "ready" && part ? [part] : []));
