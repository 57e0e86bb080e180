import { useEffect, useRef, useState } from "react";
import { Button } from "../ui/index.ts";
import type { TerminalState } from "./terminal-link.ts";
import type { TerminalScreen } from "./terminal-screen.ts";
import type { TerminalSource } from "./terminal-source.ts";

type Props = {
  /** A new object means another terminal. */
  source: TerminalSource;
  /** Shown until the terminal is connected. */
  connecting: string;
  /** The label of the button that reconnects; without it there is no button. */
  reconnectLabel?: string;
  /** Whether this is the visible tab. */
  active?: boolean;
};

/** A terminal whose shell runs on this computer or on a server. Fills its parent element. */
export function TerminalPane({ source, connecting, reconnectLabel, active = true }: Props) {
  const container = useRef<HTMLDivElement>(null);
  const screen = useRef<TerminalScreen | null>(null);
  const [state, setState] = useState<TerminalState>({ kind: "connecting" });
  const [attempt, setAttempt] = useState(0);

  useEffect(() => {
    let current = true;
    setState({ kind: "connecting" });
    import("./terminal-screen.ts").then(
      ({ openTerminalScreen }) => {
        if (current && container.current) screen.current = openTerminalScreen(container.current, source, setState);
      },
      () => current && setState({ kind: "closed", message: "The terminal could not be loaded." }),
    );
    return () => {
      current = false;
      screen.current?.close();
      screen.current = null;
    };
    // Each attempt creates a new screen.
  }, [source, attempt]);
  useEffect(() => {
    if (!active) return;
    // Delayed: a click on the tab first activates the pane and then focuses the tab.
    const soon = setTimeout(() => screen.current?.activate());
    return () => clearTimeout(soon);
  }, [active]);

  return (
    <div className="flex h-full min-h-0 flex-col bg-[#161616]">
      {state.kind !== "open" && (
        <div
          className="flex min-h-10 flex-none items-center gap-3 border-b border-line bg-surface px-3 text-ink-soft"
          role="status"
        >
          <span className="flex-1">
            {state.kind === "connecting" ? connecting : (state.message ?? "The terminal is closed.")}
          </span>
          {state.kind === "closed" && reconnectLabel && (
            <Button size="small" onClick={() => setAttempt((count) => count + 1)}>
              {reconnectLabel}
            </Button>
          )}
        </div>
      )}
      <div className="min-h-0 flex-1 p-2">
        <div ref={container} className="h-full w-full overflow-hidden" />
      </div>
    </div>
  );
}
