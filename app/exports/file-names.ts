import { basename, dirname, join } from "node:path";

const EXTENSION = /(?<=[^/\\])\.[a-z0-9]{1,10}$/i;
// biome-ignore lint/suspicious/noControlCharactersInRegex: control characters are among what no file name may hold
const FORBIDDEN = /[<>:"/\\|?*\u0000-\u001f]/g;
const DEVICE_NAME = /^(con|prn|aux|nul|(com|lpt)[0-9¹²³])$/i;
const LONGEST_BASE = 150;
/** Many disks take names of 255 bytes, and some letters need four. A number, an extension and a save's own ending still fit. */
const MAX_BYTES = 200;

/** A dot with 1 to 10 letters or digits, in lower case; none for anything else. */
export function readExtension(value: unknown): string {
  return typeof value === "string" && /^\.[a-z0-9]{1,10}$/i.test(value) ? value.toLowerCase() : "";
}

/** Without the dashes, dots and blanks at both ends. */
function bare(text: string): string {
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
  // A letter made of two halves must not lose one of them.
  return short.replace(/[\uD800-\uDBFF]$/, "");
}

/** A file name that every platform accepts, as close to the text as possible; `more` is the room for a number at its end. */
export function sanitizeFileName(value: unknown, fallback = "export", more = 0): string {
  const text = String(value ?? "").normalize("NFC");
  const extension = EXTENSION.exec(text)?.[0] ?? "";
  const base = bare(
    text
      .slice(0, text.length - extension.length)
      .replace(FORBIDDEN, "-")
      .replace(/\s+/g, " ")
      .replace(/-{2,}/g, "-"),
  );
  const short = bare(cut(base, more)) || fallback;
  return `${short}${DEVICE_NAME.test(short) ? "-file" : ""}${extension.toLowerCase()}`;
}

export function withExtension(name: string, extension: string): string {
  return name.endsWith(extension) ? name : name + extension;
}

/** The first free one of "name.pdf", "name (1).pdf", "name (2).pdf" and so on; the one numbered 999 when all are taken. */
export function uniquePath(folder: string, name: string, exists: (path: string) => boolean): string {
  const dot = name.lastIndexOf(".");
  const [base, extension] = dot > 0 ? [name.slice(0, dot), name.slice(dot)] : [name, ""];
  let path = join(folder, name);
  for (let number = 1; number <= 999 && exists(path); number++) path = join(folder, `${base} (${number})${extension}`);
  return path;
}

type Wanted = { suggested: string; extension: string; exists: (path: string) => boolean };

/** Where a file goes that the person gave this path. What is there already is replaced only under the name they agreed to. */
export function placeFor(chosen: string, { suggested, extension, exists }: Wanted): { target: string; overwrite: boolean } {
  const folder = dirname(chosen);
  const name = withExtension(sanitizeFileName(basename(chosen), suggested, " (999)".length), extension);
  const agreed = exists(chosen) && chosen.toLowerCase().endsWith(extension);
  if (agreed || join(folder, name) === chosen) return { target: chosen, overwrite: true };
  return { target: uniquePath(folder, name, exists), overwrite: false };
}
