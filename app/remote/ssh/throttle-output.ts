import type { Readable } from "node:stream";

/** Duration of a frame in ms. At most `MAX_IN_PICTURE` bytes are read per frame. */
const PICTURE_MS = 16;
const MAX_IN_PICTURE = 64_000;

/** Reads at most 64,000 bytes per frame (16 ms). Backpressure pauses the remote program, so endless output can't freeze the application. */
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
