/** Loads and downloads the attachments of sent messages. */
import type { ChatAttachment } from "../../../server-api/index.ts";
import { friendlyErrorMessage } from "../foundation/errors.ts";
import { notifySaved, saveGeneratedFile } from "../foundation/file-transfers.ts";
import { callWorkspace, type WorkspaceStub, workspaceIdOf } from "../foundation/open-workspace.ts";
import { transferInPieces } from "../foundation/transfer-pieces.ts";
import { addToast } from "../ui/index.ts";

/** Loads an attachment. Continues after a lost connection. */
async function loadAttachment(overseer: WorkspaceStub, chatId: number, attachment: ChatAttachment): Promise<Blob> {
  const { id, size, mimeType: type, content } = attachment;
  if (content) return new Blob([content as BlobPart], { type });
  const pieces: BlobPart[] = [];
  await transferInPieces("download", size, async (from, length) => {
    const piece = await callWorkspace(workspaceIdOf(overseer), (workspace) =>
      workspace.getChatAttachmentContent(chatId, id, { from, length }),
    );
    pieces.push(piece as BlobPart);
    return piece.length;
  });
  return new Blob(pieces, { type });
}

/** Returns the attachment as a `File`, so that it can be attached to a message again. */
export const fileOf = async (overseer: WorkspaceStub, chatId: number, attachment: ChatAttachment): Promise<File> =>
  new File([await loadAttachment(overseer, chatId, attachment)], attachment.name, { type: attachment.mimeType });

/** Cache of loaded images. Each image is released together with its message. */
const images = new WeakMap<ChatAttachment, Blob>();
const waiting: (() => Promise<void>)[] = [];
let isLoading = false;

/** Loads images one at a time, beginning with the last one that was requested: a chat opens at its end. */
async function loadWaiting() {
  if (isLoading) return;
  isLoading = true;
  for (let next = waiting.pop(); next; next = waiting.pop()) await next();
  isLoading = false;
}

/** Loads an image for the chat on screen. Resolves with null if `isWanted` returns false when its turn comes. */
export function loadImage(
  getWorkspace: () => WorkspaceStub,
  chatId: number,
  attachment: ChatAttachment,
  isWanted: () => boolean,
): Promise<Blob | null> {
  const { promise, resolve, reject } = Promise.withResolvers<Blob | null>();
  async function load() {
    const image = images.get(attachment) ?? (isWanted() ? await loadAttachment(getWorkspace(), chatId, attachment) : null);
    if (image) images.set(attachment, image);
    resolve(image);
  }
  waiting.push(() => load().catch(reject));
  // Deferred, so that all images of a chat that was just opened are in the list.
  queueMicrotask(loadWaiting);
  return promise;
}

export async function downloadAttachment(overseer: WorkspaceStub, chatId: number, attachment: ChatAttachment) {
  const name = attachment.name || "attachment";
  const contentType = attachment.mimeType || "application/octet-stream";
  const produce = async () => (await loadAttachment(overseer, chatId, attachment)).stream();
  try {
    const extension = /\.\w+$/.exec(name)?.[0] ?? "";
    const file = await saveGeneratedFile(produce, name, { description: "attachment", contentType, extension });
    if (file.saved) notifySaved(file);
  } catch (error) {
    console.error("Failed to download chat attachment:", error);
    addToast({ title: friendlyErrorMessage(error, "Failed to download attachment"), variant: "error" });
  }
}
