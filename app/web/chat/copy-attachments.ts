/** Copies the attached files of a message into the task's folder, and tells the agent where they are. */

import { LocalEngineError, requireLocalBridge } from "../engine/engine-client.ts";
import type { LocalMessagePart } from "../engine/engine-records.ts";
import { toBase64 } from "../foundation/base64.ts";
import type { LocalFile, PreparedAttachment } from "./attachment-tray.ts";
import { isPictureMime } from "./attachment-types.ts";
import { copiedFilePart, shownFilePart } from "./local-message-parts.ts";
import { partsOf } from "./task-attachments.ts";

export type Copying = { signal: AbortSignal; onProgress: (text: string | null) => void };
/**
 * Returns the message parts for the files. `isAttached`: the task is already running, so the files don't belong to its project. Rejects with
 * a message for the person if a file can't be copied. If `signal` aborts, deletes the copies and rejects with the signal's reason.
 */
export async function copyAttachments(
  folder: string,
  attachments: readonly PreparedAttachment[],
  { signal, onProgress, isAttached }: Copying & { isAttached: boolean },
): Promise<LocalMessagePart[]> {
  const shown = partsOf(attachments);
  const sentBefore = attachments.flatMap((item) => ("parts" in item ? item.parts.filter((part) => shown.includes(part)) : []));
  const files = attachments.flatMap((item) => ("source" in item ? item : []));
  if (!files.length) return sentBefore;
  const noun = files.every(({ source }) => isPictureMime(source.type)) ? "photo" : "file";
  const batch = crypto.randomUUID();
  const end = () => requireLocalBridge().files.endAdding(folder, batch, signal.aborted);
  signal.addEventListener("abort", end, { once: true });
  /** Copied files by their path in the task's folder. Identical files have the same path. */
  const copied = new Map<string, LocalFile>();
  try {
    for (const [index, file] of files.entries()) {
      onProgress(`Copying ${noun} ${index + 1} of ${files.length}`);
      const answer = await copyFile(folder, file, isAttached, batch);
      signal.throwIfAborted();
      if (!answer.ok) throw new LocalEngineError(answer.error);
      if (!copied.has(answer.path)) copied.set(answer.path, file);
    }
  } finally {
    signal.removeEventListener("abort", end);
    // After "Cancel", waits until the copies are deleted. Otherwise another attempt would use them.
    await end();
    onProgress(null);
  }
  return [...sentBefore, ...copiedParts(copied, shown)];
}

async function copyFile(folder: string, { source, path }: LocalFile, isAttached: boolean, batch: string) {
  const { files } = requireLocalBridge();
  const answer = await files.add(folder, path, source, isAttached, batch);
  if (answer.ok || answer.hasPath !== false) return answer;
  const content = toBase64(new Uint8Array(await source.arrayBuffer()));
  return files.add(folder, path, source, isAttached, batch, content);
}

/** Returns, for each file or folder, a part that says where it is, followed by the parts that show its content. */
function copiedParts(copied: ReadonlyMap<string, LocalFile>, shown: readonly LocalMessagePart[]): LocalMessagePart[] {
  const groups = new Map<string, LocalFile[]>();
  for (const [at, file] of copied) {
    const depth = file.path.split("/").length - 1;
    const place = depth ? at.split("/").slice(0, -depth).join("/") : at;
    const group = groups.get(place) ?? [];
    group.push(file);
    groups.set(place, group);
  }
  return [...groups].flatMap(([at, files]) => {
    const contents = files.flatMap(({ part }) => (part && shown.includes(part) ? part : []));
    const bytes = files.reduce((sum, { source }) => sum + source.size, 0);
    if (files[0]!.path.includes("/")) return [copiedFilePart(at, bytes, files.length), ...contents];
    return contents.length ? [shownFilePart(at), ...contents] : [copiedFilePart(at, bytes)];
  });
}
