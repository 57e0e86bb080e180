import { createReadStream } from "node:fs";
import { stat } from "node:fs/promises";
import { buffer } from "node:stream/consumers";
import type { Result } from "../../bridge/records.ts";
import { mediaTypeOf } from "../../common/media-type.ts";
import { codeOf, refuse, resolvePath } from "./resolve-path.ts";

export const MAX_PREVIEW_BYTES = 20 * 1024 * 1024;
/** Maximum number of bytes read of a table: more rows than a page shows. */
const START_OF_TABLE_BYTES = 1024 * 1024;

const isPreviewed = (type: string) => /^image\/(png|jpeg|gif|webp|bmp|x-icon|svg\+xml)$|^application\/pdf$/.test(type);
const isTable = (type: string) => /^text\/(csv|tab-separated-values)\b/.test(type);

/** `bytes`: size of the file, of which `base64` may contain only the beginning. */
type Preview = Result<{ base64: string; mime: string; bytes: number }, { missing: true; tooLarge: true }>;

/** Returns the content of an image or a PDF file, or the beginning of a table in any encoding. */
export async function readPreviewFile(dir: string, rel: unknown): Promise<Preview> {
  const mime = mediaTypeOf(String(rel));
  const most = isTable(mime) ? START_OF_TABLE_BYTES : MAX_PREVIEW_BYTES;
  if (!isPreviewed(mime) && !isTable(mime)) return refuse("This kind of file is not previewed here.");
  const at = await resolvePath(dir, rel);
  if (!at.ok) return at;
  const info = await stat(at.abs).catch(() => null);
  if (!info) return refuse("This file is not there any more.", { missing: true });
  if (!info.isFile()) return refuse("That is a folder, not a file.");
  if (info.size > MAX_PREVIEW_BYTES && !isTable(mime)) {
    return refuse("This file is larger than 20 MB, which is more than is previewed here.", { tooLarge: true });
  }
  try {
    const bytes = await buffer(createReadStream(at.abs, { end: most - 1 }));
    return { ok: true, base64: bytes.toString("base64"), mime, bytes: info.size };
  } catch (error) {
    return refuse(`This file could not be read (${codeOf(error)}).`);
  }
}
