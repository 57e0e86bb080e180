/** A person's own servers, as the studio names them. */
import type { VelmoDesktop } from "../../bridge/channels.ts";
import { getDesktopBridge } from "../foundation/desktop.ts";

/** The shell's servers, when this shell has them. */
export function getRemoteBridge(): VelmoDesktop["remote"] | null {
  const remote = getDesktopBridge()?.remote;
  return typeof remote?.list === "function" ? remote : null;
}

export const SERVER_ENVIRONMENT_LABELS = { dev: "Development", staging: "Staging", production: "Production" } as const;

export const formatServerAddress = ({ username, host, port }: { username: string; host: string; port: number }) =>
  `${username}@${host}${port === 22 ? "" : `:${port}`}`;
