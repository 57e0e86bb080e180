/** Detects pages that are the response to a submitted form: a reload would submit the form again, with its order or e-mail. */
import type { Protocol } from "devtools-protocol";
import type { WebContents } from "electron";

/** The loader id of the page's document if it is the response to a form, otherwise null. */
const answers = new WeakMap<WebContents, string | null>();
const asking = new WeakSet<WebContents>();

export const isFormResponse = (page: WebContents): boolean => Boolean(answers.get(page));

/** Tracks form submissions of a page. Call when the page is created and its DevTools connection is attached. */
export function trackFormSubmissions(page: WebContents) {
  /** Loader ids of documents that weren't loaded with GET. "Back" may show them again. */
  const sent = new Set<string>();
  page.debugger.on("message", (_event, method: string, params, session) => {
    if (session) return;
    if (method === "Network.requestWillBeSent") {
      const { requestId, request, type }: Protocol.Network.RequestWillBeSentEvent = params;
      if (type !== "Document") return;
      // A redirect after a POST (post/redirect/get) ends in a GET request, which is safe to reload.
      if (request.method === "GET") sent.delete(requestId);
      else sent.add(requestId);
    }
    if (method === "Page.frameNavigated") {
      const { frame }: Protocol.Page.FrameNavigatedEvent = params;
      if (!frame.parentId) answers.set(page, sent.has(frame.loaderId) ? frame.loaderId : null);
    }
  });
}

/** Reloads a page for the person. If this would submit a form again, `mayRepeat` asks for confirmation first. */
export async function reloadForPerson(
  page: WebContents,
  mayRepeat: () => Promise<boolean>,
  reload: () => void = () => page.reload(),
) {
  const form = answers.get(page);
  if (form) {
    if (asking.has(page)) return;
    asking.add(page);
    const may = await mayRepeat().finally(() => asking.delete(page));
    // The page may have navigated while the prompt was open.
    if (!may || page.isDestroyed() || answers.get(page) !== form) return;
  }
  reload();
}
