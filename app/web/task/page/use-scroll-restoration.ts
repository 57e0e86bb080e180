import { type RefObject, useCallback, useEffect, useLayoutEffect, useRef } from "react";
import { type ScrollPosition, saveScrollPosition } from "./task-view-state.ts";

const turnsIn = (scroller: HTMLElement) => scroller.querySelectorAll<HTMLElement>("[data-turn]");
const topOf = (element: HTMLElement) => element.getBoundingClientRect().top;

/** Maximum number of frames in which the scroll position is corrected after a chat was opened. */
const FRAMES = 30;

function placeIn(scroller: HTMLElement): ScrollPosition | null {
  const top = topOf(scroller);
  for (const turn of turnsIn(scroller)) {
    const { top: edge, bottom } = turn.getBoundingClientRect();
    if (bottom > top) return { turn: turn.dataset.turn!, offset: Math.round(edge - top) };
  }
  return null;
}

/**
 * Restores the scroll position of a task and stores its changes. `turns` are the rendered turns. `isWhole` is false while the beginning of
 * the chat is still loading.
 */
export function useScrollRestoration({
  id,
  left,
  scroller,
  turns,
  isWhole,
  reveal,
  toEnd,
}: {
  id: string;
  /** Stored scroll position. Null means the end. */
  left: ScrollPosition | null;
  scroller: RefObject<HTMLElement | null>;
  turns: readonly unknown[];
  isWhole: boolean;
  reveal: (turn: string) => boolean;
  toEnd: () => void;
}) {
  const wanted = useRef(left);
  const follows = useRef(left === null);
  const timer = useRef<ReturnType<typeof setTimeout>>(undefined);

  useEffect(() => {
    const place = wanted.current;
    const element = scroller.current;
    if (!place || !element || !turns.length) return;
    if (!reveal(place.turn)) {
      if (!isWhole) return;
      wanted.current = null;
      return toEnd();
    }
    const missing = () => {
      const turn = [...turnsIn(element)].find((turn) => turn.dataset.turn === place.turn);
      return turn ? topOf(turn) - topOf(element) - place.offset : 0;
    };
    let frame = 0;
    // Turns off screen have an estimated height, so the position is corrected in each frame until it is stable.
    const settle = (left: number, steady: number) => {
      const by = missing();
      element.scrollTop += by;
      const now = Math.abs(by) < 1 ? steady + 1 : 0;
      if (now < 3 && left) frame = requestAnimationFrame(() => settle(left - 1, now));
      else wanted.current = null;
    };
    settle(FRAMES, 0);
    const letGo = () => {
      cancelAnimationFrame(frame);
      wanted.current = null;
    };
    element.addEventListener("wheel", letGo, { passive: true, once: true });
    return () => {
      cancelAnimationFrame(frame);
      element.removeEventListener("wheel", letGo);
    };
  }, [turns, isWhole, scroller, reveal, toEnd]);

  const remember = useCallback(
    (element: HTMLElement | null) => {
      clearTimeout(timer.current);
      timer.current = undefined;
      if (element && !wanted.current) saveScrollPosition(id, follows.current ? null : placeIn(element));
    },
    [id],
  );
  useLayoutEffect(() => {
    const element = scroller.current;
    return () => {
      if (timer.current !== undefined) remember(element);
    };
  }, [scroller, remember]);
  /** Call this at each scroll event of the chat. */
  return useCallback(
    (isFollowing: boolean) => {
      follows.current = isFollowing;
      timer.current ??= setTimeout(() => remember(scroller.current), 200);
    },
    [remember, scroller],
  );
}
