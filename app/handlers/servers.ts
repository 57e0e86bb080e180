import type { Bridge } from "./bridge.ts";
import type { ShellServices } from "./services.ts";

export function registerServerIpc({ handleFromStudio }: Bridge, services: ShellServices) {
  handleFromStudio("remote:list", () => services.servers?.list() ?? []);
  handleFromStudio("remote:activity", () => services.servers?.activity() ?? []);
  handleFromStudio(
    "remote:save-key",
    (_message, { key, message }) =>
      services.servers?.saveKey(key, message) ?? {
        ok: false as const,
        error: "Private keys cannot be saved on this computer yet.",
      },
  );
}
