import { createKeyedQueue } from "../../common/keyed-queue.ts";

// Sizes of a piece in bytes.
const FIRST_PIECE = 64 * 1024;
const MIN_PIECE = 16 * 1024;
const MAX_PIECE = 256 * 1024;
/**
 * Target duration of a piece in ms. Other calls, such as pings and Stop, wait behind one piece at most. Shorter pieces would waste most of
 * the time on connections with a long latency.
 */
const PIECE_MS = 3_000;

const inQueue = createKeyedQueue();

/**
 * Transfers a file of `size` bytes in pieces, one at a time for all uploads of the page, and one for all downloads. A slow connection stays
 * usable for other calls, and after a lost connection only one piece is repeated. `move` transfers the piece at `from` and returns its
 * length in bytes.
 */
export async function transferInPieces(
  direction: "upload" | "download",
  size: number,
  move: (from: number, length: number) => Promise<number>,
): Promise<void> {
  let length = FIRST_PIECE;
  for (let from = 0; from < size; ) {
    const [moved, duration] = await inQueue(direction, async () => {
      const started = performance.now();
      return [await move(from, Math.min(length, size - from)), performance.now() - started] as const;
    });
    if (!moved) throw new Error("The file is incomplete.");
    from += moved;
    length = Math.round(Math.min(MAX_PIECE, Math.max(MIN_PIECE, (length * PIECE_MS) / Math.max(duration, 1))));
  }
}
