import type { ConfirmedFolder } from "../bridge/records.ts";
import type { Bridge } from "./bridge.ts";
import type { ShellServices } from "./services.ts";

const MAX_TASK_TEXT = 500;
const opened = (folder: ConfirmedFolder | null) => (folder?.ok ? folder.dir : null);
const text = (value: unknown) => (typeof value === "string" ? value : "");

export function registerLocalTaskIpc({ handleFromStudio }: Bridge, services: ShellServices) {
  handleFromStudio("local:start", ({ window }) => services.engine.startForStudio(window));
  handleFromStudio("local:call", (_message, request) => services.engineBridge.call(request));
  handleFromStudio("local:folders", ({ window }) => ({
    recent: services.codeWorkspace.store.recentFolders(),
    current: services.codeWorkspace.folderFor(window) ?? services.engine.currentCodeProject(),
  }));

  handleFromStudio("local:pick-folder", async ({ window }) => opened(await services.codeWorkspace.pickFolder(window)));
  handleFromStudio("local:new-task-folder", async ({ window }, request) =>
    opened(await services.codeWorkspace.newTaskFolder(window, text(request.text).slice(0, MAX_TASK_TEXT))),
  );
  handleFromStudio("local:confirm-folder", ({ window }, { dir }) => services.codeWorkspace.confirmTaskFolder(window, text(dir)));
}
