import { hostname, networkInterfaces } from "node:os";
import { stripAnsi } from "../../common/redact.ts";

const LOCAL_URL = /https?:\/\/(?:localhost|127\.0\.0\.1|0\.0\.0\.0|\[::1?\])(?::\d+)?(?:\/[^\s"'<>)]*)?/i;
const LOOPBACK = /^(?:(?:.+\.)?localhost|127(?:\.\d+){3}|0\.0\.0\.0|::1?)$/;

/** Returns the URL on this computer that a line of a dev server's output contains, or null. */
export function findLocalUrl(line: string): string | null {
  const [found = ""] = LOCAL_URL.exec(stripAnsi(line)) ?? [];
  // Servers that listen on all addresses may print 0.0.0.0 or [::], which browsers can't open.
  const url = found.replace(/0\.0\.0\.0|\[::\]/, "localhost").replace(/[.,;]+$/, "");
  return URL.canParse(url) ? url : null;
}

/** Whether a URL leads to this computer, by any of its names or addresses. */
export function isThisComputer(url: string): boolean {
  if (!URL.canParse(url)) return false;
  const host = new URL(url).hostname.replace(/^\[|\]$/g, "");
  const name = hostname().toLowerCase();
  if (LOOPBACK.test(host) || host === name || host === `${name}.local`) return true;
  return Object.values(networkInterfaces()).some((addresses) => addresses?.some(({ address }) => address === host));
}
