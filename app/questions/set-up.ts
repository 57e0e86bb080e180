import { dialog } from "electron";
import type { Windows } from "../window/main-window.ts";
import { type AskInDialog, createQuestionOrder, createQuestionRelay, refusal } from "./question-relay.ts";

/** The questions of the whole application: whoever needs the person's consent asks here. */
export function setUpQuestions(windows: Pick<Windows, "agentStudioWindow" | "notifyStudios">) {
  const askInDialog: AskInDialog = async ({ view: _cards, ...options }, signal) => {
    if (signal?.aborted) return refusal(options);
    const window = windows.agentStudioWindow();
    const question = { ...options, ...(signal && { signal }) };
    return window ? dialog.showMessageBox(window, question) : dialog.showMessageBox(question);
  };
  const relay = createQuestionRelay({
    deliver: (event) => windows.notifyStudios("remote:question", event),
    fallback: askInDialog,
  });
  return { relay, askInDialog, ...createQuestionOrder(relay) };
}

export type Questions = ReturnType<typeof setUpQuestions>;
