/*
 * Tests the choice of the server's address and the upkeep of the connection. serve() wraps
 * createConnection around fake sessions and records when each one opens, in seconds since the
 * start. The tests change the lifetime, the ping's answer or the activity while fake time runs,
 * then compare the opening times.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { createConnection, sessionAddress } from "./rpc-session.ts";

// An empty host means the page's own, except that localhost goes to port 8787. The last two rows
// differ only in the host being loopback, which decides between wss and ws on a page that isn't
// https.
test.each([
  ["", "https:", "studio.example", "wss://studio.example/api"],
  ["", "http:", "localhost:5173", "ws://localhost:8787/api"],
  [" velmo.example ", "velmo:", "app", "wss://velmo.example/api"],
  ["127.0.0.1:47390", "velmo:", "app", "ws://127.0.0.1:47390/api"],
])("a build for host %j on the page %s//%s connects to %s", (host, protocol, page, address) => {
  expect(sessionAddress(host, { protocol, host: page, hostname: page.split(":")[0]! })).toBe(address);
});

beforeEach(() => {
  vi.useFakeTimers();
  vi.spyOn(console, "warn").mockImplementation(() => {});
  vi.spyOn(console, "log").mockImplementation(() => {});
});
afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
});

/** Creates a connection whose sessions break after `lives()` ms and answer pings with `ping`. */
function serve(lives: () => number, ping: () => Promise<unknown>, isActive = () => false) {
  const opened: number[] = [];
  const begin = Date.now();
  const connection = createConnection(() => {
    opened.push((Date.now() - begin) / 1000);
    let breaks: (error: unknown) => void = () => {};
    const life = lives();
    // An infinite life gets no timer, since setTimeout can't represent such a delay.
    if (Number.isFinite(life)) setTimeout(() => breaks(new Error("gone")), life);
    const stub = {
      ping,
      onRpcBroken: (callback: (error: unknown) => void) => {
        breaks = callback;
      },
      // Disposing reports a break, which createConnection relies on to open the next session.
      [Symbol.dispose]: () => breaks(new Error("ended")),
    };
    return { stub, isActive };
  });
  // The first call to `get` connects.
  connection.get();
  return { connection, opened };
}

test("reconnects after 1, 2, 4, 8 and then 10 seconds if sessions break early, and immediately if a session lasted longer", async () => {
  let life = 0;
  const { connection, opened } = serve(
    () => life,
    () => Promise.reject(new Error("gone")),
  );
  await vi.advanceTimersByTimeAsync(25_000);
  // Each session breaks at once, so the gaps are the pure backoff: 1, 2, 4, 8 and 10 seconds.
  expect(opened).toEqual([0, 1, 3, 7, 15, 25]);
  expect(connection.get().connectionLost).toBe(true);
  life = 60_000;
  await vi.advanceTimersByTimeAsync(10_000);
  // The session opened at 35 has already taken its life of 60 seconds; this applies to the ones
  // after it.
  life = 0;
  await vi.advanceTimersByTimeAsync(61_000);
  // The break at 95 follows a long session, so the next opens at once and the backoff restarts at
  // 1 second.
  expect(opened.slice(6)).toEqual([35, 95, 96]);
});

test("a server that hangs counts as disconnected within seconds, is replaced at the next ping, and is connected again after its first response", async () => {
  let answer: () => Promise<unknown> = () => Promise.resolve();
  const { connection, opened } = serve(
    () => Number.POSITIVE_INFINITY,
    () => answer(),
  );
  await vi.advanceTimersByTimeAsync(29_000);
  answer = () => new Promise(() => {});
  const changes: boolean[] = [];
  connection.subscribe(() => changes.push(connection.get().connectionLost));
  await vi.advanceTimersByTimeAsync(30_000);
  // The ping sent at 30 is unanswered at 35, which marks the connection as lost. The session
  // itself stays until the next ping is due at 60.
  expect([opened, changes]).toEqual([[0], [true]]);
  answer = () => Promise.resolve();
  await vi.advanceTimersByTimeAsync(1_000);
  expect(opened).toEqual([0, 60]);
  // In order: the late ping at 35, the break at 60, the new stub, and its first answer.
  expect(changes).toEqual([true, true, true, false]);
});

test("a session whose answers are queued behind other data isn't ended", async () => {
  let isActive = true;
  const { connection, opened } = serve(
    () => Number.POSITIVE_INFINITY,
    () => new Promise(() => {}),
    () => isActive,
  );
  await vi.advanceTimersByTimeAsync(300_000);
  expect([opened, connection.get().connectionLost]).toEqual([[0], false]);
  isActive = false;
  await vi.advanceTimersByTimeAsync(30_000);
  // The poll at 300 still saw activity, so the next one, at 330, ends the session.
  expect(opened).toEqual([0, 330]);
});

test("a new session opens after the computer slept, without waiting for an answer on the old one", async () => {
  const { opened } = serve(
    () => Number.POSITIVE_INFINITY,
    () => Promise.resolve(),
  );
  await vi.advanceTimersByTimeAsync(65_000);
  // Moves the clock without firing timers, as sleep does. The poll due at 90 then finds itself 8
  // hours late.
  vi.setSystemTime(Date.now() + 8 * 3_600_000);
  await vi.advanceTimersByTimeAsync(25_000);
  expect(opened).toEqual([0, 8 * 3_600 + 90]);
});

test("after a change of network, a session that still answers stays open, and a dead one is replaced within seconds", async () => {
  let answer: () => Promise<unknown> = () => Promise.resolve();
  const { connection, opened } = serve(
    () => Number.POSITIVE_INFINITY,
    () => answer(),
  );
  await vi.advanceTimersByTimeAsync(10_000);
  void connection.check();
  await vi.advanceTimersByTimeAsync(6_000);
  expect(opened).toEqual([0]);
  answer = () => new Promise(() => {});
  void connection.check();
  await vi.advanceTimersByTimeAsync(6_000);
  // The second check starts at 16 and gives up after 5 seconds. The session is older than the
  // backoff, so its successor opens immediately.
  expect(opened).toEqual([0, 21]);
});
