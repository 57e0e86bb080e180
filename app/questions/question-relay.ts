/** Shows questions of the agent's work, one at a time: as a card in the open chats, or in a native dialog if no chat is open. */

import type { MessageBoxOptions } from "electron";
import type { QuestionCard, QuestionEvent, QuestionView } from "../bridge/records.ts";
import { createKeyedQueue } from "../common/keyed-queue.ts";
import { currentSignal } from "../tools/call-context.ts";

export type QuestionOptions = MessageBoxOptions & {
  /** Replaces `detail` on a card and is never truncated. The native dialog shows `detail`. */
  view?: QuestionView;
  /** Id of the task that the question is about, for questions that don't come from a tool call. */
  task?: string;
};
export type QuestionAnswer = { response: number; checkboxChecked: boolean };
/** Asks in a native dialog. If the signal aborts, the dialog closes and returns the cancel button. */
export type AskInDialog = (options: QuestionOptions, signal?: AbortSignal) => Promise<QuestionAnswer>;

type Collaborators = {
  /** Sends an event to all chats. */
  deliver: (event: QuestionEvent) => void;
  fallback: AskInDialog;
  now?: () => number;
};
type OpenQuestion = {
  card: QuestionCard;
  options: QuestionOptions;
  signal: AbortSignal | undefined;
  inDialog: boolean;
  /** Resolves the question. Returns false if it was already resolved. */
  finish: (answer: QuestionAnswer) => boolean;
};

const MAX_DETAIL = 6_000;

/** The result of a cancelled question. */
export const refusal = ({ cancelId = -1 }: QuestionOptions): QuestionAnswer => ({ response: cancelId, checkboxChecked: false });

function cardOf(id: string, options: QuestionOptions): QuestionCard {
  const { type, message, detail, buttons, defaultId, cancelId, checkboxLabel, checkboxChecked, view, task } = options;
  const labels = Array.isArray(buttons) ? buttons.map((label) => label.slice(0, 80)) : ["OK"];
  const index = (value: number | undefined, other: number) => (Number.isInteger(value) ? (value as number) : other);
  return {
    id,
    tone: type === "warning" ? "warning" : "question",
    message: (message ?? "").slice(0, 500),
    detail: (detail ?? "").slice(0, MAX_DETAIL),
    buttons: labels,
    defaultId: index(defaultId, 0),
    cancelId: index(cancelId, labels.length - 1),
    checkboxLabel: checkboxLabel?.slice(0, 200) || null,
    checkboxChecked: Boolean(checkboxChecked),
    ...(view && { view }),
    ...(task && { task }),
  };
}

/** Shows questions in the attached chats. A chat is identified by the id of its page. */
export function createQuestionRelay({ deliver, fallback, now = Date.now }: Collaborators) {
  const chats = new Set<number>();
  const open = new Map<string, OpenQuestion>();
  let counter = 0;
  const cards = () => [...open.values()].filter(({ inDialog }) => !inDialog).map(({ card }) => card);

  async function moveToDialog(question: OpenQuestion) {
    const { card, options, signal, finish } = question;
    question.inDialog = true;
    deliver({ type: "done", id: card.id });
    const cancelled = { response: card.cancelId, checkboxChecked: false };
    finish((await fallback(options, signal).catch(() => null)) ?? cancelled);
  }

  return {
    /** Registers a chat that can show questions. Returns the open cards. */
    attach(id: number): QuestionCard[] {
      chats.add(id);
      return cards();
    },

    /**
     * Unregisters a chat. After the last one, open questions move to native dialogs and stay there. Cards with one button are cancelled
     * instead, except warnings.
     */
    detach(id: number) {
      chats.delete(id);
      if (chats.size) return;
      for (const question of open.values()) {
        if (question.inDialog) continue;
        const isNews = question.card.buttons.length === 1 && question.card.tone !== "warning";
        if (isNews) question.finish({ response: question.card.cancelId, checkboxChecked: false });
        else void moveToDialog(question);
      }
    },

    available: () => chats.size > 0,

    /** `task` is the id of the task that waits for the answer, if any. */
    ask(asked: QuestionOptions, signal?: AbortSignal, task: string | null = null): Promise<QuestionAnswer> {
      const options = task ? { ...asked, task } : asked;
      if (!chats.size) return fallback(options, signal);
      const card = cardOf(`q${now().toString(36)}${++counter}`, options);
      const { id, cancelId } = card;
      const cancelled = { response: cancelId, checkboxChecked: false };
      if (signal?.aborted) return Promise.resolve(cancelled);
      return new Promise((resolve) => {
        const stopped = () => finish(cancelled);
        const question: OpenQuestion = { card, options, signal, inDialog: false, finish };
        function finish({ response, checkboxChecked }: QuestionAnswer) {
          if (!open.delete(id)) return false;
          signal?.removeEventListener("abort", stopped);
          if (!question.inDialog) deliver({ type: "done", id });
          resolve({ response, checkboxChecked: Boolean(checkboxChecked) });
          return true;
        }
        open.set(id, question);
        signal?.addEventListener("abort", stopped, { once: true });
        deliver({ type: "ask", card });
      });
    },

    /** Handles a click on a card. Returns false if the card isn't open or has no such button. */
    answer(id: string, response: number, checkboxChecked: boolean): boolean {
      const question = open.get(id);
      if (!question || question.inDialog || !Number.isInteger(response)) return false;
      if (response < 0 || response >= question.card.buttons.length) return false;
      return question.finish({ response, checkboxChecked });
    },
  };
}

export type QuestionRelay = ReturnType<typeof createQuestionRelay>;

/** The queue for all questions of the application. `taskNow` returns the id of the task that the current code works for. */
export function createQuestionOrder(relay: Pick<QuestionRelay, "ask">, taskNow: () => Promise<string | null>) {
  const inQueue = createKeyedQueue();
  /** Runs `ask` after all earlier questions have settled, whether they succeeded or failed. */
  const inOrder = <Result>(ask: () => Promise<Result>) => inQueue("question", ask);

  return {
    inOrder,
    /**
     * Queues a question to the person. The signal defaults to the signal of the current tool call: if it aborts, the question closes, or is
     * never shown, and the cancel button is returned.
     */
    askOneAtATime(options: QuestionOptions, signal = currentSignal()): Promise<QuestionAnswer> {
      const task = options.task ?? taskNow();
      return inOrder(async () => (signal?.aborted ? refusal(options) : relay.ask(options, signal, await task)));
    },
  };
}
