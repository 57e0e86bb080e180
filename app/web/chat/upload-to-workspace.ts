import { containsPrivateKey } from "../../common/private-keys.ts";
import { isConnectionError } from "../foundation/errors.ts";
import type { UploadedFile } from "./cloud-attachments.ts";
import { privateKeyFileError } from "./local-message-parts.ts";
import type { GetWorkspace } from "./slash-commands.ts";

/** Decodes a file as text, whatever its name or type. Returns null for binary files. */
function readableText(content: Uint8Array): string | null {
  const wide =
    content[0] === 0xff && content[1] === 0xfe ? "utf-16le" : content[0] === 0xfe && content[1] === 0xff ? "utf-16be" : null;
  if (!wide && content.includes(0)) return null;
  return new TextDecoder(wide ?? "utf-8").decode(content);
}

/** Time in ms during which uploads are retried after a lost connection. */
const PATIENCE_MS = 60_000;

/**
 * Uploads a file for a message. Retries after a lost connection while the file is still wanted. Files with a private key aren't uploaded:
 * rejects with an error message for the person.
 */
export async function uploadToWorkspace(
  getWorkspace: GetWorkspace,
  file: { mimeType: string; content: Uint8Array; name: string },
  modelId: string | null,
  isWanted: () => boolean,
): Promise<UploadedFile> {
  const text = file.mimeType.startsWith("image/") ? null : readableText(file.content);
  if (text !== null && containsPrivateKey(text)) throw new Error(privateKeyFileError(file.name));
  const patientUntil = Date.now() + PATIENCE_MS;
  for (;;) {
    try {
      const workspace = await getWorkspace();
      const { id } = await workspace.uploadChatAttachment(file, modelId);
      // Deletes the file from the workspace that has it, even if the message box uses another one by then.
      return { reference: { id }, discard: () => workspace.deleteChatAttachment(id) };
    } catch (error) {
      if (!isConnectionError(error) || Date.now() > patientUntil) throw error;
      await new Promise((resolve) => setTimeout(resolve, 1_000));
      if (!isWanted()) throw error;
    }
  }
}
