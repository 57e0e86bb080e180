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

/** Imitates the host's quit: emits `before-quit`, and continues only if no listener prevents it. */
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
  const { stopInOrder: endInOrder } = await import("./lifecycle.ts");
  endInOrder({ first, last: [() => asked.push("last")] });
  app.quit();
  return app;
}

test("windows close after running work has stopped, also when one stop fails", async () => {
  const stops = [() => Promise.reject(new Error("no")), () => void asked.push("stopped")];
  await quitting([...stops, () => new Promise((resolve) => setTimeout(resolve, 2_000))]);
  await vi.advanceTimersByTimeAsync(1_900);
  expect(asked).toEqual(["stopped"]);
  await vi.advanceTimersByTimeAsync(200);
  expect(asked).toEqual(["stopped", "windows closed", "last", "gone"]);
});

test("work that hangs delays quitting by 5 seconds at most, counted from the first request", async () => {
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

test("`quitThen` runs its function after everything has stopped, and forgets it if the person cancels", async () => {
  const { stopInOrder: endInOrder, quitThen } = await import("./lifecycle.ts");
  const may = [false, true, true];
  endInOrder({ mayEnd: async () => may.shift()!, first: [() => asked.push("first")], last: [() => asked.push("last")] });
  quitThen(() => asked.push("never"));
  await vi.advanceTimersByTimeAsync(10);
  expect(asked).toEqual([]);
  quitThen(() => asked.push("new version"));
  await vi.advanceTimersByTimeAsync(10);
  expect(asked).toEqual(["first", "windows closed", "last", "lock let go", "new version", "gone"]);
});
