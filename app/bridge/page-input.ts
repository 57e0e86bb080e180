/** Checks of what a page names: where something goes in its window, which address, which tab. */
import type { Rectangle } from "./records.ts";

/** A rectangle of four finite numbers from 0 on, in the page's own pixels; null for anything else. */
export function readRect(value: unknown): Rectangle | null {
  if (!value || typeof value !== "object") return null;
  const { x, y, width, height } = value as Record<keyof Rectangle, unknown>;
  const fits = (side: unknown): side is number => typeof side === "number" && Number.isFinite(side) && side >= 0;
  return fits(x) && fits(y) && fits(width) && fits(height) ? { x, y, width, height } : null;
}

/** Whether the address is an app that runs on this computer, as a project's dev server has it. */
export function isThisComputerAppUrl(address: unknown): address is string {
  if (typeof address !== "string" || !URL.canParse(address)) return false;
  const { protocol, port, hostname } = new URL(address);
  return protocol === "http:" && port !== "" && ["127.0.0.1", "localhost", "[::1]"].includes(hostname);
}

export const isTabId = (value: unknown): value is string => typeof value === "string" && /^[\w-]{1,64}$/.test(value);

/** The most paths in one request about a task's changes. More go in several requests, one after the other. */
export const MAX_PATHS = 500;
