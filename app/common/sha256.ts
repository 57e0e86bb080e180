import { createHash } from "node:crypto";

/** Returns the SHA-256 hash in hexadecimal. Text is encoded as UTF-8. */
export const sha256 = (content: string | Uint8Array): string => createHash("sha256").update(content).digest("hex");
