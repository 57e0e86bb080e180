import { dialog } from "electron";
import { currentCall } from "../tools/call-context.ts";
import type { Windows } from "../window/main-window.ts";
import { type AskInDialog, createQuestionOrder, createQuestionRelay, refusal } from "./question-relay.ts";

type Collaborators = {
  windows: Pick<Windows, "agentStudioWindow" | "notifyStudios">;
  /** Returns the id of the task that made a tool call, or null if unknown. */
  taskOf: (tool: string, args: Record<string, unknown>) => Promise<string | null>;
  titleOf: (task: string) => Promise<string>;
};

/** Creates the question queue of the application. Everything that needs the person's consent uses it. */
export function setUpQuestions({ windows, taskOf, titleOf }: Collaborators) {
  const askInDialog: AskInDialog = async ({ view: _cards, task, ...options }, signal) => {
    const title = task && (await titleOf(task).catch(() => null));
    if (signal?.aborted) return refusal(options);
    // No chat shows which task asks, so the dialog names it.
    const detail = [title && `For the task “${title}”.`, options.detail].filter(Boolean).join("\n\n");
    const window = windows.agentStudioWindow();
    // No default button: the dialog may open while the person types, and a space or Enter must not answer it.
    const question = { ...options, detail, defaultId: -1, ...(signal && { signal }) };
    return window ? dialog.showMessageBox(window, question) : dialog.showMessageBox(question);
  };
  const relay = createQuestionRelay({
    deliver: (event) => windows.notifyStudios("remote:question", event),
    fallback: askInDialog,
  });
  /** Returns the task of the running tool call, or null. */
  async function taskNow() {
    const call = currentCall();
    return call ? taskOf(call.tool, call.args) : null;
  }
  return { relay, askInDialog, taskNow, ...createQuestionOrder(relay, taskNow) };
}

export type Questions = ReturnType<typeof setUpQuestions>;
