/** View state of the workspace page: which app and tab are shown, and what is stored on this computer. */
import type { Workpiece } from "../../../../server-api/index.ts";
import { isRecord } from "../../../common/is-record.ts";
import { defineSetting, oneOf } from "../../foundation/setting.ts";

/** Null if the person hasn't chosen a view. `appId`: the app that is shown, or that was shown last. */
export type ViewMode = { mode: "chat" | "app"; appId?: number } | null;
export type PaneTab = "app" | "code" | "connections";

export const viewModeSetting = (workspaceId: string) =>
  defineSetting(`brimlos:tessaron:workspaceVisibility:${workspaceId}`, readViewMode);
function readViewMode(stored: string | null): ViewMode {
  // Format of earlier versions, which had one app per workspace.
  if (stored === "open") return { mode: "app" };
  if (stored === "closed") return { mode: "chat" };
  const value: unknown = JSON.parse(stored ?? "null");
  if (!isRecord(value)) return null;
  const appId = Number.isInteger(value.appId) ? { appId: value.appId as number } : null;
  if (value.mode === "chat") return { mode: "chat", ...appId };
  return value.mode === "app" && appId ? { mode: "app", ...appId } : null;
}

export const railExpandedSetting = defineSetting("brimlos:tessaron:appRailExpanded", oneOf("true", "false"));

/** Apps visible in a chat: accepted apps and the drafts of this chat. */
export const appsOfChat = (apps: readonly Workpiece[], chatId: number | null) =>
  apps.filter((app) => app.chatId === undefined || app.chatId === chatId);

/** Returns the first of the wanted apps that exists, otherwise the first app. */
export const firstOf = (apps: readonly Workpiece[], ...wanted: (number | undefined)[]): Workpiece | null =>
  wanted.map((id) => apps.find((app) => app.id === id)).find(Boolean) ?? apps[0] ?? null;

/** Returns the view to store. Deleted apps are replaced by another app. */
export function confirmedViewMode(mode: ViewMode, apps: readonly Workpiece[], defaultId: number | undefined): ViewMode {
  if (mode?.mode !== "app") return mode;
  if (mode.appId !== undefined && apps.some((app) => app.id === mode.appId)) return mode;
  const lasting = apps.filter((app) => app.chatId === undefined);
  const app = firstOf(lasting, defaultId);
  return app ? { mode: "app", appId: app.id } : { mode: "chat" };
}

/** Returns whether the file is part of the app's page or server side. */
const isAppCodeFile = (name: string) =>
  name === "server.js" || name === "client.js" || (/\.(tsx|jsx|ts)$/.test(name) && !name.endsWith(".d.ts"));

/** Returns the tab that shows the result of a turn in which the agent wrote these files. */
export function tabAfterTurn(writtenFiles: readonly string[]): PaneTab | null {
  if (writtenFiles.some(isAppCodeFile)) return "app";
  return writtenFiles.length ? "code" : null;
}
