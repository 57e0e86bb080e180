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
