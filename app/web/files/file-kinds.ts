/** Determines by the file name how a file is shown. */
import { baseName } from "../engine/paths.ts";

/** `external` files open in another program. Null means plain text. */
export type FileKind = "markdown" | "html" | "svg" | "table" | "image" | "pdf" | "external" | null;

const EXTENSIONS: Record<NonNullable<FileKind>, string> = {
  markdown: "md markdown mdx",
  html: "html htm",
  svg: "svg",
  table: "csv tsv",
  image: "png jpg jpeg gif webp bmp ico",
  pdf: "pdf",
  external:
    "docx doc odt rtf pages pptx ppt odp key xlsx xls ods numbers drawio vsdx apk aab zip exe msi dmg mp4 mov webm mp3 wav m4a",
};
const WORDINGS = {
  "A document": "docx doc odt rtf pages",
  "A presentation": "pptx ppt odp key",
  "A spreadsheet": "xlsx xls ods numbers csv tsv",
  "A diagram": "drawio vsdx",
  "An Android app package": "apk aab",
  "A video": "mp4 mov webm",
  "An audio file": "mp3 wav m4a",
};
const find = (table: Record<string, string>, extension: string) =>
  Object.keys(table).find((name) => table[name]!.split(" ").includes(extension));

function extensionOf(path: string): string {
  const name = baseName(path);
  const dot = name.lastIndexOf(".");
  return dot > 0 ? name.slice(dot + 1).toLowerCase() : "";
}
export const fileKindOf = (path: string) => (find(EXTENSIONS, extensionOf(path)) ?? null) as FileKind;
/** Returns whether a file is shown rendered first, with its source on request. */
export const isRenderedFileKind = (kind: FileKind) => kind !== null && ["markdown", "html", "svg", "table"].includes(kind);

/** Returns whether the file is a document that people read, print or send. Such a file is a result of its own, not a part of a project. */
export const isDocument = (path: string) =>
  fileKindOf(path) === "pdf" || ["A document", "A presentation", "A spreadsheet"].includes(fileKindWording(path));

export function fileKindWording(path: string): string {
  const extension = extensionOf(path);
  return find(WORDINGS, extension) ?? (extension ? `A .${extension} file` : "A file");
}
