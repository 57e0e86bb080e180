import { useEffect } from "react";

/** Looks again when the person comes back to the window: they may have changed something elsewhere. */
export function useLookWhenBack(look: () => void) {
  useEffect(() => {
    window.addEventListener("focus", look);
    return () => window.removeEventListener("focus", look);
  }, [look]);
}
