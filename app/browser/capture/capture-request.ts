/** Validates the arguments of the screenshot tool. */
import type { ToolArguments } from "../../tools/tool-server.ts";

const MIN_DIMENSION = 200;
/**
 * Also caps the height of full-page captures and both sides of element captures in capture.ts, not
 * only the requested viewport.
 */
export const MAX_DIMENSION = 4000;
const DEFAULT_WIDTH = 1280;
const DEFAULT_HEIGHT = 800;
const DEFAULT_TIMEOUT_MS = 20_000;
const MAX_TIMEOUT_MS = 60_000;

export const MEDIA_TYPES = { png: "image/png", jpeg: "image/jpeg" } as const;

export type CaptureRequest = {
  url: string;
  /** CSS selector of the element to capture. */
  selector: string | null;
  /**
   * Ends up true only without a selector: if both are given, the selector wins.
   */
  fullPage: boolean;
  width: number;
  height: number;
  /**
   * Image pixels per page pixel: a width of 1280 at scale 2 gives an image 2560 pixels wide.
   */
  scale: number;
  /** Space in pixels around the selected element. */
  padding: number;
  colorScheme: "light" | "dark";
  format: keyof typeof MEDIA_TYPES;
  /**
   * Null for PNG, so that capture.ts leaves the parameter out of the screenshot command.
   */
  quality: number | null;
  timeoutMs: number;
};

/**
 * Zero and false don't count as missing, so an explicit padding of 0 is kept and a width of false
 * is rejected.
 */
const isMissing = (value: unknown) => value === undefined || value === null || value === "";

/**
 * Ignores case, so "PNG" is accepted and returned as "png". The first choice of the pair is the
 * default.
 */
function oneOf<Choice extends string>(name: string, value: unknown, [usual, other]: readonly [Choice, Choice]): Choice {
  const text = isMissing(value) ? usual : String(value).toLowerCase();
  if (text === usual || text === other) return text as Choice;
  throw new Error(`${name} must be ${usual} or ${other}, not ${value}`);
}

/**
 * Rounds before it checks the range, and both limits are allowed: a width of 199.5 passes as 200,
 * and a scale of 1.5 becomes 2.
 */
function numberOf(name: string, value: unknown, usual: number, [least, most]: readonly [number, number]): number {
  if (isMissing(value)) return usual;
  // Other types become NaN and fail below, because `Number(true)` would otherwise pass as 1.
  const number = typeof value === "number" || typeof value === "string" ? Math.round(Number(value)) : Number.NaN;
  if (!Number.isFinite(number)) throw new Error(`${name} must be a number`);
  if (number < least || number > most) throw new Error(`${name} must be between ${least} and ${most}`);
  return number;
}

/** Returns the request with defaults. Throws an error that the agent can read if a value is invalid. */
export function normalizeCaptureRequest(args: ToolArguments = {}): CaptureRequest {
  const format = oneOf("format", args.format, ["png", "jpeg"]);
  const colorScheme = oneOf("colorScheme", args.colorScheme, ["light", "dark"]);
  const selector = isMissing(args.selector) ? null : String(args.selector);
  const address = String(args.url ?? "");
  if (!URL.canParse(address)) throw new Error(`Not a URL: ${address}`);
  const { protocol, href: url } = new URL(address);
  // Needed after parsing, because `file:` and `data:` addresses are valid URLs too.
  if (protocol !== "http:" && protocol !== "https:")
    throw new Error(`Only http and https pages can be captured, not ${protocol}`);
  const side = [MIN_DIMENSION, MAX_DIMENSION] as const;
  return {
    url,
    selector,
    fullPage: selector === null && args.fullPage === true,
    width: numberOf("width", args.width, DEFAULT_WIDTH, side),
    height: numberOf("height", args.height, DEFAULT_HEIGHT, side),
    scale: numberOf("scale", args.scale, 1, [1, 2]),
    padding: numberOf("padding", args.padding, 0, [0, 200]),
    colorScheme,
    format,
    quality: format === "jpeg" ? numberOf("quality", args.quality, 85, [1, 100]) : null,
    timeoutMs: numberOf("timeoutMs", args.timeoutMs, DEFAULT_TIMEOUT_MS, [1_000, MAX_TIMEOUT_MS]),
  };
}
