/*
 * Shortens output by bytes but cuts only between characters, and returns the size and line count
 * of the original with the text. The two helpers move each cut out of the middle of a character.
 */
import { characterStart, completeUtf8End } from "./utf8.ts";

type Bounded = { text: string; truncated: boolean; bytes: number; lines: number };

/**
 * Truncates long text in the middle, with a notice about the omitted part. `limit` and `head` are UTF-8 bytes. Never splits a character.
 */
export function boundOutput(value: unknown, { limit = 200_000, head = 80_000, noun = "output" } = {}): Bounded {
  const bytes = Buffer.isBuffer(value) ? value : Buffer.from(String(value ?? ""), "utf8");
  const whole = bytes.toString("utf8");
  let lines = 1;
  for (let at = whole.indexOf("\n"); at >= 0; at = whole.indexOf("\n", at + 1)) lines++;
  if (bytes.length <= limit) return { text: whole, truncated: false, bytes: bytes.length, lines };

  // The head gets at most half of `limit` and the tail the rest: the defaults aim for 80,000 and
  // 120,000 bytes, a limit of 1,000 for 500 each.
  const headLength = Math.min(head, Math.floor(limit / 2));
  const headEnd = completeUtf8End(bytes, headLength);
  const tailStart = characterStart(bytes, Math.max(0, bytes.length - Math.max(1, limit - headLength)));
  const notice = [
    "\n\n",
    `Original ${noun}: ${bytes.length} bytes / ${lines} lines\n`,
    `Preserved: first ${headEnd} bytes + last ${bytes.length - tailStart} bytes\n`,
    "[Middle section omitted]\n\n",
  ].join("");
  const text = bytes.toString("utf8", 0, headEnd) + notice + bytes.toString("utf8", tailStart);
  return { text, truncated: true, bytes: bytes.length, lines };
}
