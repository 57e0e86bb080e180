/** A person's own servers, as the studio names them. */
import type { VelmoDesktop } from "../../bridge/channels.ts";
import { getDesktopBridge } from "./desktop.ts";

export type Remote = VelmoDesktop["remote"];

/** The shell's servers, when this shell has them. */
export function getRemoteBridge(): Remote | null {
  const remote = getDesktopBridge()?.remote;
  return typeof remote?.list === "function" ? remote : null;
}
