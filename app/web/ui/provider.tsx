import { Tooltip } from "radix-ui";
import { type ReactNode, useEffect } from "react";
import { followFocus } from "./focus-restoration.ts";
import { Toaster } from "./toasts.tsx";

/** Shared tooltip timing, focus restoration and toasts for all controls. Add it once around each page tree. */
export function UiProvider({ children }: { children: ReactNode }) {
  useEffect(followFocus, []);
  return (
    <Tooltip.Provider delayDuration={450} skipDelayDuration={200}>
      {children}
      <Toaster />
    </Tooltip.Provider>
  );
}
