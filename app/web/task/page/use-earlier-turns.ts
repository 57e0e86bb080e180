import { type RefObject, useCallback, useEffect, useRef, useState } from "react";
import { flushSync } from "react-dom";
import type { TimelineTurn } from "../timeline.ts";

const TURNS_AT_ONCE = 30;

/**
 * A long chat is drawn from its end. Earlier turns join above when the person comes near them, or when `reveal` needs one.
 * `edge` goes on an element above the turns while `hasEarlier`.
 */
export function useEarlierTurns(turns: readonly TimelineTurn[], scroller: RefObject<HTMLElement | null>) {
  /** The first turn that is drawn. By its key: what comes before it may still be on its way. */
  const [first, setFirst] = useState<string | null>(null);
  const known = turns.findIndex(({ key }) => key === first);
  const from = known < 0 ? Math.max(0, turns.length - TURNS_AT_ONCE) : known;
  if (known < 0 && turns[from]) setFirst(turns[from].key);
  const edge = useRef<HTMLDivElement>(null);
  const latest = useRef({ turns, from });
  latest.current = { turns, from };

  useEffect(() => {
    if (!from || !edge.current) return;
    const observer = new IntersectionObserver(
      (entries) => {
        const { turns, from } = latest.current;
        if (entries.some(({ isIntersecting }) => isIntersecting)) setFirst(turns[Math.max(0, from - TURNS_AT_ONCE)]!.key);
      },
      { root: scroller.current, rootMargin: "1500px 0px 0px" },
    );
    observer.observe(edge.current);
    return () => observer.disconnect();
  }, [from, scroller]);

  /** The turn with this key, or with this block, is drawn when it returns; false when the chat has none. */
  const reveal = useCallback((id: string): boolean => {
    const { turns, from } = latest.current;
    const index = turns.findIndex(({ key, blocks }) => key === id || blocks.some((block) => block.id === id));
    // Also draws some turns above it: none is added there while the page scrolls.
    if (index >= 0 && index < from) flushSync(() => setFirst(turns[Math.max(0, index - TURNS_AT_ONCE)]!.key));
    return index >= 0;
  }, []);
  return { shown: from ? turns.slice(from) : turns, edge, hasEarlier: from > 0, reveal };
}
