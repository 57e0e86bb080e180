/** What the workspace's page shows beside the chat, and what of it this computer remembers. */
import type { Workpiece } from "../../../../server-api/index.ts";
import { isRecord } from "../../../common/is-record.ts";
import { defineSetting, oneOf } from "../../foundation/setting.ts";

/** Null: nobody has chosen, so the page decides. */
export type ViewMode = { mode: "chat" } | { mode: "app"; appId?: number } | null;
export type PaneTab = "app" | "code" | "connections";

export const viewModeSetting = (workspaceId: string) =>
  defineSetting(`brimlos:tessaron:workspaceVisibility:${workspaceId}`, readViewMode);
function readViewMode(stored: string | null): ViewMode {
  // As it was kept before there were several apps.
  if (stored === "open") return { mode: "app" };
  if (stored === "closed") return { mode: "chat" };
  const value: unknown = JSON.parse(stored ?? "null");
  if (!isRecord(value)) return null;
  if (value.mode === "chat") return { mode: "chat" };
  return value.mode === "app" && Number.isInteger(value.appId) ? { mode: "app", appId: value.appId as number } : null;
}

export const railExpandedSetting = defineSetting("brimlos:tessaron:appRailExpanded", oneOf("true", "false"));

/** The apps that a chat knows: the workspace's, and those that exist only there. */
export const appsOfChat = (apps: readonly Workpiece[], chatId: number | null) =>
  apps.filter((app) => app.chatId === undefined || app.chatId === chatId);

/** The first of the wanted apps that there is, else the first of all. */
export const firstOf = (apps: readonly Workpiece[], ...wanted: (number | undefined)[]): Workpiece | null =>
  wanted.map((id) => apps.find((app) => app.id === id)).find(Boolean) ?? apps[0] ?? null;

/** The view that is remembered once the apps are known: a draft may be gone tomorrow, and a deleted app is. */
export function confirmedViewMode(mode: ViewMode, apps: readonly Workpiece[], defaultId: number | undefined): ViewMode {
  if (mode?.mode !== "app") return mode;
  if (mode.appId !== undefined && apps.some((app) => app.id === mode.appId)) return mode;
  const lasting = apps.filter((app) => app.chatId === undefined);
  const app = firstOf(lasting, defaultId);
  return app ? { mode: "app", appId: app.id } : { mode: "chat" };
}

/** Files that make up an app's page or its server side; others are read, not run. */
export const isAppCodeFile = (name: string) =>
  name === "server.js" || name === "client.js" || (/\.(tsx|jsx|ts)$/.test(name) && !name.endsWith(".d.ts"));

/** What an agent's turn did so far, to go back to the app or to the code at its end. */
export type TurnTracker = { chatId: number; wroteFile: boolean; wroteAppCode: boolean; personChose: boolean };
export const newTurn = (chatId: number): TurnTracker => ({ chatId, wroteFile: false, wroteAppCode: false, personChose: false });

export function tabAfterTurn({ personChose, wroteFile, wroteAppCode }: TurnTracker): PaneTab | null {
  if (personChose) return null;
  if (wroteAppCode) return "app";
  return wroteFile ? "code" : null;
}
