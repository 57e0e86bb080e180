import type { ChatAttachment, ChatMessage, Workpiece } from "../../../server-api/index.ts";
import type { WorkspaceStub } from "../foundation/open-workspace.ts";
import type { OutputOf } from "./tool-call-labels.ts";
import type { ChatChanges } from "./use-changes.ts";

/** What can be done with the entries of a chat. Keep it the same object while an answer streams in. */
export type ChatControls = {
  /** The person; their own messages need no name. */
  userId?: string;
  working: boolean;
  thinkingOpen: boolean;
  /** Seconds that the agent thought before an answer, where this page was there. */
  thought: ReadonlyMap<number, number>;
  outputOf: OutputOf;
  appOf: (id: number) => Workpiece | undefined;
  /** The newest session's object. */
  workspace: () => WorkspaceStub;
  changes: Pick<
    ChatChanges,
    "discardable" | "trailing" | "undoable" | "drafts" | "discardFrom" | "saveDraft" | "discardDraft"
  > & {
    askUndo: (sequence: number) => void;
  };
  canEdit: (entry: ChatMessage) => boolean;
  edit: (entry: Extract<ChatMessage, { type: "message" }>) => void;
  regenerate: () => void;
  retry: () => void;
  showUsageLimit: () => void;
  openApp: (id: number) => void;
  download: (attachment: ChatAttachment) => void;
};
