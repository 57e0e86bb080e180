/** Window event: appends `text` to the draft in the message box of the open task. */
export const INSERT_PROMPT_EVENT = "velmo:insert-prompt";

export const insertPrompt = (text: string) =>
  void window.dispatchEvent(new CustomEvent(INSERT_PROMPT_EVENT, { detail: { text } }));
