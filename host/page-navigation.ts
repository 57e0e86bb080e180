import { fromChromium, schemeOf, toChromium } from "./addresses.ts";
import { Preventable } from "./app.ts";
import type { EventOf, Protocol } from "./devtools.ts";
import type { WebContents } from "./web-contents.ts";

/** What Chromium answers for a load that failed, in the numbers that the shipping host uses. */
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

/** Where a page goes: what it asks for itself is put to the shell first, and the shell hears how each way ends. */
export class PageNavigation {
  readonly #page: WebContents;
  readonly #onArrived: () => void;
  /** Where a window was allowed to open: its page may ask for that once without another word. */
  #allowed: string | null;
  /** What the page itself asked for, and not the shell. */
  readonly #requested = new Set<string>();
  /** Of the last document that was answered. */
  status = 200;
  /** Why the load that is under way has failed, if it has. */
  failure = "";

  /** Where the page is to begin, while it is not made yet; null from then on, when it is led there instead. */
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

  /** Settles with the end of the load. */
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
    // The host answers for such an address itself, so nothing can keep the page from opening there.
    if (this.#first !== null && schemeOf(address)) {
      this.#first = address;
      return finished;
    }
    const { errorText } = await this.#page.cdp("Page.navigate", { url: address });
    // An address that commits an error page reports its failure with that page; one that never commits reports it here.
    if (errorText === "net::ERR_ABORTED") this.fail(errorText, url);
    return finished;
  }

  noteAsked(url: string) {
    this.#requested.add(url);
  }

  /** The page's script or a link asks to go somewhere; what never becomes a request is decided here. */
  asked(address: string) {
    // A window that opens empty asks for no address at all. To stop that would stop what comes into it next, such as a form.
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
    // What the shell itself loads is not a request of the page, and a redirect is checked wherever it started.
    if (kind === "navigate" && !this.#requested.delete(url)) return true;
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
    // The responses of the application's own pages aren't followed; one from the web knows its status itself.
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
