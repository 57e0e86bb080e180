import { isUtf8 } from "node:buffer";
import { NUL_CHECK_BYTES } from "../../common/decode-text.ts";
import { sha256 } from "../../common/sha256.ts";

/** Whether a file contains UTF-8 text. */
export const isText = (bytes: Buffer): boolean => !bytes.subarray(0, NUL_CHECK_BYTES).includes(0) && isUtf8(bytes);

/** Returns the SHA-256 hash of a file's exact bytes, which identifies its version. */
export const versionOf = (content: string | Uint8Array): string => sha256(content);
