/*
 * Connects a response body to the zlib stream that fits its coding, so that callers read from a
 * single stream.
 */
import type { IncomingMessage } from "node:http";
import { pipeline, type Readable } from "node:stream";
import { createBrotliDecompress, createGunzip, createInflate } from "node:zlib";

/** Returns the response body, decompressed according to its `content-encoding` header. */
export function decompressed(answer: IncomingMessage): Readable {
  const coding = answer.headers["content-encoding"]?.trim().toLowerCase();
  // Holds functions, so only the decompressor that is needed gets created.
  const unpack = { gzip: createGunzip, "x-gzip": createGunzip, deflate: createInflate, br: createBrotliDecompress }[coding ?? ""];
  // Unlike `pipe`, `pipeline` also destroys the decompressor if the response breaks off.
  return unpack ? pipeline(answer, unpack(), () => {}) : answer;
}
