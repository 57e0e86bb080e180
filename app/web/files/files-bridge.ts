import type { VelmoDesktop } from "../../bridge/channels.ts";
import { getLocalBridge } from "../engine/engine-client.ts";

type AllFiles = VelmoDesktop["local"]["files"];
/** File functions of the desktop shell. An older shell may lack some of them. */
export type FilesBridge = Pick<AllFiles, "read"> & Partial<AllFiles>;

/** Null in a browser. */
export function getLocalFilesBridge(): FilesBridge | null {
  const files = getLocalBridge()?.files as FilesBridge | undefined;
  return files?.read ? files : null;
}

/** Returns the error message for a call that has rejected. */
export const failureText = (error: unknown, otherwise: string) => (error instanceof Error && error.message) || otherwise;
