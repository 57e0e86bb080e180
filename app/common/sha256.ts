import { createHash } from "node:crypto";

/** The hash in hexadecimal digits; of text, that of its UTF-8 bytes. */
export const sha256 = (content: string | Uint8Array): string => createHash("sha256").update(content).digest("hex");
