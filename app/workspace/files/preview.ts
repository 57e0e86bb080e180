/*
 * Turns a picture or PDF into base64 with its MIME type, and answers with a refusal when a check
 * or the reading fails. The checks on name, place, kind and size come first, so content is read
 * only once they pass.
 */
import { readFile, stat } from "node:fs/promises";
import type { Result } from "../../bridge/records.ts";
import { codeOf, place, refuse } from "./place.ts";

/**
 * A file of exactly 20,971,520 bytes still passes; base64 makes it about a third larger.
 */
export const MAX_PREVIEW_BYTES = 20 * 1024 * 1024;

const PREVIEW_TYPES = new Map([
  ["png", "image/png"],
  ["jpg", "image/jpeg"],
  ["jpeg", "image/jpeg"],
  ["gif", "image/gif"],
  ["webp", "image/webp"],
  ["bmp", "image/bmp"],
  ["ico", "image/x-icon"],
  ["svg", "image/svg+xml"],
  ["pdf", "application/pdf"],
]);

type Preview = Result<{ base64: string; mime: string; bytes: number }, { missing: true; tooLarge: true }>;

/** The bytes of a picture or a PDF, for the page to show. */
export async function readPreviewFile(dir: string, rel: unknown): Promise<Preview> {
  // "a/Photo.PNG" gives "png"; the content itself is not examined.
  const mime = PREVIEW_TYPES.get(String(rel).split(".").at(-1)!.toLowerCase());
  if (!mime) return refuse("This kind of file is not previewed here.");
  const at = await place(dir, rel);
  if (!at.ok) return at;
  const info = await stat(at.abs).catch(() => null);
  if (!info) return refuse("This file is not there any more.", { missing: true });
  if (!info.isFile()) return refuse("That is a folder, not a file.");
  if (info.size > MAX_PREVIEW_BYTES) {
    return refuse("This file is larger than 20 MB, which is more than is previewed here.", { tooLarge: true });
  }
  // The file can still vanish after `stat`, so `bytes` counts what was really read.
  try {
    const bytes = await readFile(at.abs);
    return { ok: true, base64: bytes.toString("base64"), mime, bytes: bytes.length };
  } catch (error) {
    return refuse(`This file could not be read (${codeOf(error)}).`);
  }
}
