import type { VelmoDesktop } from "../../bridge/channels.ts";
import { getLocalBridge } from "../engine/engine-client.ts";

type AllFiles = VelmoDesktop["local"]["files"];
/** The shell's side of a person's files. An older shell may lack members. */
export type FilesBridge = Pick<AllFiles, "read"> & Partial<AllFiles>;

/** Null in a browser. */
export function getLocalFilesBridge(): FilesBridge | null {
  const files = getLocalBridge()?.files as FilesBridge | undefined;
  return files?.read ? files : null;
}

/** The sentence for a call that gave no answer at all. */
export const failureText = (error: unknown, otherwise: string) => (error instanceof Error && error.message) || otherwise;
