/*
 * Measures two paths of the application against simpler ones: from the page to the shell, and from
 * the page to the built-in server. For the first, a second Chromium answers calls with as little
 * as DevTools needs. For the second, one function speaks the session protocol directly and runs
 * both in Node and in the page, so that only the place of the caller differs.
 */
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { test, vi } from "vitest";
import { WebSocket as NodeSocket } from "ws";
import type { VelmoDesktop } from "../../app/bridge/channels.ts";
import { Chromium } from "../../host/chromium.ts";
import type { Command, Params } from "../../host/devtools.ts";
import { compare } from "../benchmark.ts";
import { launch } from "../launch.ts";

/**
 * Exists only in the studio's page; the declaration is for the function that is sent there.
 */
declare const velmoDesktop: VelmoDesktop;

const CALLS = 300;

/** The baseline: a page whose calls are answered through one DevTools binding and one evaluation. */
async function barePage() {
  const profile = mkdtempSync(join(tmpdir(), "velmo-bench-"));
  const chromium = new Chromium({ profile, headless: true });
  const { targetId } = await chromium.send("Target.createTarget", { url: "about:blank" });
  const { sessionId } = await chromium.send("Target.attachToTarget", { targetId, flatten: true });
  // Both pages and the browser share one connection, so each command for the page has to carry its
  // session.
  const send = <Name extends Command>(method: Name, params?: Params<Name>) => chromium.send(method, params, sessionId);
  await send("Runtime.enable");
  // Gives the page a global function `call`, whose text argument arrives here as an event.
  await send("Runtime.addBinding", { name: "call" });
  // The answer is evaluated in the context that asked. The payload "7" becomes the expression
  // `answer(7)`, which resolves the promise that the page is waiting for.
  chromium.listen(({ method, params }) => {
    if (method !== "Runtime.bindingCalled") return;
    void send("Runtime.evaluate", {
      contextId: params.executionContextId,
      expression: `answer(${params.payload})`,
      silent: true,
    });
  });
  // Each turn sets `answer` before it calls, so the reply finds the right promise, and no two
  // calls overlap.
  const expression = `(async () => {
    const begin = performance.now();
    for (let id = 0; id < ${CALLS}; id++) await new Promise((resolve) => { globalThis.answer = resolve; call(String(id)); });
    return performance.now() - begin;
  })()`;
  return {
    // Without these options, the reply would describe a promise instead of carrying the measured
    // number.
    time: async () =>
      (await send("Runtime.evaluate", { expression, awaitPromise: true, returnByValue: true })).result.value as number,
    async close() {
      await chromium.close();
      rmSync(profile, { recursive: true, force: true, maxRetries: 3 });
    },
  };
}

test("a call of the page to the shell", async () => {
  const [app, bare] = await Promise.all([launch(), barePage()]);
  await compare({
    name: "A request to the shell and its answer, against a bare DevTools call",
    limit: 2,
    bare: bare.time,
    ours: () =>
      app.page.evaluate(async (calls) => {
        // The clock runs in the page, so the cost of the evaluation itself isn't counted.
        const begin = performance.now();
        for (let call = 0; call < calls; call++) await velmoDesktop.auth.get();
        return performance.now() - begin;
      }, CALLS),
  });
  await Promise.all([app.stop(), bare.close()]);
});

/** Times calls with the studio's session protocol: a call, a request for its result, and a release of it. Also runs in a page. */
async function timeServerCalls([address, calls]: [string, number]) {
  // The function is sent to the page as text, so it may use only its argument and globals that
  // exist on both sides.
  const socket = new WebSocket(address);
  const next = () => new Promise((resolve) => socket.addEventListener("message", resolve, { once: true }));
  const send = (...message: unknown[]) => socket.send(JSON.stringify(message));
  await new Promise((resolve) => socket.addEventListener("open", resolve, { once: true }));
  const begin = performance.now();
  for (let call = 1; call <= calls; call++) {
    // A push carries no number: both sides count them from 1, so the third push is the one that
    // `["pull", 3]` asks for. That is why the loop starts at 1.
    send("push", ["pipeline", 0, ["ping"], []]);
    send("pull", call);
    // Listening after sending is early enough, since no message event can run before this code
    // yields.
    await next();
    send("release", call, 1);
  }
  const time = performance.now() - begin;
  socket.close();
  return time;
}

test("a call of the studio to its server", async () => {
  const app = await launch();
  // Makes the function use the socket of the `ws` library when it runs in Node.
  vi.stubGlobal("WebSocket", NodeSocket);
  const what: [string, number] = [`${app.server.replace("http", "ws")}/api`, 100];
  await compare({
    name: "A call from the studio's page to the built-in server, against one from a program",
    limit: 5,
    bare: () => timeServerCalls(what),
    ours: () => app.page.evaluate(timeServerCalls, what),
  });
  await app.stop();
});
