/** Bridge for the person's own servers. */
import type { VelmoDesktop } from "../../bridge/channels.ts";
import { getDesktopBridge } from "./desktop.ts";

export type Remote = VelmoDesktop["remote"];

/** Returns the bridge, or null in a browser and in shells without this feature. */
export function getRemoteBridge(): Remote | null {
  const remote = getDesktopBridge()?.remote;
  return typeof remote?.list === "function" ? remote : null;
}
