import { readFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { fileURLToPath } from "node:url";
import type { EventOf } from "./devtools.ts";
import { dialog } from "./dialog.ts";
import type { WebContents } from "./web-contents.ts";

const offered = new WeakSet<WebContents>();
const WORLD = "velmo-host-choosers";
/** Name of the DevTools binding through which the page reports its cursor. */
export const POINTER_BINDING = "__velmoHostPointer";

/**
 * Headless Chromium shows no select lists, pickers or file dialogs, so Velmo draws them. All except file dialogs are drawn in the page, by
 * a script in an isolated world.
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
  // A document that is just loading runs the script twice.
  const source = `if (!globalThis.hasChoosers) { globalThis.hasChoosers = true;\n${script}\n}`;
  const installed = [
    page.cdp("Runtime.addBinding", { name: POINTER_BINDING, executionContextName: WORLD }),
    page.cdp("Page.setInterceptFileChooserDialog", { enabled: true }),
    page.cdp("Page.addScriptToEvaluateOnNewDocument", { source, worldName: WORLD, runImmediately: true }),
  ];
  // Ignore errors: the page may have closed.
  await Promise.all(installed).catch(() => {});
}
