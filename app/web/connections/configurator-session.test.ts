/*
 * Tests the configurator session with a fake window but a real message channel and real RPC.
 * `begin` creates the session and returns functions that play the part of the frame: `say`
 * delivers a window message, `ready` announces the frame, and `shake` hands over a port and
 * returns the RPC stub. The cases cover collecting a URL, the events that end a session
 * permanently, and the limit on pending calls.
 */
import { newMessagePortRpcSession, RpcStub, RpcTarget } from "capnweb";
import { afterEach, expect, test, vi } from "vitest";
import { type ConfiguratorFrame, ConfiguratorSession } from "./configurator-session.ts";

afterEach(() => void vi.useRealTimers());

type Studio = { gatekeeper: Record<string, (...values: unknown[]) => Promise<unknown>> };

/** Creates a session with a fake frame. */
function begin(collectResourceUrl: () => unknown = () => "https://x.example/1") {
  const frame = { postMessage: vi.fn() } as unknown as Window;
  class Server extends RpcTarget {
    list() {
      // Never settles, so every call stays pending and counts toward the limit.
      return new Promise(() => {});
    }
  }
  const page = { ui: new RpcStub(new Server()), iframeHtml: "<p>" } as unknown as ConfiguratorFrame;
  const closed = vi.fn();
  const place = () => ({ top: 0, height: 600 });
  const nothing = () => {};
  const told = { initialResource: () => null, resize: nothing, selection: nothing, scroll: nothing, place, closed };
  const session = new ConfiguratorSession(page, told);
  // The origin is fixed to "null", which `receive` requires. A different `source` imitates a
  // message from another window.
  const say = (data: unknown, ports: unknown[] = [], source: unknown = frame) =>
    session.receive({ source, origin: "null", data, ports } as unknown as MessageEvent, frame);
  const ready = () => say({ type: "velmo-frame-ready" });
  class Picker extends RpcTarget {
    collectResourceUrl() {
      return collectResourceUrl();
    }
  }
  const shake = () => {
    const { port1, port2 } = new MessageChannel();
    say({ type: "handshake" }, [port2]);
    return newMessagePortRpcSession(port1 as never, new Picker()) as unknown as Studio;
  };
  return { session, frame, closed, say, ready, shake };
}
const GONE = "Configurator is no longer available.";

test("`collect` returns the URL of the selected resource, or rejects when the dialog is closed", async () => {
  const { session, ready, shake, say, frame } = begin();
  // A ready message from another source must not be answered with the page's HTML.
  say({ type: "velmo-frame-ready" }, [], {});
  expect(frame.postMessage).not.toHaveBeenCalled();
  ready();
  expect(frame.postMessage).toHaveBeenCalledWith({ type: "velmo-frame-html", html: "<p>" }, "*");
  await expect(session.collect()).rejects.toThrow("Configurator is not ready.");
  shake();
  expect(await session.collect()).toBe("https://x.example/1");
  session.close();
  await expect(session.collect()).rejects.toThrow(GONE);

  const silent = begin(() => new Promise(() => {}));
  silent.shake();
  // This picker never answers, so only `close` can end the call. The expectation is attached
  // first, so that the rejection already has a handler when it occurs.
  const collecting = expect(silent.session.collect()).rejects.toThrow();
  silent.session.close();
  await collecting;
});

// One load is allowed before the ready message and two after it. In the second case the counter
// reaches 3 > 2, in the third 2 > 1.
test.each([
  ["says ready twice", ({ ready }) => [ready(), ready()]],
  ["loads a third time", ({ session, ready }) => [session.loaded(), ready(), session.loaded(), session.loaded()]],
  ["loads again before it is ready", ({ session }) => [session.loaded(), session.loaded()]],
  ["begins a second conversation", ({ shake }) => [shake(), shake()]],
] as [string, (given: ReturnType<typeof begin>) => unknown][])("a picker that %s is shut out", async (_what, act) => {
  const given = begin();
  act(given);
  expect(given.closed).toHaveBeenCalledOnce();
  await expect(given.session.collect()).rejects.toThrow(GONE);
});

test("a frame that sends 40 calls at once gets errors for those above 32", async () => {
  const { session, shake } = begin();
  const { gatekeeper } = shake();
  const calls = Array.from({ length: 40 }, () => gatekeeper.list!().then(String, (error: Error) => error.message));
  // Awaits only indexes 32 to 39. The first calls never get an answer, so awaiting all 40 would
  // hang.
  const refused = await Promise.all(calls.slice(32));
  expect(new Set(refused)).toEqual(new Set(["Resource configurator has too many pending requests."]));
  session.close();
});
