import { fromChromium, schemeOf, toChromium } from "./addresses.ts";
import { Preventable } from "./app.ts";
import type { EventOf, Protocol } from "./devtools.ts";
import type { WebContents } from "./web-contents.ts";

/** Electron's numbers for Chromium's load errors. */
const NET_ERRORS: Record<string, number> = {
  ERR_FAILED: -2,
  ERR_ABORTED: -3,
  ERR_TIMED_OUT: -7,
  ERR_CONNECTION_CLOSED: -100,
  ERR_CONNECTION_RESET: -101,
  ERR_CONNECTION_REFUSED: -102,
  ERR_NAME_NOT_RESOLVED: -105,
  ERR_INTERNET_DISCONNECTED: -106,
  ERR_SSL_PROTOCOL_ERROR: -107,
  ERR_ADDRESS_UNREACHABLE: -109,
  ERR_CONNECTION_TIMED_OUT: -118,
  ERR_CERT_COMMON_NAME_INVALID: -200,
  ERR_CERT_DATE_INVALID: -201,
  ERR_CERT_AUTHORITY_INVALID: -202,
  ERR_CERT_REVOKED: -206,
  ERR_CERT_INVALID: -207,
  ERR_CERT_WEAK_SIGNATURE_ALGORITHM: -208,
  ERR_CERT_WEAK_KEY: -211,
  ERR_CERT_VALIDITY_TOO_LONG: -213,
  ERR_TOO_MANY_REDIRECTS: -310,
  ERR_EMPTY_RESPONSE: -324,
};

/**
 * Navigation of a page. The application decides about navigations that the page requests, and gets events about the result of all of them.
 */
export class PageNavigation {
  readonly #page: WebContents;
  readonly #onArrived: () => void;
  /** The URL for which the application allowed this window. The page's first navigation to it needs no further decision. */
  #allowed: string | null;
  /** URLs that the page itself requested, not the application. */
  readonly #requested = new Set<string>();
  /** HTTP status of the last document. */
  status = 200;
  /** Error of the current load, or "". */
  failure = "";

  /** The first URL of a page that hasn't been created yet; null afterwards, when the page navigates instead. */
  #first: string | null;

  constructor(page: WebContents, isMade: boolean, allowed: string | null, onArrived: () => void) {
    this.#page = page;
    this.#first = isMade ? null : "about:blank";
    this.#allowed = allowed;
    this.#onArrived = onArrived;
  }

  beginAt(): string {
    const address = this.#first ?? "about:blank";
    this.#first = null;
    return address;
  }

  /** Loads a URL. Resolves when the load has finished, and rejects if it fails. */
  async load(url: string): Promise<void> {
    this.failure = "";
    const finished = new Promise<void>((resolve, reject) => {
      const done = (error?: Error) => {
        this.#page.off("did-finish-load", loaded).off("did-fail-load", failed).off("destroyed", loaded);
        if (error) reject(error);
        else resolve();
      };
      const loaded = () => done();
      const failed = (_event: unknown, code: number, description: string, address: string, mainFrame: boolean) => {
        if (mainFrame)
          done(Object.assign(new Error(`${description} (${code}) loading '${address}'`), { errno: code, code: description }));
      };
      this.#page.on("did-finish-load", loaded).on("did-fail-load", failed).on("destroyed", loaded);
    });
    finished.catch(() => {});
    const address = toChromium(url);
    // The host itself serves URLs of registered schemes, so the page can be created with this URL.
    if (this.#first !== null && schemeOf(address)) {
      this.#first = address;
      return finished;
    }
    const { errorText } = await this.#page.cdp("Page.navigate", { url: address });
    // A load that shows an error page is reported with that page. An aborted load shows none, so report it here.
    if (errorText === "net::ERR_ABORTED") this.fail(errorText, url);
    return finished;
  }

  noteAsked(url: string) {
    this.#requested.add(url);
  }

  /** Handles a navigation that the page's script or a link requests. URLs that cause no HTTP request are decided here. */
  asked(address: string) {
    // A window that opens without a URL requests none. Stopping that would also stop what is loaded next, such as a submitted form.
    const url = fromChromium(address) || "about:blank";
    const allowed = this.#allowed;
    this.#allowed = null;
    if (url === allowed) return;
    this.#requested.add(url);
    if (url === "about:blank" || /^(https?|about|blob|data|javascript):/.test(address)) return;
    this.#page.cdp("Page.stopLoading").catch(() => {});
    if (this.#requested.size > 50) this.#requested.clear();
    this.mayNavigate(url, "navigate", true);
    this.#requested.delete(url);
  }

  mayNavigate(url: string, kind: "navigate" | "redirect", isMainFrame: boolean): boolean {
    // Loads by the application aren't requests of the page, and never load a frame. Redirects are always checked.
    if (kind === "navigate" && !this.#requested.delete(url) && isMainFrame) return true;
    const event = Object.assign(new Preventable(), { url, isMainFrame, isSameDocument: false, frame: this.#page.mainFrame });
    if (kind === "redirect") this.#page.emit("will-redirect", event, url, false, isMainFrame);
    else if (isMainFrame) this.#page.emit("will-navigate", event, url, false, true);
    if (kind === "navigate") this.#page.emit("will-frame-navigate", event);
    return !event.defaultPrevented;
  }

  starting({ frameId, url: address, navigationType }: EventOf<"Page.frameStartedNavigating">) {
    const url = fromChromium(address);
    const isMainFrame = frameId === this.#page.mainFrame.frameId;
    const isSameDocument = navigationType === "sameDocument" || navigationType === "historySameDocument";
    if (isMainFrame && !isSameDocument) this.failure = "";
    this.#page.emit(
      "did-start-navigation",
      Object.assign(new Preventable(), { url, isMainFrame, isSameDocument, frame: this.#page.frameTree.get(frameId) ?? null }),
      url,
      isSameDocument,
      isMainFrame,
    );
  }

  arrived(frame: Protocol.Page.Frame) {
    const known = this.#page.frameTree.get(frame.id);
    const url = fromChromium(frame.unreachableUrl ?? frame.url) + (frame.urlFragment ?? "");
    if (known) known.url = url;
    if (frame.id !== this.#page.mainFrame.frameId) {
      this.#page.emit("did-frame-navigate", new Preventable(), url, 200, "OK", false);
      return;
    }
    for (const [id, item] of this.#page.frameTree) if (item !== this.#page.mainFrame) this.#page.frameTree.delete(id);
    this.#onArrived();
    if (frame.unreachableUrl) {
      this.fail(this.failure || "net::ERR_FAILED", url);
      return;
    }
    const tell = (status: number) => this.#page.emit("did-navigate", new Preventable(), url, status, "");
    // Responses of the application's own pages aren't tracked. For web pages, read the status in the page.
    if (this.#page.preferences.preload && /^https?:/.test(url)) {
      const ask = `performance.getEntriesByType("navigation")[0]?.responseStatus`;
      void this.#page.runIn("velmo-status", ask).then(
        (status) => tell(Number(status) || 200),
        () => tell(200),
      );
      return;
    }
    tell(this.status);
    this.status = 200;
  }

  fail(errorText: string, url: string) {
    const name = errorText.replace(/^net::/, "");
    this.failure = errorText;
    this.#page.emit("did-fail-load", new Preventable(), NET_ERRORS[name] ?? -2, name, url, true);
  }
}
