import type { ActivityStream, OutputPiece } from "../../../../bridge/records.ts";

/** Complete lines of output. Each text has the stream that it came from. */
export type OutputBlock = { texts: { stream: ActivityStream; text: string }[]; lines: number };

const BLOCK_SIZE = 4_000;

/** Splits output into blocks of a few thousand characters, always at a line end. */
export function outputBlocks(output: readonly OutputPiece[]): OutputBlock[] {
  const blocks: OutputBlock[] = [];
  let block: OutputBlock = { texts: [], lines: 0 };
  let size = 0;
  for (const { stream, text } of output) {
    for (let from = 0; from < text.length; ) {
      const end = text.indexOf("\n", from + Math.max(0, BLOCK_SIZE - size));
      const part = end < 0 ? text.slice(from) : text.slice(from, end + 1);
      if (!block.texts.length) blocks.push(block);
      // Joins chunks of the same stream: a progress bar writes the same line in many small chunks.
      const last = block.texts.at(-1);
      if (last?.stream === stream) last.text += part;
      else block.texts.push({ stream, text: part });
      block.lines += part.split("\n").length - 1;
      size += part.length;
      from += part.length;
      if (end < 0) continue;
      block = { texts: [], lines: 0 };
      size = 0;
    }
  }
  return blocks;
}
