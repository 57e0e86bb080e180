import type { BaseWindow } from "electron";
import type { PayloadOf } from "../bridge/channels.ts";
import type { ConfirmedFolder, FolderList, LocalAnswer, LocalStart } from "../bridge/records.ts";
import type { Bridge } from "./bridge.ts";
import type { ShellServices } from "./index.ts";

/** The studio's way to the coding engine on this computer. */
export type EngineBridge = {
  /** Fails with a sentence when the call breaks a rule; what the engine says comes back as an answer. */
  call: (window: BaseWindow, request: PayloadOf<"local:call">) => Promise<LocalAnswer>;
  folders: (window: BaseWindow) => FolderList;
};

const MOST_TASK_TEXT = 500;
const opened = (folder: ConfirmedFolder | null | undefined) => (folder?.ok ? folder.dir : null);
const text = (value: unknown) => (typeof value === "string" ? value : "");

export function registerLocalTaskIpc({ remoteHandle }: Bridge, services: ShellServices) {
  const noEngine: LocalStart = { ok: false, reason: "missing" };
  const notRunning: LocalAnswer = { ok: false, status: 0, reason: "stopped" };
  remoteHandle("local:start", ({ window }) => services.engine?.startForStudio(window) ?? noEngine);
  remoteHandle("local:call", ({ window }, request) => services.engineBridge?.call(window, request) ?? notRunning);
  remoteHandle("local:folders", ({ window }) => services.engineBridge?.folders(window) ?? { recent: [], current: null });

  remoteHandle("local:pick-folder", async ({ window }) => opened(await services.workspace?.pickFolder(window)));
  remoteHandle("local:new-task-folder", async ({ window }, request) =>
    opened(await services.workspace?.newTaskFolder(window, text(request.text).slice(0, MOST_TASK_TEXT))),
  );
  remoteHandle("local:confirm-folder", ({ window }, { dir }) => {
    if (!services.workspace) throw new Error("Not allowed.");
    return services.workspace.confirmTaskFolder(window, text(dir));
  });
}
