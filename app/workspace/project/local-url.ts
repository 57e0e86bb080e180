import { stripAnsi } from "../../common/redact.ts";

const LOCAL_URL = /https?:\/\/(?:localhost|127\.0\.0\.1|0\.0\.0\.0|\[::1?\])(?::\d+)?(?:\/[^\s"'<>)]*)?/i;
const LOOPBACK = /^(?:(?:.+\.)?localhost|127(?:\.\d+){3}|0\.0\.0\.0|\[::1?\])$/;

/** The address on this computer that a line of a dev server's output names, ready to open. */
export function findLocalUrl(line: string): string | null {
  const [found = ""] = LOCAL_URL.exec(stripAnsi(line)) ?? [];
  // A server that listens everywhere may say so, and no page is opened there.
  const url = found.replace(/0\.0\.0\.0|\[::\]/, "localhost").replace(/[.,;]+$/, "");
  return URL.canParse(url) ? url : null;
}

/** Whether an address leads to this computer itself, whatever answers there. */
export const isLoopback = (url: string) => URL.canParse(url) && LOOPBACK.test(new URL(url).hostname);
