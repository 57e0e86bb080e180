/*
 * Checks the phase computed from three inputs: whether the task works, its plan and the state of
 * the runner. Each row gives these, then the expected current step, the label and the states of
 * the five steps in order.
 */
import { expect, test } from "vitest";
import type { RunStage, RunStatus } from "../bridge/runner-records.ts";
import { computePhase } from "./phase.ts";

const run = (status: RunStatus, stage?: RunStage) => ({ status, ...(stage && { error: { stage } }) });
const plan = (...statuses: string[]) => statuses.map((status) => ({ status }));
// While the task works, an earlier failed run is ignored, yet an installing or verifying run
// outranks the plan. With no step in focus, as in the last row, all five stay pending.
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
