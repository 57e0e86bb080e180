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

/** What a file is, by its name, as a web server says it. */
export function mediaTypeOf(name: string): string {
  const type = types.getType(name) ?? "application/octet-stream";
  return type.startsWith("text/") ? `${type}; charset=utf-8` : type;
}

/** The same for a file that begins with `bytes`. A header's charset would overrule an older page that names another, or needs one. */
export function mediaTypeOfText(name: string, bytes: Uint8Array): string {
  const type = mediaTypeOf(name);
  try {
    const text = new TextDecoder("utf-8", { fatal: true }).decode(bytes, { stream: true });
    return /<meta\s[^>]*\bcharset\s*=|^@charset "/i.test(text.slice(0, 1024)) ? type.split(";")[0]! : type;
  } catch {
    return type.split(";")[0]!;
  }
}
