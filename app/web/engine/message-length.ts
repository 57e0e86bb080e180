import { MESSAGE_MAX_LENGTH, messageTooLongError } from "../foundation/limits.ts";

/** Says where to put files that are too large for any message. */
export const BIG_FOLDER_HINT =
  "For a bigger folder, put it inside the task's folder: Velmo reads the files there as it needs them.";

type Part = { type?: unknown; text?: unknown; url?: unknown };

/** Why a message with its attachments is too long to send; null if it isn't. */
export function messageLengthError(text: string, parts: readonly Part[] = []): string | null {
  const alone = messageTooLongError(text);
  if (alone) return alone;
  const texts = parts.flatMap((part) => (part.type === "text" && typeof part.text === "string" ? part.text.length : []));
  const total = texts.reduce((sum, length) => sum + length, text.length);
  if (!texts.length || total <= MESSAGE_MAX_LENGTH) return null;
  return `This message is too long to send: the message and its attached files come to ${total.toLocaleString("en-US")} characters, and the limit is ${MESSAGE_MAX_LENGTH.toLocaleString("en-US")}. Shorten the message or attach fewer files. ${BIG_FOLDER_HINT}`;
}
