/*
 * Measures what a call from a page to an app's object costs, relative to a call that the server
 * answers itself. A scripted model has the server create the app through a chat. A real browser
 * then opens a page of the server, where the evaluated script joins the session and leaves a
 * timing function behind, which both sides of the comparison call.
 */
import { readFileSync } from "node:fs";
import { join } from "node:path";
import { chromium } from "playwright-core";
import { test, vi } from "vitest";
import { findChromium } from "../host/chromium.ts";
import { serve } from "../local-server/testing.ts";
import { compare } from "./compare.ts";
import { startModelServer } from "./model-server.ts";

/**
 * The page awaits each call before the next, so one round is 200 round trips in a row.
 */
const CALLS = 200;
const ANSWER = `import { DurableObject } from "cloudflare:workers";
export class Brimlo extends DurableObject {
  answer() {
    return 42;
  }
}`;
const LIBRARY = readFileSync(join(import.meta.dirname, "../node_modules/capnweb/dist/index.js"), "base64");

/** Runs in the page: joins the server, and keeps a way to time calls of it and of the app. */
const JOIN = `async ([token, workspace, calls]) => {
  const { newWebSocketRpcSession } = await import("data:text/javascript;base64,${LIBRARY}");
  const server = newWebSocketRpcSession("ws://" + location.host + "/api");
  const app = await (await server.authenticate(token)).openBrimlo(workspace).getBrimlo(1).connectToBrimlo(0);
  globalThis.time = async (name) => {
    const call = name === "app" ? () => app.answer() : () => server.ping();
    const begin = performance.now();
    for (let n = 0; n < calls; n++) await call();
    return performance.now() - begin;
  };
  await time("app");
}`;

test("a call of an app's page", async () => {
  const model = await startModelServer();
  vi.stubEnv("VELMO_TEST_MODEL_URL", model.url);
  const server = await serve();
  const { api, token } = await server.signUp();
  const workspace = await api.newBrimlo();
  const calls = [
    { name: "createBrimlo", args: { title: "Answer" } },
    { name: "writeFile", args: { filename: "server.js", content: ANSWER } },
  ];
  // The first request gets the calls that create the app and write its file, the second gets the
  // closing text.
  model.say({ calls }, { text: "Done." });
  await workspace.newChat("An app that answers", "velmo/pro");
  // The second request means that the results of the calls went back to the model. The wait
  // continues only on a rejection; a plain false would end it as a success.
  await vi.waitFor(() => model.requests.length === 2 || Promise.reject(new Error("The app isn't there yet.")), 30_000);
  const { id } = await workspace.getMetadata();

  // The server's log was held back for what it says in place of e-mails; the result is printed.
  vi.mocked(console.log).mockRestore();
  const browser = await chromium.launch({ executablePath: findChromium()!, args: ["--no-sandbox"] });
  // The script imports the library from a data URL, which the page's content security policy could
  // forbid.
  const page = await browser.newPage({ bypassCSP: true });
  await page.goto(`${server.url}/about`);
  // The script is a function in text form, so it is called right here with its arguments written
  // in as JSON.
  await page.evaluate(`(${JOIN})(${JSON.stringify([token, id, CALLS])})`);
  await compare({
    name: "A call from a page to an app's object and back, against a call to the server alone",
    limit: 2,
    bare: () => page.evaluate('time("server")'),
    ours: () => page.evaluate('time("app")'),
  });
  await browser.close();
  await model.close();
});
