import { FitAddon } from "@xterm/addon-fit";
import { Terminal } from "@xterm/xterm";
import "@xterm/xterm/css/xterm.css";
import { copyToClipboard } from "../foundation/clipboard.ts";
import { focusOnArrival } from "../ui/focus-restoration.ts";
import { isApple, keyLabel } from "../ui/keys.ts";
import { connectTerminal, type TerminalState } from "./terminal-link.ts";
import type { TerminalSource } from "./terminal-source.ts";

export type TerminalScreen = ReturnType<typeof openTerminalScreen>;

/** Whether the key copies: Ctrl+C on Windows, Ctrl+Shift+C on Linux. Otherwise, Ctrl+C belongs to the running program. */
const copies = ({ key, ctrlKey, shiftKey, altKey }: KeyboardEvent) =>
  key.toLowerCase() === "c" && ctrlKey && !altKey && !isApple() && (shiftKey || navigator.platform.startsWith("Win"));

/** The key that leaves the terminal. All others, such as Tab and Escape, belong to the shell. */
const LEAVES = "Shift+F6";

/** Moves the focus from an element to the button or tab that shows it. */
function focusOpener(inside: HTMLElement) {
  for (let element: HTMLElement | null = inside; element; element = element.parentElement) {
    const opener = element.id && document.querySelector<HTMLElement>(`[aria-controls="${CSS.escape(element.id)}"]`);
    if (opener) return opener.focus();
  }
}

/** Renders a terminal into an element and adapts it to the element's size. */
export function openTerminalScreen(container: HTMLElement, source: TerminalSource, show: (state: TerminalState) => void) {
  const terminal = new Terminal({
    fontSize: 13,
    fontFamily: 'ui-monospace, SFMono-Regular, Menlo, Consolas, "Liberation Mono", monospace',
    cursorBlink: true,
    scrollback: 5_000,
    theme: { background: "#161616", foreground: "#e8e8e8" },
  });
  const fitting = new FitAddon();
  terminal.loadAddon(fitting);
  terminal.open(container);
  /** Fits the terminal to its container. Returns false if the container is hidden. */
  const fit = () => {
    if (!container.clientWidth || !container.clientHeight) return false;
    fitting.fit();
    return true;
  };
  fit();
  terminal.textarea!.ariaLabel = `Terminal. ${keyLabel(LEAVES)} leaves it.`;
  const take = () => focusOnArrival(terminal.textarea);
  take();
  const link = connectTerminal(
    source,
    {
      write: (text, drawn) => terminal.write(text, drawn),
      size: () => ({ cols: terminal.cols, rows: terminal.rows }),
      focus: take,
    },
    show,
  );
  terminal.onData(link.type);
  terminal.attachCustomKeyEventHandler((event) => {
    if (event.key === "F6" && event.shiftKey) {
      event.preventDefault();
      if (event.type === "keydown") focusOpener(container);
      return false;
    }
    if (!copies(event) || !terminal.hasSelection()) return true;
    event.preventDefault();
    if (event.type === "keydown") {
      // If copying fails, the text stays selected.
      void copyToClipboard(terminal.getSelection()).then((done) => done && terminal.clearSelection());
    }
    return false;
  });
  const refit = () => {
    if (fit()) link.resize();
  };
  const observer = new ResizeObserver(refit);
  observer.observe(container);
  return {
    /** The tab became visible. Keyboard users keep the focus on the tabs: a shell would capture Tab. */
    activate() {
      refit();
      take();
    },
    close() {
      observer.disconnect();
      link.end();
      terminal.dispose();
    },
  };
}
