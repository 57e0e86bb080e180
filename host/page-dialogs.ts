import { Preventable } from "./app.ts";
import type { EventOf } from "./devtools.ts";
import { dialog } from "./dialog.ts";
import type { WebContents } from "./web-contents.ts";

/** Dialogs of a page's scripts: `alert`, `confirm` and `beforeunload`. */
export class PageDialogs {
  readonly #page: Pick<WebContents, "cdp" | "emit" | "getURL" | "preferences">;
  #open: AbortController | null = null;
  /** Number of dialogs by host name. */
  readonly #asked = new Map<string, number>();

  constructor(page: Pick<WebContents, "cdp" | "emit" | "getURL" | "preferences">) {
    this.#page = page;
  }

  async opened({ type, message }: EventOf<"Page.javascriptDialogOpening">) {
    const { preload, disableDialogs, safeDialogs } = this.#page.preferences;
    const answer = (accept: boolean) => void this.#page.cdp("Page.handleJavaScriptDialog", { accept }).catch(() => {});
    if (type === "beforeunload") {
      const event = new Preventable();
      // Leave the page, unless a listener of `will-prevent-unload` keeps it.
      return answer(!this.#page.emit("will-prevent-unload", event) || event.defaultPrevented);
    }
    if (disableDialogs) return answer(false);
    const { host } = new URL(this.#page.getURL() || "about:blank");
    const asked = this.#asked.get(host) ?? 0;
    if (asked === Number.POSITIVE_INFINITY) return answer(false);
    this.#asked.set(host, asked + 1);
    this.#open = new AbortController();
    const { signal } = this.#open;
    const { response, checkboxChecked } = await dialog.showMessageBox({
      // Show the host name, so that a web page can't pretend to be the application (spoofing).
      ...(preload ? { message } : { message: `${host || "A web page"} says`, detail: message.slice(0, 2_000) }),
      buttons: type === "alert" ? ["OK"] : ["OK", "Cancel"],
      cancelId: 1,
      signal,
      ...(safeDialogs && asked && { checkboxLabel: "Show no more dialogs of this site here" }),
    });
    if (checkboxChecked) this.#asked.set(host, Number.POSITIVE_INFINITY);
    if (!signal.aborted) answer(response === 0);
  }

  /** Closes the dialog because another DevTools client has answered it. */
  closed() {
    this.#open?.abort();
  }
}
