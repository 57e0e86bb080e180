import type { RpcStub } from "capnweb";
import { useState } from "react";
import type { Brimlo, OutputKind } from "../../../server-api/index.ts";
import { exportFileName, notifySaved, saveGeneratedFile } from "../foundation/file-transfers.ts";
import { addToast, Download, IconButton, Menu, MenuItem } from "../ui/index.ts";
import { type ExportItem, exportFailureToast, exportItemsFor, formatFileSize, untilAborted } from "./export-formats.ts";

type Props = {
  brimlo: RpcStub<Brimlo> | null;
  brimloTitle: string;
  /** Chat whose version of the app is exported. Without it, the accepted version is exported. */
  chatId?: number | null;
  disabled?: boolean;
  output: OutputKind | null | undefined;
};

/** After this time in ms, a notice offers to cancel the export. The export goes on. */
const NOTICE_DELAY_MS = 60_000;

/** Export menu of an app. Only one export runs at a time. */
export function ExportMenu({ brimlo, brimloTitle, chatId, disabled, output }: Props) {
  const [open, setOpen] = useState(false);
  const [running, setRunning] = useState<ExportItem | null>(null);
  const items = exportItemsFor(output, brimloTitle);

  const run = async (item: ExportItem) => {
    if (!brimlo || running) return;
    setRunning(item);
    // Duplicate the stub: the original is disposed of when the person switches to another app.
    const app = brimlo.dup();
    const cancelling = new AbortController();
    const { signal } = cancelling;
    const made = new AbortController();
    let notice: ReturnType<typeof setTimeout> | undefined;
    let isLong = false;
    const showNotice = () => {
      isLong = true;
      const action = { label: "Cancel", onClick: () => cancelling.abort() };
      const title = `Exporting to ${item.label} takes longer than usual`;
      addToast({ title, action }, { timeout: 0, signal: made.signal });
    };
    const endNotice = () => {
      clearTimeout(notice);
      made.abort();
    };
    try {
      const { description, contentType, extension } = item;
      // In a browser, called after the person has chosen the file.
      const produce = async () => {
        notice = setTimeout(showNotice, NOTICE_DELAY_MS);
        // Also cancels a file that arrives after the person has cancelled the export.
        const receive = async () =>
          (await item.start(app, chatId, signal)).pipeThrough(new TransformStream({ flush: endNotice }), { signal });
        return untilAborted(receive(), signal);
      };
      const options = { description, contentType, extension };
      const file = await saveGeneratedFile(produce, exportFileName(brimloTitle, extension), options);
      if (!file.saved) return;
      const size = formatFileSize(file.size);
      notifySaved(file, file.path ? `${size} · ${file.path}` : size);
    } catch (error) {
      if (signal.aborted) return;
      console.error(`Failed to export app as ${item.label}:`, error);
      // After a long export, the person may be elsewhere: keep the message until it is closed.
      addToast({ ...exportFailureToast(item, error), variant: "error" }, isLong ? { timeout: 0 } : {});
    } finally {
      endNotice();
      app[Symbol.dispose]();
      setRunning(null);
    }
  };
  return (
    <span className="relative flex-none">
      <Menu
        align="end"
        open={open}
        onOpenChange={(next) => setOpen(next && !running)}
        trigger={
          <IconButton
            label={running ? `Exporting to ${running.label}` : "Export"}
            aria-label="Export"
            disabled={disabled || !brimlo}
            aria-disabled={running ? true : undefined}
            aria-busy={running ? true : undefined}
          >
            <Download />
          </IconButton>
        }
      >
        {items.map((item) => (
          <MenuItem key={item.id} icon={<item.icon />} onSelect={() => void run(item)}>
            {item.label}
          </MenuItem>
        ))}
      </Menu>
      {running && (
        <span
          aria-hidden="true"
          className="absolute inset-x-1.5 bottom-0.5 h-0.5 animate-[ui-breathe_1.2s_ease-in-out_infinite] rounded-pill bg-live"
        />
      )}
    </span>
  );
}
