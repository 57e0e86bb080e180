import type { Servers } from "../remote/set-up.ts";
import type { Bridge } from "./bridge.ts";
import type { ShellServices } from "./index.ts";

export type ServerList = Pick<Servers, "list" | "activity" | "saveKey">;

export function registerServerIpc({ remoteHandle }: Bridge, services: ShellServices) {
  remoteHandle("remote:list", () => services.servers?.list() ?? []);
  remoteHandle("remote:activity", () => services.servers?.activity() ?? []);
  remoteHandle(
    "remote:save-key",
    (_message, { key, message }) =>
      services.servers?.saveKey(key, message) ?? {
        ok: false as const,
        error: "Private keys cannot be saved on this computer yet.",
      },
  );
}
