/** Questions that the agent's work waits for: one at a time, as a card in the chats on screen, else as a native dialog. */
import type { MessageBoxOptions } from "electron";
import type { QuestionCard, QuestionEvent, QuestionView } from "../bridge/records.ts";
import { currentSignal } from "../tools/call-context.ts";

export type QuestionOptions = MessageBoxOptions & {
  /** What a card shows in place of the detail, whole; the detail is then for the native dialog. */
  view?: QuestionView;
  /** The task that it is about, when no tool call of that task asks. */
  task?: string;
};
export type QuestionAnswer = { response: number; checkboxChecked: boolean };
/** Asks in the system's own dialog; when the signal fires, the dialog closes as if cancelled. */
export type AskInDialog = (options: QuestionOptions, signal?: AbortSignal) => Promise<QuestionAnswer>;

type Collaborators = {
  /** Sends a message to every chat. */
  deliver: (event: QuestionEvent) => void;
  fallback: AskInDialog;
  now?: () => number;
};
type OpenQuestion = {
  card: QuestionCard;
  options: QuestionOptions;
  signal: AbortSignal | undefined;
  inDialog: boolean;
  /** Settles the question, once: a later answer finds it gone and gives false. */
  finish: (answer: QuestionAnswer) => boolean;
};

const MAX_DETAIL = 6_000;

/** What a stopped question's asker gets. */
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

/** Shows questions to the chats that are attached; a chat is named by its page. */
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
    /** A chat that can show questions is on screen; gives the cards open now. */
    attach(id: number): QuestionCard[] {
      chats.add(id);
      return cards();
    },

    /** The chat is gone. The last one leaves its questions to the native dialog, where they stay; news that it showed end with it, unless they warn. */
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

    /** `task` is the one whose work waits for the answer, if any. */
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

    /** Takes the person's click on a card; false when that card is not open or has no such button. */
    answer(id: string, response: number, checkboxChecked: boolean): boolean {
      const question = open.get(id);
      if (!question || question.inDialog || !Number.isInteger(response)) return false;
      if (response < 0 || response >= question.card.buttons.length) return false;
      return question.finish({ response, checkboxChecked });
    },
  };
}

export type QuestionRelay = ReturnType<typeof createQuestionRelay>;

/** The one line in which every question of the application waits its turn. `taskNow` gives the task that this code works for. */
export function createQuestionOrder(relay: Pick<QuestionRelay, "ask">, taskNow: () => Promise<string | null>) {
  let last: Promise<unknown> = Promise.resolve();

  /** Runs an operation once every question before it has settled, however that ended. */
  function inOrder<Result>(ask: () => Promise<Result>): Promise<Result> {
    const mine = last.then(ask);
    last = mine.catch(() => {});
    return mine;
  }

  return {
    inOrder,
    /**
     * Asks the person for the tool call that runs now, if any: when that call is stopped, the question goes away and its
     * answer is the cancel button's. A question that still waits its turn is then never shown. Whoever asks for something else
     * gives its signal.
     */
    askOneAtATime(options: QuestionOptions, signal = currentSignal()): Promise<QuestionAnswer> {
      const task = options.task ?? taskNow();
      return inOrder(async () => (signal?.aborted ? refusal(options) : relay.ask(options, signal, await task)));
    },
  };
}
