/** Loads and downloads the attachments of sent messages. */
import type { ChatAttachment } from "../../../server-api/index.ts";
import { friendlyErrorMessage } from "../foundation/errors.ts";
import { notifySaved, saveGeneratedFile } from "../foundation/file-transfers.ts";
import type { WorkspaceStub } from "../foundation/open-workspace.ts";
import { addToast } from "../ui/index.ts";

async function loadAttachment(overseer: WorkspaceStub, chatId: number, { id, content }: ChatAttachment): Promise<Blob> {
  return new Blob([(content ?? (await overseer.getChatAttachmentContent(chatId, id))) as BlobPart]);
}

/** Returns the attachment as a `File`, so that it can be attached to a message again. */
export const fileOf = async (overseer: WorkspaceStub, chatId: number, attachment: ChatAttachment): Promise<File> =>
  new File([await loadAttachment(overseer, chatId, attachment)], attachment.name, { type: attachment.mimeType });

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
