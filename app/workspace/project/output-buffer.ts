import { characterEnd, characterStart } from "../../common/utf8.ts";

const MAX_BYTES = 200_000;
const HEAD_BYTES = 80_000;

/** The first and the latest bytes of one output stream; what lies between is dropped as it arrives. */
export type OutputBuffer = { head: Buffer[]; tail: Buffer[]; headBytes: number; tailBytes: number; bytes: number };

export function outputBuffer(): OutputBuffer {
  return { head: [], tail: [], headBytes: 0, tailBytes: 0, bytes: 0 };
}

/** Adds a chunk. Memory stays bounded however much is printed. */
export function appendOutput(output: OutputBuffer, value: string | Buffer) {
  let chunk = typeof value === "string" ? Buffer.from(value, "utf8") : value;
  output.bytes += chunk.length;
  const room = HEAD_BYTES - output.headBytes;
  if (room > 0 && chunk.length) {
    const first = chunk.subarray(0, room);
    output.head.push(first);
    output.headBytes += first.length;
    chunk = chunk.subarray(first.length);
  }
  if (!chunk.length) return;
  output.tail.push(chunk);
  output.tailBytes += chunk.length;
  let excess = output.tailBytes - (MAX_BYTES - HEAD_BYTES);
  let whole = 0;
  while (excess > 0 && output.tail[whole]!.length <= excess) {
    excess -= output.tail[whole]!.length;
    output.tailBytes -= output.tail[whole]!.length;
    whole++;
  }
  if (whole) output.tail.splice(0, whole);
  if (excess > 0) {
    output.tail[0] = output.tail[0]!.subarray(excess);
    output.tailBytes -= excess;
  }
}

/** What was kept: the whole stream, or its head and tail in whole characters with a notice between them. */
export function collectedOutput(output: OutputBuffer): Buffer {
  const kept = Buffer.concat([...output.head, ...output.tail]);
  if (output.bytes <= MAX_BYTES) return kept;
  const headEnd = characterEnd(kept, output.headBytes);
  const tailStart = characterStart(kept, output.headBytes);
  const notice = [
    `\n\nOriginal output: ${output.bytes} bytes\n`,
    `Preserved: first ${headEnd} bytes + last ${kept.length - tailStart} bytes\n`,
    "[Middle section omitted]\n\n",
  ].join("");
  return Buffer.concat([kept.subarray(0, headEnd), Buffer.from(notice), kept.subarray(tailStart)]);
}
