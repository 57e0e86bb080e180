import { StringDecoder } from "node:string_decoder";

/** More than this without a line end does not wait for one. */
const MAX_HELD = 64_000;
/** What stays held then: the secret that is just being printed. */
const LATEST = 8_000;
/** A private key that may go on, with its first line or without: the one secret of many lines. */
const OPEN_KEY =
  /-----BEGIN [A-Z\d ]*PRIVATE KEY(?: BLOCK)?-----(?![\s\S]*-----END [A-Z\d ]*PRIVATE KEY.*\n)|b3BlbnNzaC1rZXktdjEA[\w+/=\r\n]*$/;

/**
 * Masks streamed text by whole lines and whole private keys, so that a secret cut in two by a chunk's border still reaches
 * the mask in one piece. `push` gives what is complete now, `flush` the rest once the stream is over.
 */
export function createLineMasker(mask: (text: string) => string) {
  const decoder = new StringDecoder("utf8");
  let held = "";

  function take(length: number): string {
    const text = held.slice(0, length);
    held = held.slice(length);
    return text && mask(text);
  }

  /** Where an endless line can be cut: nowhere inside what the mask hides. */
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
