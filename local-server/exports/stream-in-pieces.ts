import { splitText } from "../../app/common/message-parts.ts";
import { PublicError } from "../public-error.ts";

const PIECE_BYTES = 16 * 1024;
/** Maximum number of unfinished streams per account, because their content stays in memory. Above it, new exports fail. */
const MAX_OPEN = 10;
/** Number of unfinished streams by account id. */
const open = new Map<string, number>();

function* splitBytes(bytes: Uint8Array) {
  for (let at = 0; at < bytes.length; at += PIECE_BYTES) yield bytes.subarray(at, at + PIECE_BYTES);
}

/** Streams an export to the account's page in small pieces. On a slow line, other messages of the session are sent between them. */
export function streamInPieces<Content extends string | Uint8Array>(
  content: Content,
  accountId: string,
): ReadableStream<Content> {
  const count = open.get(accountId) ?? 0;
  if (count >= MAX_OPEN) throw new PublicError("Too many exports run at the same time. Try again when the others have ended.");
  open.set(accountId, count + 1);
  const end = () => void open.set(accountId, open.get(accountId)! - 1);
  const pieces = (typeof content === "string" ? splitText(content).values() : splitBytes(content)) as Iterator<Content>;
  return new ReadableStream({
    pull(controller) {
      const { done, value } = pieces.next();
      if (!done) return controller.enqueue(value);
      end();
      controller.close();
    },
    // The RPC library also calls this when the page has disconnected.
    cancel: end,
  });
}
