import { Tooltip } from "radix-ui";
import { type ReactNode, useEffect } from "react";
import { followFocus } from "./focus-restoration.ts";
import { Toaster } from "./toasts.tsx";

/** What every control relies on: shared tooltip timing, the way back for the focus, and the place where toasts appear. Once around each page tree. */
export function UiProvider({ children }: { children: ReactNode }) {
  useEffect(followFocus, []);
  return (
    <Tooltip.Provider delayDuration={450} skipDelayDuration={200}>
      {children}
      <Toaster />
    </Tooltip.Provider>
  );
}
