/*
 * Tests how the app host keeps, replaces or gives up a page, with the test itself playing both the
 * app's server and the page in the frame. `run` starts a host with a fake server object, waits for
 * the running view and performs the handshake over a message channel. It returns the host, the
 * first running view, a function that sends messages as the frame, and the page's end of the RPC
 * session. The last test drives an `AppLink` directly, without a host. Tests that involve waiting
 * use fake timers, so that minutes pass at once.
 */
import { newMessagePortRpcSession, type RpcStub, type RpcTarget } from "capnweb";
import { expect, onTestFinished, test, vi } from "vitest";
import type { Brimlo } from "../../../../server-api/index.ts";
import { STALE_PAGE_ERROR } from "../../../common/stale-page-error.ts";
import { AppHost } from "./app-host.ts";
import { AppLink } from "./app-link.ts";

/** Runs an app's page that is connected to its server side. */
async function run(app: { getUiBundle: () => Promise<{ jsCode: string }>; connectToBrimlo: () => Promise<object> }) {
  // The focus guard is replaced by one that does nothing, as there is no real frame to watch.
  const host = new AppHost(() => ({ pressed() {}, stop() {} }));
  onTestFinished(() => host.dispose());
  host.use(app as unknown as RpcStub<Brimlo>, null);
  // Starts the first load. While the host is invisible, `use` only notes that there is something
  // to load.
  host.setVisible(true);
  // Returns the view object itself, so that tests can check with `toBe` that the host hasn't shown
  // anything else since.
  const running = await vi.waitFor(() => {
    const view = host.view();
    expect(view.kind).toBe("running");
    return view;
  });
  // The host compares a message's source with this window object by identity, so `say` has to send
  // the same one.
  const frame = { contentWindow: { postMessage() {} } } as unknown as HTMLIFrameElement;
  host.setFrame(frame);
  const { port1, port2 } = new MessageChannel();
  // The origin is the string "null", as for a sandboxed frame; the host drops messages with
  // another origin.
  const say = (data: unknown, ...ports: MessagePort[]) =>
    host.receive({ source: frame.contentWindow, origin: "null", data, ports } as unknown as MessageEvent);
  // Hands over one end of the channel, on which the host serves the session. The test keeps the
  // other end and calls the app through it, as the page would.
  say("handshake", port2);
  return { host, running, say, page: newMessagePortRpcSession<RpcTarget & { version(): number }>(port1) };
}

test("a page with unchanged code keeps running and connects to the latest server side", async () => {
  let version = 1;
  // The default value is read at the time of connecting, so each server side keeps the number it
  // started with. An answer of 2 therefore proves a new connection, not just a changed variable.
  const connect = async (known = version) => ({ version: () => known, onRpcBroken() {}, [Symbol.dispose]() {} });
  const { host, running, say, page } = await run({
    // Like a server that doesn't support idempotency keys.
    getUiBundle: async () => ({ jsCode: "brimlo.version()", version: "first" }),
    // Calls `connect` without the host's arguments. Passed directly, it would take the chat id as
    // `known`.
    connectToBrimlo: () => connect(),
  });
  expect(await page.version()).toBe(1);

  version = 2;
  host.reload();
  await vi.waitFor(async () => expect(await page.version()).toBe(2));
  // The same object, not just an equal one: the host reconnected without showing a new view.
  expect(host.view()).toBe(running);

  // The agent's work may show only after a reload, which waits while the page has unsaved input.
  say({ type: "written", isWrittenIn: true });
  // The code is unchanged, but the page now counts as outdated. Only the reported input keeps it
  // from being replaced.
  host.showWork();
  await vi.waitFor(() => expect(host.view()).toEqual({ ...running, isOld: "work" }));
  say({ type: "written", isWrittenIn: false });
  // The outdated mark is still set from `showWork`, so this ordinary reload replaces the page
  // although its code is the same.
  host.reload();
  await vi.waitFor(() => expect(host.view()).toEqual({ kind: "running", frame: 2, isOld: false }));
});

