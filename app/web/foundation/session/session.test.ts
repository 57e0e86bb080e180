/*
 * Checks how createSession reacts to refused tokens, lost connections, late answers and sign-outs.
 * A test connects the session to a fake root, whose answer function decides what authenticate
 * returns or throws, then moves the fake clock and compares the visible state, the stored token
 * and the log of logout and release calls. The session and the test share one store object, so
 * assigning store.token imitates a change made by another window.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { RootStub } from "./rpc-session.ts";
import { createSession } from "./session.ts";

// Retry pauses and the sign-out timeout use setTimeout, so with a fake clock the tests can check
// exact delays without waiting.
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
        // Counts before answering, so failed tries count too. An answer that throws becomes a
        // rejected promise because the method is async.
        count++;
        return answer(token);
      },
    }) as unknown as RootStub;
  const store = { token: saved };
  const session = createSession({
    getToken: () => store.token,
    clearToken: () => (store.token = null),
    rereadToken: async () => store.token,
  });
  // Reduces the stub to its name, so that states can be compared with toEqual.
  const seen = () => {
    const { authenticatedApi, isLoading, error } = session.get();
    return { api: (authenticatedApi as unknown as { name: string } | null)?.name ?? null, isLoading, error };
  };
  return { session, store, log, api, root, seen, tries: () => count };
}
const fail = (message: string) => () => {
  throw new Error(message);
};

test("an invalid token signs out silently; if the server is down, the token is preserved and tried three times", async () => {
  const refused = setUp("t");
  refused.session.connect(refused.root(fail("Invalid session token")));
  await vi.runAllTimersAsync();
  expect([refused.seen(), refused.store.token]).toEqual([{ api: null, isLoading: false, error: null }, null]);

  const down = setUp("t");
  down.session.connect(down.root(fail("connection lost")));
  // The pause after a failure is 400 ms times the attempt number: tries run at 0, 400 and 1,200
  // ms. One millisecond before the third, two have failed and loading still shows.
  await vi.advanceTimersByTimeAsync(1_199);
  expect([down.tries(), down.seen().isLoading]).toEqual([2, true]);
  await vi.advanceTimersByTimeAsync(1);
  expect([down.tries(), down.seen(), down.store.token]).toEqual([
    3,
    { api: null, isLoading: false, error: "Can't reach the server." },
    "t",
  ]);
  // A new connection retries while the error stays on screen.
  const seen: unknown[] = [];
  // Subscribes only now, to prove that the retry causes a single change: with an error for the
  // same token, restore skips the loading state.
  down.session.subscribe(() => seen.push(down.seen()));
  down.session.connect(down.root(() => down.api("mine")));
  await vi.runAllTimersAsync();
  expect(seen).toEqual([{ api: "mine", isLoading: false, error: null }]);
});

test("after a reconnect, the old state stays until the new connection has authenticated", async () => {
  const { session, api, root, seen, log } = setUp("t");
  session.connect(root(() => api("first")));
  await vi.runAllTimersAsync();
  let up = false;
  session.connect(root(() => (up ? api("second") : fail("connection lost")())));
  // A minute is far beyond three tries. The limit doesn't apply while this token is signed in, so
  // the session keeps retrying in the background.
  await vi.advanceTimersByTimeAsync(60_000);
  expect(seen()).toEqual({ api: "first", isLoading: false, error: null });
  // Must come before runAllTimersAsync, because the retries would otherwise schedule new timers
  // without end.
  up = true;
  await vi.runAllTimersAsync();
  expect(seen().api).toBe("second");
  expect(log).not.toContain("release second");
});

test("the newest sign-in wins over an older one whose response is late", async () => {
  const { session, api, root, seen, log } = setUp("old");
  let answerLate = (_api: unknown) => {};
  const late = new Promise((resolve) => {
    answerLate = resolve;
  });
  session.connect(root((token) => (token === "old" ? late : api("new"))));
  await session.login("new");
  // The login has raised the generation, so this late stub is released instead of replacing "new".
  answerLate(api("old"));
  await vi.runAllTimersAsync();
  expect(seen().api).toBe("new");
  expect(log).toEqual(["release old"]);
});

test("signing out deletes the token immediately and doesn't wait for a dead connection", async () => {
  const { session, store, api, root, seen } = setUp("t");
  session.connect(root(() => api("mine", () => new Promise(() => {}))));
  await vi.runAllTimersAsync();
  // Not awaited, since the promise can't settle until the clock moves. The token is cleared
  // synchronously, but the state changes only after the 3,000 ms timeout.
  session.logout();
  expect([store.token, seen().api]).toEqual([null, "mine"]);
  await vi.advanceTimersByTimeAsync(3_000);
  expect(seen()).toEqual({ api: null, isLoading: false, error: null });
});

test("a sign-out that didn't reach the server is repeated on the next connection", async () => {
  const { session, api, root, log } = setUp("t");
  session.connect(root(() => api("mine", async () => fail("connection lost")())));
  await vi.runAllTimersAsync();
  await session.logout();
  // The store is empty by now, so this connection authenticates "t" only to end its session.
  // Success removes it from the pending sign-outs, and the third connection logs nothing more.
  session.connect(root((token) => api(`again ${token}`)));
  await vi.runAllTimersAsync();
  session.connect(root((token) => api(`once more ${token}`)));
  await vi.runAllTimersAsync();
  expect(log.filter((line) => line.startsWith("logout"))).toEqual(["logout mine", "logout again t"]);
});

test("a window follows the sign-in of another window, even if it learns of it only from the server", async () => {
  const { session, store, api, root, seen } = setUp("ann");
  const connect = () =>
    session.connect(root((token) => (token === "ann" && store.token !== "ann" ? fail("Invalid session token")() : api(token))));
  connect();
  await vi.runAllTimersAsync();
  store.token = "bob";
  // "bob" differs from the held "ann", so follow authenticates the new token.
  await session.follow();
  expect(seen().api).toBe("bob");
  store.token = "ann";
  await session.follow();
  store.token = "bob";
  connect();
  await vi.runAllTimersAsync();
  expect([seen().api, store.token]).toEqual(["bob", "bob"]);
  store.token = null;
  await session.follow();
  expect(seen()).toEqual({ api: null, isLoading: false, error: null });
});
