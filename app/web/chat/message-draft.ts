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

/** Text and attachments of a message. They outlive the composer, also while they are being sent. */
export function createMessageDraft(destination: Destination) {
  let state: State = { draft: EMPTY_DRAFT, sending: false, editing: null, stashed: null };
  const { subscribe, tell } = createListeners();
  return {
    tray: createAttachmentTray(destination),
    /** The output format that the parent component put in front of the text. */
    format: undefined as OutputFormat | undefined,
    /** Model that will answer. Files are uploaded for this model. */
    modelId: null as string | null,
    /** Opens the chat that this message began. Set by the page that shows the box. */
    onBegun: undefined as ((chatId: number) => void) | undefined,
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
