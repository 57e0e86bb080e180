import { useCallback, useState } from "react";
import { defineSetting, oneOf, useSetting } from "../../foundation/setting.ts";

const layoutSetting = defineSetting("brimlos:tessaron:diffLayout", oneOf("split", "stacked"));
/** The narrowest view in which two texts stand side by side. */
const SPLIT_MIN_WIDTH = 1100;

/** How a diff is laid out: as the person chose, where there is room for that. */
export function useDiffLayout() {
  const [chosen, choose] = useSetting(layoutSetting);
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
    choose,
  };
}
