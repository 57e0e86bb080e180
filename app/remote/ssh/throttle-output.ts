import type { Readable } from "node:stream";

/** A page draws a picture in this time, and no more of an output in each, also on a busy computer. */
const PICTURE_MS = 16;
const MAX_IN_PICTURE = 64_000;

/**
 * Hands on what a program prints, as fast as a page draws it. The program waits meanwhile: one that prints without end would take
 * the application down.
 */
export function readThrottled(stream: Readable, take: (output: Buffer) => void) {
  let rests = false;
  function read() {
    const output: Buffer | null = rests ? null : stream.read(Math.min(stream.readableLength, MAX_IN_PICTURE));
    if (!output) return;
    rests = true;
    setTimeout(() => {
      rests = false;
      read();
    }, PICTURE_MS);
    take(output);
  }
  stream.on("readable", read);
}
