/** Files that pages of the side panel have downloaded. */
import { setTimeout as pause } from "node:timers/promises";
import type { DownloadItem, WebContents } from "electron";

type Saved = Pick<DownloadItem, "getFilename" | "getSavePath" | "getState">;
const files = new WeakMap<WebContents, Saved[]>();
const MAX_WAIT_MS = 5_000;

export const downloadsOf = (page: WebContents): readonly Saved[] => files.get(page) ?? [];
export function recordDownload(page: WebContents, file: Saved) {
  files.set(page, [...downloadsOf(page), file].slice(-50));
}

/** Describes a download for the agent. Waits up to 5 s for the download to end. After that, reports that it is still running. */
export async function describeSaved(file: Saved): Promise<string> {
  for (const end = Date.now() + MAX_WAIT_MS; file.getState() === "progressing" && Date.now() < end; ) await pause(50);
  const name = JSON.stringify(file.getFilename());
  if (file.getState() === "completed") return `It saved the file ${JSON.stringify(file.getSavePath())}.`;
  if (file.getState() === "progressing") return `It is saving the file ${name}, which isn't there yet.`;
  return `The file ${name} was not saved.`;
}
