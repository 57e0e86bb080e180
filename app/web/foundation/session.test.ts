/*
 * Tests how a session signs in, reconnects and signs out, on fake timers so that no wait takes
 * real time. setUp supplies a token store in memory and builds fake servers. A test connects one
 * of them, advances the clock, then checks the state from seen() and, where ownership matters, the
 * log of released stubs.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { RootStub } from "./rpc-session.ts";
import { createSession } from "./session.ts";

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

type Answer = (token: string) => unknown;
function setUp(saved: string | null) {
  const log: string[] = [];
  let count = 0;
  const api = (name: string, logout: () => unknown = () => {}) => ({
    name,
    logout: () => {
      log.push(`logout ${name}`);
      return logout();
    },
    [Symbol.dispose]: () => log.push(`release ${name}`),
  });
  const root = (answer: Answer) =>
    ({
      authenticate: async (token: string) => {
        count++;
        return answer(token);
      },
    }) as unknown as RootStub;
  const store = { token: saved };
  const session = createSession({ getToken: () => store.token, clearToken: () => (store.token = null) });
  // Reduces the stub to its name, so that toEqual can compare the whole state.
  const seen = () => {
    const { authenticatedApi, isLoading, error } = session.get();
    return { api: (authenticatedApi as unknown as { name: string } | null)?.name ?? null, isLoading, error };
  };
  return { session, store, log, api, root, seen, tries: () => count };
}
/**
 * Called inside the async authenticate, the throw becomes a rejected promise, as with a real call.
 */
const fail = (message: string) => () => {
  throw new Error(message);
};

test("a refused token signs out silently; a server that is down keeps it and is tried three times", async () => {
  const refused = setUp("t");
  refused.session.connect(refused.root(fail("Invalid session token")));
  await vi.runAllTimersAsync();
  expect([refused.seen(), refused.store.token]).toEqual([{ api: null, isLoading: false, error: null }, null]);

  const down = setUp("t");
  down.session.connect(down.root(fail("connection lost")));
  // One millisecond before the third try: two have failed, and the session still counts as
  // loading.
  await vi.advanceTimersByTimeAsync(1_199);
  expect([down.tries(), down.seen().isLoading]).toEqual([2, true]);
  await vi.advanceTimersByTimeAsync(1);
  expect([down.tries(), down.seen(), down.store.token]).toEqual([
    3,
    { api: null, isLoading: false, error: "connection lost" },
    "t",
  ]);
});

test("after a reconnect the old screens stay until the new connection knows the person", async () => {
  const { session, api, root, seen, log } = setUp("t");
  session.connect(root(() => api("first")));
  await vi.runAllTimersAsync();
  let up = false;
  session.connect(root(() => (up ? api("second") : fail("connection lost")())));
  // A minute of failures is far more than three tries take, yet no error shows while the first
  // stub is there.
  await vi.advanceTimersByTimeAsync(60_000);
  expect(seen()).toEqual({ api: "first", isLoading: false, error: null });
  up = true;
  await vi.runAllTimersAsync();
  expect(seen().api).toBe("second");
  expect(log).not.toContain("release second");
});

test("the newest sign-in wins over an older one that answers late", async () => {
  const { session, api, root, seen, log } = setUp("old");
  let answerLate = (_api: unknown) => {};
  const late = new Promise((resolve) => {
    answerLate = resolve;
  });
  // One server gives both answers: the stored token's stays pending until answerLate runs, the new
  // token's comes at once.
  session.connect(root((token) => (token === "old" ? late : api("new"))));
  await session.login("new");
  answerLate(api("old"));
  await vi.runAllTimersAsync();
  expect(seen().api).toBe("new");
  // The late stub is released because nothing will use it. The stub in use must not appear here.
  expect(log).toEqual(["release old"]);
});

test("a sign-out forgets the token at once and doesn't wait for a dead connection", async () => {
  const { session, store, api, root, seen } = setUp("t");
  session.connect(root(() => api("mine", () => new Promise(() => {}))));
  await vi.runAllTimersAsync();
  session.logout();
  // The token is gone synchronously, while the stub stays as long as the logout call may still
  // answer.
  expect([store.token, seen().api]).toEqual([null, "mine"]);
  await vi.advanceTimersByTimeAsync(3_000);
  expect(seen()).toEqual({ api: null, isLoading: false, error: null });
});
