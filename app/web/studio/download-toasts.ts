import { getDesktopBridge } from "../foundation/desktop.ts";
import { tellOfSaved } from "../foundation/file-transfers.ts";
import { addToast } from "../ui/index.ts";

/** Says what pages have saved, and where, until the returned function is called: nothing else on screen would. */
export function tellOfDownloads(): (() => void) | undefined {
  const bridge = getDesktopBridge();
  return bridge?.onDownloaded?.(({ name, path }) => {
    if (path === null) return addToast({ title: `${name} could not be saved.`, variant: "error" });
    tellOfSaved({ name, path });
  });
}
