/** The files of a message that was not sent end with its page. Their names outlive it, so that the person hears what is missing. */
import type { AttachmentTray } from "./attachment-tray.ts";

/** Of those that would have gone along; a folder counts as one. */
export const namesInTray = (tray: Pick<AttachmentTray, "get">) => [
  ...new Set(tray.get().flatMap(({ name, folder, state }) => (state === "error" ? [] : (folder?.name ?? name)))),
];

/** What to tell of the names that were kept; null when there are none. */
export const lostFilesNotice = (names: unknown) =>
  Array.isArray(names) && names.length ? `Attached files are not kept. Add them again: ${names.join(", ")}` : null;
