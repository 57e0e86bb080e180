/*
 * Checks what the end of a turn does with the app, as the calls that reach a fake runner. Each
 * case gives the last edit, the runner's state and the project. `did` collects the calls in order
 * and is compared as one string, so a missing, extra or misplaced call fails. A second turn, of a
 * session without a folder, must then do nothing.
 */
import { expect, test } from "vitest";
import type { RunStatus } from "../bridge/runner-records.ts";
import { folderKey } from "../common/folders.ts";
import { TaskFolders } from "../engine/events/task-folders.ts";
import { createTurnEnd } from "./turn-end.ts";

const running = { status: "running", url: "http://localhost:5173" } as const;
type Case = {
  edited?: number;
  runner?: { status: RunStatus; url?: string; updatedAt?: number; stale?: true; error?: { stage: string } };
  restarts?: boolean;
  shown?: boolean;
  allowed?: boolean;
  /** The folder holds another project than the one that runs. */
  outdated?: boolean;
};
// Edits and runs share one clock. With an edit at 5, a runner updated at 6 is current and nothing
// happens, but one updated at 4, or without a time, which counts as 0, must show the edit.
test.each<[string, Case, string]>([
  ["no edit", { runner: running }, ""],
  ["an app that ran since the edit", { edited: 5, runner: { ...running, updatedAt: 6 } }, ""],
  ["nothing to preview", { edited: 5, shown: false }, ""],
  ["an app that never ran", { edited: 5 }, "start offline"],
  ["an app whose commands nobody allowed", { edited: 5, allowed: false }, ""],
  ["a server that shows edits", { edited: 5, runner: { ...running, updatedAt: 4 } }, "verify, reload"],
  ["a server that must start again", { edited: 5, runner: running, restarts: true }, "start offline"],
  ["a page with problems", { edited: 5, runner: { ...running, status: "failed", error: { stage: "verify" } } }, "verify, reload"],
  ["an install under way", { edited: 5, runner: { status: "installing" } }, "reload"],
  ["another project than the one that runs", { runner: running, outdated: true }, "stop, start offline"],
  ["another project, while the old one starts", { runner: { status: "starting" }, outdated: true }, "stop, start offline"],
  ["another project that nobody allowed", { runner: running, outdated: true, allowed: false }, "stop"],
  ["nothing to preview any more", { runner: running, outdated: true, shown: false }, "stop"],
  ["a server that starts with old code", { edited: 5, runner: { status: "starting", stale: true } }, "stop, start offline"],
])(
  "a turn that ends with %s",
  async (_name, { edited, runner, restarts = false, shown = true, allowed = true, outdated = false }, expected) => {
    const did: string[] = [];
    const made = {
      state: runner ?? { status: "stopped" },
      needsRestartForEdits: () => restarts,
      isOutdated: () => outdated,
      async stop() {
        did.push("stop");
        outdated = false;
        return { status: "stopped" };
      },
      // `showEdits` sets an outdated runner to idle after it has stopped. The state that it reads
      // next must be that one, or the old status "running" would lead to "verify" instead of a
      // start.
      set(state: NonNullable<Case["runner"]>) {
        this.state = state;
      },
      start: async ({ offline }: { offline: boolean }) => {
        did.push(offline ? "start offline" : "start");
      },
      reverify: async () => did.push("verify"),
    };
    const folders = new TaskFolders();
    folders.remember("ses_a", "/shop");
    const { turnEnd } = createTurnEnd({
      folders,
      lastEditAt: new Map(edited ? [[folderKey("/shop"), edited]] : []),
      // If the case has no runner, `getRunner` finds none, but `runnerFor` still returns a stopped
      // one. This is how an app that never ran gets its first start.
      getRunner: () => (runner ? (made as never) : undefined),
      runnerFor: () => made as never,
      detectProject: () => ({ previewable: shown }),
      mayRun: () => allowed,
      online: () => false,
      reload: () => did.push("reload"),
    });
    // The remembered folder wins over the one passed with the call.
    expect(await turnEnd("ses_a", "/elsewhere")).toEqual({ folder: "/shop" });
    expect(did.join(", ")).toBe(expected);
    did.length = 0;
    expect(await turnEnd("ses_unknown", "global")).toEqual({ folder: null });
    expect(did).toEqual([]);
  },
);
