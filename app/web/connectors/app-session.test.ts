/*
 * Tests the input checks for app requests and the life of an `AppSession`, from handshake to
 * disconnection. `begin` builds a session with a fake host and hand-driven animation frames, and
 * its `shake` plays the app's side over a real message channel, so calls pass through RPC as they
 * would from the iframe.
 */
import { newMessagePortRpcSession, RpcStub, RpcTarget } from "capnweb";
import { afterEach, expect, test, vi } from "vitest";
import { type AppPage, AppSession, parseGatekeeperAppTarget, validateGatekeeperAppPrompt } from "./app-session.ts";

// App number 0 is among the accepted cases, so a check that treats zero as absent would fail here.
// Rows without a second value pass `undefined`, and the result must then have no `brimloId`.
test.each([
  ["a new workspace", ["a".repeat(64), 0], true],
  ["one from before", ["0a1b2c3d-0000-4000-8000-0123456789ab"], true],
  ["63 digits", ["a".repeat(63)], false],
  ["capitals", ["A".repeat(64)], false],
  ["a path", ["../settings"], false],
  ["half an app", ["a".repeat(64), 1.5], false],
  ["a negative app", ["a".repeat(64), -1], false],
])("an app may open %s: %s", (_what, [workspaceId, brimloId], accepted) => {
  const open = () => parseGatekeeperAppTarget(workspaceId, brimloId);
  if (accepted) expect(open()).toEqual({ workspaceId, ...(brimloId !== undefined && { brimloId }) });
  else expect(open).toThrow("Invalid gatekeeper app workspace target.");
});

// The limit applies after trimming: 4000 letters plus two spaces pass, 4001 letters fail. The
// failures have different error classes, so only their common message prefix is compared.
test("a prompt is trimmed and limited in length", () => {
  expect(validateGatekeeperAppPrompt("  word ")).toBe("word");
  expect(validateGatekeeperAppPrompt(`${"a".repeat(4000)}  `)).toHaveLength(4000);
  for (const wrong of [1, "  ", "a".repeat(4001)])
    expect(() => validateGatekeeperAppPrompt(wrong)).toThrow(/^Gatekeeper app prompt/);
});

afterEach(() => void vi.unstubAllGlobals());

type Host = Record<string, (...values: unknown[]) => Promise<unknown>>;
function begin() {
  // Animation frames run only when the test calls them.
  const frames: (() => void)[] = [];
  // `push` returns the new length of the queue, so the stub returns a positive number, as the real
  // function does.
  vi.stubGlobal("requestAnimationFrame", (work: () => void) => frames.push(work));
  vi.stubGlobal("cancelAnimationFrame", () => {});
  const rect = { left: 1, top: 2, width: 3, height: 4 };
  const told = {
    appId: "scheduler",
    openWorkspace: vi.fn(),
    openPrompt: vi.fn(),
    titlesOf: async (ids: unknown[]) => ids.map(() => null),
    themeMode: () => "dark" as const,
    present: vi.fn((full: boolean) => ({ rect: full ? rect : null, willResize: true })),
    closed: vi.fn(),
  };
  const page = { ui: new RpcStub(new (class extends RpcTarget {})()), iframeHtml: "" } as unknown as AppPage;
  const session = new AppSession(page, told);
  const frame = { postMessage: () => {} } as unknown as Window;
  // Every call uses a new channel and returns the app's end of it. By default the message has the
  // accepted source and origin; a test overrides one of them to be ignored.
  const shake = (source: unknown = frame, origin = "null") => {
    const { port1, port2 } = new MessageChannel();
    session.receive({ source, origin, data: { type: "handshake" }, ports: [port2] } as unknown as MessageEvent, frame);
    return newMessagePortRpcSession(port1 as never) as unknown as Host;
  };
  // `splice(0)` empties the queue before the work runs, so a frame requested during that work
  // waits for the next `draw`.
  const draw = () => {
    for (const work of frames.splice(0)) work();
  };
  return { session, told, rect, shake, draw };
}

test("fullscreen requests within one frame are combined, and the person can always end fullscreen", async () => {
  const { session, told, rect, shake, draw } = begin();
  const host = shake();
  const answers = Promise.all([host.setPresenting!(true), host.setPresenting!(false), host.setPresenting!(true)]);
  // The requests arrive asynchronously through the port, so drawing is repeated until one has
  // reached the host.
  await vi.waitFor(async () => {
    draw();
    expect(told.present).toHaveBeenCalled();
  });
  // The last request wins: true, false, true ends as true, which gives a single `present(true)`,
  // and all three callers get its answer.
  expect(await answers).toEqual([1, 2, 3].map(() => ({ rect, willResize: true })));
  expect(told.present.mock.calls).toEqual([[true]]);
  // Ending fullscreen calls the host at once, without waiting for a frame.
  session.endPresenting();
  expect(told.present.mock.lastCall).toEqual([false]);
  session.close();
});

test("only messages of the app's own frame are accepted, and a second handshake disconnects the app", async () => {
  const { told, shake } = begin();
  // A wrong source and then a wrong origin. Neither may count as the first handshake, or the valid
  // one after them would disconnect the app.
  shake({}, "null");
  shake(undefined, "https://elsewhere.example");
  const host = shake();
  expect(await host.resolveWorkspaceTitles!(Array(100).fill("x"))).toHaveLength(100);
  // One id above the limit rejects that call only; the session stays open.
  await expect(host.resolveWorkspaceTitles!(Array(101).fill("x"))).rejects.toThrow("Invalid workspace title lookup.");
  expect(told.closed).not.toHaveBeenCalled();
  // The second handshake also ends the first connection, so a call on the old `host` must fail
  // without reaching `openPrompt`.
  shake();
  expect(told.closed).toHaveBeenCalledOnce();
  await expect(Promise.resolve(host.openPrompt!("Hello"))).rejects.toThrow();
  expect(told.openPrompt).not.toHaveBeenCalled();
});
