/** Saves generated files where the person chooses, and turns every failure into a message for them. */
import type { SavedFile } from "../../bridge/records.ts";
import { addToast } from "../ui/index.ts";
import { getDesktopBridge } from "./desktop.ts";
import { errorMessageOr } from "./errors.ts";

type SaveOptions = {
  /** Kind of file, for dialogs and messages: "App Blueprint". */
  description: string;
  contentType: string;
  /** Includes the dot. Empty for a file without an extension. */
  extension: string;
};
/** Creates the file's content. Called once. */
type Producer = () => ReadableStream<Uint8Array> | Promise<ReadableStream<Uint8Array>>;
export type SaveResult =
  | {
      saved: true;
      name: string;
      size: number;
      /** Set only in the desktop application. */
      path?: string;
    }
  | { saved: false };

const DEVICE_NAME = /^(con|prn|aux|nul|(com|lpt)\d)$/i;
/** Returns a file name for an app's title that is valid on every operating system. */
export function exportFileName(title: string, extension: string, untitled = "app"): string {
  const bare = (text: string) => text.replace(/^[-.]+/, "").replace(/(?<![-.])[-.]+$/, "");
  const name = title
    .normalize("NFC")
    .trim()
    .replace(/[^\p{L}\p{M}\p{N}._-]+/gu, "-")
    .replace(/-{2,}/g, "-");
  const short =
    bare(
      bare(name)
        .slice(0, 120)
        .replace(/[\uD800-\uDBFF]$/, ""),
    ) || untitled;
  return `${short}${DEVICE_NAME.test(short) ? "-file" : ""}${extension}`;
}

/** The content is empty or incomplete. */
export class ExportContentError extends Error {
  override name = "ExportContentError";
}
/** The content was complete, but the chosen file could not be written. */
export class FileWriteError extends Error {
  override name = "FileWriteError";
}

type Writable = { write(bytes: Uint8Array): Promise<void>; close(): Promise<void>; abort(): Promise<void> };
type PickedFile = {
  name?: string;
  createWritable(): Promise<Writable>;
  getFile?(): Promise<{ size: number }>;
  remove?(): Promise<void>;
};
type Picker = (options: {
  suggestedName: string;
  types: { description: string; accept: Record<string, string[]> }[];
}) => Promise<PickedFile>;

const textOf = (cause: unknown): string =>
  (typeof cause === "object" && cause && "message" in cause && typeof cause.message === "string" && cause.message) ||
  String(cause);

async function produceExportBytes(produce: Producer, name: string, description: string): Promise<Uint8Array<ArrayBuffer>> {
  const chunks: Uint8Array[] = [];
  let stream: ReadableStream<Uint8Array>;
  try {
    stream = await produce();
  } catch (cause) {
    console.error(`[save] ${name}: the ${description} could not be made:`, cause);
    throw new ExportContentError(`The ${description} could not be made: ${errorMessageOr(cause, textOf(cause))}`, { cause });
  }
  let size = 0;
  try {
    const reader = stream.getReader();
    for (let part = await reader.read(); !part.done; part = await reader.read()) {
      if (!part.value.length) continue;
      chunks.push(part.value);
      size += part.value.length;
    }
  } catch (cause) {
    console.error(`[save] ${name}: the ${description} stopped part-way:`, cause);
    throw new ExportContentError(`The ${description} stopped part-way: ${errorMessageOr(cause, textOf(cause))}`, { cause });
  }
  console.info(`[save] ${name}: ${size} bytes made`);
  if (!size) throw new ExportContentError(`The ${description} came back empty (0 bytes), so nothing was saved.`);
  const bytes = new Uint8Array(size);
  let at = 0;
  for (const chunk of chunks) {
    bytes.set(chunk, at);
    at += chunk.length;
  }
  return bytes;
}

/** The browser's file picker creates the file before it is written. After a failure, delete it if it is still empty. */
async function removeEmptyPickedFile(file: PickedFile) {
  if (!file.getFile || !file.remove) return;
  try {
    if ((await file.getFile()).size === 0) await file.remove();
  } catch (error) {
    console.warn("[save] could not remove the empty file the picker created:", error);
  }
}

function downloadBlob(blob: Blob, name: string) {
  const url = URL.createObjectURL(blob);
  const link = Object.assign(document.createElement("a"), { href: url, download: name, hidden: true });
  try {
    document.body.append(link);
    link.click();
  } finally {
    link.remove();
    setTimeout(() => URL.revokeObjectURL(url), 100);
  }
}

async function saveWithPicker(pick: Picker, produce: Producer, name: string, options: SaveOptions): Promise<SaveResult> {
  const { description, contentType, extension } = options;
  let file: PickedFile;
  try {
    const types = extension ? [{ description, accept: { [contentType]: [extension] } }] : [];
    file = await pick({ suggestedName: name, types });
  } catch (error) {
    if ((error as Error | null)?.name === "AbortError") return { saved: false };
    throw error;
  }
  let bytes: Uint8Array;
  try {
    bytes = await produceExportBytes(produce, name, description);
  } catch (error) {
    await removeEmptyPickedFile(file);
    throw error;
  }
  let stream: Writable | undefined;
  try {
    stream = await file.createWritable();
    await stream.write(bytes);
    await stream.close();
  } catch (cause) {
    await stream?.abort().catch(() => {});
    await removeEmptyPickedFile(file);
    console.error(`[save] ${name}: writing failed:`, cause);
    throw new FileWriteError(`${file.name || name} could not be written: ${textOf(cause)}`, { cause });
  }
  return { saved: true, name: file.name || name, size: bytes.length };
}

/** Returns the toast button that shows the saved file in its folder. Undefined in a browser. */
export function showInFolderAction(path: string | undefined) {
  const show = getDesktopBridge()?.showSavedFile;
  return path && show ? { label: "Show in folder", onClick: () => show(path) } : undefined;
}
/** Shows a toast for a saved file. In the desktop application it names the folder and can open it. */
export function notifySaved({ name, path }: { name: string; path?: string }, description?: string) {
  addToast({
    title: `Saved ${name}`,
    description: description ?? (path && `In ${path.split(/[\\/]/).at(-2)}`),
    variant: "success",
    action: showInFolderAction(path),
  });
}

/**
 * Asks where to save the file and writes it completely or not at all. The desktop dialog opens only after the content exists. Resolves with
 * `saved: false` if cancelled. Rejects with an `ExportContentError` or a `FileWriteError`, whose messages are shown to the person.
 */
export async function saveGeneratedFile(produce: Producer, name: string, options: SaveOptions): Promise<SaveResult> {
  const { description, contentType, extension } = options;
  const save = getDesktopBridge()?.saveFile;
  if (save) {
    const bytes = await produceExportBytes(produce, name, description);
    const saved: SavedFile = await save({ bytes, suggestedName: name, extension, description }).catch((cause: unknown) => {
      throw new FileWriteError(textOf(cause), { cause });
    });
    if (saved.ok) return { saved: true, name: saved.path.split(/[\\/]/).at(-1)!, size: saved.size, path: saved.path };
    if (saved.canceled) return { saved: false };
    throw new FileWriteError(saved.error || "The file could not be saved.");
  }
  const pick = (window as { showSaveFilePicker?: Picker }).showSaveFilePicker;
  if (pick) return saveWithPicker(pick.bind(window), produce, name, options);
  const bytes = await produceExportBytes(produce, name, description);
  downloadBlob(new Blob([bytes], { type: contentType }), name);
  return { saved: true, name, size: bytes.length };
}
