/** Which files of a chosen folder go with a message, and the sentence about those that don't. */
import { pluralize } from "../../common/pluralize.ts";
import type { Intake } from "./attachment-tray.ts";
import { attachmentMimeType, isSkippedPath } from "./attachment-types.ts";

const REASONS = ["ignored", "unsupported", "empty", "tooLarge", "duplicate", "overLimit"] as const;
export type FolderSkipCounts = Record<(typeof REASONS)[number], number>;
export type FolderFile = {
  file: File;
  /** Begins with the folder's name. */
  path: string;
  mimeType: string;
  /** The same for the same file chosen again, as long as its size is the same. */
  sourceKey: string;
};
export type FolderIntake = { folderName: string; accepted: FolderFile[]; skipped: FolderSkipCounts };

type Room = { remainingFiles: number; remainingBytes: number; maxFileBytes: number; existingKeys: ReadonlySet<string> };

const depth = (path: string) => path.split("/").length;

/** Takes files in from the top of the folder down, for as long as there is room. */
export function selectFolderFiles(files: readonly File[], room: Room): FolderIntake {
  const skipped = Object.fromEntries(REASONS.map((reason) => [reason, 0])) as FolderSkipCounts;
  const byPath = new Intl.Collator();
  const sorted = files
    .map((file) => ({ file, path: (file.webkitRelativePath || file.name).replaceAll("\\", "/").replace(/^\/+/, "") }))
    .sort((a, b) => depth(a.path) - depth(b.path) || byPath.compare(a.path, b.path));
  const accepted: FolderFile[] = [];
  const keys = new Set(room.existingKeys);
  let bytes = 0;
  for (const { file, path } of sorted) {
    const mimeType = attachmentMimeType(path, file.type);
    const sourceKey = `${path}\0${file.size}`;
    if (isSkippedPath(path)) skipped.ignored++;
    else if (!mimeType) skipped.unsupported++;
    else if (file.size === 0) skipped.empty++;
    else if (file.size > room.maxFileBytes) skipped.tooLarge++;
    else if (keys.has(sourceKey)) skipped.duplicate++;
    else if (accepted.length >= room.remainingFiles || bytes + file.size > room.remainingBytes) skipped.overLimit++;
    else {
      accepted.push({ file, path, mimeType, sourceKey });
      keys.add(sourceKey);
      bytes += file.size;
    }
  }
  return { folderName: sorted[0]?.path.split("/")[0] ?? "Folder", accepted, skipped };
}

/** The files of folders that are in the tray already. */
export const keysInTray = (tray: Intake): ReadonlySet<string> =>
  new Set(tray.files().flatMap(({ folder }) => folder?.sourceKey ?? []));

/** Puts the files into the tray as one folder. */
export function addToTray(tray: Intake, { folderName: name, accepted }: Pick<FolderIntake, "folderName" | "accepted">) {
  const id = crypto.randomUUID();
  tray.add(
    accepted.map(({ file, path, mimeType, sourceKey }) => {
      return { name: path, mimeType, source: file, folder: { id, name, sourceKey } };
    }),
  );
}

type LimitWords = { maxFiles: number; maxBytesLabel: string; maxFileBytesLabel: string };

/** One sentence that says how many files were skipped and why; null when none was. */
export function describeSkippedFiles(skipped: FolderSkipCounts, limits: LimitWords): string | null {
  const phrases = (
    [
      ["overLimit", `over the limit of ${limits.maxFiles} files / ${limits.maxBytesLabel} per message`],
      ["unsupported", "of a type the assistant can't read"],
      ["tooLarge", `larger than ${limits.maxFileBytesLabel}`],
      ["duplicate", "already attached"],
      ["ignored", "in hidden, dependency or system folders, or holding credentials"],
      ["empty", "empty"],
    ] as const
  ).flatMap(([reason, words]) => (skipped[reason] ? `${pluralize(skipped[reason], "file")} ${words}` : []));
  return phrases.length ? `Skipped ${phrases.join(", ")}.` : null;
}
