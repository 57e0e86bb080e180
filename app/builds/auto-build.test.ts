import { expect, test } from "vitest";
import { createEngineFeed } from "../engine/events/feed.ts";
import { parseEvent } from "../engine/events/parse-event.ts";
import { folderWith } from "../local-work/project/fixture.ts";
import { createAutoBuild } from "./auto-build.ts";
import { androidFiles } from "./fixture.ts";
import type { ProjectBuild } from "./project-build.ts";
import type { BuildRequest, BuildSnapshot, BuildState } from "./types.ts";

const TASK = "ses_1";
const MOBILE = "Build this as a mobile-first app designed for phones: a tide clock";

/** A task in a project for phones, whose builds end as the test says: by a failure's category, or "" when they succeed. */
function follow(outcomes: (string | Promise<string>)[]) {
  const dir = folderWith(androidFiles());
  const notes: string[] = [];
  const state: BuildState = { status: "idle" };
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
    /** The agent works, and its turn is over. */
    async turn(work: "edits" | "runs a command" | "only answers") {
      status("busy");
      // Later than the last build.
      await new Promise((resolve) => setTimeout(resolve, 3));
      if (work === "edits") event("file.edited", { file: `${dir}/src/Main.java` });
      if (work === "runs a command") world.commandAt = Date.now();
      status("idle");
      await autoBuild.turnEnded(TASK, dir);
      return notes.splice(0).join(", ");
    },
  };
}

test("a finished mobile app is built after the person's word, and mended three times at most", async () => {
  const { say, turn, state } = follow(["build", "check", "missing-module", "build", ""]);
  say(MOBILE);
  const FIX = "fix `gradle`: `It broke.`";
  expect(await turn("edits")).toBe(`mobile, ask, build, ${FIX}`);
  say("fix it", { synthetic: true });
  expect(await turn("runs a command")).toBe(`ask, build, ${FIX}`);
  expect(await turn("edits")).toBe(`ask, build, ${FIX}`);
  expect(state.autoBuild).toMatchObject({ attempts: 3, fixes: 3, awaitingFix: true });
  expect(await turn("edits")).toBe("ask, build");
  expect(state.autoBuild).toMatchObject({ gaveUp: true, reason: "The build still fails after 3 automatic fixes." });
  expect(await turn("edits")).toBe("");
  say("Try another library");
  expect(await turn("edits")).toBe("ask, build");
  expect(await turn("only answers")).toBe("");
});

test.each<[string, string, (task: ReturnType<typeof follow>) => void]>([
  [
    "without the switch nothing is asked",
    "",
    ({ say, world }) => {
      say(MOBILE);
      world.on = false;
    },
  ],
  ["only the person makes it a mobile task", "", ({ say }) => say(MOBILE, { role: "assistant" })],
  [
    "another kind of task builds nothing in the same folder",
    "",
    ({ say, world }) => {
      world.mobile = true;
      say("Build this as a Chrome extension: tides");
    },
  ],
  ["a lost connection is tried once more", "ask, build, ask, build", ({ say }) => say(MOBILE)],
  [
    "but not when the person has built meanwhile",
    "ask, build",
    ({ say, world, state }) => {
      say(MOBILE);
      world.meanwhile = () => {
        if (state.startedAt) state.startedAt++;
      };
    },
  ],
])("%s", async (_what, expected, prepare) => {
  const task = follow(["network", "network"]);
  prepare(task);
  task.notes.length = 0;
  expect(await task.turn("edits")).toBe(expected);
});

test("a no, and a fix that changes nothing, end it until the person writes", async () => {
  const { say, turn, world, state } = follow(["build"]);
  say(MOBILE);
  world.approves = () => false;
  await turn("edits");
  expect(await turn("edits")).toBe("");
  world.approves = () => true;
  say("Go on");
  await turn("edits");
  expect(await turn("only answers")).toBe("");
  expect(state.autoBuild!.reason).toBe("The agent finished without changing the project, so the build would fail again.");
});

test("Stop ends the build, and no fix is asked for; what the person writes next withdraws the question", async () => {
  const never = new Promise<string>(() => {});
  const { say, turn, state, event, status, world, notes } = follow([never]);
  say(MOBILE);
  const ended = turn("edits");
  await expect.poll(() => notes).toContain("build");
  event("session.error", { sessionID: TASK, error: { name: "MessageAbortedError", data: { message: "Aborted" } } });
  expect(await ended).toBe("mobile, ask, build");
  expect(state.autoBuild).toMatchObject({ gaveUp: true, reason: "Stopped by the user." });

  say("Go on");
  world.approves = (signal) => new Promise((resolve) => signal.addEventListener("abort", () => resolve(false)));
  const asked = turn("edits");
  await expect.poll(() => notes).toEqual(["ask"]);
  status("busy");
  expect(await asked).toBe("ask");
  status("idle");
  world.approves = () => true;
  expect(await turn("edits")).toBe("ask, build");
});
