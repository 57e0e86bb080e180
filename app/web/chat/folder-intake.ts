/** Selects the files of a chosen folder that can be attached, and describes the skipped ones. */
import { pluralize } from "../../common/pluralize.ts";
import type { Intake } from "./attachment-tray.ts";
import { attachmentMimeType, detectMimeType, isSkippedPath } from "./attachment-types.ts";

const REASONS = ["ignored", "unsupported", "empty", "tooLarge", "duplicate", "overLimit"] as const;
export type FolderSkipCounts = Record<(typeof REASONS)[number], number>;
export type FolderFile = {
  file: File;
  /** Path including the folder's name. */
  path: string;
  mimeType: string;
  /** Detects files that were chosen before. Consists of path and size. */
  sourceKey: string;
};
export type FolderIntake = { folderName: string; accepted: FolderFile[]; skipped: FolderSkipCounts };

type IntakeLimits = {
  remainingFiles: number;
  remainingBytes: number;
  maxFileBytes: number;
  existingKeys: ReadonlySet<string>;
  /** The files are copied and not read, so files of any type and empty ones are accepted. */
  isCopied?: boolean;
};

const depth = (path: string) => path.split("/").length;

/** Selects files from the top level down, until a limit is reached. */
export function selectFolderFiles(files: readonly File[], limits: IntakeLimits): FolderIntake {
  const skipped = Object.fromEntries(REASONS.map((reason) => [reason, 0])) as FolderSkipCounts;
  const byPath = new Intl.Collator(undefined, { numeric: true });
  const sorted = files
    .map((file) => ({ file, path: (file.webkitRelativePath || file.name).replaceAll("\\", "/").replace(/^\/+/, "") }))
    .sort((a, b) => depth(a.path) - depth(b.path) || byPath.compare(a.path, b.path));
  const accepted: FolderFile[] = [];
  const keys = new Set(limits.existingKeys);
  let bytes = 0;
  for (const { file, path } of sorted) {
    const mimeType = attachmentMimeType(path, file.type) ?? (limits.isCopied ? detectMimeType(path, file.type) : null);
    const sourceKey = `${path}\0${file.size}`;
    if (isSkippedPath(path)) skipped.ignored++;
    else if (!mimeType) skipped.unsupported++;
    else if (file.size === 0 && !limits.isCopied) skipped.empty++;
    else if (file.size > limits.maxFileBytes) skipped.tooLarge++;
    else if (keys.has(sourceKey)) skipped.duplicate++;
    else if (accepted.length >= limits.remainingFiles || bytes + file.size > limits.remainingBytes) skipped.overLimit++;
    else {
      accepted.push({ file, path, mimeType, sourceKey });
      keys.add(sourceKey);
      bytes += file.size;
    }
  }
  return { folderName: sorted[0]?.path.split("/")[0] ?? "Folder", accepted, skipped };
}

/** Keys of the folder files in the tray. */
export const keysInTray = (tray: Intake): ReadonlySet<string> =>
  new Set(tray.files().flatMap(({ folder }) => folder?.sourceKey ?? []));

/** Adds the files to the tray as one folder. */
export function addToTray(tray: Intake, { folderName: name, accepted }: Pick<FolderIntake, "folderName" | "accepted">) {
  const id = crypto.randomUUID();
  tray.add(
    accepted.map(({ file, path, mimeType, sourceKey }) => {
      return { name: path, mimeType, source: file, folder: { id, name, sourceKey } };
    }),
  );
}

type LimitWords = { maxFiles: number; maxBytesLabel: string; maxFileBytesLabel: string };

/** Returns a sentence with the numbers of skipped files and the reasons. Null if no file was skipped. */
export function describeSkippedFiles(skipped: FolderSkipCounts, limits?: LimitWords): string | null {
  const phrases = (
    [
      ["overLimit", `over the limit of ${limits?.maxFiles} files / ${limits?.maxBytesLabel} per message`],
      ["unsupported", "of a type the assistant can't read"],
      ["tooLarge", `larger than ${limits?.maxFileBytesLabel}`],
      ["duplicate", "already attached"],
      ["ignored", "in hidden, dependency or system folders, or holding credentials"],
      ["empty", "empty"],
    ] as const
  ).flatMap(([reason, words]) => (skipped[reason] ? `${pluralize(skipped[reason], "file")} ${words}` : []));
  return phrases.length ? `Skipped ${phrases.join(", ")}.` : null;
}
