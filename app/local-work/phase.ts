/*
 * Turns the task's activity, its plan and the runner's status into one current step, from which
 * the states of the five steps and the label follow. A failed run picks the step when the task is
 * idle; otherwise `stepInFocus` decides. The order of `STEPS` matters, because steps before the
 * current one count as done and later ones as pending.
 */
import type { RunnerState } from "../bridge/runner-records.ts";
import type { Phase, PhaseId, PlanItem } from "../bridge/workspace-records.ts";

const STEPS: { id: PhaseId; label: string }[] = [
  { id: "plan", label: "Planning" },
  { id: "build", label: "Implementing" },
  { id: "test", label: "Testing" },
  { id: "run", label: "Running" },
  { id: "ready", label: "Preview ready" },
];

type Run = { status: RunnerState["status"]; error?: { stage: string } };

function stepInFocus(busy: boolean, todos: Pick<PlanItem, "status">[], runner: Run | null): PhaseId | null {
  const status = runner?.status;
  if (status === "installing" || status === "starting") return "test";
  if (status === "verifying") return "run";
  if (busy) return todos.some((item) => item.status === "in_progress" || item.status === "completed") ? "build" : "plan";
  return status === "running" ? "ready" : null;
}

/** Returns the progress of the current request: based on the plan while the task works, afterwards on the state of the app. */
export function computePhase({
  busy,
  todos = [],
  runner,
}: {
  busy: boolean;
  todos?: Pick<PlanItem, "status">[];
  runner: Run | null;
}): Phase {
  // A failure without a stage counts as `start`, which ends up at the `test` step.
  const stage = !busy && runner?.status === "failed" ? (runner.error?.stage ?? "start") : null;
  const failed = stage === null ? null : stage === "verify" || stage === "runtime" ? "run" : "test";
  const current = failed ?? stepInFocus(busy, todos, runner);
  // Without a current step this is -1, so every index is greater and pending, and the label falls
  // back to `Ready`.
  const at = STEPS.findIndex((step) => step.id === current);
  const stateOf = (index: number) => {
    if (index > at) return "pending";
    if (index < at || current === "ready") return "done";
    return failed ? "failed" : "active";
  };
  const label = { run: "Application has errors", test: "Application failed to start" };
  return {
    steps: STEPS.map((step, index) => ({ ...step, state: stateOf(index) })),
    current,
    label: failed ? label[failed] : (STEPS[at]?.label ?? "Ready"),
    failed: Boolean(failed),
  };
}
