import { useEffect, useRef, useState } from "react";
import { formatCountdown } from "./usage-windows.ts";

/** The time until then, which runs. `onElapsed` is called once when it is over, and not again while it stays so. */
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
  // A server whose clock is behind may give the same time again: asking on would never end.
  useEffect(() => {
    if (elapsed) tell.current();
  }, [elapsed]);
  return isValid ? <span className="tabular-nums">{formatCountdown(end - now)}</span> : null;
}
