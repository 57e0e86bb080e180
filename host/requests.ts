/*
 * Turns Chromium's network events into request reports for the observers of a session. An entry is
 * stored when a request is sent, updated when its response arrives, and removed when it finishes
 * or fails. Events without a stored entry are ignored, so `sent` has to come first.
 */
import { fromChromium } from "./addresses.ts";
import type { EventOf } from "./devtools.ts";
import type { RequestEnd, Session } from "./session.ts";

/** Converts Chromium's resource type into Electron's. */
export function resourceName(type: string): string {
  // Types not listed are only lowercased, so "Image" becomes "image".
  const names: Record<string, string> = { Document: "mainFrame", XHR: "xhr", Fetch: "xhr", Stylesheet: "stylesheet" };
  return names[type] ?? type.toLowerCase();
}

/** Tracks a page's requests for the observers of its partition. Without observers, nothing is stored. */
export function watchRequests(page: { id: number; session: Session }) {
  const open = new Map<string, RequestEnd>();

  // Observers get a copy with the current time, so they can't change the stored entry.
  const report = (kind: keyof Session["observers"], request: RequestEnd) =>
    page.session.observers[kind]?.({ ...request, timestamp: Date.now() });

  return {
    sent({ requestId, request, type, redirectResponse }: EventOf<"Network.requestWillBeSent">) {
      // Checked only here: a request sent before the first observer was set is not reported later
      // either.
      if (!Object.values(page.session.observers).some(Boolean)) return;
      const before = open.get(requestId);
      // A redirect keeps its `requestId`. The previous hop is reported with the redirect's status
      // before the new hop overwrites its entry.
      if (before && redirectResponse) {
        report("redirected", { ...before, statusCode: redirectResponse.status, statusLine: redirectResponse.statusText });
      }
      open.set(requestId, {
        id: Number.parseInt(requestId, 16) || 0,
        url: fromChromium(request.url),
        method: request.method,
        resourceType: resourceName(type ?? "other"),
        webContentsId: page.id,
        timestamp: 0,
        fromCache: false,
        statusCode: 0,
        statusLine: "",
        error: "",
      });
    },
    answered({ requestId, response }: EventOf<"Network.responseReceived">) {
      const request = open.get(requestId);
      if (!request) return;
      const { status, statusText, fromDiskCache = false } = response;
      // Changes the stored entry itself, so the later report of the end carries the status too.
      Object.assign(request, { statusCode: status, statusLine: `HTTP/1.1 ${status} ${statusText}`, fromCache: fromDiskCache });
      report("started", request);
    },
    finished({ requestId }: EventOf<"Network.loadingFinished">) {
      const request = open.get(requestId);
      if (open.delete(requestId) && request) report("completed", request);
    },
    failed({ requestId, errorText }: EventOf<"Network.loadingFailed">) {
      const request = open.get(requestId);
      if (!open.delete(requestId) || !request) return;
      // Chromium reports a stylesheet or script with an error status as failed, although the response was complete.
      if (request.statusCode >= 400) report("completed", request);
      else report("failed", { ...request, error: errorText });
    },
  };
}
