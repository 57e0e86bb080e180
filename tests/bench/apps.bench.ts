/*
 * Compares a call from a page to an app's object with the same call through a minimal server that
 * forwards it to a bare program. It starts a local server in a temporary folder, creates an
 * account, a workspace and the app through the API, and forks the baseline. One page then connects
 * to both, so the browser's share of the cost is the same on either side.
 */
import { fork } from "node:child_process";
import { once } from "node:events";
import { mkdtempSync, readFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { newWebSocketRpcSession, type RpcStub } from "capnweb";
import { chromium } from "playwright-core";
import { test } from "vitest";
import { createLocalServer } from "../../app/test-flavor/local-server.ts";
import { findChromium } from "../../host/chromium.ts";
import { hashOf, writeApp } from "../../local-server/testing.ts";
import type { PublicApi } from "../../server-api/index.ts";
import { compare } from "../benchmark.ts";
import { freePort } from "../launch.ts";

const ANSWER = `import { DurableObject } from "cloudflare:workers";
export class Brimlo extends DurableObject {
  answer() {
    return 42;
  }
}`;
const root = join(import.meta.dirname, "../..");
/**
 * As base64, the library fits into a data URL, and the page can import it without a server that
 * offers it.
 */
const LIBRARY = readFileSync(join(root, "node_modules/capnweb/dist/index.js"), "base64");

/**
 * Runs in the page: connects to both servers, and provides functions that time calls of the app and of the baseline. The median of many
 * short rounds is stable even on a busy machine.
 */
const JOIN = `async ([token, workspace, app, barePort]) => {
  const { newWebSocketRpcSession } = await import("data:text/javascript;base64,${LIBRARY}");
  const server = newWebSocketRpcSession("ws://" + location.host + "/api");
  const ours = await (await server.authenticate(token)).openBrimlo(workspace).getBrimlo(app).connectToBrimlo();
  const bare = newWebSocketRpcSession("ws://127.0.0.1:" + barePort);
  globalThis.time = async (name) => {
    const asked = name === "ours" ? ours : bare;
    const turns = [];
    for (let turn = 0; turn < 31; turn++) {
      const begin = performance.now();
      for (let call = 0; call < 10; call++) if ((await asked.answer()) !== 42) throw new Error("Another answer came.");
      turns.push(performance.now() - begin);
    }
    return turns.sort((a, b) => a - b)[15];
  };
}`;

test("a call of an app's page", async () => {
  const folder = mkdtempSync(join(tmpdir(), "velmo-apps-"));
  const server = createLocalServer({
    dir: join(root, "local-server/build"),
    port: await freePort(),
    dataDir: join(folder, "data"),
    logFile: join(folder, "server.log"),
    admins: [],
    getOpenRouterKey: () => null,
    isWanted: () => false,
  });
  const { url } = await server.start();
  const session: RpcStub<PublicApi> = newWebSocketRpcSession<PublicApi>(`${url.replace("http", "ws")}/api`);
  const token = (await session.createAccount("Ann", "Ann", hashOf("secret"), "ann@example.com")) ?? "";
  const workspace = await (await session.authenticate(token)).newBrimlo();
  const app = await (await writeApp(workspace, "Answer", { "server.js": ANSWER })).getId();
  const { id } = await workspace.getMetadata();
  // The baseline writes its program and configuration into the same temporary folder.
  const bare = fork(join(import.meta.dirname, "../bare-apps.mjs"), [folder]);
  // The first message is the port on which the baseline listens. The event's arguments come as an
  // array, hence the brackets.
  const [barePort] = await once(bare, "message");

  const browser = await chromium.launch({ executablePath: findChromium()!, args: ["--no-sandbox"] });
  // The page's content security policy could forbid both the import from a data URL and the
  // connection to the other port.
  const page = await browser.newPage({ bypassCSP: true });
  await page.goto(`${url}/about`);
  await page.evaluate(`(${JOIN})(${JSON.stringify([token, id, app, barePort])})`);
  await compare({
    name: "A call from a page to an app's object and back, against one to a bare server that asks a bare program",
    limit: 1.5,
    // A result is the time for ten calls in milliseconds: of 31 sorted rounds, the one at index 15
    // has 15 on either side.
    bare: () => page.evaluate('time("bare")'),
    ours: () => page.evaluate('time("ours")'),
  });
  await browser.close();
  // The baseline exits when its channel closes, and kills its workerd as it does.
  bare.disconnect();
  await server.stop();
});
