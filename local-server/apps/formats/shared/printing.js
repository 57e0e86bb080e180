import { useEffect, useState } from "react";

const print = matchMedia("print");

/** Whether the page is shown as it is printed: whole, and without anything to press. */
export function usePaper() {
  const [isPaper, setPaper] = useState(print.matches);
  useEffect(() => {
    const follow = () => setPaper(print.matches);
    print.addEventListener("change", follow);
    return () => print.removeEventListener("change", follow);
  }, []);
  return isPaper;
}
