/** Ties the clipboard to the desktop's own, which is reached through a page. */
import { toChromium } from "./addresses.ts";
import { app } from "./app.ts";
import { copying } from "./clipboard.ts";
import { webContents } from "./web-contents.ts";

const WORLD = "velmo-clipboard";

/** Chromium gives it only to a page that a person is looking at. */
async function withClipboard(expression: string): Promise<unknown> {
  const [page] = webContents.getAllWebContents();
  if (!page?.browser) return null;
  await page.cdp("Emulation.setFocusEmulationEnabled", { enabled: true });
  try {
    return await page.runIn(WORLD, expression, true);
  } finally {
    if (!page.browser.headless) await page.cdp("Emulation.setFocusEmulationEnabled", { enabled: false }).catch(() => {});
  }
}
copying.toPages = (value) => {
  void withClipboard(`navigator.clipboard.writeText(${JSON.stringify(value)})`).catch(() => {});
};
copying.fromDesktop = async () => {
  const [page] = webContents.getAllWebContents();
  if (!app.hasScreen || !page?.browser) return null;
  const origin = new URL(toChromium(page.getURL())).origin;
  // Allowed for this one look: the page itself may not read what people copy elsewhere.
  const allow = (setting: "granted" | "denied") =>
    page.browser!.send("Browser.setPermission", { origin, permission: { name: "clipboard-read" }, setting });
  try {
    await allow("granted");
    return String((await withClipboard("navigator.clipboard.readText()")) ?? "");
  } catch (error) {
    console.error("[host] the clipboard could not be read:", (error as Error).message);
    return null;
  } finally {
    await allow("denied").catch(() => {});
  }
};