test("a page whose app saves all input loses nothing, unless the app rejects a call", async () => {
  let isRefused = false;
  const { host, say, page } = await run({
    getUiBundle: async () => ({ jsCode: "" }),
    connectToBrimlo: async () => ({
      save() {
        if (isRefused) throw new Error(STALE_PAGE_ERROR);
      },
      onRpcBroken() {},
      [Symbol.dispose]() {},
    }),
  });
  const { save } = page as unknown as { save: (text: string) => Promise<void> };
  say({ type: "written", isWrittenIn: true });
  await save("Rolls");
  // The call was processed, but the host hasn't been told that the app saves everything, so the
  // reported input still counts as unsaved.
  expect(host.wouldLose).toBe(true);
  host.told = { savesAll: true };
  expect(host.wouldLose).toBe(false);
  isRefused = true;
  await expect(save("Rolls and tea")).rejects.toThrow(STALE_PAGE_ERROR);
  // `savesAll` is still true, yet one rejected call is enough to make the input count as unsaved
  // again.
  expect(host.wouldLose).toBe(true);
});

test("a new version doesn't replace the page while the app is still saving input", async () => {
  let jsCode = "old";
  // These promises hold the two calls open until the test resolves them, so the reloads happen
  // while a call is under way.
  const [looked, saved] = [Promise.withResolvers<void>(), Promise.withResolvers<void>()];
  const { host, running, page } = await run({
    getUiBundle: async () => ({ jsCode }),
    connectToBrimlo: async () => ({
      look: () => looked.promise,
      save: () => saved.promise,
      onRpcBroken() {},
      [Symbol.dispose]() {},
    }),
  });
  const brimlo = page as unknown as Record<"look" | "save" | "missing", (...values: unknown[]) => Promise<void>>;
  // The page's messages arrive in order, so the app has the other calls when this one fails.
  const arrived = () => expect(brimlo.missing()).rejects.toThrow();
  const saving = brimlo.save("Rolls");
  await arrived();
  jsCode = "new";
  host.reload();
  // The page never reported input here, so the open `save` call alone keeps the old page in place.
  await vi.waitFor(() => expect(host.view()).toEqual({ ...running, isOld: "code" }));
  saved.resolve();
  await saving;
  // A request for changes since a revision isn't input.
  const looking = brimlo.look(1);
  await arrived();
  host.reload();
  // `look` is still open, yet the new page appears as frame 2: a call that only asks for data
  // doesn't delay it.
  await vi.waitFor(() => expect(host.view()).toEqual({ kind: "running", frame: 2, isOld: false }));
  // The replaced page's session stays open for 2 seconds, so this answer still reaches it.
  looked.resolve();
  await looking;
});

test("a page can't fill the studio's memory by using each result twice, and learns why its call failed", async () => {
  const { page } = await run({
    getUiBundle: async () => ({ jsCode: "" }),
    connectToBrimlo: async () => ({
      list: () => [["pipeline", 1]],
      save: (entries: unknown) => entries,
      onRpcBroken() {},
      [Symbol.dispose]() {},
    }),
  });
  const app = page as unknown as { list(): Promise<unknown[]>; save(...entries: unknown[]): Promise<unknown> };
  const entries = await app.list();
  // An awaited result is plain data on the page's side and may be sent back as an argument.
  expect(await app.save(entries)).toEqual([["pipeline", 1]]);
  // Not awaited, so passing it on refers to the result still held at the other end.
  const pending = app.list();
  await expect(app.save(pending, pending)).rejects.toThrow("Await it first.");
});

