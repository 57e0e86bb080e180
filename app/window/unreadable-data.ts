/** Warnings about stored data that can't be read: otherwise it would disappear without an explanation. */
import { type BaseWindow, dialog } from "electron";
import { formatList } from "../common/format-list.ts";
import { onDamagedFile } from "../common/json-file.ts";
import { foreignVaults } from "../common/password-vault.ts";

type PrimaryWindow = () => BaseWindow | null;

function warn(primaryWindow: PrimaryWindow, message: string, detail: string) {
  const options = { type: "warning" as const, message, detail };
  const window = primaryWindow();
  void (window ? dialog.showMessageBox(window, options) : dialog.showMessageBox(options));
}

export const warnOfDamagedFiles = (primaryWindow: PrimaryWindow) =>
  onDamagedFile(({ what, kept }) =>
    warn(
      primaryWindow,
      `Velmo can’t read ${what}.`,
      `The file is damaged, or was saved by a newer version of Velmo. Nothing was deleted: the old file is kept at ${kept}.`,
    ),
  );

/** Names the secrets that the person has to enter again after Velmo's data was moved to another computer. */
export function warnOfForeignSecrets(primaryWindow: PrimaryWindow) {
  const secrets = foreignVaults();
  if (!secrets.length) return;
  warn(
    primaryWindow,
    "Some of what you saved has to be entered again.",
    `It was encrypted for another computer or user, so Velmo can’t read it here: ${formatList(secrets)}. Your tasks and projects are not affected.`,
  );
}
