/** Copies the attached files of a message into the task's folder, and tells the agent where they are. */

import { LocalEngineError, requireLocalBridge } from "../engine/engine-client.ts";
import type { LocalMessagePart } from "../engine/engine-records.ts";
import { toBase64 } from "../foundation/base64.ts";
import type { LocalFile, PreparedAttachment } from "./attachment-tray.ts";
import { isPictureMime } from "./attachment-types.ts";
import { copiedFilePart, filesFromParts } from "./local-message-parts.ts";
import { partsOf } from "./task-attachments.ts";

export type Copying = { signal: AbortSignal; onProgress: (text: string | null) => void };
/** `at`: path in the task's folder. */
type Copied = LocalFile & { at: string };

/** Number of messages whose files are remembered. */
const MAX_MESSAGES = 20;
/** The original files of the latest messages, by the text of the part that says where they are. */
const originals = new Map<string, File[]>();

/**
 * Returns the message parts for the files. `isAttached`: the task is already running, so the files don't belong to its project. Rejects with
 * a message for the person, or with the signal's reason.
 */
export async function copyAttachments(
  folder: string,
  attachments: readonly PreparedAttachment[],
  { signal, onProgress, isAttached }: Copying & { isAttached: boolean },
): Promise<LocalMessagePart[]> {
  const files = attachments.flatMap((item) => ("source" in item ? item : []));
  if (!files.length) return [];
  const noun = files.every(({ source }) => isPictureMime(source.type)) ? "photo" : "file";
  const copied: Copied[] = [];
  try {
    for (const file of files) {
      onProgress(`Copying ${noun} ${copied.length + 1} of ${files.length}`);
      copied.push({ ...file, at: await copyFile(folder, file, isAttached) });
      signal.throwIfAborted();
    }
  } finally {
    onProgress(null);
  }
  const shown = partsOf(files);
  const places = placesOf(copied, shown);
  originals.set(
    places[0]!.text,
    files.map(({ source }) => source),
  );
  if (originals.size > MAX_MESSAGES) originals.delete(originals.keys().next().value!);
  return [...shown, ...places];
}

async function copyFile(folder: string, { source, path }: LocalFile, isAttached: boolean): Promise<string> {
  const { files } = requireLocalBridge();
  let answer = await files.add(folder, path, source, isAttached);
  if (!answer.ok && answer.hasPath === false) {
    const content = toBase64(new Uint8Array(await source.arrayBuffer()));
    answer = await files.add(folder, path, source, isAttached, content);
  }
  if (!answer.ok) throw new LocalEngineError(answer.error);
  return answer.path;
}

/** Message parts that say where the files are: one for each folder, one for each file that the model doesn't see, and one for all others. */
function placesOf(copied: readonly Copied[], shown: readonly LocalMessagePart[]) {
  const sizeOf = (files: readonly Copied[]) => files.reduce((sum, { source }) => sum + source.size, 0);
  const folders = new Map<string, Copied[]>();
  for (const file of copied) {
    const depth = file.path.split("/").length - 1;
    if (depth === 0) continue;
    const folder = file.at.split("/").slice(0, -depth).join("/");
    const inside = folders.get(folder) ?? [];
    inside.push(file);
    folders.set(folder, inside);
  }
  const single = copied.filter(({ path }) => !path.includes("/"));
  const isShown = ({ part }: Copied) => part !== null && shown.includes(part);
  const seen = single.filter(isShown).map(({ at }) => `"${at}"`);
  return [
    ...[...folders].map(([at, files]) => copiedFilePart(at, sizeOf(files), files.length)),
    ...single.filter((file) => !isShown(file)).map(({ at, source }) => copiedFilePart(at, source.size)),
    ...(seen.length ? [{ type: "text" as const, synthetic: true as const, text: seenFilesText(seen) }] : []),
  ];
}
const seenFilesText = (paths: readonly string[]) =>
  `The attached files are also in the task's folder, unchanged: ${paths.join(", ")}. Pictures in this message are reduced copies of them.`;

/** Returns the files of a sent message, to attach them again. After a restart, pictures are the reduced copies. */
export const filesOfMessage = (parts: Parameters<typeof filesFromParts>[0]): File[] =>
  parts.map(({ text }) => originals.get(String(text))).find((files) => files !== undefined) ?? filesFromParts(parts);
