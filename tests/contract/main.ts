/**
 * Tests the parts of Electron's API that the shell uses, as a small application that runs on Electron and on `host/`. Prints one line per
 * test, and exits with the number of failures.
 */
import assert from "node:assert/strict";
import { mkdtempSync } from "node:fs";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { app, protocol } from "electron";
import { hiddenWindows } from "./hidden-windows.ts";
import { questions } from "./questions.ts";
import { views } from "./views.ts";

export type Point = [name: string, check: (server: string) => Promise<void>];

app.setPath("userData", mkdtempSync(join(tmpdir(), "velmo-contract-")));
protocol.registerSchemesAsPrivileged([
  { scheme: "velmo", privileges: { standard: true, secure: true, supportFetchAPI: true, corsEnabled: true, stream: true } },
]);
app.on("window-all-closed", () => {});

/** A web server for the windows: serves `?html=` as a page, and simulates server errors and downloads on a few paths. */
const site = createServer((request, response) => {
  const url = new URL(request.url ?? "/", "http://localhost");
  if (url.pathname === "/missing") response.statusCode = 404;
  if (url.pathname === "/file") response.setHeader("content-disposition", "attachment; filename=report.txt");
  if (url.pathname === "/away") response.writeHead(302, { location: url.searchParams.get("to") ?? "/" });
  if (!response.headersSent) response.setHeader("content-type", "text/html; charset=utf-8");
  response.end(`<!doctype html><title>Site</title>${url.searchParams.get("html") ?? ""}`);
});

async function run() {
  await new Promise<void>((resolve) => site.listen(0, "127.0.0.1", resolve));
  const server = `http://127.0.0.1:${(site.address() as AddressInfo).port}`;
  const only = process.env.CONTRACT_ONLY;
  let broken = 0;
  for (const [name, check] of [...hiddenWindows, ...views, ...questions]) {
    if (only && !name.includes(only)) continue;
    let timer: NodeJS.Timeout | undefined;
    const late = new Promise<never>((_resolve, reject) => {
      timer = setTimeout(() => reject(new assert.AssertionError({ message: "took longer than 15 s" })), 15_000);
    });
    try {
      await Promise.race([check(server), late]);
      console.log(`holds: ${name}`);
    } catch (error) {
      broken++;
      console.log(`broken: ${name}\n${(error as Error).stack}`);
    }
    clearTimeout(timer);
  }
  site.closeAllConnections();
  app.exit(broken);
}
void app.whenReady().then(run);
