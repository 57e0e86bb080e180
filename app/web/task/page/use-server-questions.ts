import { useCallback, useEffect, useState } from "react";
import type { QuestionCard } from "../../../bridge/records.ts";
import { getDesktopBridge } from "../../foundation/desktop.ts";

const withCard = (cards: readonly QuestionCard[], card: QuestionCard) =>
  cards.some(({ id }) => id === card.id) ? cards : [...cards, card];
const without = (cards: readonly QuestionCard[], id: string) => cards.filter((card) => card.id !== id);

export type ServerQuestions = ReturnType<typeof useServerQuestions>;

/** Receives the questions of the shell while the component is mounted. Otherwise the shell shows them in a dialog. */
export function useServerQuestions() {
  const [cards, setCards] = useState<readonly QuestionCard[]>([]);
  useEffect(() => {
    const remote = getDesktopBridge()?.remote;
    if (!remote?.attachQuestions || !remote.onQuestion) return;
    let current = true;
    // Questions that ended before the list of open questions arrived.
    const done = new Set<string>();
    const stop = remote.onQuestion((event) => {
      if (event.type === "ask") return setCards((before) => withCard(before, event.card));
      done.add(event.id);
      setCards((before) => without(before, event.id));
    });
    remote.attachQuestions().then(
      (open) => current && setCards((before) => open.filter(({ id }) => !done.has(id)).reduce(withCard, before)),
      () => {},
    );
    return () => {
      current = false;
      stop();
      setCards([]);
      remote.detachQuestions?.().catch(() => {});
    };
  }, []);

  /** Returns whether the answer was accepted. If the question is no longer open, its card is removed. */
  const answer = useCallback(async (id: string, button: number, checked: boolean): Promise<boolean> => {
    const remote = getDesktopBridge()?.remote;
    if (!remote?.answerQuestion) return false;
    const taken = await remote.answerQuestion(id, button, checked);
    if (!taken) setCards((before) => without(before, id));
    return taken;
  }, []);
  return { cards, answer };
}
