/*
 * Drives the automatic build turn by turn against a fake build and a fake approval prompt, while
 * the event feed is the real one. `follow` connects them and collects what happens as short notes,
 * which a turn returns and empties, so each assertion covers the time since the previous one. The
 * build state is a single object changed in place, read both by the code under test and by the
 * assertions. A message has to be sent before the turn it should affect, because it decides the
 * kind of task and clears earlier attempts.
 */
import { expect, test } from "vitest";
import { createEngineFeed } from "../engine/events/feed.ts";
import { parseEvent } from "../engine/events/parse-event.ts";
import { folderWith } from "../local-work/project/fixture.ts";
import { createAutoBuild } from "./auto-build.ts";
import { androidFiles } from "./fixture.ts";
import type { ProjectBuild } from "./project-build.ts";
import type { BuildRequest, BuildSnapshot, BuildState } from "./types.ts";

const TASK = "ses_1";
/**
 * Contains the marker text that identifies mobile tasks. It also starts like the messages for
 * other kinds, but the marker is checked first.
 */
const MOBILE = "Build this as a mobile-first app designed for phones: a tide clock";

/** A task in an Android project. `outcomes` are the results of its builds: a failure category, or "" for success. */
function follow(outcomes: (string | Promise<string>)[]) {
  const dir = folderWith(androidFiles());
  const notes: string[] = [];
  const state: BuildState = { status: "idle" };
  // Does nothing until a build starts; each start replaces it with the function that ends that
  // build.
  let stop = (_why: string) => {};
  const build = {
    dir,
    state,
    set: (patch: Partial<BuildState>) => void Object.assign(state, patch),
    stop: async () => stop("stopped"),
    async start({ auto }: BuildRequest): Promise<BuildSnapshot> {
      notes.push("build");
      Object.assign(state, { status: "building", auto, startedAt: Date.now(), finishedAt: null });
      const stopped = new Promise<string>((resolve) => {
        stop = resolve;
      });
      // The race lets `stop` end a build whose outcome never arrives; it then fails with the
      // category "stopped". When the queue of outcomes is empty, the build succeeds.
      const category = await Promise.race([outcomes.shift() ?? "", stopped]);
      const error = category ? { stage: "gradle", category, summary: "It broke.", excerpt: "line 1", retryable: false } : null;
      Object.assign(state, { status: error ? "failed" : "succeeded", error, finishedAt: Date.now() });
      return { ...state, dir };
    },
  };
  const feed = createEngineFeed({ client: {} as never });
  const world = {
    commandAt: 0,
    approves: (_signal: AbortSignal): boolean | Promise<boolean> => true,
    mobile: false,
    on: true,
    // Runs in place of every delay, both the short one after a turn and the long one before a
    // network retry.
    meanwhile: () => {},
  };
  const autoBuild = createAutoBuild({
    feed,
    buildFor: () => build as unknown as ProjectBuild,
    isOn: () => world.on,
    memory: {
      project: () => (world.mobile ? { mobileTask: true } : {}),
      updateProject: () => {
        world.mobile = true;
      },
    },
    workedAfter: async () => world.commandAt,
    approve: async (_task, _dir, signal) => {
      notes.push("ask");
      return world.approves(signal);
    },
    // Keeps only the first line of the request and shortens everything up to " at " to "fix ",
    // which leaves the stage and the summary.
    askAgent: async (_task, _dir, text) => notes.push(text.split("\n", 1)[0]!.replace(/^.* at /, "fix ")),
    onMobileTask: () => notes.push("mobile"),
    log: () => {},
    wait: async () => world.meanwhile(),
  });
  const event = (type: string, properties: object) => feed.take(parseEvent({ directory: dir, payload: { type, properties } })!);
  const status = (type: string) => event("session.status", { sessionID: TASK, status: { type } });
  let messages = 0;
  const say = (text: string, { role = "user", synthetic = false } = {}) => {
    const id = `msg_${++messages}`;
    event("message.updated", { sessionID: TASK, info: { id, sessionID: TASK, role, time: { created: 1 } } });
    const part = { id: `prt_${id}`, messageID: id, sessionID: TASK, type: "text", text, synthetic };
    event("message.part.updated", { sessionID: TASK, part });
  };
  return {
    world,
    notes,
    state,
    say,
    status,
    event,
    /** Runs one turn of the agent and returns what happened. */
    async turn(work: "edits" | "runs a command" | "only answers") {
      status("busy");
      // Timestamps must be later than the last build.
      await new Promise((resolve) => setTimeout(resolve, 3));
      if (work === "edits") event("file.edited", { file: `${dir}/src/Main.java` });
      // Commands emit no "edited" event, so this time is the only sign of the change.
      if (work === "runs a command") world.commandAt = Date.now();
      // The task must be idle before `turnEnded`, otherwise no build starts because the agent
      // counts as working.
      status("idle");
      await autoBuild.turnEnded(TASK, dir);
      return notes.splice(0).join(", ");
    },
  };
}

