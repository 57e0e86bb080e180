import type { OutputFormat } from "../../../server-api/index.ts";
import { createListeners } from "../../common/listeners.ts";
import { createAttachmentTray, type Destination } from "./attachment-tray.ts";
import { type Draft, EMPTY_DRAFT, withFormatInFront } from "./tokens.ts";

type State = {
  draft: Draft;
  /** It is on its way; the answer decides whether it stays. */
  sending: boolean;
};

/** What a box held before an earlier message took its place there, to be written anew. */
type LaidAside = {
  draft: Draft;
  files: readonly File[];
  /** That message, for as long as it still stands in the chat. */
  earlier: { text: string; files: number } | null;
};

/**
 * A message while it is written: its words and its files. A box makes its own and ends it; a host that keeps one gives it to the
 * next box, which goes on with it, also while it is being sent.
 */
export function createMessageDraft(destination: Destination) {
  let state: State = { draft: EMPTY_DRAFT, sending: false };
  const { subscribe, tell } = createListeners();
  return {
    tray: createAttachmentTray(destination),
    /** The format that the host put in front of the words. */
    format: undefined as OutputFormat | undefined,
    laidAside: null as LaidAside | null,
    get: () => state,
    set(change: Partial<State>) {
      state = { ...state, ...change };
      tell();
    },
    subscribe,
  };
}
export type MessageDraft = ReturnType<typeof createMessageDraft>;

/** What the person wrote, without the format that the host put in front of it. */
export const ownWords = (message: MessageDraft, draft = message.get().draft) =>
  withFormatInFront(draft, message.format, undefined);
