/** What pages and server must agree on about the code of a workspace. */
import * as Y from "yjs";

/** How many characters its files hold at most, all together. */
export const MAX_CODE_LENGTH = 16_000_000;
export const MAX_CODE_IN_WORDS = "The files of a workspace hold at most 16 million characters together.";
/** What one edit takes at most on its way, in bytes. */
export const MAX_EDIT_BYTES = 64 * 1024 * 1024;

const ID = "file";
/** What a file keeps through all its names. One that has ended says it only where the document keeps what was deleted. */
export function fileId({ _item, _map }: Y.Text): string {
  const given = _map.get(ID)?.content;
  return given instanceof Y.ContentAny ? String(given.arr[0]) : `${_item!.id.client}:${_item!.id.clock}`;
}
/** Has the text go on as the file of that id. */
export const keepFileId = (text: Y.Text, id: string) => text.setAttribute(ID, id);
