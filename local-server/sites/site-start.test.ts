/*
 * Runs the bootstrap script's text in a function whose parameters replace the browser's globals.
 * Fake timers then take it through five seconds without a server and five with one.
 */
import { RpcStub, RpcTarget } from "capnweb";
import { expect, test, vi } from "vitest";
import START from "./site-bootstrap.js?raw";

test("after a long time offline, a page sends few requests at once, and the entered data arrives", async () => {
  vi.useFakeTimers();
  let isUp = false;
  const arrived: string[] = [];
  const open = () => {
    let lose = () => {};
    const call = async (_key: string, name: string, ...values: unknown[]) => {
      if (isUp) return { count: arrived.push([name, ...values].join(" ")) };
      // The session has to break before the error is thrown: the script retries only if its
      // session is gone, and passes the error on otherwise.
      lose();
      throw new Error("The connection was closed.");
    };
    return { "call-once": call, onRpcBroken: (hear: () => void) => (lose = hear) };
  };
  const element = () => ({ style: {}, attachShadow: () => ({}), remove() {} });
  const page = {
    newWebSocketRpcSession: open,
    RpcStub,
    RpcTarget,
    document: { createElement: element, documentElement: { append() {} } },
    location: { origin: "http://tables.localhost" },
    addEventListener() {},
    MutationObserver: class {},
    __velmoEntered: { noteGiven() {} },
    fetch: async () => (isUp ? { status: 200, ok: true } : Promise.reject(new Error("Failed to fetch"))),
  };
  // A function body can't contain an import, so that line is removed and its names arrive as
  // parameters.
  const begin = new Function(...Object.keys(page), `${START.replace(/^import .*$/m, "")}\nreturn brimlo;`);
  const brimlo = begin(...Object.values(page));

  for (let looks = 0; looks < 5_000; looks++) brimlo.list().catch(() => {});
  const entered = brimlo.add("Window table");
  await vi.advanceTimersByTimeAsync(5_000);
  isUp = true;
  await vi.advanceTimersByTimeAsync(5_000);
  await entered;
  expect(arrived).toContain("add Window table");
  // 100 waiting polls and the one call with input make 101.
  expect(arrived.length).toBeLessThan(200);
  // Promise pipelining works.
  expect(await brimlo.list().count).toBe(arrived.length);
  vi.useRealTimers();
});
