import { hostname, networkInterfaces } from "node:os";
import { stripAnsi } from "../../common/redact.ts";

const LOCAL_URL = /https?:\/\/(?:localhost|127\.0\.0\.1|0\.0\.0\.0|\[::1?\])(?::\d+)?(?:\/[^\s"'<>)]*)?/i;
const LOOPBACK = /^(?:(?:.+\.)?localhost|127(?:\.\d+){3}|0\.0\.0\.0|::1?)$/;

/** The address on this computer that a line of a dev server's output names, ready to open. */
export function findLocalUrl(line: string): string | null {
  const [found = ""] = LOCAL_URL.exec(stripAnsi(line)) ?? [];
  // A server that listens everywhere may say so, and no page is opened there.
  const url = found.replace(/0\.0\.0\.0|\[::\]/, "localhost").replace(/[.,;]+$/, "");
  return URL.canParse(url) ? url : null;
}

/** Whether an address leads to this computer itself, by whichever of its names, and whatever answers there. */
export function isThisComputer(url: string): boolean {
  if (!URL.canParse(url)) return false;
  const host = new URL(url).hostname.replace(/^\[|\]$/g, "");
  const name = hostname().toLowerCase();
  if (LOOPBACK.test(host) || host === name || host === `${name}.local`) return true;
  return Object.values(networkInterfaces()).some((addresses) => addresses?.some(({ address }) => address === host));
}
