import type { SessionStore } from "../../session-token/session-store.ts";
import type { Bridge } from "../bridge.ts";
import { registerAuthIpc } from "./session.ts";
import { registerWindowIpc } from "./window.ts";

/**
 * The services behind the channels. One that is made later, or not at all, is absent until then, and its handlers answer
 * for "not there yet"; so a handler reads its service from here on each call and never keeps it.
 */
export type ShellServices = {
  session: SessionStore;
  bringForward: () => void;
};

/** Registers every channel that the shell itself serves. Called once for the process, never for each window. */
export function registerShellIpc(bridge: Bridge, services: ShellServices) {
  registerAuthIpc(bridge, services.session, services.bringForward);
  registerWindowIpc(bridge);
}
