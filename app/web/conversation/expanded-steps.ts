import { createContext, useContext, useId, useSyncExternalStore } from "react";
import { createListeners } from "../../common/listeners.ts";

/** What somebody opened in a chat, by name: it stays open when steps that run become steps that are done. */
export function createOpenSteps() {
  const opened = new Set<string>();
  const { subscribe, tell } = createListeners();
  const isOpen = (names: readonly string[]) => names.some((name) => opened.has(name));
  return {
    isOpen,
    toggle(names: readonly string[]) {
      const first = !isOpen(names) && names[0];
      for (const name of names) opened.delete(name);
      if (first) opened.add(first);
      tell();
    },
    subscribe,
  };
}
export const OpenSteps = createContext(createOpenSteps());

/** Whether one of these is open, and how to open or close them. Without names, what was opened is forgotten when it goes. */
export function useOpenStep(given?: readonly string[]) {
  const own = useId();
  const names = given ?? [own];
  const steps = useContext(OpenSteps);
  const open = useSyncExternalStore(steps.subscribe, () => steps.isOpen(names));
  return [open, () => steps.toggle(names)] as const;
}
