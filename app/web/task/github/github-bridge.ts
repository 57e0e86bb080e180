/*
 * Reaches the GitHub functions of the desktop bridge and derives their type from it.
 */
import type { VelmoDesktop } from "../../../bridge/channels.ts";
import { getDesktopBridge } from "../../foundation/desktop.ts";

export type GithubBridge = VelmoDesktop["github"];

/** Null outside the desktop application. */
export const getGithubBridge = (): GithubBridge | null => getDesktopBridge()?.github ?? null;
