/** Fired on the window; the open task's message box adds its `text` to what it holds. */
export const INSERT_PROMPT_EVENT = "velmo:insert-prompt";

export const insertPrompt = (text: string) =>
  void window.dispatchEvent(new CustomEvent(INSERT_PROMPT_EVENT, { detail: { text } }));
