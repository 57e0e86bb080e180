import type { Bridge } from "./bridge.ts";
import { watchPageLifetime } from "./page-lifetime.ts";
import type { ShellServices } from "./services.ts";

const text = (value: unknown) => (typeof value === "string" ? value : "");

export function registerServerIpc({ handleFromStudio, onFromStudio, sendToStudio }: Bridge, services: ShellServices) {
  handleFromStudio("remote:list", () => services.servers.list());
  handleFromStudio("remote:save", (_message, { id, profile }) => services.servers.save(text(id) || null, profile));
  handleFromStudio("remote:remove", (_message, { id }) => services.servers.remove(text(id)));
  handleFromStudio("remote:test", (_message, { id }) => services.servers.test(text(id)));
  handleFromStudio("remote:forget-password", (_message, { id }) => services.servers.forgetPassword(text(id)));
  handleFromStudio("remote:pick-key", ({ window }) => services.servers.pickKey(window));
  handleFromStudio("remote:activity", () => services.serverTools.activity());
  handleFromStudio("remote:undo", (_message, { backupId }) => services.serverTools.undo(backupId));
  handleFromStudio("remote:tunnels", () => services.servers.tunnels.list());
  handleFromStudio("remote:tunnel-close", (_message, { hostId, remotePort }) => ({
    ok: services.servers.tunnels.close(text(hostId), Number(remotePort)),
  }));
  handleFromStudio("remote:settings", () => services.servers.settings());
  handleFromStudio("remote:set-settings", (_message, settings) => services.servers.setSettings(settings));

  // A reloaded page can't use the terminals of its earlier document.
  const watch = watchPageLifetime((page) => services.servers.terminals.closeOwnedBy(page));
  handleFromStudio("remote:term-open", ({ sender, window }, { id, cols, rows }) => {
    const { terminals } = services.servers;
    watch(sender);
    return terminals.start({
      id,
      cols,
      rows,
      owner: sender.id,
      onData: (terminal, data) => sendToStudio(window, "remote:term-data", { id: terminal, data }),
      onExit: (terminal, reason) => sendToStudio(window, "remote:term-exit", { id: terminal, reason }),
    });
  });
  onFromStudio("remote:term-input", ({ sender }, { id, data }) => services.servers.terminals.write(id, sender.id, data));
  onFromStudio("remote:term-resize", ({ sender }, { id, cols, rows }) =>
    services.servers.terminals.resize(id, sender.id, cols, rows),
  );
  handleFromStudio("remote:term-busy", ({ sender }, { id }) => services.servers.terminals.isBusy(id, sender.id));
  onFromStudio("remote:term-close", ({ sender }, { id }) => services.servers.terminals.close(id, sender.id));

  handleFromStudio("remote:save-key", (_message, { key, message }) => services.servers.saveKey(key, message));
}
