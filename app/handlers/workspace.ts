import type { Bridge } from "./bridge.ts";
import type { ShellServices } from "./services.ts";

/** Channels for a window's state of local work and the actions of its studio. */
export function registerWorkspaceIpc({ handleFromStudio }: Bridge, services: ShellServices) {
  handleFromStudio("ws:get", ({ window }) => services.codeWorkspace.get(window));
  handleFromStudio("ws:action", ({ window }, action) => services.codeWorkspace.act(window, action));
}
