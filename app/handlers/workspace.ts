import type { Bridge } from "./bridge.ts";
import type { ShellServices } from "./services.ts";

/** What a window shows of local work, and whatever its studio asks for there. */
export function registerWorkspaceIpc({ handleFromStudio }: Bridge, services: ShellServices) {
  function workspace() {
    if (!services.workspace) throw new Error("Not allowed.");
    return services.workspace;
  }
  handleFromStudio("ws:get", ({ window }) => workspace().get(window));
  handleFromStudio("ws:action", ({ window }, action) => workspace().act(window, action));
}
