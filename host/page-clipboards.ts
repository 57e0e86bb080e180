/** Synchronises the clipboard of a headless Chromium with the desktop's: copies go to the desktop, and pastes come from it. */
import { randomUUID } from "node:crypto";
import { setTimeout as pause } from "node:timers/promises";
import type { Browser } from "./browser.ts";
import { copying } from "./clipboard.ts";
import { type Copied, READ_CLIPBOARD_SCRIPT, WRITE_CLIPBOARD_SCRIPT } from "./clipboard-formats.ts";
import { clipboardText, readDesktop, writeDesktop } from "./desktop-clipboard.ts";
import { HOST_PAGES, offerPage } from "./pages.ts";
import type { WebContents } from "./web-contents.ts";

type PageClipboard = { put: (copied: Copied) => Promise<unknown> };
const clipboards = new WeakMap<Browser, Promise<PageClipboard>>();

const PAGE = `<!doctype html><title>Clipboard</title><script>
let changes = 0, told = 0, tell = () => {};
navigator.clipboard.addEventListener("clipboardchange", () => { changes++; tell(); });
const nextChange = async () => { while (told === changes) await new Promise((done) => { tell = done; }); told = changes; };
</script>`;

/** Accesses the clipboard through a page of the host, because most web pages aren't allowed to. */
async function open(browser: Browser): Promise<PageClipboard> {
  const path = randomUUID();
  offerPage(path, { html: PAGE, answer: () => undefined });
  const session = await browser.keepHostPage(path);
  await browser.send("Emulation.setFocusEmulationEnabled", { enabled: true }, session);
  async function run(expression: string): Promise<unknown> {
    const how = { expression, userGesture: true, awaitPromise: true, returnByValue: true };
    const { result, exceptionDetails } = await browser.send("Runtime.evaluate", how, session);
    if (exceptionDetails) throw new Error(exceptionDetails.exception?.description ?? exceptionDetails.text);
    return result.value;
  }
  while (!(await run("typeof nextChange === 'function'"))) await pause(20);
  let given = "";
  async function follow() {
    for (;;) {
      await run("nextChange()");
      const permission = { name: "clipboard-read" };
      await browser.send("Browser.setPermission", { origin: new URL(HOST_PAGES).origin, permission, setting: "granted" });
      const copied = (await run(`(${READ_CLIPBOARD_SCRIPT})()`)) as Copied;
      // Don't write back what came from the desktop: its other formats would be lost.
      if (clipboardText(copied) === given) continue;
      given = "";
      copying.fromPage(clipboardText(copied));
      await writeDesktop(copied).catch(() => {});
    }
  }
  // This ends with an error when the browser closes.
  follow().catch(() => {});
  return {
    put(copied) {
      given = clipboardText(copied);
      return run(`(${WRITE_CLIPBOARD_SCRIPT})(${JSON.stringify(copied)})`);
    },
  };
}

/**
 * Starts synchronising the clipboard of a visible page's browser. Returns null for the browser with the window, which uses the desktop's
 * clipboard directly.
 */
export function shareClipboard({ browser }: WebContents): Promise<PageClipboard> | null {
  if (!browser || browser.onScreen) return null;
  const known = clipboards.get(browser) ?? open(browser);
  clipboards.set(browser, known);
  known.catch(() => clipboards.delete(browser));
  return known;
}

/** Runs an edit command such as "copy", "paste" or "undo" in the focused field. */
export async function edit(page: WebContents, command: string, key: object = {}) {
  if (command === "paste") {
    const clipboard = await shareClipboard(page)?.catch(() => null);
    if (clipboard) await clipboard.put((await readDesktop()) ?? []).catch(() => {});
  }
  await page.cdp("Input.dispatchKeyEvent", { type: "rawKeyDown", ...key, commands: [command] });
}
copying.paste = (page) => edit(page as WebContents, "paste");
