import { dialog } from "electron";
import { currentCall } from "../tools/call-context.ts";
import type { Windows } from "../window/main-window.ts";
import { type AskInDialog, createQuestionOrder, createQuestionRelay, refusal } from "./question-relay.ts";

type Collaborators = {
  windows: Pick<Windows, "agentStudioWindow" | "notifyStudios">;
  /** The task that made a tool call, if that can be told. */
  taskOf: (tool: string, args: Record<string, unknown>) => Promise<string | null>;
  titleOf: (task: string) => Promise<string>;
};

/** The questions of the whole application: whoever needs the person's consent asks here. */
export function setUpQuestions({ windows, taskOf, titleOf }: Collaborators) {
  const askInDialog: AskInDialog = async ({ view: _cards, task, ...options }, signal) => {
    const title = task && (await titleOf(task).catch(() => null));
    if (signal?.aborted) return refusal(options);
    // No chat is on screen that would say what this is about.
    const detail = [title && `For the task “${title}”.`, options.detail].filter(Boolean).join("\n\n");
    const window = windows.agentStudioWindow();
    // It opens in front of whoever types: no button has the focus, so their next blank answers nothing.
    const question = { ...options, detail, defaultId: -1, ...(signal && { signal }) };
    return window ? dialog.showMessageBox(window, question) : dialog.showMessageBox(question);
  };
  const relay = createQuestionRelay({
    deliver: (event) => windows.notifyStudios("remote:question", event),
    fallback: askInDialog,
  });
  async function taskNow() {
    const call = currentCall();
    return call ? taskOf(call.tool, call.args) : null;
  }
  return { relay, askInDialog, ...createQuestionOrder(relay, taskNow) };
}

export type Questions = ReturnType<typeof setUpQuestions>;
