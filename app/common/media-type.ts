import { Mime } from "mime/lite";
import standard from "mime/types/standard.js";

const types = new Mime(standard);
types.define({ "image/x-icon": ["ico"], "text/plain": ["ts", "tsx"] }, true);

/** What a file is, by its name, as a web server says it. */
export function mediaTypeOf(name: string): string {
  const type = types.getType(name) ?? "application/octet-stream";
  return type.startsWith("text/") ? `${type}; charset=utf-8` : type;
}
