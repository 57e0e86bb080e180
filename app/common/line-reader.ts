import { StringDecoder } from "node:string_decoder";

/** Delay in ms after which text without a line break counts as a line: programs wait for input after a prompt. */
const PAUSE_MS = 250;
/** Maximum line length in characters. The rest is discarded. */
const MAX_LINE = 100_000;

/**
 * Splits an output stream into lines, so that chunk borders don't split characters, secrets or URLs. Call `push` for each chunk and `end`
 * when the stream closes. With `wholeLines`, a pause doesn't end a line: for machine-readable output.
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
