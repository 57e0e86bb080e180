import type { OutputFormat } from "../../../server-api/index.ts";
import { createListeners } from "../../common/listeners.ts";
import { createAttachmentTray, type Destination } from "./attachment-tray.ts";
import { type Draft, EMPTY_DRAFT, withFormatInFront } from "./tokens.ts";

type State = {
  draft: Draft;
  /** The message is being sent. The draft is cleared only on success. */
  sending: boolean;
  /** The earlier message that the person is editing, while it is still in the chat. */
  editing: { sequence: number; text: string; files: number } | null;
  /** The previous draft, restored after the editing. */
  stashed: { draft: Draft; files: readonly File[] } | null;
};

/**
 * Text and attachments of a message. A composer creates its own, or gets one from its parent component. The latter can be passed to the
 * next composer, also during sending.
 */
export function createMessageDraft(destination: Destination) {
  let state: State = { draft: EMPTY_DRAFT, sending: false, editing: null, stashed: null };
  const { subscribe, tell } = createListeners();
  return {
    tray: createAttachmentTray(destination),
    /** The output format that the parent component put in front of the text. */
    format: undefined as OutputFormat | undefined,
    get: () => state,
    set(change: Partial<State>) {
      state = { ...state, ...change };
      tell();
    },
    subscribe,
  };
}
export type MessageDraft = ReturnType<typeof createMessageDraft>;

/** The draft without the output format that the parent component put in front of it. */
export const draftWithoutFormat = (message: MessageDraft, draft = message.get().draft) =>
  withFormatInFront(draft, message.format, undefined);
