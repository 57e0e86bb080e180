/*
 * Shows a centred spinner as a status for assistive technology. Without children, a text just for
 * screen readers says what is happening.
 */
import type { ReactNode } from "react";
import { Spinner } from "../ui/index.ts";

/** Full-window loading indicator. */
export function WaitingScreen({ children }: { children?: ReactNode }) {
  return (
    <div role="status" className="flex h-full flex-col items-center justify-center gap-3 text-ink-soft">
      <Spinner className="size-5" />
      {children ?? <span className="sr-only">Loading…</span>}
    </div>
  );
}
