import { useEffect } from "react";

/**
 * Looks again when the person comes back to the window: they may have changed something elsewhere. With `every`, in ms, also now and
 * then while the window is seen.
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
