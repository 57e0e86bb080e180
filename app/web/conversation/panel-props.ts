import type { RefObject } from "react";
import type { ActionRecord, Workpiece } from "../../../server-api/index.ts";
import type { WorkspaceStub } from "../foundation/open-workspace.ts";
import type { ChatCode } from "./chat-code.ts";
import type { ChatReports } from "./chat-reports.ts";
import type { ConsoleLogs } from "./console-logs.ts";

export type PanelProps = {
  workspaceId: string;
  /** Replaced after each reconnect. */
  overseer: WorkspaceStub;
  selectedChatId: number | null;
  /** What to show if `selectedChatId` is null: the list of chats, or an empty box for a new chat. Null while the chat to open is unknown. */
  place: "all" | "new" | null;
  /** Sequence of the message to scroll to. */
  focusSequence: number | null;
  /** All actions and observations of the workspace's connections; null while loading. */
  actions: readonly ActionRecord[] | null;
  /** Console output of the apps, which can be sent with a message. */
  logs: ConsoleLogs;
  /** Must stay the same array until an app changes. */
  apps: readonly Workpiece[];
  onReport: (reports: ChatReports) => void;
  /** Receives the code changes of the chat on screen. Must be a stable function. */
  onChatCode: (code: ChatCode) => void;
  onNavigateToChat: (chat: number | "all" | "new", options?: { replace?: boolean }) => void;
  onOpenBrimlo: (appId: number) => void;
  /** Receives the code of a running tool call in the chat on screen, complete up to now; null when the call ends. */
  onStreamingCode: (code: string | null) => void;
  /** A tool call may have changed what an app shows. */
  onBrimloPreviewStale: () => void;
  /** A turn ended in the chat on screen in which the agent worked on apps. */
  onAppsWorkedOn: () => void;
  /** Set by this panel: sends a message to the agent of the chat on screen. */
  askAgent: RefObject<(wish: string) => void>;
  /** The agent asks for a check whether an app works. The result is sent with `requestId`. */
  onVerifyAppRequested: (chatId: number, requestId: string, appId: number) => void;
  /** Returns why an app doesn't start with the chat's changes, or null if it starts. */
  findProblem: (chatId: number) => Promise<string | null>;
};
