import { containsPrivateKey } from "../../common/private-keys.ts";
import { isConnectionError } from "../foundation/errors.ts";
import type { UploadedFile } from "./cloud-attachments.ts";
import { privateKeyFileError } from "./local-message-parts.ts";
import type { GetWorkspace } from "./slash-commands.ts";

/** A file's text when it reads as one, whatever its name or type says. */
function readableText(content: Uint8Array): string | null {
  const wide =
    content[0] === 0xff && content[1] === 0xfe ? "utf-16le" : content[0] === 0xfe && content[1] === 0xff ? "utf-16be" : null;
  if (!wide && content.includes(0)) return null;
  return new TextDecoder(wide ?? "utf-8").decode(content);
}

/** How long a file waits for a connection that was lost. */
const PATIENCE_MS = 60_000;

/**
 * Uploads a file for a message of the workspace, over the next connection where one is lost meanwhile and the file is still wanted. A
 * file with a private key in it stays here: it fails with a sentence for the person.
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
      // Taken back from the workspace that has it, whichever the box works with by then.
      return { reference: { id }, discard: () => workspace.deleteChatAttachment(id) };
    } catch (error) {
      if (!isConnectionError(error) || Date.now() > patientUntil) throw error;
      await new Promise((resolve) => setTimeout(resolve, 1_000));
      if (!isWanted()) throw error;
    }
  }
}
