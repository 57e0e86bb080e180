import type { VelmoDesktop } from "../../../bridge/channels.ts";
import { getDesktopBridge } from "../../foundation/desktop.ts";

export type GithubBridge = VelmoDesktop["github"];

/** The shell's way to GitHub; null outside the desktop application. */
export const getGithubBridge = (): GithubBridge | null => getDesktopBridge()?.github ?? null;
