import { useEffect, useState } from "react";
import { flushSync } from "react-dom";

/** Whether the page is being printed. The print view has all content and no controls. */
export function usePaper() {
  const [isPaper, setPaper] = useState(matchMedia("print").matches);
  useEffect(() => {
    // Render synchronously, because the browser prints right after this event.
    const follow = ({ type }) => flushSync(() => setPaper(type === "beforeprint"));
    for (const name of ["beforeprint", "afterprint"]) addEventListener(name, follow);
    return () => {
      for (const name of ["beforeprint", "afterprint"]) removeEventListener(name, follow);
    };
  }, []);
  return isPaper;
}
