import type { VelmoDesktop } from "../../bridge/channels.ts";
import { getDesktopBridge } from "../foundation/desktop.ts";

/** The shell's servers, when this shell has them. */
export function getRemoteBridge(): VelmoDesktop["remote"] | null {
  const remote = getDesktopBridge()?.remote;
  return typeof remote?.list === "function" ? remote : null;
}
