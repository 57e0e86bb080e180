import { useEffect, useRef } from "react";
import { useNow } from "../foundation/use-now.ts";
import { formatCountdown } from "./usage-windows.ts";

/** A running countdown to `resetAt`. Calls `onElapsed` once at its end. */
export function ResetCountdown({ resetAt, onElapsed }: { resetAt: string; onElapsed: () => void }) {
  const end = Date.parse(resetAt);
  const isValid = !Number.isNaN(end);
  const now = useNow(isValid ? 1_000 : null);
  const elapsed = isValid && end <= now;
  const tell = useRef(onElapsed);
  tell.current = onElapsed;
  // Once, and not on every tick: a server whose clock is slow may return the same `resetAt` again, which would cause endless requests.
  useEffect(() => {
    if (elapsed) tell.current();
  }, [elapsed]);
  return isValid ? <span className="tabular-nums">{formatCountdown(end - now)}</span> : null;
}
