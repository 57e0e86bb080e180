/** Validates arguments from pages. */
import type { Rectangle } from "./records.ts";

/** Returns the rectangle in CSS pixels, or null if it's invalid or negative. */
export function readRect(value: unknown): Rectangle | null {
  if (!value || typeof value !== "object") return null;
  const { x, y, width, height } = value as Record<keyof Rectangle, unknown>;
  const fits = (side: unknown): side is number => typeof side === "number" && Number.isFinite(side) && side >= 0;
  return fits(x) && fits(y) && fits(width) && fits(height) ? { x, y, width, height } : null;
}

/** Whether the URL is an HTTP server on this computer with an explicit port, such as a dev server. */
export function isLoopbackAppUrl(address: unknown): address is string {
  if (typeof address !== "string" || !URL.canParse(address)) return false;
  const { protocol, port, hostname } = new URL(address);
  return protocol === "http:" && port !== "" && ["127.0.0.1", "localhost", "[::1]"].includes(hostname);
}

export const isTabId = (value: unknown): value is string => typeof value === "string" && /^[\w-]{1,64}$/.test(value);

/**
 * Maximum number of paths in one request about a task's changes. More than any task changes: each request is one undo, so the page can't
 * split a list.
 */
export const MAX_PATHS = 100_000;
