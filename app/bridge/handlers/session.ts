import type { Bridge } from "../bridge.ts";
import type { ShellServices } from "./index.ts";

/** The session token's channels, and the way back to the window after a sign-in in the system browser. */
export function registerAuthIpc({ handleFromApp, onFromApp }: Bridge, { session, bringForward }: ShellServices) {
  handleFromApp("auth:get", () => session.get());
  onFromApp("auth:set", (_message, token) => void session.set(token));
  onFromApp("auth:clear", () => session.clear());
  onFromApp("window:bring-forward", bringForward);
}
