/** The shared code document of a workspace, as pages and the server use it. */
import * as Y from "yjs";

/** Maximum total length of all files in characters. */
export const MAX_CODE_LENGTH = 16_000_000;
export const MAX_CODE_MESSAGE = "The files of a workspace hold at most 16 million characters together.";
/** Maximum size of one edit in bytes. */
export const MAX_EDIT_BYTES = 64 * 1024 * 1024;

const ID = "file";
/**
 * Id of a file that survives renames. Without an explicit id, it's derived from the text's Yjs item. The id of a deleted file is available
 * only if the document keeps deleted content.
 */
export function fileId({ _item, _map }: Y.Text): string {
  const given = _map.get(ID)?.content;
  return given instanceof Y.ContentAny ? String(given.arr[0]) : `${_item!.id.client}:${_item!.id.clock}`;
}
/** Gives the text the id of an existing file, for example after a rename. */
export const keepFileId = (text: Y.Text, id: string) => text.setAttribute(ID, id);
