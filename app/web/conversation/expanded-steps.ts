import { createContext, useContext, useId, useSyncExternalStore } from "react";
import { createListeners } from "../../common/listeners.ts";

/** Expanded rows of a chat, by step name. A row stays expanded when its running steps become finished ones, which are other components. */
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

/** Returns whether one of the named steps is expanded, and a function that toggles them. Without names, the state is lost on unmount. */
export function useOpenStep(given?: readonly string[]) {
  const own = useId();
  const names = given ?? [own];
  const steps = useContext(OpenSteps);
  const open = useSyncExternalStore(steps.subscribe, () => steps.isOpen(names));
  return [open, () => steps.toggle(names)] as const;
}
