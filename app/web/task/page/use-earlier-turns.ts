import { type RefObject, useCallback, useEffect, useRef, useState } from "react";
import { flushSync } from "react-dom";
import type { TimelineTurn } from "../timeline.ts";

const TURNS_AT_ONCE = 30;

/**
 * A long chat is drawn from its end. Earlier turns join above when the person comes near them, or when `reveal` needs one.
 * `edge` goes on an element above the turns while `hasEarlier`.
 */
export function useEarlierTurns(turns: readonly TimelineTurn[], scroller: RefObject<HTMLElement | null>) {
  const [start, setStart] = useState<number | null>(null);
  if (start === null && turns.length) setStart(Math.max(0, turns.length - TURNS_AT_ONCE));
  const from = Math.min(start ?? 0, turns.length);
  const edge = useRef<HTMLDivElement>(null);
  useEffect(() => {
    if (!from || !edge.current) return;
    const observer = new IntersectionObserver(
      (entries) => {
        if (entries.some(({ isIntersecting }) => isIntersecting)) setStart(Math.max(0, from - TURNS_AT_ONCE));
      },
      { root: scroller.current, rootMargin: "1500px 0px 0px" },
    );
    observer.observe(edge.current);
    return () => observer.disconnect();
  }, [from, scroller]);

  const latest = useRef({ turns, from });
  latest.current = { turns, from };
  /** The turn with this block is drawn when it returns. */
  const reveal = useCallback((blockId: string) => {
    const index = latest.current.turns.findIndex(({ blocks }) => blocks.some(({ id }) => id === blockId));
    if (index < 0 || index >= latest.current.from) return;
    // With room above it, so that nothing joins there while the page scrolls to it.
    flushSync(() => setStart(Math.max(0, index - TURNS_AT_ONCE)));
  }, []);
  return { shown: from ? turns.slice(from) : turns, edge, hasEarlier: from > 0, reveal };
}
