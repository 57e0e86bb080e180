/** Event names and types for messages between the preload script's world and the page's own world. */
export const EXPOSE = "velmo-host-expose";
export const REQUEST = "velmo-host-request";
export const RESPONSE = "velmo-host-response";
export const TO_PAGE = "velmo-host-to-page";
/** Reports of the page about things that Chromium has no events for. */
export const REPORT = "velmo-host-report";

/** Path for synchronous requests about keys, at the page's own origin. The host handles it. */
export const KEY_QUESTION = "/.velmo-host/key";
/** Header with a secret that only the preload script's world knows, so that a page can't forge key presses. */
export const KEY_HEADER = "x-velmo-host-key";

/** Start of the placeholder for a file's path. Only the main process can read the path, so it replaces the placeholder. */
export const FILE_PATH = "\u0000velmo-file-path:";
/** The placeholders in an encoded message. */
export const FILE_PATHS = /"\\u0000velmo-file-path:(\d+)"/g;

export type Shape = { value?: unknown; fn?: number; promise?: number; record?: Record<string, Shape> };
export type Report =
  | { type: "open"; url: string; target: string }
  | { type: "navigate"; url: string }
  | { type: "copied"; text: string }
  | { type: "title"; title: string };
