import type { OutputFormat } from "../../../server-api/index.ts";
import { createListeners } from "../../common/listeners.ts";
import { sha256 } from "../foundation/base64.ts";
import { createAttachmentTray, type Destination, type PreparedAttachment } from "./attachment-tray.ts";
import type { Draft as StoredDraft } from "./draft-storage.ts";
import { type Draft, EMPTY_DRAFT, LOGO_SPACER, withFormatInFront } from "./tokens.ts";

type State = {
  draft: Draft;
  /** The message is being sent. The draft is cleared only on success. */
  sending: boolean;
  /** The earlier message that the person is editing, while it is still in the chat. */
  editing: { sequence: number; text: string; files: number } | null;
  /** The previous draft, stored during the editing. */
  laidAside: { draft: Draft; files: readonly File[] } | null;
};

/**
 * Text and attachments of a message. A composer creates its own, or gets one from its parent component. The latter can be passed to the
 * next composer, also during sending. `stored`: text and key to begin with.
 */
export function createMessageDraft(destination: Destination, stored?: StoredDraft | null) {
  const draft = stored ? { text: stored.text, tokens: [] } : EMPTY_DRAFT;
  let state: State = { draft, sending: false, editing: null, laidAside: null };
  const { subscribe, tell } = createListeners();
  return {
    tray: createAttachmentTray(destination),
    /** Part of the message's idempotency key. It is stored with the draft, and replaced when the message was sent. */
    key: stored?.key ?? crypto.randomUUID(),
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

/**
 * Returns the idempotency key of a message. The same text and files of a draft have the same key, also after a reload: if the message has
 * arrived already, the server doesn't run it again.
 */
export async function idempotencyKey(draftKey: string, text: string, files: readonly PreparedAttachment[] = []) {
  const hashes = files.map((file) => "hash" in file && file.hash);
  const content = JSON.stringify([text.replaceAll(LOGO_SPACER, "").trim(), hashes]);
  return `${draftKey}/${await sha256(new TextEncoder().encode(content))}`;
}
/** Returns the draft's part of an idempotency key. */
export const draftKeyOf = (key: string) => key.split("/")[0]!;

/** The draft without the output format that the parent component put in front of it. */
export const draftWithoutFormat = (message: MessageDraft, draft = message.get().draft) =>
  withFormatInFront(draft, message.format, undefined);
