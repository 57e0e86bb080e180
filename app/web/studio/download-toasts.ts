import { getDesktopBridge } from "../foundation/desktop.ts";
import { notifySaved } from "../foundation/file-transfers.ts";
import { addToast } from "../ui/index.ts";

/** Shows a toast for each file that a page has downloaded. Returns a function that stops this. */
export function showDownloadToasts(): (() => void) | undefined {
  const bridge = getDesktopBridge();
  return bridge?.onDownloaded?.(({ name, path }) => {
    if (path === null) return addToast({ title: `${name} could not be saved.`, variant: "error" });
    notifySaved({ name, path });
  });
}
