import { StringDecoder } from "node:string_decoder";

/** Maximum buffer size in characters. A longer line is sent before its end arrives. */
const MAX_HELD = 64_000;
/** Number of characters that stay in the buffer when a long line is sent early: a secret may still be arriving. */
const LATEST = 8_000;
/** Matches a private key whose end is missing, also without its first line. Private keys are the only secrets of several lines. */
const OPEN_KEY =
  /-----BEGIN [A-Z\d ]*PRIVATE KEY(?: BLOCK)?-----(?![\s\S]*-----END [A-Z\d ]*PRIVATE KEY.*\n)|b3BlbnNzaC1rZXktdjEA[\w+/=\r\n]*$/;

/**
 * Masks secrets in streamed text by complete lines and complete private keys, because a chunk may end within a secret. `push` returns the
 * masked text that is complete so far, `flush` the rest at the end of the stream.
 */
export function createLineMasker(mask: (text: string) => string) {
  const decoder = new StringDecoder("utf8");
  let held = "";

  function take(length: number): string {
    const text = held.slice(0, length);
    held = held.slice(length);
    return text && mask(text);
  }

  /**
   * Returns a position where an endless line can be split without splitting a secret: masking both parts must give the same text as masking
   * the whole.
   */
  function safeCut(): number {
    const whole = mask(held);
    for (let cut = held.length - LATEST; cut > 0; cut -= LATEST) {
      if (mask(held.slice(0, cut)) + mask(held.slice(cut)) === whole) return cut;
    }
    return held.length;
  }

  return {
    push(chunk: Uint8Array | string): string {
      held += typeof chunk === "string" ? chunk : decoder.write(Buffer.from(chunk));
      const key = held.search(OPEN_KEY);
      const lines = take((key < 0 ? held : held.slice(0, key)).lastIndexOf("\n") + 1);
      return held.length > MAX_HELD ? lines + take(safeCut()) : lines;
    },
    flush(): string {
      held += decoder.end();
      return take(held.length);
    },
  };
}
