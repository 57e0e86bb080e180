/** Pages that answer a form which was sent: to load one anew is to send the form again, with its order or its mail. */
import type { Protocol } from "devtools-protocol";
import type { WebContents } from "electron";

/** The document that a page shows, while it is the answer to a form. */
const answers = new WeakMap<WebContents, string | null>();
const asking = new WeakSet<WebContents>();

export const answersForm = (page: WebContents): boolean => Boolean(answers.get(page));

/** Follows a page from its beginning on; it needs its DevTools connection. */
export function followForms(page: WebContents) {
  /** The documents that were not simply fetched. They may come back, by "Back". */
  const sent = new Set<string>();
  page.debugger.on("message", (_event, method: string, params, session) => {
    if (session) return;
    if (method === "Network.requestWillBeSent") {
      const { requestId, request, type }: Protocol.Network.RequestWillBeSentEvent = params;
      if (type !== "Document") return;
      // A site may lead a form on to a page of its own, which is fetched like any other.
      if (request.method === "GET") sent.delete(requestId);
      else sent.add(requestId);
    }
    if (method === "Page.frameNavigated") {
      const { frame }: Protocol.Page.FrameNavigatedEvent = params;
      if (!frame.parentId) answers.set(page, sent.has(frame.loaderId) ? frame.loaderId : null);
    }
  });
}

/** Loads a page anew as its person asks; `mayRepeat` asks them first where that sends a form again. */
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
    // Another page may have come meanwhile.
    if (!may || page.isDestroyed() || answers.get(page) !== form) return;
  }
  reload();
}
