import { useCallback, useEffect, useRef, useState } from "react";

/** A state that ends by itself after a while, and how to begin it; null while there is none. */
export function useTemporaryState<T>(ms: number) {
  const [value, setValue] = useState<T | null>(null);
  const timer = useRef<ReturnType<typeof setTimeout>>(undefined);
  useEffect(() => () => clearTimeout(timer.current), []);
  const begin = useCallback(
    (next: T | null) => {
      clearTimeout(timer.current);
      setValue(next);
      timer.current = setTimeout(() => setValue(null), ms);
    },
    [ms],
  );
  return [value, begin] as const;
}
