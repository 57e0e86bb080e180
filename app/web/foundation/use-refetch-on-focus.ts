import { useEffect } from "react";

/**
 * Calls `look` when the window gets the focus, because data may have changed elsewhere. With `every`, also polls at that interval in ms
 * while the page is visible.
 */
export function useRefetchOnFocus(look: () => void, every?: number) {
  useEffect(() => {
    window.addEventListener("focus", look);
    const timer = every && setInterval(() => document.hidden || look(), every);
    return () => {
      window.removeEventListener("focus", look);
      clearInterval(timer);
    };
  }, [look, every]);
}
