import { StringDecoder } from "node:string_decoder";

/** What a program prints without a line end, such as a question, is a line after this pause. */
const PAUSE_MS = 250;
/** A longer line loses its end. */
const MAX_LINE = 100_000;

/**
 * Turns one output stream into whole lines, so that no character, secret or address is cut by a chunk's border.
 * The caller pushes each chunk and calls `end` when the stream closes. With `wholeLines` a pause ends no line: for lists that a
 * program makes for others to read.
 */
export function createLineReader(onLine: (line: string) => void, { wholeLines = false } = {}) {
  const decoder = new StringDecoder("utf8");
  let unfinished = "";
  let pause: NodeJS.Timeout | undefined;

  function flush() {
    const line = unfinished;
    unfinished = "";
    if (line) onLine(line);
  }

  return {
    push(chunk: Buffer) {
      clearTimeout(pause);
      const [first = "", ...others] = decoder.write(chunk).split("\n");
      unfinished = (unfinished + first).slice(0, MAX_LINE);
      for (const next of others) {
        onLine(unfinished.replace(/\r$/, ""));
        unfinished = next.slice(0, MAX_LINE);
      }
      if (unfinished && !wholeLines) pause = setTimeout(flush, PAUSE_MS);
    },
    end() {
      clearTimeout(pause);
      unfinished += decoder.end();
      flush();
    },
  };
}
