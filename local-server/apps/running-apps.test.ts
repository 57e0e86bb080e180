/*
 * Drives createRunningApps with fake timers and a stub process, so minutes of idling and waiting
 * pass at once. Each test calls begin for a fresh set of apps, then moves the clock and checks
 * answers or the order of starts and ends.
 */
import { afterEach, expect, test, vi } from "vitest";
import { createRunningApps } from "./running-apps.ts";

afterEach(() => void vi.useRealTimers());

/** Each workspace has an owner of the same name. */
function begin() {
  vi.useFakeTimers();
  const happened: string[] = [];
  async function start() {
    happened.push("begins");
    let over = () => {};
    const ended = new Promise<void>((resolve) => {
      over = resolve;
    });
    function end() {
      // Ending takes 500 ms, so a call can arrive while the old process still holds its place.
      setTimeout(() => {
        happened.push("is gone");
        over();
      }, 500);
      return ended;
    }
    return { ended, end };
  }
  const running = createRunningApps({
    processes: { missing: null, start },
    data: {
      begin: async () => "",
      startOn: async (_branch: unknown, _program: string, start: () => unknown) => start(),
      storing: async (_branch: unknown, work: () => unknown) => work(),
    },
    codeOf: () => ({ modules: { "server.js": "…" } }),
    // One app per owner: the shares, 2 / 2 and 2 / 4, are both raised to at least 1.
    maxRunning: () => 2,
    ownerOf: (workspaceId: string) => workspaceId,
    keepEntries: async () => {},
  } as never);
  return { running, happened, appOf: (workspaceId: string) => ({ workspaceId, brimloId: 1, chatId: null }) };
}

test("a call that waits for approval keeps the app running, and an idle app has ended before it starts again", async () => {
  const { running, happened, appOf } = begin();
  const app = appOf("ann");
  // Ten minutes are 30 idle checks of 20 s, fewer than the 45 after which a running call no longer
  // counts.
  const approved = running.use(app, () => new Promise((resolve) => setTimeout(resolve, 10 * 60_000, "Approved")));
  await vi.advanceTimersByTimeAsync(10 * 60_000);
  expect(await approved).toBe("Approved");
  expect(happened).toEqual(["begins"]);

  await vi.advanceTimersByTimeAsync(20_000);
  const next = running.use(app, async () => "Again");
  await vi.advanceTimersByTimeAsync(1_000);
  expect(await next).toBe("Again");
  expect(happened).toEqual(["begins", "is gone", "begins"]);
});

test("calls that never end don't block other people's apps, even if they are repeated all the time", async () => {
  const { running, appOf } = begin();
  const hang = (owner: string) => void running.use(appOf(owner), () => new Promise(() => {})).catch(() => {});
  for (const owner of ["eve", "mallory"]) hang(owner);
  await vi.advanceTimersByTimeAsync(1_000);
  // The repeated calls compete for the place that frees up after 5 s of patience and 500 ms of
  // ending.
  const again = setInterval(() => ["eve", "mallory"].forEach(hang), 100);
  const answer = running.use(appOf("ann"), async () => "Answer");
  await vi.advanceTimersByTimeAsync(10_000);
  clearInterval(again);
  // An unsettled answer loses to the plain string, so the test fails instead of hanging.
  expect(await Promise.race([answer, "Blocked"])).toBe("Answer");
});
