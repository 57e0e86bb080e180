/** What the pages of the side panel wrote to their consoles and asked the network for, from their first moment on. */
import type { Session, WebContents } from "electron";

/** `page` is the address at which the tab was then. */
export type ConsoleEntry = { time: number; page: string; level: string; message: string; source: string; line: number };
export type NetworkEntry = {
  time: number;
  page: string;
  method: string;
  url: string;
  type: string;
  /** Of a request that was answered. */
  status?: number;
  fromCache?: boolean;
  /** Why there was no answer. */
  error?: string;
};

const LOG_LIMIT = 300;
/** How much of a message is told. A little more is kept: a secret that is cut in two could not be found. */
export const MESSAGE_LIMIT = 2_000;
const MESSAGE_KEPT = 2_300;

function push<Entry>(log: Entry[], entry: Entry) {
  log.push(entry);
  if (log.length > LOG_LIMIT) log.splice(0, log.length - LOG_LIMIT);
}

export function createPageLogs() {
  const pages = new Map<number, { page: WebContents; requests: NetworkEntry[] }>();
  function pushRequest(webContentsId: number | undefined, entry: Omit<NetworkEntry, "time" | "page">) {
    const known = pages.get(webContentsId ?? -1);
    // A page that is still to come is where it is asked for.
    const page = entry.type === "mainFrame" ? entry.url : known?.page.getURL();
    if (known) push(known.requests, { time: Date.now(), page: page ?? "", ...entry });
  }

  return {
    /** Hears of every request of a partition; it never holds one back or changes it. */
    observe(session: Session) {
      session.webRequest.onCompleted(({ webContentsId, method, url, resourceType: type, statusCode: status, fromCache }) =>
        pushRequest(webContentsId, { method, url, type, status, fromCache }),
      );
      session.webRequest.onErrorOccurred(({ webContentsId, method, url, resourceType: type, error }) =>
        pushRequest(webContentsId, { method, url, type, error }),
      );
    },
    /** Both logs of one page, which go on growing until it ends. */
    follow(page: WebContents): { console: ConsoleEntry[]; network: NetworkEntry[] } {
      const logs = { console: [] as ConsoleEntry[], network: [] as NetworkEntry[] };
      pages.set(page.id, { page, requests: logs.network });
      page.once("destroyed", () => pages.delete(page.id));
      page.on("console-message", ({ level, message, sourceId, lineNumber }) =>
        push(logs.console, {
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
