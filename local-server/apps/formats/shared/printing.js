import { useEffect, useState } from "react";
import { flushSync } from "react-dom";

/** Whether the page is shown as it is printed: whole, and without anything to press. */
export function usePaper() {
  const [isPaper, setPaper] = useState(matchMedia("print").matches);
  useEffect(() => {
    // It is drawn at once: whoever prints the page reads it as soon as all have heard.
    const follow = ({ type }) => flushSync(() => setPaper(type === "beforeprint"));
    for (const name of ["beforeprint", "afterprint"]) addEventListener(name, follow);
    return () => {
      for (const name of ["beforeprint", "afterprint"]) removeEventListener(name, follow);
    };
  }, []);
  return isPaper;
}
