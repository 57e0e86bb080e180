import { useEffect, useRef, useState } from "react";
import { formatCountdown } from "./usage-windows.ts";

/** A running countdown to `resetAt`. Calls `onElapsed` once at its end. */
export function ResetCountdown({ resetAt, onElapsed }: { resetAt: string; onElapsed: () => void }) {
  const [now, setNow] = useState(Date.now);
  const end = Date.parse(resetAt);
  const isValid = !Number.isNaN(end);
  useEffect(() => {
    if (!isValid) return;
    const timer = setInterval(() => setNow(Date.now()), 1_000);
    return () => clearInterval(timer);
  }, [isValid]);
  const elapsed = isValid && end <= now;
  const tell = useRef(onElapsed);
  tell.current = onElapsed;
  // Once, and not on every tick: a server whose clock is slow may return the same `resetAt` again, which would cause endless requests.
  useEffect(() => {
    if (elapsed) tell.current();
  }, [elapsed]);
  return isValid ? <span className="tabular-nums">{formatCountdown(end - now)}</span> : null;
}
