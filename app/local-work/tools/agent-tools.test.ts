/*
 * Tests what the agent is told about the running app, and when a tool call starts, rechecks or
 * stops it. The first tests pass snapshots straight to the report text, once together with
 * findings tracked from real turn events. The tool calls then run against one fake runner whose
 * start stays pending until a test settles it, so a test can act while a run is under way. That
 * runner and the permission flag are shared, so what one test assigns carries over to the next
 * unless it is put back. The last group resolves folders against real directories in a temporary
 * home.
 */
import { mkdirSync, mkdtempSync, realpathSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { setImmediate as settled } from "node:timers/promises";
import { beforeEach, expect, describe as group, test, vi } from "vitest";
import type { EngineEvent } from "../../bridge/engine-events.ts";
import type { QualityFinding, RunnerSnapshot } from "../../bridge/runner-records.ts";
import { TaskFolders } from "../../engine/events/task-folders.ts";
import { createTurns } from "../../engine/events/turns.ts";
import { runToolCall } from "../../tools/call-context.ts";
import type { ProjectRunner } from "../project/runner.ts";
import { WorkspaceStore } from "../workspace-state.ts";
import { createPreviewTools, describe } from "./agent-tools.ts";
import { trackEarlierFindings } from "./earlier-findings.ts";
import { createToolFolder } from "./tool-folder.ts";

const snapshot = (state: Partial<RunnerSnapshot>): RunnerSnapshot => ({
  status: "running",
  dir: "/work/shop",
  updatedAt: 1,
  logTail: [],
  ...state,
});

test("the report contains what the agent needs, and the number of omitted findings", () => {
  // One more finding than the report lists: the heading counts all 13, but only 12 get a line of
  // their own.
  const quality = Array.from({ length: 13 }, (_, index) => ({ where: "phone 390px", check: "overflow", detail: `no. ${index}` }));
  const lines = describe(
    snapshot({
      project: { kind: "node", dir: "/work/shop", previewable: true, frameworkLabel: "React + Vite", packageManager: "pnpm" },
      command: "pnpm run dev",
      url: "http://127.0.0.1:5173/",
      verification: { ok: true, errors: [], blank: false, title: "Shop", quality, checkedAt: 1 },
    }),
  ).split("\n");
  expect(lines.slice(0, 6)).toEqual([
    "status: running",
    "project: React + Vite (pnpm)",
    "command: pnpm run dev",
    "url: http://127.0.0.1:5173/",
    'page check: ok (title "Shop")',
    "quality checks: 13 problems to fix before you call this done",
  ]);
  expect(lines.filter((line) => line.startsWith("- [phone 390px] overflow"))).toHaveLength(12);
  // The snapshot has no error and describe is called without options, so the app counts as shown
  // to the user.
  expect(lines.at(-1)).toBe("The app is running and the live preview is showing it to the user.");
});

test("in a project that is older than the task, the agent repairs only what its own changes caused", async () => {
  const turns = createTurns();
  // Goes through the real turn tracking, so the order of busy, edited and idle events decides
  // which findings count as earlier.
  const event = (type: string, properties: object) =>
    turns.take({ type, directory: "/work/shop", properties } as unknown as EngineEvent);
  const contrast = { where: "load", check: "contrast", detail: "hard to read" };
  const title = { where: "load", check: "title", detail: "no title" };
  let hasProject = true;
  const runner = { state: snapshot({}) };
  const check = (...quality: QualityFinding[]) => {
    runner.state = snapshot({ verification: { ok: true, errors: [], blank: false, quality, checkedAt: 1 } });
  };
  const earlierFindings = trackEarlierFindings({
    turns,
    changes: { hasWorkedIn: async (task) => task === "ses_continued" },
    runnerOf: () => runner,
    detectProject: () => ({ previewable: hasProject }),
  });
  // Must be a function: check replaces runner.state, and the earlier findings change as events
  // arrive, so each expectation needs a fresh report.
  const report = () => describe(runner.state, { earlier: earlierFindings("/work/shop") });
  const begin = (sessionID: string) => event("session.status", { sessionID, status: { type: "busy" } });
  const end = (sessionID: string) => event("session.status", { sessionID, status: { type: "idle" } });
  // Spans the end of the heading and the first listed finding, so it matches only if the title
  // problem is counted as possibly the task's own.
  const own = "repair only what your own changes caused\n- [load] title";
  const information = "only for your information:\n- [load] contrast";

  check(contrast);
  begin("ses_1");
  expect(report()).toContain(information);
  event("file.edited", { file: "index.html" });
  check(contrast, title);
  // The same contrast finding matches in place, check and detail, so it moves below the new title
  // finding, under the heading for earlier ones.
  expect(report()).toContain(`${own}: no title\nfound before your first change, ${information}`);
  end("ses_1");

  // No check ran before the first edit.
  runner.state = snapshot({});
  begin("ses_2");
  event("file.edited", { file: "index.html" });
  check(title);
  // Nothing is known to be older here, yet the wording stays cautious: an empty list of earlier
  // findings differs from null, which would demand that every problem be fixed.
  expect(report()).toContain(own);
  end("ses_2");

  // Velmo was restarted since the task's first edit.
  begin("ses_continued");
  // hasWorkedIn answers with a promise, so the tracker needs a turn of the event loop before the
  // report is read. The title finding was already there when this turn began, but is still not
  // passed off as older than the task.
  await settled();
  expect(report()).toContain(own);
  end("ses_continued");

  // The folder holds no project when the turn begins and has one by the first edit. The task
  // therefore counts as its creator, and the report drops the wording about older problems.
  hasProject = false;
  begin("ses_3");
  hasProject = true;
  event("file.edited", { file: "index.html" });
  expect(report()).toContain("1 problem to fix before you call this done");
});

group("a tool call", () => {
  const runner = {
    state: { status: "idle" } as RunnerSnapshot,
    live: false,
    logs: Array.from({ length: 500 }, (_, index) => ({ line: String(index) })),
    // Placeholder that each start replaces with the resolve function of its own promise.
    finish: (_: RunnerSnapshot) => {},
    start: vi.fn(),
    stop: vi.fn(),
    reverify: vi.fn(async () => snapshot({})),
    snapshot: () => runner.state,
    isOutdated: () => false,
  };
  const lastEditAt = new Map<string, number>();
  let mayRun = true;
  const call = createPreviewTools({
    resolveToolDir: async () => "/work/shop",
    runnerFor: () => runner as unknown as ProjectRunner,
    detectProject: () => ({ needsInstall: false }),
    lastEditAt,
    online: () => true,
    taskFolders: () => ["/work"],
    earlierFindings: () => null,
    // The inner function reads the variable when it is called, so a test can withdraw the
    // permission by plain assignment.
    mayRun: () => () => mayRun,
  });
  beforeEach(() => {
    vi.clearAllMocks();
    runner.start.mockImplementation(() => new Promise((resolve) => Object.assign(runner, { finish: resolve })));
    // Looks up finish at the time of the call, so stopping settles the latest start, as a run that
    // ends by being stopped would.
    runner.stop.mockImplementation(async () => runner.finish(snapshot({ status: "stopped" })));
  });

  // A call owns the work only if the runner wasn't busy before it. From idle, the abort stops the
  // run once; with an install already under way, it leaves that alone.
  test.each([
    ["the install that it began", "idle", 1],
    ["nothing that the person began", "installing", 0],
  ] as const)("that is stopped ends %s", async (_what, status, stops) => {
    runner.state = snapshot({ status });
    const stop = new AbortController();
    const answer = runToolCall(stop.signal, () => call("run", {}));
    // Lets the call get as far as runner.start before the abort; otherwise there would be no run
    // to stop.
    await settled();
    stop.abort();
    await settled();
    expect(runner.stop).toHaveBeenCalledTimes(stops);
    // Needed for the installing case, whose start is still pending. In the idle case stop has
    // already settled it, and resolving again has no effect.
    runner.finish(snapshot({}));
    await answer;
  });

  test("checks a running app in place, and restarts it only when asked", async () => {
    Object.assign(runner, { state: snapshot({}), live: true });
    lastEditAt.set("/work/shop", 5);
    expect(await call("run", {})).toMatchObject({ isError: false });
    expect(runner.start).not.toHaveBeenCalled();
    // Zero marks the earlier edits as covered by this run, so that the end of the turn needn't run
    // the app for them again.
    expect(lastEditAt.get("/work/shop")).toBe(0);
    const restarted = call("run", { restart: true });
    await settled();
    runner.finish(snapshot({ status: "failed", error: undefined }));
    expect(await restarted).toMatchObject({ isError: true });
  });

  test("checks a running app without a permission, but neither starts nor stops one", async () => {
    mayRun = false;
    Object.assign(runner, { state: snapshot({}), live: true });
    expect(await call("run", {})).toMatchObject({ isError: false });
    expect((await call("run", { restart: true })).text).toMatch(/^Nothing was run/);
    // The app has ended after the call was allowed.
    Object.assign(runner, { state: snapshot({ status: "failed" }), live: false });
    // With live false, a recheck in place is no longer possible, so the call needs a start and
    // meets the refused permission.
    expect((await call("run", {})).text).toMatch(/^Nothing was run/);
    expect(runner.start).not.toHaveBeenCalled();
    mayRun = true;
  });

  test("never judges the page of a project that the folder no longer holds", async () => {
    Object.assign(runner, { state: snapshot({}), live: true, isOutdated: () => true });
    expect((await call("status", {})).text).toMatch(/another project.*velmo_preview_run/);
    // No restart is asked for: the outdated project alone rules out the recheck and leads to a
    // start.
    const restarted = call("run", {});
    await settled();
    runner.finish(snapshot({}));
    expect(await restarted).toMatchObject({ isError: false });
    expect(runner.start).toHaveBeenCalledOnce();
    expect(runner.reverify).not.toHaveBeenCalled();
    // beforeEach resets only the mocks, so this has to be put back by hand for the tests below.
    runner.isOutdated = () => false;
  });

  test("returns the URL of an app in a subfolder of the task's folder, which no window shows", async () => {
    Object.assign(runner, { state: snapshot({}), live: true });
    // The runner works in /work/shop while the only task folder is /work. Folders must be the
    // same, so a parent doesn't count as showing the app.
    expect((await call("status", {})).text).toMatch(/The user does not see it.*Give them the url/);
  });

  // A start is answered after one wait of 120,000 ms. An install gets three more, which makes 4 ×
  // 120,000 = 480,000 ms.
  test.each([
    ["installing", "Installing dependencies", 480_000],
    ["starting", "Starting npm run dev", 120_000],
  ] as const)("returns the output so far if a run is still %s", async (status, phase, ms) => {
    vi.useFakeTimers();
    runner.state = snapshot({ status: "idle" });
    const answered = vi.fn();
    const answer = call("run", {}).finally(answered);
    // Advancing by zero flushes pending promises, so the call sees the idle state and starts its
    // run before the state changes.
    await vi.advanceTimersByTimeAsync(0);
    runner.state = snapshot({ status, phase, logTail: [{ t: 1, stream: "stdout", line: "Missing TOKEN, waiting" }] });
    await vi.advanceTimersByTimeAsync(ms - 1);
    expect(answered).not.toHaveBeenCalled();
    await vi.advanceTimersByTimeAsync(1);
    vi.useRealTimers();
    const text = [`status: ${status}`, `phase: ${phase}`, "last output:", "Missing TOKEN, waiting", "This goes on."].join("\n");
    expect(await answer).toEqual({ text: expect.stringContaining(text), isError: false });
    // The status tool doesn't reload the page of an app that is still starting, so it gives the
    // same report as the run that timed out.
    expect(await call("status", {})).toEqual(await answer);
    expect(runner.stop).not.toHaveBeenCalled();
  });

  // Zero and undefined are falsy and fall back to 80, whereas -5 is a real number and is raised to
  // 1. The 500 available lines leave room for the cap of 400 to show.
  test.each([
    [0, 80],
    [1000, 400],
    [-5, 1],
    ["20", 20],
    [undefined, 80],
  ])("%s log lines: returns %d", async (lines, count) => {
    expect((await call("logs", { lines })).text?.split("\n")).toHaveLength(count);
  });
});

group("the folder of a tool call", () => {
  // Temporary directories can lie behind a symbolic link, as on macOS, so the real path is used
  // for the expected folders.
  const home = realpathSync(mkdtempSync(join(tmpdir(), "velmo-tools-")));
  const dir = (name: string) => {
    mkdirSync(join(home, name), { recursive: true });
    return join(home, name);
  };
  const folders = new TaskFolders();
  let working: string[] = [];
  const resolveToolDir = createToolFolder({
    store: new WorkspaceStore(join(home, "workspace.json")),
    turns: { working: () => working, folders },
    defaultFolder: dir("Velmo Code"),
    startFolder: () => dir("Velmo Code"),
  });
  folders.remember("ses_1", dir("shop"));
  folders.remember("ses_2", dir("blog"));
  beforeEach(() => {
    working = [];
    vi.spyOn(console, "warn").mockImplementation(() => {});
  });

  // Spaces around a named path are ignored, and a subfolder of a remembered task folder is
  // accepted even while that task is idle.
  test.each([
    ["none while nothing works", [], {}, "Velmo Code"],
    ["none while one task works", ["ses_1"], {}, "shop"],
    ["one of several that work", ["ses_1", "ses_2"], { cwd: ` ${home}/blog ` }, "blog"],
    ["one inside a chosen folder", [], { directory: dir("shop/app") }, "shop/app"],
  ])("named: %s", async (_what, ids, args, name) => {
    working = ids;
    expect(await resolveToolDir(args)).toBe(join(home, name));
  });

  // The never-chosen folder exists on disk, so it is refused for not being chosen, not for being
  // absent. The last path begins with the shop folder but leads out of it, which a plain
  // comparison of prefixes would miss.
  test.each([
    [["ses_1", "ses_2"], {}, "Tasks in 2 folders are working at the same time (shop, blog)"],
    [[], { directory: "/usr" }, "/usr is not a folder chosen in Velmo."],
    [[], { directory: dir("never-chosen") }, "is not a folder chosen in Velmo."],
    [[], { directory: `${home}/shop/../never-chosen` }, "is not a folder chosen in Velmo."],
  ])("%j with %j is rejected", async (ids, args, message) => {
    working = ids;
    await expect(resolveToolDir(args)).rejects.toThrow(message);
  });
});
