/** Console messages and network requests of the side panel's pages, recorded from the first load. */
import type { Session, WebContents } from "electron";
import { causeOf } from "./outside-proxy.ts";

/** `page`: the tab's URL at that time. */
export type BrowserConsoleEntry = { time: number; page: string; level: string; message: string; source: string; line: number };
export type BrowserNetworkEntry = {
  time: number;
  page: string;
  method: string;
  url: string;
  type: string;
  /** HTTP status, if there was a response. */
  status?: number;
  fromCache?: boolean;
  /** Network error, if there was no response. */
  error?: string;
};

const LOG_LIMIT = 300;
/**
 * Maximum message length in characters that the agent reads. `MESSAGE_KEPT` stores a little more: secrets are masked before truncation, and
 * half a secret wouldn't be recognised.
 */
export const MESSAGE_LIMIT = 2_000;
const MESSAGE_KEPT = 2_300;

function pushCapped<Entry>(log: Entry[], entry: Entry) {
  log.push(entry);
  if (log.length > LOG_LIMIT) log.splice(0, log.length - LOG_LIMIT);
}

export function createPageLogs() {
  const pages = new Map<number, { page: WebContents; requests: BrowserNetworkEntry[] }>();
  function pushRequest(webContentsId: number | undefined, entry: Omit<BrowserNetworkEntry, "time" | "page">) {
    const known = pages.get(webContentsId ?? -1);
    // A main-frame request belongs to the page that it loads.
    const page = entry.type === "mainFrame" ? entry.url : known?.page.getURL();
    if (known) pushCapped(known.requests, { time: Date.now(), page: page ?? "", ...entry });
  }

  return {
    /** Records all requests of a session. Never blocks or changes them. */
    observe(session: Session) {
      session.webRequest.onCompleted(({ webContentsId, method, url, resourceType: type, statusCode: status, fromCache }) =>
        pushRequest(webContentsId, { method, url, type, status, fromCache }),
      );
      session.webRequest.onErrorOccurred(({ webContentsId, method, url, resourceType: type, error }) =>
        pushRequest(webContentsId, { method, url, type, error: causeOf(error, url) }),
      );
    },
    /** Returns both logs of a page. They are updated until the page is destroyed. */
    follow(page: WebContents): { console: BrowserConsoleEntry[]; network: BrowserNetworkEntry[] } {
      const logs = { console: [] as BrowserConsoleEntry[], network: [] as BrowserNetworkEntry[] };
      pages.set(page.id, { page, requests: logs.network });
      page.once("destroyed", () => pages.delete(page.id));
      page.on("console-message", ({ level, message, sourceId, lineNumber }) =>
        pushCapped(logs.console, {
          time: Date.now(),
          page: page.getURL(),
          level,
          message: message.slice(0, MESSAGE_KEPT),
          source: sourceId ?? "",
          line: lineNumber ?? 0,
        }),
      );
      return logs;
    },
  };
}

export type PageLogs = ReturnType<typeof createPageLogs>;
