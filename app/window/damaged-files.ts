import { type BaseWindow, dialog, type MessageBoxOptions } from "electron";
import { onDamagedFile } from "../common/json-file.ts";

/** Shows a warning for each important file that can't be read: otherwise its content would disappear without an explanation. */
export function warnOfDamagedFiles(primaryWindow: () => BaseWindow | null) {
  onDamagedFile(({ what, kept }) => {
    const options: MessageBoxOptions = {
      type: "warning",
      message: `Velmo can’t read ${what}.`,
      detail: `The file is damaged, or was saved by a newer version of Velmo. Nothing was deleted: the old file is kept at ${kept}.`,
    };
    const window = primaryWindow();
    void (window ? dialog.showMessageBox(window, options) : dialog.showMessageBox(options));
  });
}
