/*
 * Asks the changes bridge which processes of a session still run, and shows them in one line with
 * a stop button, or nothing if there are none. It asks on mount, when `version` or the session
 * changes, after a stop, and on a timer while the list isn't empty.
 */
import { useCallback, useEffect, useState } from "react";
import { Button, SquareTerminal } from "../../../ui/index.ts";
import { Line } from "./undo-history.tsx";
import { getLocalChangesBridge } from "./use-task-changes.ts";

const LOOK_AGAIN_MS = 4_000;

/** Processes that the task's commands left running, with a button to end them. */
export function BackgroundProcesses({ sessionId, version }: { sessionId: string; version: string }) {
  const [commands, setCommands] = useState<readonly string[]>([]);
  const [isEnding, setEnding] = useState(false);
  const look = useCallback(async () => {
    const answer = await getLocalChangesBridge()?.running?.(sessionId);
    // No bridge, no `running` method or an answer that isn't ok all empty the list, which hides
    // the line and stops the timer.
    setCommands(answer?.ok ? answer.commands : []);
  }, [sessionId]);
  useEffect(() => void look().catch(() => {}), [look, version]);
  const isAny = commands.length > 0;
  // Depends on `isAny` instead of the list, because each answer sets a new array and would restart
  // the interval.
  useEffect(() => {
    if (!isAny) return;
    const timer = setInterval(() => void look().catch(() => {}), LOOK_AGAIN_MS);
    return () => clearInterval(timer);
  }, [isAny, look]);
  if (!isAny) return null;

  async function end() {
    setEnding(true);
    await getLocalChangesBridge()?.endRunning?.(sessionId);
    // Looks again before the button stops being busy, so the line reflects what is really still
    // running.
    await look().finally(() => setEnding(false));
  }
  return (
    <Line
      icon={<SquareTerminal />}
      action={
        <Button variant="quiet" size="small" busy={isEnding} onClick={() => void end().catch(() => {})}>
          Stop {commands.length > 1 ? "them" : "it"}
        </Button>
      }
    >
      <span className="block truncate" title={commands.join("\n")}>
        Still running: <span className="font-mono text-small">{commands.join(", ")}</span>
      </span>
    </Line>
  );
}
