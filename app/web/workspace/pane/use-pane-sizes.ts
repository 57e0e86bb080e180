/*
 * Works out the chat width from the measured container and the chosen width. The choice is clamped
 * on each render rather than overwritten, so a narrow window limits it for now and the wider value
 * returns with the space. Dragging changes state alone; ending the drag, stepping and resetting
 * also write the setting.
 */
import { useCallback, useEffect, useRef, useState } from "react";
import {
  chatWidthSetting,
  clampChatWidth,
  defaultChatWidth,
  LAYOUT_RESET_EVENT,
  MIN_CHAT_WIDTH,
  MIN_PREVIEW_WIDTH,
  previewMaximizedSetting,
} from "../../foundation/layout-sizes.ts";

/** Stored widths of chat and app. */
export function usePaneSizes() {
  const [width, setWidth] = useState(window.innerWidth);
  const [chosen, setChosen] = useState(chatWidthSetting.get);
  const [maximized, setMaximized] = useState(() => previewMaximizedSetting.get() === "1");
  const element = useRef<HTMLDivElement | null>(null);
  const container = useCallback((node: HTMLDivElement | null) => {
    element.current = node;
    if (!node) return;
    // A hidden container measures 0; the last real width is kept then.
    const observer = new ResizeObserver(() => node.clientWidth > 0 && setWidth(node.clientWidth));
    observer.observe(node);
    return () => observer.disconnect();
  }, []);
  useEffect(() => {
    const reset = () => {
      // Null makes the width follow the default for the current container again.
      setChosen(null);
      setMaximized(false);
    };
    window.addEventListener(LAYOUT_RESET_EVENT, reset);
    return () => window.removeEventListener(LAYOUT_RESET_EVENT, reset);
  }, []);

  const chatWidth = chosen === null ? defaultChatWidth(width) : clampChatWidth(chosen, width);
  // `onDragEnd` reads the width through this ref, so a handler kept from an earlier render still
  // stores the width of the latest one.
  const latest = useRef(chatWidth);
  latest.current = chatWidth;
  const store = (next: number) => {
    setChosen(next);
    chatWidthSetting.set(next);
  };
  return {
    container,
    chatWidth,
    maximized,
    toggleMaximized() {
      setMaximized(!maximized);
      previewMaximizedSetting.set(maximized ? "0" : "1");
    },
    handle: {
      value: chatWidth,
      min: MIN_CHAT_WIDTH,
      max: Math.max(MIN_CHAT_WIDTH, width - MIN_PREVIEW_WIDTH),
      onDrag: (x: number) => setChosen(clampChatWidth(x - (element.current?.getBoundingClientRect().left ?? 0), width)),
      onDragEnd: () => store(latest.current),
      onStep: (step: number) => store(clampChatWidth(chatWidth + step, width)),
      onReset: () => store(defaultChatWidth(width)),
    },
  };
}
