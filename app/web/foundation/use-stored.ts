import { useState } from "react";
import { localStore } from "./storage.ts";

/** A value that this computer remembers, and how to change it; null until there is one. */
export function useStored(key: string) {
  const [value, setValue] = useState(() => localStore.get(key));
  const store = (next: string) => {
    setValue(next);
    localStore.set(key, next);
  };
  return [value, store] as const;
}
