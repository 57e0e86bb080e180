import { EventEmitter } from "node:events";
import { afterEach, beforeEach, expect, test, vi } from "vitest";

const asked: string[] = [];
const host = vi.hoisted(() => ({ app: null as unknown }));
vi.mock("electron", () => ({
  get app() {
    return host.app;
  },
  dialog: {},
}));

/** The host's part of a quit: it asks first, and goes on only when nobody holds it. */
class App extends EventEmitter {
  quit = () => {
    let held = false;
    this.emit("before-quit", { preventDefault: () => (held = true) });
    if (held) return;
    asked.push("windows closed");
    this.emit("will-quit", { preventDefault: () => {} });
  };
  releaseSingleInstanceLock = () => asked.push("lock let go");
  exit = () => asked.push("gone");
}

let app: App;
beforeEach(async () => {
  vi.useFakeTimers();
  asked.length = 0;
  app = new App();
  host.app = app;
});
afterEach(() => vi.useRealTimers());

async function quitting(first: (() => unknown)[]) {
  const { endInOrder } = await import("./lifecycle.ts");
  endInOrder({ first, last: [() => asked.push("last")] });
  app.quit();
  return app;
}

test("windows close once running work has stopped, also when one stop fails", async () => {
  const stops = [() => Promise.reject(new Error("no")), () => void asked.push("stopped")];
  await quitting([...stops, () => new Promise((resolve) => setTimeout(resolve, 2_000))]);
  await vi.advanceTimersByTimeAsync(1_900);
  expect(asked).toEqual(["stopped"]);
  await vi.advanceTimersByTimeAsync(200);
  expect(asked).toEqual(["stopped", "windows closed", "last", "gone"]);
});

test("work that hangs holds the application 5 seconds from the first request, however often it is asked", async () => {
  await quitting([() => new Promise(() => {})]);
  await vi.advanceTimersByTimeAsync(3_000);
  app.quit();
  await vi.advanceTimersByTimeAsync(1_900);
  expect(asked).toEqual([]);
  await vi.advanceTimersByTimeAsync(200);
  expect(asked).toEqual(["windows closed", "last", "gone"]);
  await vi.advanceTimersByTimeAsync(10_000);
  expect(asked).toEqual(["windows closed", "last", "gone"]);
});

test("what is to come after the application waits until everything has stopped, and is forgotten when the person stays", async () => {
  const { endInOrder, quitThen } = await import("./lifecycle.ts");
  const may = [false, true, true];
  endInOrder({ mayEnd: async () => may.shift()!, first: [() => asked.push("first")], last: [() => asked.push("last")] });
  quitThen(() => asked.push("never"));
  await vi.advanceTimersByTimeAsync(10);
  expect(asked).toEqual([]);
  quitThen(() => asked.push("new version"));
  await vi.advanceTimersByTimeAsync(10);
  expect(asked).toEqual(["first", "windows closed", "last", "lock let go", "new version", "gone"]);
});
