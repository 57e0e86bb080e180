import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { test } from "vitest";
import type { VelmoDesktop } from "../app/bridge/channels.ts";
import { Chromium } from "../host/chromium.ts";
import type { Command, Params } from "../host/devtools.ts";
import { compare } from "./compare.ts";
import { launch } from "./launch.ts";

declare const velmoDesktop: VelmoDesktop;

const CALLS = 300;

/** A page whose calls are answered with nothing in between: one DevTools binding there, one evaluation back. */
async function barePage() {
  const profile = mkdtempSync(join(tmpdir(), "velmo-bench-"));
  const chromium = new Chromium({ profile, headless: true });
  const { targetId } = await chromium.send("Target.createTarget", { url: "about:blank" });
  const { sessionId } = await chromium.send("Target.attachToTarget", { targetId, flatten: true });
  const send = <Name extends Command>(method: Name, params?: Params<Name>) => chromium.send(method, params, sessionId);
  await send("Runtime.enable");
  await send("Runtime.addBinding", { name: "call" });
  chromium.listen(({ method, params }) => {
    if (method !== "Runtime.bindingCalled") return;
    void send("Runtime.evaluate", {
      contextId: params.executionContextId,
      expression: `answer(${params.payload})`,
      silent: true,
    });
  });
  const expression = `(async () => {
    const begin = performance.now();
    for (let id = 0; id < ${CALLS}; id++) await new Promise((resolve) => { globalThis.answer = resolve; call(String(id)); });
    return performance.now() - begin;
  })()`;
  return {
    time: async () =>
      (await send("Runtime.evaluate", { expression, awaitPromise: true, returnByValue: true })).result.value as number,
    async close() {
      await chromium.close();
      rmSync(profile, { recursive: true, force: true, maxRetries: 3 });
    },
  };
}

test("a request of the page and its answer", async () => {
  const [app, bare] = await Promise.all([launch(), barePage()]);
  await compare({
    name: "A request to the shell and its answer, against a bare DevTools call",
    limit: 2,
    bare: bare.time,
    ours: () =>
      app.page.evaluate(async (calls) => {
        const begin = performance.now();
        for (let call = 0; call < calls; call++) await velmoDesktop.auth.get();
        return performance.now() - begin;
      }, CALLS),
  });
  await Promise.all([app.stop(), bare.close()]);
});
