import type { Bridge } from "./bridge.ts";
import type { ShellServices } from "./services.ts";

/** Channels for the session token, and for focusing the window after a sign-in in the system browser. */
export function registerAuthIpc({ handleFromApp, onFromApp }: Bridge, services: ShellServices) {
  const { session, bringWindowForward: bringForward } = services;
  handleFromApp("auth:get", () => session.get());
  onFromApp("auth:set", (_message, token) => {
    session.set(token);
    services.engine.accountChanged();
  });
  onFromApp("auth:clear", () => {
    session.clear();
    services.allowAnalytics(false);
    services.engine.accountChanged();
  });
  onFromApp("auth:allow-analytics", (_message, allowed) => services.allowAnalytics(allowed === true));
  onFromApp("window:bring-forward", bringForward);
}
