import { basename, dirname, join } from "node:path";

const EXTENSION = /(?<=[^/\\])\.[a-z0-9]{1,10}$/i;
// biome-ignore lint/suspicious/noControlCharactersInRegex: control characters are among what no file name may hold
const FORBIDDEN = /[<>:"/\\|?*\u0000-\u001f]/g;
const DEVICE_NAME = /^(con|prn|aux|nul|(com|lpt)[0-9¹²³])$/i;
const LONGEST_BASE = 150;
/**
 * Maximum length in bytes. Many file systems allow 255 bytes, and some characters need four. The rest is for a number, the extension and
 * the suffix of the temporary file.
 */
const MAX_BYTES = 200;

/** Returns a valid extension in lower case: a dot with 1 to 10 letters or digits. Returns "" for anything else. */
export function readExtension(value: unknown): string {
  return typeof value === "string" && /^\.[a-z0-9]{1,10}$/i.test(value) ? value.toLowerCase() : "";
}

/** Removes dashes, dots and spaces from both ends. */
function trimEdges(text: string): string {
  const isEdge = (at: number) => /[-.\s]/.test(text.charAt(at));
  let start = 0;
  let end = text.length;
  while (start < end && isEdge(start)) start++;
  while (end > start && isEdge(end - 1)) end--;
  return text.slice(start, end);
}

function cut(text: string, more: number): string {
  let short = text.slice(0, LONGEST_BASE + more);
  while (Buffer.byteLength(short) > MAX_BYTES + more) short = short.slice(0, -1);
  // Don't split a surrogate pair.
  return short.replace(/[\uD800-\uDBFF]$/, "");
}

/**
 * Returns a file name that is valid on every platform and as close to the text as possible. `more` is the number of extra characters for a
 * number at the end.
 */
export function sanitizeFileName(value: unknown, fallback = "export", more = 0): string {
  const text = String(value ?? "").normalize("NFC");
  const extension = EXTENSION.exec(text)?.[0] ?? "";
  const base = trimEdges(
    text
      .slice(0, text.length - extension.length)
      .replace(FORBIDDEN, "-")
      .replace(/\s+/g, " ")
      .replace(/-{2,}/g, "-"),
  );
  const short = trimEdges(cut(base, more)) || fallback;
  return `${short}${DEVICE_NAME.test(short) ? "-file" : ""}${extension.toLowerCase()}`;
}

export function withExtension(name: string, extension: string): string {
  return name.endsWith(extension) ? name : name + extension;
}

/** Returns the first free path of "name.pdf", "name (1).pdf", "name (2).pdf" and so on, or the one with 999 if all are taken. */
export function uniquePath(folder: string, name: string, exists: (path: string) => boolean): string {
  const dot = name.lastIndexOf(".");
  const [base, extension] = dot > 0 ? [name.slice(0, dot), name.slice(dot)] : [name, ""];
  let path = join(folder, name);
  for (let number = 1; number <= 999 && exists(path); number++) path = join(folder, `${base} (${number})${extension}`);
  return path;
}

type Wanted = { suggested: string; extension: string; exists: (path: string) => boolean };

/**
 * Returns where to save a file for the path that the person chose. An existing file is overwritten only if the person confirmed exactly
 * this name.
 */
export function exportTarget(chosen: string, { suggested, extension, exists }: Wanted): { target: string; overwrite: boolean } {
  const folder = dirname(chosen);
  const name = withExtension(sanitizeFileName(basename(chosen), suggested, " (999)".length), extension);
  const agreed = exists(chosen) && chosen.toLowerCase().endsWith(extension);
  if (agreed || join(folder, name) === chosen) return { target: chosen, overwrite: true };
  return { target: uniquePath(folder, name, exists), overwrite: false };
}
