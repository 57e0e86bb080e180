import { containsPrivateKey } from "../../common/private-keys.ts";
import { isMissingMethodError } from "../foundation/errors.ts";
import type { WorkspaceCalls } from "../foundation/open-workspace.ts";
import { transferInPieces } from "../foundation/transfer-pieces.ts";
import type { UploadedFile } from "./cloud-attachments.ts";
import { privateKeyFileError } from "./local-message-parts.ts";

/** Calls the workspace, and repeats the call after a lost connection. */
export type CallWorkspace = <Result>(work: WorkspaceCalls<Result>) => Promise<Result>;

/** Decodes a file as text, whatever its name or type. Returns null for binary files. */
function readableText(content: Uint8Array): string | null {
  const wide =
    content[0] === 0xff && content[1] === 0xfe ? "utf-16le" : content[0] === 0xfe && content[1] === 0xff ? "utf-16be" : null;
  if (!wide && content.includes(0)) return null;
  return new TextDecoder(wide ?? "utf-8").decode(content);
}

/** Files up to this size in bytes are uploaded with one call. */
const MAX_SINGLE_CALL = 64 * 1024;

/**
 * Uploads a file for a message. Continues after a lost connection while the file is still wanted. Files with a private key aren't uploaded:
 * rejects with an error message for the person.
 */
export async function uploadToWorkspace(
  call: CallWorkspace,
  file: { mimeType: string; content: Uint8Array; name: string },
  modelId: string | null,
  isWanted: () => boolean,
): Promise<UploadedFile> {
  const text = file.mimeType.startsWith("image/") ? null : readableText(file.content);
  if (text !== null && containsPrivateKey(text)) throw new Error(privateKeyFileError(file.name));
  const uploadWhole = () => call((workspace) => workspace.uploadChatAttachment(file, modelId));
  async function uploadInPieces() {
    const { name, mimeType, content } = file;
    const begun = await call((workspace) => workspace.beginChatAttachment({ name, mimeType, size: content.length }, modelId));
    await transferInPieces("upload", content.length, async (from, length) => {
      if (!isWanted()) throw new Error("The file was removed.");
      await call((workspace) => workspace.addToChatAttachment(begun.id, from, content.subarray(from, from + length)));
      return length;
    });
    return begun;
  }
  const { id } = await (file.content.length <= MAX_SINGLE_CALL
    ? uploadWhole()
    : uploadInPieces().catch((error) => {
        if (isMissingMethodError(error)) return uploadWhole();
        throw error;
      }));
  return { reference: { id }, discard: () => call((workspace) => workspace.deleteChatAttachment(id)) };
}
