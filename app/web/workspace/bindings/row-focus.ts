import { type RefObject, useEffect, useRef } from "react";
import { focusIfLost } from "../../ui/index.ts";

/** For a temporary element in a list row: when it unmounts, the focus moves to a button in the same row, or in the next one. */
export function useRowFocus<Shown extends HTMLElement>(): RefObject<Shown | null> {
  const shown = useRef<Shown>(null);
  useEffect(() => {
    const row = shown.current?.closest("li");
    const list = row?.parentElement;
    const at = row && list ? [...list.children].indexOf(row) : 0;
    return () => focusIfLost(() => (list?.children[at] ?? list?.lastElementChild)?.querySelector("button"));
  }, []);
  return shown;
}