test("an app that navigates away shows an error, a reload doesn't", async () => {
  const { host, running, say } = await run({
    getUiBundle: async () => ({ jsCode: "" }),
    connectToBrimlo: async () => ({ onRpcBroken() {}, [Symbol.dispose]() {} }),
  });
  // Fakes just the two functions behind the host's time limits and leaves the rest of the clock
  // real.
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
  onTestFinished(() => void vi.useRealTimers());
  async function leave() {
    const { port1, port2 } = new MessageChannel();
    say("presses", port2);
    // The host set its own handler on this port before this listener was added, so it has handled
    // "left" by the time the promise resolves.
    const heard = new Promise((resolve) => port2.addEventListener("message", resolve, { once: true }));
    port1.postMessage("left");
    await heard;
  }
  await leave();
  // On a slow line, the frame's document takes long to load.
  vi.advanceTimersByTime(60_000);
  // 60 seconds exceed the 15 allowed for a start, which brings up the notice. The error needs a
  // `load` event after leaving, and none has come yet.
  expect(host.view()).toEqual({ ...running, isSlow: true });
  host.loaded();
  // The new document reports back within the 5 seconds that `loaded` began, which cancels the
  // error. The next step lets those 5 seconds pass to prove it.
  say({ type: "velmo-frame-ready" });
  vi.advanceTimersByTime(5_000);
  say("handshake", new MessageChannel().port2);
  expect(host.view()).toEqual({ ...running, isSlow: false });
  await leave();
  host.loaded();
  vi.advanceTimersByTime(5_000);
  // This time a document loaded but nothing reported back, so after 5 seconds the app counts as
  // having gone to another page.
  expect(host.view()).toMatchObject({ kind: "failed", remedy: "repair" });
});

test("an app that loads and starts slowly is never taken away", async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const bundle = Promise.withResolvers<{ jsCode: string }>();
  // The fake server reads this variable at each call: the first load is answered at once, the next
  // waits for `bundle`.
  let answer: Promise<{ jsCode: string }> = Promise.resolve({ jsCode: "old" });
  const { host, running, say } = await run({
    getUiBundle: () => answer,
    connectToBrimlo: async () => ({ onRpcBroken() {}, [Symbol.dispose]() {} }),
  });
  answer = bundle.promise;
  host.reload();
  await vi.advanceTimersByTimeAsync(600_000);
  // Ten minutes without an answer change nothing, because loading has no time limit and the old
  // page runs on.
  expect(host.view()).toBe(running);
  bundle.resolve({ jsCode: "new" });
  await vi.advanceTimersByTimeAsync(600_000);
  // The new page hasn't started after another ten minutes. It gets the notice for slow starts but
  // stays in place.
  expect(host.view()).toMatchObject({ kind: "running", frame: 2, isSlow: true });
  say("handshake", new MessageChannel().port2);
  expect(host.view()).toMatchObject({ kind: "running", frame: 2, isSlow: false });
});

test("an app that calls its server in a fast loop still gets its new version", async () => {
  let jsCode = "old";
  const version = () => {
    // The old page's calls fail as stale once new code exists, and each such error asks the host
    // to reload.
    if (jsCode === "new") throw new Error(STALE_PAGE_ERROR);
  };
  const { host, page } = await run({
    async getUiBundle() {
      // A load takes 100 ms while the page calls every 20 ms, so several errors arrive during one
      // load. If each of them restarted it, no load would ever finish.
      await new Promise((answer) => setTimeout(answer, 100));
      return { jsCode };
    },
    connectToBrimlo: async () => ({ version, onRpcBroken() {}, [Symbol.dispose]() {} }),
  });
  await page.version();

  jsCode = "new";
  // Swallows the expected rejections, which would otherwise fail the test run as unhandled.
  const asking = setInterval(() => page.version().catch(() => {}), 20);
  onTestFinished(() => clearInterval(asking));
  await vi.waitFor(() => expect(host.view()).toMatchObject({ kind: "running", frame: 2 }));
});

test("calls made during a lost connection are answered after the reconnect", async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const link = new AppLink();
  const door = link.door as RpcTarget & { list(): Promise<string[]> };
  // The first round covers a call made before the first connection, the second one made while a
  // new connection replaces the old.
  for (const entries of [["Ines"], ["Ines", "Noor"]]) {
    const line = Promise.withResolvers<unknown>();
    // Not awaited, because this connection stays pending until `line` is resolved below.
    void link.lead(() => line.promise);
    const asked = door.list();
    // The call has to outlast a full minute without a connection, neither failing nor being
    // answered by the previous server side.
    await vi.advanceTimersByTimeAsync(60_000);
    line.resolve({ list: async () => entries, onRpcBroken() {}, [Symbol.dispose]() {} });
    await expect(asked).resolves.toEqual(entries);
  }
});
