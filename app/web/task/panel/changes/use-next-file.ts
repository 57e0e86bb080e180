import { type FocusEvent, useEffect, useRef } from "react";
import { focusIfLost } from "../../../ui/index.ts";

/** Restores the keyboard focus after a file was accepted or undone: to the next file, or to the summary if none is left. */
export function useNextFile(busy: boolean) {
  const summary = useRef<HTMLElement>(null);
  const list = useRef<HTMLUListElement>(null);
  const place = useRef(0);
  const items = () => [...(list.current?.children ?? [])];
  const goOn = () =>
    focusIfLost(() => (items()[place.current] ?? items().at(-1))?.querySelector<HTMLElement>("button") ?? summary.current);
  useEffect(() => {
    // React runs this cleanup when `busy` becomes false.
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
