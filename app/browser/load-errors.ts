/** The error page for URLs that couldn't be loaded. */
import type { WebContents } from "electron";
import { isBrowsableUrl } from "./addresses.ts";
import { causeOf } from "./outside-proxy.ts";
import { writeDocument } from "./page-connection.ts";

export type Failure = { url: string; description: string };
const ABORTED = -3;

/** Shows an error page after a failed load, and calls `hear` with the failure. */
export function showLoadErrors(page: WebContents, hear: (failure: Failure) => void) {
  page.on("did-fail-load", (_event, code, description, url, isMainFrame) => {
    if (!isMainFrame || code === ABORTED || !isBrowsableUrl(url)) return;
    const cause = causeOf(description, url);
    hear({ url, description: cause });
    // Write into Chromium's own error document. Loading another page would add a history entry, and "Reload" would reload that page.
    void writeDocument(page, errorPage(url, cause)).catch(() => {});
  });
}

function errorPage(url: string, description: string): string {
  const plain = (text: string) => text.replace(/[<>&"]/g, "");
  return `<!doctype html><meta charset="utf-8">
<meta name="viewport" content="width=device-width"><title>Page not opened</title>
<style>body{display:grid;place-items:center;min-height:90vh;margin:0;font:14px/1.5 system-ui;color:#55554f}
main{max-width:420px;padding:24px;overflow-wrap:anywhere}h1{font-size:16px;color:#1b1b19}</style>
<main><h1>This page could not be opened</h1><p>${plain(description)}</p><p>${plain(url)}</p></main>`;
}
