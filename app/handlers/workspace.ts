import type { Bridge } from "./bridge.ts";
import type { ShellServices } from "./services.ts";

/** What a window shows of local work, and whatever its studio asks for there. */
export function registerWorkspaceIpc({ handleFromStudio }: Bridge, services: ShellServices) {
  handleFromStudio("ws:get", ({ window }) => services.workspace.get(window));
  handleFromStudio("ws:action", ({ window }, action) => services.workspace.act(window, action));
}