test("builds a finished mobile app after approval, and requests at most three fixes", async () => {
  // The first three categories are ones the agent is asked to fix. The fourth failure exceeds the
  // limit, and the last build succeeds.
  const { say, turn, state } = follow(["build", "check", "missing-module", "build", ""]);
  say(MOBILE);
  const FIX = "fix `gradle`: `It broke.`";
  expect(await turn("edits")).toBe(`mobile, ask, build, ${FIX}`);
  // A synthetic message must not count as one from the person, or the number of fixes would start
  // again from zero.
  say("fix it", { synthetic: true });
  expect(await turn("runs a command")).toBe(`ask, build, ${FIX}`);
  expect(await turn("edits")).toBe(`ask, build, ${FIX}`);
  expect(state.autoBuild).toMatchObject({ attempts: 3, fixes: 3, awaitingFix: true });
  // With `fixes` already at 3, this failure leads to giving up instead of another request.
  expect(await turn("edits")).toBe("ask, build");
  expect(state.autoBuild).toMatchObject({ gaveUp: true, reason: "The build still fails after 3 automatic fixes." });
  expect(await turn("edits")).toBe("");
  // Clears the record that had given up. The task stays mobile without the marker, so "mobile" is
  // not noted again.
  say("Try another library");
  expect(await turn("edits")).toBe("ask, build");
  expect(await turn("only answers")).toBe("");
});

test.each<[string, string, (task: ReturnType<typeof follow>) => void]>([
  [
    "does nothing if automatic builds are disabled",
    "",
    ({ say, world }) => {
      say(MOBILE);
      world.on = false;
    },
  ],
  ["ignores the marker text in messages of the agent", "", ({ say }) => say(MOBILE, { role: "assistant" })],
  [
    "ignores other kinds of tasks in a mobile project",
    "",
    ({ say, world }) => {
      // The project is remembered as mobile, but the kind named in the task's own message takes
      // precedence.
      world.mobile = true;
      say("Build this as a Chrome extension: tides");
    },
  ],
  ["retries once after a network failure", "ask, build, ask, build", ({ say }) => say(MOBILE)],
  [
    "doesn't retry if the person started a build during the delay",
    "ask, build",
    ({ say, world, state }) => {
      say(MOBILE);
      world.meanwhile = () => {
        // A changed start time looks like another build. During the delay after the turn nothing
        // has started yet, so this only takes effect in the retry delay.
        if (state.startedAt) state.startedAt++;
      };
    },
  ],
])("%s", async (_what, expected, prepare) => {
  const task = follow(["network", "network"]);
  prepare(task);
  // `prepare` may already have noted "mobile"; the expected texts cover only the turn.
  task.notes.length = 0;
  expect(await task.turn("edits")).toBe(expected);
});

test("pauses after a declined approval or a fix without changes, until the person sends a message", async () => {
  const { say, turn, world, state } = follow(["build"]);
  say(MOBILE);
  world.approves = () => false;
  await turn("edits");
  expect(await turn("edits")).toBe("");
  world.approves = () => true;
  say("Go on");
  await turn("edits");
  // The failed build is awaiting a fix, so a turn without changes gives up instead of building
  // again.
  expect(await turn("only answers")).toBe("");
  expect(state.autoBuild!.reason).toBe("The agent finished without changing the project, so the build would fail again.");
});

test("Stop ends the build without requesting a fix, and a new message closes the approval prompt", async () => {
  const never = new Promise<string>(() => {});
  const { say, turn, state, event, status, world, notes } = follow([never]);
  say(MOBILE);
  const ended = turn("edits");
  // Waits until the build is running, so that the stop reaches the build and not the approval
  // prompt.
  await expect.poll(() => notes).toContain("build");
  event("session.error", { sessionID: TASK, error: { name: "MessageAbortedError", data: { message: "Aborted" } } });
  expect(await ended).toBe("mobile, ask, build");
  expect(state.autoBuild).toMatchObject({ gaveUp: true, reason: "Stopped by the user." });

  say("Go on");
  // Stays open until the signal is aborted, like a prompt that nobody answers.
  world.approves = (signal) => new Promise((resolve) => signal.addEventListener("abort", () => resolve(false)));
  const asked = turn("edits");
  await expect.poll(() => notes).toEqual(["ask"]);
  status("busy");
  // The `false` from a closed prompt is not treated as a refusal, which is why the next turn asks
  // again without a new message.
  expect(await asked).toBe("ask");
  status("idle");
  world.approves = () => true;
  expect(await turn("edits")).toBe("ask, build");
});
