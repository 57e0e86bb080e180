import { Preventable } from "./app.ts";
import type { EventOf } from "./devtools.ts";
import { dialog } from "./dialog.ts";
import type { WebContents } from "./web-contents.ts";

/** The questions that a page's own script asks: `alert`, `confirm` and whether to leave. */
export class PageDialogs {
  readonly #page: Pick<WebContents, "cdp" | "emit" | "getURL" | "preferences">;
  #open: AbortController | null = null;
  /** How often each site has asked here. */
  readonly #asked = new Map<string, number>();

  constructor(page: Pick<WebContents, "cdp" | "emit" | "getURL" | "preferences">) {
    this.#page = page;
  }

  async opened({ type, message }: EventOf<"Page.javascriptDialogOpening">) {
    const { preload, disableDialogs, safeDialogs } = this.#page.preferences;
    const answer = (accept: boolean) => void this.#page.cdp("Page.handleJavaScriptDialog", { accept }).catch(() => {});
    if (type === "beforeunload") {
      const event = new Preventable();
      // Nobody who could say no: the page goes.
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
      // A page of the web never speaks in the application's name.
      ...(preload ? { message } : { message: `${host || "A web page"} says`, detail: message.slice(0, 2_000) }),
      buttons: type === "alert" ? ["OK"] : ["OK", "Cancel"],
      cancelId: 1,
      signal,
      ...(safeDialogs && asked && { checkboxLabel: "Show no more dialogs of this site here" }),
    });
    if (checkboxChecked) this.#asked.set(host, Number.POSITIVE_INFINITY);
    if (!signal.aborted) answer(response === 0);
  }

  /** Another DevTools client may answer it first: then nothing is left to ask. */
  closed() {
    this.#open?.abort();
  }
}
