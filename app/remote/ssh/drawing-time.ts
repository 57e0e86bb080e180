import type { Readable } from "node:stream";

/** How many bytes of an output a page draws in a millisecond, also on a busy computer. */
const DRAWN_IN_MS = 4_000;

/** Reads on only once a page could have drawn this much: a program that prints without end would take the application down. */
export function leaveTimeToDraw({ length }: Uint8Array, stream: Readable) {
  if (length < DRAWN_IN_MS) return;
  stream.pause();
  setTimeout(() => stream.resume(), length / DRAWN_IN_MS);
}
