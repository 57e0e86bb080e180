import { readFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { fileURLToPath } from "node:url";
import type { EventOf } from "./devtools.ts";
import { dialog } from "./dialog.ts";
import type { WebContents } from "./web-contents.ts";

const offered = new WeakSet<WebContents>();
const WORLD = "velmo-host-choosers";
/** By it the page tells what the pointer looks like. */
export const POINTER_BINDING = "__velmoHostPointer";

/**
 * A Chromium without a window opens no lists, calendars, palettes or file dialogs. A page that it shows all the same gets them
 * from here: the small ones are drawn in the page, by a script that the page can't reach.
 */
export async function offerChoosers(page: WebContents) {
  if (offered.has(page)) return;
  offered.add(page);
  page.on("host-files", async ({ backendNodeId, mode }: EventOf<"Page.fileChooserOpened">) => {
    const properties = mode === "selectMultiple" ? ["openFile", "multiSelections"] : ["openFile"];
    const { canceled, filePaths: files } = await dialog.showOpenDialog({ properties });
    if (!canceled && !page.isDestroyed()) await page.cdp("DOM.setFileInputFiles", { files, backendNodeId }).catch(() => {});
  });
  const script = readFileSync(join(dirname(fileURLToPath(import.meta.url)), "choosers.host.js"), "utf8");
  // A document that was just being opened gets it twice.
  const source = `if (!globalThis.hasChoosers) { globalThis.hasChoosers = true;\n${script}\n}`;
  const installed = [
    page.cdp("Runtime.addBinding", { name: POINTER_BINDING, executionContextName: WORLD }),
    page.cdp("Page.setInterceptFileChooserDialog", { enabled: true }),
    page.cdp("Page.addScriptToEvaluateOnNewDocument", { source, worldName: WORLD, runImmediately: true }),
  ];
  // A page that has gone needs none.
  await Promise.all(installed).catch(() => {});
}
