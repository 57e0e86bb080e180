import type { Bridge } from "./bridge.ts";
import type { ShellServices } from "./services.ts";

const MISSING = "Servers are not part of this version of Velmo yet.";
const text = (value: unknown) => (typeof value === "string" ? value : "");

export function registerServerIpc({ handleFromStudio }: Bridge, services: ShellServices) {
  const missing = { ok: false as const, error: MISSING };

  handleFromStudio("remote:list", () => services.servers?.list() ?? []);
  handleFromStudio("remote:save", (_message, { id, profile }) => services.servers?.save(text(id) || null, profile) ?? missing);
  handleFromStudio("remote:remove", (_message, { id }) => services.servers?.remove(text(id)) ?? missing);
  handleFromStudio("remote:test", (_message, { id }) => services.servers?.test(text(id)) ?? { ...missing, keyRefused: false });
  handleFromStudio("remote:forget-password", (_message, { id }) => services.servers?.forgetPassword(text(id)) ?? missing);
  handleFromStudio("remote:pick-key", ({ window }) => services.servers?.pickKey(window) ?? null);
  handleFromStudio("remote:activity", () => services.servers?.activity() ?? []);
  handleFromStudio("remote:undo", (_message, { backupId }) => services.serverTools?.undo(backupId) ?? missing);
  handleFromStudio("remote:settings", () => services.servers?.settings() ?? { connectWithoutAsking: false });
  handleFromStudio(
    "remote:set-settings",
    (_message, settings) => services.servers?.setSettings(settings) ?? { connectWithoutAsking: false },
  );
  handleFromStudio("remote:save-key", (_message, { key, message }) => services.servers?.saveKey(key, message) ?? missing);
}
