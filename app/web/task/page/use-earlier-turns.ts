import { type RefObject, useCallback, useEffect, useRef, useState } from "react";
import { flushSync } from "react-dom";
import type { TimelineTurn } from "../timeline.ts";

const TURNS_AT_ONCE = 30;

/**
 * Renders a long chat from its end. Earlier turns are added when the person scrolls near them, or when `reveal` needs one. Put `edge` on an
 * element above the turns while `hasEarlier` is true.
 */
export function useEarlierTurns(turns: readonly TimelineTurn[], scroller: RefObject<HTMLElement | null>) {
  /** Key of the first rendered turn. An index would be wrong after the beginning of the chat has loaded. */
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

  /** Renders the turn that has this key or contains this block, synchronously. Returns false if the chat has no such turn. */
  const reveal = useCallback((id: string): boolean => {
    const { turns, from } = latest.current;
    const index = turns.findIndex(({ key, blocks }) => key === id || blocks.some((block) => block.id === id));
    // Renders some turns above, too, so that none is added during the scroll.
    if (index >= 0 && index < from) flushSync(() => setFirst(turns[Math.max(0, index - TURNS_AT_ONCE)]!.key));
    return index >= 0;
  }, []);
  return { shown: from ? turns.slice(from) : turns, edge, hasEarlier: from > 0, reveal };
}
