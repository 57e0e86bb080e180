/** Attached files are lost when the page closes. Only their names are stored, to tell the person which files are missing. */
import type { AttachmentTray } from "./attachment-tray.ts";

/** Names of the attachments without errors. A folder counts as one name. */
export const namesInTray = (tray: Pick<AttachmentTray, "get">) => [
  ...new Set(tray.get().flatMap(({ name, folder, state }) => (state === "error" ? [] : (folder?.name ?? name)))),
];

/** Message about lost files. Null if there are none. */
export const lostFilesNotice = (names: unknown) =>
  Array.isArray(names) && names.length ? `Attached files are not kept. Add them again: ${names.join(", ")}` : null;
