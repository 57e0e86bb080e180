/**
 * Splits large messages of the session between page and server. A page only notices complete messages: on a slow line, it would take the
 * connection for dead while a large one arrives.
 */

/** Maximum length of a message in characters that is sent as a whole. */
const MAX_WHOLE = 256 * 1024;
const PART_LENGTH = 16 * 1024;
/** First characters of parts. All other messages are JSON lists. */
const MORE = "+";
const LAST = ".";

/** Splits a text into parts of about 16,000 characters. */
export function splitText(text: string): string[] {
  const parts: string[] = [];
  for (let at = 0, end = 0; at < text.length; at = end) {
    end = at + PART_LENGTH;
    // Some characters, such as emoji, consist of two UTF-16 units. Both must be in the same part, because each part is encoded separately.
    if ((text.codePointAt(end - 1) ?? 0) > 0xffff) end++;
    parts.push(text.slice(at, end));
  }
  return parts;
}

export function splitMessage(text: string): string[] {
  if (text.length <= MAX_WHOLE) return [text];
  return splitText(text).map((part, index, { length }) => (index < length - 1 ? MORE : LAST) + part);
}

/** Hides parts from listeners that are added later. They get the whole message with its last part. */
export function joinMessages(socket: EventTarget) {
  let parts: string[] = [];
  socket.addEventListener("message", (event) => {
    const { data } = event as MessageEvent;
    if (typeof data !== "string" || (data[0] !== MORE && data[0] !== LAST)) return;
    event.stopImmediatePropagation();
    parts.push(data.slice(1));
    if (data[0] === MORE) return;
    const whole = parts.join("");
    parts = [];
    socket.dispatchEvent(new MessageEvent("message", { data: whole }));
  });
}
