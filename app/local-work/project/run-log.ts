import type { LogStream, RunnerLogEntry } from "../../bridge/runner-records.ts";
import { redact, stripAnsi } from "../../common/redact.ts";

const MAX_LINES = 1_500;
const LONGEST_LINE = 2_000;
const TELL_EVERY_MS = 100;
/** Maximum number of lines per event. Windows store no more. */
const MAX_AT_ONCE = 300;

export type LogLine = { stream: LogStream; line: string };

/**
 * Stores the last lines of a project's output, without colours and with secrets masked. `tell` gets new lines as described at
 * `RunnerEvents.log`.
 */
export function createRunLog(tell: (lines: LogLine[]) => void) {
  let kept: readonly RunnerLogEntry[] = [];
  /** Lines that aren't processed yet. If a program prints very much, only the last lines are processed. */
  let printed: RunnerLogEntry[] = [];
  let timer: NodeJS.Timeout | null = null;

  function read() {
    if (timer) clearTimeout(timer);
    timer = null;
    const lines = printed
      .slice(-MAX_LINES)
      .map((entry) => ({ ...entry, line: redact(stripAnsi(entry.line)).slice(0, LONGEST_LINE) }))
      .filter(({ line }) => line.trim());
    printed = [];
    if (!lines.length) return;
    kept = [...kept, ...lines].slice(-MAX_LINES);
    tell(lines.slice(-MAX_AT_ONCE).map(({ stream, line }) => ({ stream, line })));
  }

  return {
    /** Adds a line. Must be fast, since a program may print millions. */
    print(stream: LogStream, line: string) {
      printed.push({ t: Date.now(), stream, line });
      if (printed.length > 2 * MAX_LINES) printed = printed.slice(-MAX_LINES);
      timer ??= setTimeout(read, TELL_EVERY_MS);
    },
    /** Returns the stored lines, oldest first. */
    lines(): readonly RunnerLogEntry[] {
      read();
      return kept;
    },
    clear() {
      kept = [];
      printed = [];
    },
  };
}
