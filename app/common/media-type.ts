import { Mime } from "mime/lite";
import standard from "mime/types/standard.js";

const types = new Mime(standard);
types.define(
  {
    "image/x-icon": ["ico"],
    "text/plain": ["ts", "tsx"],
    "video/mp4": ["m4v"],
    "video/x-matroska": ["mkv"],
    "video/x-msvideo": ["avi"],
    "audio/flac": ["flac"],
  },
  true,
);

/** Returns the MIME type for a file name, with a charset for text. */
export function mediaTypeOf(name: string): string {
  const type = types.getType(name) ?? "application/octet-stream";
  return type.startsWith("text/") ? `${type}; charset=utf-8` : type;
}

/**
 * Like `mediaTypeOf`, for a file that starts with `bytes`. Omits the charset if the file declares its own or isn't UTF-8, because the HTTP
 * header would override it.
 */
export function mediaTypeOfText(name: string, bytes: Uint8Array): string {
  const type = mediaTypeOf(name);
  try {
    const text = new TextDecoder("utf-8", { fatal: true }).decode(bytes, { stream: true });
    return /<meta\s[^>]*\bcharset\s*=|^@charset "/i.test(text.slice(0, 1024)) ? type.split(";")[0]! : type;
  } catch {
    return type.split(";")[0]!;
  }
}
