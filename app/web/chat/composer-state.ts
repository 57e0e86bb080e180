import { createListeners } from "../../common/listeners.ts";
import { createAttachmentTray, type Destination } from "./attachment-tray.ts";

export type MessageBoxState = {
  draft: string;
  /** Message about the attached files. */
  notice: string | null;
};

/** Appends text to a draft as a new paragraph. */
export const withInserted = (draft: string, text: string) =>
  draft && !draft.endsWith("\n") ? `${draft}\n\n${text}` : draft + text;

/** Draft and attachments of one message box. This state outlives the component, so that leaving the page loses nothing. */
export function createComposerState({
  destination,
  draft = "",
}: {
  /** Creates the destination for files. `say` shows a message about them. */
  destination: (say: (notice: string | null) => void) => Destination;
  draft?: string;
}) {
  let state: MessageBoxState = { draft, notice: null };
  const { subscribe, tell } = createListeners();
  function change(next: Partial<MessageBoxState>) {
    state = { ...state, ...next };
    tell();
  }
  const write = (edit: (draft: string) => string) => change({ draft: edit(state.draft) });
  return {
    get: () => state,
    subscribe,
    write,
    insert: (text: string) => write((before) => withInserted(before, text)),
    say: (notice: string | null) => change({ notice }),
    tray: createAttachmentTray(destination((notice) => change({ notice }))),
  };
}

export type ComposerState = ReturnType<typeof createComposerState>;
