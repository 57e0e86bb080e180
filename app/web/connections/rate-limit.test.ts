/*
 * Tests the rate limiter in front of an in-process capnweb server, on a fake clock. `lend` builds
 * the pair, the tests call the limited object as a frame would, and the server's `started` list
 * shows which calls got through. `settle` lets promises proceed without moving the clock, while
 * advancing the timers moves the one-minute window. The last test uses real timers and a message
 * channel.
 */
import { newMessagePortRpcSession, RpcStub, RpcTarget } from "capnweb";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { type Limits, rateLimitCapability } from "./rate-limit.ts";

// Only timers and the date are faked. Promise callbacks still run by themselves, which `settle`
// relies on.
beforeEach(() => void vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout", "Date"] }));
afterEach(() => void vi.useRealTimers());

/**
 * `started` holds the numbers in the order in which calls arrived, and `finish` holds one resolver
 * per `wait` call in that same order.
 */
class Server extends RpcTarget {
  started: number[] = [];
  finish: (() => void)[] = [];
  /** Resolves when the test calls `finish`. */
  wait(number: number) {
    this.started.push(number);
    return new Promise<number>((resolve) => this.finish.push(() => resolve(number)));
  }
  quick(number: number) {
    this.started.push(number);
    return number;
  }
  fail() {
    throw new Error("Its own words.");
  }
  /**
   * The nested target reaches the limiter as a stub inside a plain object, so it covers the
   * wrapping of returned objects.
   */
  open() {
    return { door: new Server() };
  }
}
/**
 * Any name can be called, as on the limiter's proxy, so tests can also try methods that don't
 * exist.
 */
type Guest = Record<string, (...values: unknown[]) => Promise<unknown>>;

/** Returns the limited object for a frame, and the fake server object behind it. */
function lend(limits: Partial<Limits> = {}) {
  const server = new Server();
  const all = { maxConcurrency: 4, maxCallsPerMinute: 120, maxPendingCalls: 32, onRateLimit: "reject", label: "Picker" } as const;
  const { capability, close } = rateLimitCapability(new RpcStub(server) as never, { ...all, ...limits });
  return { server, guest: capability as unknown as Guest, close };
}
/**
 * Yields 200 times to pending promise callbacks, so that calls passing through several promises
 * can get as far as they will.
 */
const settle = async () => {
  for (let turn = 0; turn < 200; turn++) await null;
};
/**
 * Turns success and failure alike into text, so a result of 2 becomes "2". It also handles each
 * rejection at once, so none is reported as unhandled.
 */
const outcome = (call: Promise<unknown>) => call.then(String, (error: Error) => error.message);
const count = (texts: string[], text: string) => texts.filter((item) => item === text).length;

test("four calls run in parallel, others are queued in order, and the 33rd is rejected", async () => {
  const { server, guest } = lend();
  // 4 calls run and 28 are queued, which makes the 32 allowed. The calls numbered 32 to 39 are the
  // 8 rejected ones.
  const calls = Array.from({ length: 40 }, (_, number) => outcome(guest.wait!(number)));
  await settle();
  expect(server.started).toEqual([0, 1, 2, 3]);
  expect(count(await Promise.all(calls.slice(32)), "Picker has too many pending requests.")).toBe(8);
  // Finishing call 2 frees one place, and call 4, the first in the queue, takes it although calls
  // 0, 1 and 3 are still running.
  server.finish[2]!();
  await settle();
  expect([await calls[2], server.started]).toEqual(["2", [0, 1, 2, 3, 4]]);
});

test("above the limit per minute, calls are rejected or delayed, depending on `onRateLimit`", async () => {
  // 100 pending calls are allowed here, so that 15 calls can only hit the limit per minute.
  const limits = { maxCallsPerMinute: 10, maxPendingCalls: 100 };
  const strict = lend(limits);
  const refused = await Promise.all(Array.from({ length: 15 }, (_, number) => outcome(strict.guest.quick!(number))));
  expect(count(refused, "Picker made too many requests.")).toBe(5);
  // A start that is exactly 60,000 ms old still counts, so the next call is rejected. One
  // millisecond later the ten starts have left the window.
  await vi.advanceTimersByTimeAsync(60_000);
  expect(await outcome(strict.guest.quick!(1))).toBe("Picker made too many requests.");
  await vi.advanceTimersByTimeAsync(1);
  expect(await outcome(strict.guest.quick!(1))).toBe("1");

  const patient = lend({ ...limits, onRateLimit: "throttle" });
  const calls = Array.from({ length: 15 }, (_, number) => outcome(patient.guest.quick!(number)));
  // 10 of the 15 calls have started, and the timer for the other 5 is due at 60,001 ms.
  await vi.advanceTimersByTimeAsync(60_000);
  expect(patient.server.started).toHaveLength(10);
  await vi.advanceTimersByTimeAsync(1);
  expect((await Promise.all(calls)).at(-1)).toBe("14");
});

test("a frame can only call the object's own methods, and returned objects share the same limits", async () => {
  const { guest } = lend();
  const missing = (name: string) => `Picker method is not available: ${name}`;
  // The first three names are capnweb's own members and are refused before they are sent. The last
  // one fails on the server, but gives the same message.
  for (const name of ["dup", "map", "onRpcBroken", "nothing"]) expect(await outcome(guest[name]!())).toBe(missing(name));
  expect(await outcome(guest.fail!())).toBe("Its own words.");
  // Resolving a promise with the proxy reads `then`. If that returned a method like other names
  // do, the proxy would be taken for a promise.
  expect(await Promise.resolve(guest)).toBe(guest);

  const { door } = (await guest.open!()) as { door: Guest };
  const calls = Array.from({ length: 40 }, (_, number) => outcome(door.wait!(number)));
  expect(count(await Promise.all(calls.slice(32)), "Picker has too many pending requests.")).toBe(8);
  // The limit on pending calls is checked before the method name, so even a forbidden name gets
  // this message.
  expect(await outcome(door.dup!())).toBe("Picker has too many pending requests.");
});

test("after closing, queued calls are rejected", async () => {
  const { server, guest, close } = lend();
  const calls = Array.from({ length: 10 }, (_, number) => outcome(guest.wait!(number)));
  await settle();
  close();
  for (const finish of server.finish) finish();
  await settle();
  // The 4 running calls had already started and finish normally. The 6 queued ones are rejected,
  // and none of them reaches the server.
  expect([server.started, count(await Promise.all(calls), "Picker was closed.")]).toEqual([[0, 1, 2, 3], 6]);
  expect(await outcome(guest.quick!(1))).toBe("Picker was closed.");
});

test("the limited object works over a message port", async () => {
  vi.useRealTimers();
  const { port1, port2 } = new MessageChannel();
  const { guest } = lend();
  // capnweb exposes getters and methods of the class to the other side, but not instance
  // properties, so `ui` is a getter.
  class Host extends RpcTarget {
    get ui() {
      return guest;
    }
  }
  newMessagePortRpcSession(port1 as never, new Host());
  const host = newMessagePortRpcSession(port2 as never) as unknown as { ui: Guest };
  expect(await host.ui.quick!(7)).toBe(7);
  const { door } = (await host.ui.open!()) as { door: Guest };
  expect(await door.quick!(8)).toBe(8);
  // An open port can keep a Node process alive.
  port1.close();
  port2.close();
});
