/*
 * Checks the workspace's decisions: which folders are usable, which phase a request is in, how a
 * stream is cut into events, which missed statuses are made up for, and which preview address may
 * be opened. Only the folder tests touch the disk, and they share one temporary folder made when
 * the module loads; the others pass plain values in and compare the answers.
 */
import { mkdtempSync, readdirSync, writeFileSync } from "node:fs";
import { homedir, tmpdir } from "node:os";
import { join } from "node:path";
import { expect, test } from "vitest";
import type { RunStage, RunStatus } from "../bridge/runner-records.ts";
import {
  checkFolder,
  computePhase,
  type EngineStatus,
  previewUrlToOpen,
  statusCorrections,
  takeSseEvents,
} from "./workspace-logic.ts";

/**
 * Both folder tests use this folder, and the second expects "file" to be its only entry, so
 * nothing else may be left in it.
 */
const folder = mkdtempSync(join(tmpdir(), "velmo-check-"));
writeFileSync(join(folder, "file"), "");

// `checkFolder` tries to write before it judges breadth, so the last two rows reach their sentence
// only where the process may write to those folders.
test.runIf(process.platform === "linux").each([
  ["", "No folder selected."],
  [join(folder, "file"), "That is a file, not a folder."],
  [join(folder, "gone"), "The folder no longer exists (deleted or moved)."],
  ["/proc", "Velmo can read this folder but cannot write to it ("],
  ["/", "Pick a project folder, not a whole drive or your home folder."],
  [homedir(), "Pick a project folder, not a whole drive or your home folder."],
])("%s is refused with its own sentence", async (dir, message) => {
  const check = await checkFolder(dir);
  expect(check.ok).toBe(false);
  expect(check.message).toContain(message);
});

test("a usable folder is left as it was", async () => {
  expect(await checkFolder(folder)).toEqual({ ok: true, exists: true, readable: true, writable: true });
  // The write check makes a temporary directory inside the folder; this shows that it was removed
  // again.
  expect(readdirSync(folder)).toEqual(["file"]);
});

const run = (status: RunStatus, stage?: RunStage) => ({ status, ...(stage && { error: { stage } }) });
const plan = (...statuses: string[]) => statuses.map((status) => ({ status }));
// While busy, a failed run is ignored and the plan decides, so the second row is still "plan"; yet
// an installing, starting or verifying runner goes before the plan. Once idle, the stage picks the
// failed step: "verify" and "runtime" mark "run", others "test".
test.each([
  [true, plan(), null, "plan", "Planning", "active pending pending pending pending"],
  [true, plan("pending", "pending"), run("failed", "verify"), "plan", "Planning", "active pending pending pending pending"],
  [true, plan("in_progress", "pending"), run("running"), "build", "Implementing", "done active pending pending pending"],
  [true, plan("in_progress"), run("installing"), "test", "Testing", "done done active pending pending"],
  [true, plan("completed"), run("verifying"), "run", "Running", "done done done active pending"],
  [false, plan("completed"), run("running"), "ready", "Preview ready", "done done done done done"],
  [false, plan(), run("failed", "install"), "test", "Application failed to start", "done done failed pending pending"],
  [false, plan(), run("failed", "runtime"), "run", "Application has errors", "done done done failed pending"],
  [false, plan("completed"), run("stopped"), null, "Ready", "pending pending pending pending pending"],
])("working %s, plan %j, runner %j: %s", (busy, todos, runner, current, label, states) => {
  const phase = computePhase({ busy, todos, runner });
  expect(phase).toMatchObject({ current, label, failed: states.includes("failed") });
  expect(phase.steps.map(({ state }) => state).join(" ")).toBe(states);
});

// The sample mixes CR LF, LF and CR line ends. In pieces of 1 a buffer often ends in a CR, which
// must be held back until the next piece shows whether an LF follows; otherwise one line end would
// count as two. The block with an empty `data:` gives no event.
test("an event stream cut anywhere gives the same events", () => {
  const stream = 'event: x\r\ndata: {"a":1}\r\n\r\n: comment\n\ndata: one\ndata:two\r\rdata:\n\ndata: last\n\n';
  const expected = ['{"a":1}', "one\ntwo", "last"];
  for (let size = 1; size <= stream.length; size++) {
    const seen: string[] = [];
    let held = "";
    for (let at = 0; at < stream.length; at += size) {
      const { events, rest } = takeSseEvents(held + stream.slice(at, at + size));
      seen.push(...events);
      held = rest;
    }
    expect(seen, `in pieces of ${size}`).toEqual(expected);
  }
});

test("what the engine says corrects what was missed, and a strange answer corrects nothing", () => {
  const known = new Map<string, EngineStatus>([
    ["done", { type: "busy" }],
    ["same", { type: "busy" }],
    ["idle", { type: "idle" }],
  ]);
  const retry = { type: "retry", attempt: 2, message: "Overloaded" };
  // "done" is missing from the answer, so it counts as finished; "idle" is missing too but was not
  // working, so nothing is reported. Finished tasks come before newly working ones, and `toEqual`
  // checks that order.
  expect(statusCorrections(known, { same: { type: "busy" }, new: retry })).toEqual([
    { sessionID: "done", status: { type: "idle" } },
    { sessionID: "new", status: retry },
  ]);
  for (const strange of [null, "busy", [{ type: "busy" }]]) expect(statusCorrections(known, strange)).toEqual([]);
});

// "soon" does not parse as a URL at all, while the `file:` address parses and is refused for its
// protocol. The accepted one is trimmed and normalised, which adds the final slash.
test.each([
  [null, "The app is not running"],
  [{ status: "failed", url: "http://127.0.0.1:1" }, "The app is not running"],
  [{ status: "running", url: " " }, "has not said its address yet"],
  [{ status: "running", url: "soon" }, "not a web address: soon"],
  [{ status: "running", url: "file:///etc/passwd" }, "not a web page: file:///etc/passwd"],
  [{ status: "running", url: " http://127.0.0.1:5173 " }, "http://127.0.0.1:5173/"],
] as const)("the browser gets only a running app's page: %j", (runner, expected) => {
  const answer = previewUrlToOpen(runner);
  expect(answer.ok ? answer.url : answer.message).toContain(expected);
});
