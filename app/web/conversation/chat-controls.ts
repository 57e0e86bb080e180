import type { ChatAttachment, ChatMessage, Workpiece } from "../../../server-api/index.ts";
import type { WorkspaceStub } from "../foundation/open-workspace.ts";
import type { OutputOf } from "./tool-call-labels.ts";
import type { ChatChanges } from "./use-changes.ts";

/**
 * Actions and state that the rows of a chat need. Must stay the same object while an answer streams, so that memoized rows don't render
 * again.
 */
export type ChatControls = {
  /** Id of the current person. Their own messages show no name. */
  userId?: string;
  working: boolean;
  thinkingOpen: boolean;
  /** Thinking time in seconds by message sequence. Known only for answers that streamed while this page was open. */
  thought: ReadonlyMap<number, number>;
  outputOf: OutputOf;
  appOf: (id: number) => Workpiece | undefined;
  /** Returns the workspace stub of the current session, which changes after a reconnect. */
  workspace: () => WorkspaceStub;
  changes: Pick<
    ChatChanges,
    "discardable" | "trailing" | "undoable" | "drafts" | "discardFrom" | "saveDraft" | "discardDraft"
  > & {
    askUndo: (sequence: number) => void;
  };
  canEdit: (entry: ChatMessage) => boolean;
  edit: (entry: Extract<ChatMessage, { type: "message" }>) => void;
  /** Null if a person has edited code since the last question. */
  regenerate: (() => void) | null;
  retry: () => void;
  showUsageLimit: () => void;
  openApp: (id: number) => void;
  download: (attachment: ChatAttachment) => void;
};
