/** The names and shapes with which the bridge script's world and the page's own world speak over DOM events. */
export const EXPOSE = "velmo-host-expose";
export const REQUEST = "velmo-host-request";
export const RESPONSE = "velmo-host-response";
export const TO_PAGE = "velmo-host-to-page";
/** From the page's world to the shell, about what Chromium does not report by itself. */
export const REPORT = "velmo-host-report";

/** Where the bridge script asks the shell about a key, at its page's own origin; the host answers and nobody else sees it. */
export const KEY_QUESTION = "/.velmo-host/key";
/** Names the run's secret, which only the bridge script's world knows: no page presses keys. */
export const KEY_HEADER = "x-velmo-host-key";

export type Shape = { value?: unknown; fn?: number; promise?: number; record?: Record<string, Shape> };
export type Report =
  | { type: "open"; url: string; target: string }
  | { type: "navigate"; url: string }
  | { type: "copied"; text: string }
  | { type: "title"; title: string };
