import { join } from "node:path";

const EXTENSION = /(?<=[^/\\])\.[a-z0-9]{1,10}$/i;
// biome-ignore lint/suspicious/noControlCharactersInRegex: control characters are among what no file name may hold
const FORBIDDEN = /[<>:"/\\|?*\u0000-\u001f]/g;
const DEVICE_NAME = /^(con|prn|aux|nul|(com|lpt)[0-9¹²³])$/i;
const LONGEST_BASE = 150;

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

/** A file name that every platform accepts, as close to the text as possible. */
export function sanitizeFileName(value: unknown, fallback = "export"): string {
  const text = String(value ?? "").normalize("NFC");
  const extension = EXTENSION.exec(text)?.[0] ?? "";
  const base = bare(
    text
      .slice(0, text.length - extension.length)
      .replace(FORBIDDEN, "-")
      .replace(/\s+/g, " ")
      .replace(/-{2,}/g, "-"),
  );
  // A letter made of two halves must not lose one of them.
  const short = bare(base.slice(0, LONGEST_BASE).replace(/[\uD800-\uDBFF]$/, "")) || fallback;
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
