import { useCallback, useEffect, useState } from "react";
import { localStore } from "../../foundation/storage.ts";

type DiffLayout = "stacked" | "split";
const DIFF_LAYOUT_KEY = "brimlos:tessaron:diffLayout";
/** The narrowest view in which two texts stand side by side. */
const SPLIT_MIN_WIDTH = 1100;

function readDiffLayout(): DiffLayout {
  const stored = localStore.get(DIFF_LAYOUT_KEY);
  return stored === "stacked" ? stored : "split";
}

/** How a diff is laid out: as the person chose, where there is room for that. */
export function useDiffLayout() {
  const [chosen, setChosen] = useState(readDiffLayout);
  useEffect(() => localStore.set(DIFF_LAYOUT_KEY, chosen), [chosen]);
  const [isWide, setIsWide] = useState(false);
  /** Goes on the view's own box. */
  const measure = useCallback((box: HTMLElement | null) => {
    if (!box) return;
    const read = () => setIsWide(box.getBoundingClientRect().width >= SPLIT_MIN_WIDTH);
    read();
    const watch = new ResizeObserver(read);
    watch.observe(box);
    return () => watch.disconnect();
  }, []);
  return {
    chosen,
    isWide,
    split: isWide && chosen === "split",
    measure,
    choose: setChosen,
  };
}
