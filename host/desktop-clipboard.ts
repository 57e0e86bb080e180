/** Connects the clipboard with the desktop's, which is accessed through the page of the window. */
import { toChromium } from "./addresses.ts";
import { app } from "./app.ts";
import { copying } from "./clipboard.ts";
import { type Copied, READ_CLIPBOARD_SCRIPT, WRITE_CLIPBOARD_SCRIPT } from "./clipboard-formats.ts";
import { webContents } from "./web-contents.ts";

const WORLD = "velmo-clipboard";
/** Only pages with an http URL can use the clipboard. */
const front = () =>
  webContents.getAllWebContents().find((page) => page.browser?.onScreen && /^https?:/.test(toChromium(page.getURL())));

/** Runs a script that uses the clipboard. Chromium allows that only in a focused page. */
async function withClipboard(expression: string): Promise<unknown> {
  const page = front();
  if (!page?.browser) return null;
  await page.cdp("Emulation.setFocusEmulationEnabled", { enabled: true });
  try {
    return await page.runIn(WORLD, expression, true);
  } finally {
    if (!page.browser.headless) await page.cdp("Emulation.setFocusEmulationEnabled", { enabled: false }).catch(() => {});
  }
}

export const writeDesktop = (copied: Copied) => withClipboard(`(${WRITE_CLIPBOARD_SCRIPT})(${JSON.stringify(copied)})`);

/** Returns null if the clipboard can't be read. */
export async function readDesktop(): Promise<Copied | null> {
  const page = front();
  if (!page?.browser) return null;
  const origin = new URL(toChromium(page.getURL())).origin;
  // Grant the permission only for this read: the page itself may not read what the person copies elsewhere.
  const allow = (setting: "granted" | "denied") =>
    page.browser!.send("Browser.setPermission", { origin, permission: { name: "clipboard-read" }, setting });
  try {
    await allow("granted");
    return (await withClipboard(`(${READ_CLIPBOARD_SCRIPT})()`)) as Copied;
  } catch (error) {
    console.error("[host] the clipboard could not be read:", (error as Error).message);
    return null;
  } finally {
    await allow("denied").catch(() => {});
  }
}

export function clipboardText(copied: Copied): string {
  const text = copied.find(({ type }) => type === "text/plain")?.data ?? "";
  return Buffer.from(text, "base64").toString();
}

copying.toPages = (value) => {
  void writeDesktop([{ type: "text/plain", data: Buffer.from(value).toString("base64") }]).catch(() => {});
};
copying.fromDesktop = async () => {
  const copied = app.hasScreen ? await readDesktop() : null;
  return copied && clipboardText(copied);
};
