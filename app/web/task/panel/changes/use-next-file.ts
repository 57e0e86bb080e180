import { type FocusEvent, useEffect, useRef } from "react";
import { focusIfLost } from "../../../ui/index.ts";

/** Keeps the keyboard's place: after a decision it goes on at the file that came next, or at the summary where none is left. */
export function useNextFile(busy: boolean) {
  const summary = useRef<HTMLElement>(null);
  const list = useRef<HTMLUListElement>(null);
  const place = useRef(0);
  const items = () => [...(list.current?.children ?? [])];
  const goOn = () =>
    focusIfLost(() => (items()[place.current] ?? items().at(-1))?.querySelector<HTMLElement>("button") ?? summary.current);
  useEffect(() => {
    // Runs when `busy` ends.
    if (busy) return goOn;
  }, [busy]);
  return {
    summary,
    list,
    goOn,
    onFocus({ target }: FocusEvent) {
      place.current = Math.max(
        0,
        items().findIndex((item) => item.contains(target)),
      );
    },
  };
}
