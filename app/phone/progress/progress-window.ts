import type { BaseWindow } from "electron";
import { openPrompt } from "../../window/prompt.ts";
import PAGE from "./progress.html?raw";

/** What a new window shows of what was said before. */
const MAX_LINES = 1_000;

export type Progress = {
  /** A line of the log. */
  say: (line: string) => void;
  /** What happens now, as the window's heading. */
  step: (line: string) => void;
  /** Brings the window forward, also where the person has closed it: the work goes on without it. */
  show: () => void;
  close: () => void;
};

/** Opens the window that tells how far a set-up is. */
export function openProgressWindow(parent: BaseWindow | null, title: string): Progress {
  let heading = "Starting…";
  let lines: string[] = [];
  let open: ReturnType<typeof openPrompt> | null = null;

  function show() {
    if (open && !open.window.isDestroyed()) return open.window.focus();
    open = openPrompt({
      title,
      width: 660,
      height: 420,
      minWidth: 420,
      minHeight: 240,
      backgroundColor: "#fafaf8",
      above: parent?.isDestroyed() ? null : parent,
      tells: true,
      page: PAGE,
      words: { title, heading, said: lines },
    });
    open.shown.catch(() => {});
  }
  async function tell(said: string[]) {
    if (!open) return;
    const { window, shown } = open;
    const words = { title, heading, said };
    // The first words come with the page. One that was closed misses nothing: the next has it all.
    await shown.then(() => window.webContents.executeJavaScript(`render(${JSON.stringify(words)})`)).catch(() => {});
  }
  show();
  return {
    say(line) {
      lines = [...lines.slice(1 - MAX_LINES), line];
      void tell([line]);
    },
    step(line) {
      heading = line;
      void tell([]);
    },
    show,
    close() {
      if (open && !open.window.isDestroyed()) open.window.destroy();
      open = null;
    },
  };
}
