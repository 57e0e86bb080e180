import { useCallback, useEffect, useRef, useState } from "react";

/** State that resets to null after `ms`. Returns the value and its setter. */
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
