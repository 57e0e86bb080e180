/** Validates messages to a task on this computer. */
const MAX_PROMPT_BODY_BYTES = 32 * 1024 * 1024;
const PROMPT_PICTURE_TYPES = ["image/png", "image/jpeg", "image/webp", "image/gif"];

/** Returns the reason to reject a message, or null if it is valid. Images must be data URLs, never links. */
export function promptBodyProblem(body: unknown): string | null {
  if (body === undefined || body === null) return null;
  let bytes: number;
  try {
    bytes = Buffer.byteLength(JSON.stringify(body));
  } catch {
    return "The message could not be read.";
  }
  if (bytes > MAX_PROMPT_BODY_BYTES) {
    const size = Math.round(bytes / (1024 * 1024));
    return `The message is too large (${size} MB): send fewer or smaller pictures or files.`;
  }
  const { parts } = body as { parts?: unknown };
  for (const part of Array.isArray(parts) ? parts : []) {
    if (part?.type !== "file") continue;
    if (!PROMPT_PICTURE_TYPES.includes(part.mime))
      return "Only pictures (PNG, JPEG, WebP or GIF) can go with a message to a task on this computer.";
    if (typeof part.url !== "string" || !part.url.startsWith(`data:${part.mime};base64,`) || part.source !== undefined)
      return "A picture must be sent in the message itself, not as a file or web address.";
  }
  return null;
}
