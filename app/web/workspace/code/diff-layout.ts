import { useCallback, useState } from "react";
import { defineSetting, oneOf, useSetting } from "../../foundation/setting.ts";

const layoutSetting = defineSetting("brimlos:tessaron:diffLayout", oneOf("split", "stacked"));
/** Minimum width in pixels for the side-by-side layout. */
const SPLIT_MIN_WIDTH = 1100;

/** The chosen diff layout. Falls back to "stacked" if the view is too narrow. */
export function useDiffLayout() {
  const [chosen, choose] = useSetting(layoutSetting);
  const [isWide, setIsWide] = useState(false);
  /** Ref for the view's element. */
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
    choose,
  };
}
