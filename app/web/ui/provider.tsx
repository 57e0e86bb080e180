import { Tooltip } from "radix-ui";
import type { ReactNode } from "react";
import { Toaster } from "./toasts.tsx";

/** What every control relies on: shared tooltip timing and the place where toasts appear. Once around each page tree. */
export function UiProvider({ children }: { children: ReactNode }) {
  return (
    <Tooltip.Provider delayDuration={450} skipDelayDuration={200}>
      {children}
      <Toaster />
    </Tooltip.Provider>
  );
}
