import { createListeners } from "../../common/listeners.ts";
import { createAttachmentTray, type Destination } from "./attachment-tray.ts";

export type MessageBoxState = {
  draft: string;
  /** What there is to say of the files that were added. */
  notice: string | null;
};

/** A text put into a draft stands in a paragraph of its own. */
export const withInserted = (draft: string, text: string) =>
  draft && !draft.endsWith("\n") ? `${draft}\n\n${text}` : draft + text;

/** What is written and attached in one message box. It outlives the view that shows it, so that nothing is lost with a page. */
export function createComposerState({
  destination,
  draft = "",
}: {
  /** Where its files go; `say` tells the person about them. */
  destination: (say: (notice: string | null) => void) => Destination;
  draft?: string;
}) {
  let state: MessageBoxState = { draft, notice: null };
  const { subscribe, tell } = createListeners();
  function change(next: Partial<MessageBoxState>) {
    state = { ...state, ...next };
    tell();
  }
  const filesGo = destination((notice) => change({ notice }));
  const write = (edit: (draft: string) => string) => change({ draft: edit(state.draft) });
  return {
    get: () => state,
    subscribe,
    write,
    insert: (text: string) => write((before) => withInserted(before, text)),
    say: (notice: string | null) => change({ notice }),
    tray: createAttachmentTray(filesGo),
    /** How its files are spoken of. */
    words: filesGo.words,
  };
}

export type ComposerState = ReturnType<typeof createComposerState>;
