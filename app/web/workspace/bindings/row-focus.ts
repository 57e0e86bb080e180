import { type RefObject, useEffect, useRef } from "react";
import { focusIfLost } from "../../ui/index.ts";

/** For what stands in a row of a list for a while: when it goes, the focus stays in that row, or goes to the next one. */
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
