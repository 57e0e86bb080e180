/** Cleans up the description of an element that the person picked in a page: plain text of limited length, never markup. */

import type { ElementPick } from "../../bridge/records.ts";
import { isRecord } from "../../common/is-record.ts";

const MAX_SELECTOR = 300;
const MAX_TEXT = 200;
const MAX_CLASSES = 6;
const FARTHEST = 100_000;

function clean(value: unknown, limit: number): string {
  return (
    String(value ?? "")
      // biome-ignore lint/suspicious/noControlCharactersInRegex: these are what must go
      .replace(/[\u0000-\u001f\u007f-\u009f\u2028\u2029]/g, " ")
      .replace(/\s+/g, " ")
      .trim()
      .slice(0, limit)
  );
}

const whole = (value: unknown) =>
  typeof value === "number" && Number.isFinite(value) ? Math.min(FARTHEST, Math.max(0, Math.round(value))) : 0;

/** Returns a URL without query and fragment, which may contain secrets of the page. */
function placeOf(address: unknown): string {
  if (typeof address !== "string" || !URL.canParse(address)) return "";
  const { protocol, origin, pathname } = new URL(address);
  return protocol === "http:" || protocol === "https:" ? clean(origin + pathname, 300) : "";
}

/** Returns the cleaned description of a pick, or null if the value describes no element. */
export function sanitizePick(value: unknown): ElementPick | null {
  if (!isRecord(value)) return null;
  const selector = clean(value.selector, MAX_SELECTOR);
  if (!selector) return null;
  const classes = Array.isArray(value.classes) ? value.classes.slice(0, MAX_CLASSES) : [];
  const rect = isRecord(value.rect) ? value.rect : {};
  return {
    selector,
    tag: clean(value.tag, 30).toLowerCase(),
    id: clean(value.id, 80),
    classes: classes.map((name) => clean(name, 40)).filter(Boolean),
    text: clean(value.text, MAX_TEXT),
    rect: { x: whole(rect.x), y: whole(rect.y), width: whole(rect.width), height: whole(rect.height) },
    url: placeOf(value.url),
    title: clean(value.title, 120),
  };
}
