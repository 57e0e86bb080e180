import type { WorkpieceFile } from "../../../server-api/index.ts";

/** What the page beside the chats follows of them. */
export type ChatReports = {
  /** Every chat there is; null until they are known. */
  chatIds: readonly number[] | null;
  /** An agent works in the chat on screen. */
  agentActive: boolean;
  /** The file that it is writing there. */
  activeFile: WorkpieceFile | null;
  /** Some chat proposes changes of the code. */
  anyProposed: boolean;
  /** The chat on screen does. */
  proposed: boolean;
};
export const NO_REPORTS: ChatReports = {
  chatIds: null,
  agentActive: false,
  activeFile: null,
  anyProposed: false,
  proposed: false,
};
