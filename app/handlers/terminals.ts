import type { Bridge } from "./bridge.ts";
import type { ShellServices } from "./services.ts";

export function registerTerminalIpc({ handleFromStudio, onFromStudio, sendToStudio }: Bridge, services: ShellServices) {
  const terminalWatched = new WeakSet<object>();

  handleFromStudio("local:term-open", ({ sender, window }, { dir, cols, rows }) => {
    const { terminals } = services;
    const owner = sender.id;
    if (!terminalWatched.has(sender)) {
      terminalWatched.add(sender);
      sender.once("destroyed", () => terminals.closeOwnedBy(owner));
    }
    return terminals.start({
      dir,
      cols,
      rows,
      owner,
      onData: (id, data, end) => sendToStudio(window, "local:term-data", { id, data, end }),
      onExit: (id, exit) => sendToStudio(window, "local:term-exit", { id, exit }),
    });
  });
  handleFromStudio("local:term-list", ({ sender }, { dir }) =>
    typeof dir === "string" ? services.terminals.list(dir, sender.id) : [],
  );
  onFromStudio("local:term-input", ({ sender }, { id, data }) => services.terminals.write(id, sender.id, data));
  onFromStudio("local:term-resize", ({ sender }, { id, cols, rows }) => services.terminals.resize(id, sender.id, cols, rows));
  onFromStudio("local:term-close", ({ sender }, { id }) => services.terminals.close(id, sender.id));
}
