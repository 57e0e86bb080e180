/*
 * Runs the build tools the way an agent calls them, from raw arguments to the text of the answer.
 * `toolsIn` ties the tools to one folder and one `ProjectBuild`, so a later call in a test sees
 * the state that an earlier one left. The person is a mock that hands out prepared clicks in
 * order, and the build's services come from the fixture unless a test replaces one. Three tests
 * call the argument, plan and question functions or stop at the prompt; the last ones check what a
 * refusal leaves behind and who may stop a running build.
 */
import { existsSync } from "node:fs";
import { join } from "node:path";
import { expect, test, vi } from "vitest";
import { folderWith } from "../local-work/project/fixture.ts";
import type { QuestionAnswer, QuestionOptions } from "../questions/question-relay.ts";
import { runToolCall } from "../tools/call-context.ts";
import type { ToolArguments } from "../tools/tool-server.ts";
import { createBuildTools } from "./agent-tools.ts";
import { approvalQuestion, buildPlan } from "./approval.ts";
import { normalizeBuildArgs } from "./arguments.ts";
import type { BuildServices } from "./build-context.ts";
import { androidFiles, servicesForTest } from "./fixture.ts";
import { ProjectBuild } from "./project-build.ts";

/**
 * Button positions in the approval question. `DONT` is also expected as its default and cancel
 * button, so dismissing the prompt must not start a build.
 */
const [BUILD, DONT] = [0, 1];

/** The build tools for one folder. `answers` are the buttons that the person clicks, in order. */
function toolsIn(
  dir: string,
  answers: number[] = [],
  { answerWithin, ...more }: Partial<BuildServices> & { answerWithin?: number } = {},
) {
  // `more` is spread last, so a test's own service replaces the one from the fixture.
  const build = new ProjectBuild(dir, { ...servicesForTest(), ...more });
  const ask = vi.fn(async (_question: QuestionOptions): Promise<QuestionAnswer> => {
    // With no clicks left the prompt rejects, which the tools must treat as a refusal. A test that
    // forgets an answer therefore can't start a build.
    if (!answers.length) throw new Error("nobody answers");
    return { response: answers.shift()!, checkboxChecked: false };
  });
  const call = createBuildTools({
    resolveToolDir: async () => dir,
    buildFor: () => build,
    confirmBuild: ask,
    ...(answerWithin !== undefined && { answerWithin }),
  });
  return { build, ask, start: (args: ToolArguments = {}) => call("start", args), call };
}

// Lists split at commas and spaces, and unknown or repeated entries drop out: "aab, apk,aab exe"
// becomes aab and apk. The number 1 doesn't count as yes for `clean`. "constructor" must not match
// a property that plain objects inherit, so it leaves no kind.
test.each<[ToolArguments, object]>([
  [{ kind: "Mobile App" }, { kind: "android", clean: false, testOnPhone: true }],
  [
    { kind: "react_native", formats: "aab, apk,aab exe", clean: " Yes ", testOnPhone: "no" },
    { kind: "android", formats: ["aab", "apk"], clean: true, testOnPhone: false },
  ],
  [
    { platform: "EXE", format: ["APK", " apk", 3], targets: "Web linux, ios", clean: 1 },
    { kind: "desktop", formats: ["apk"], targets: ["web", "linux"], clean: false, testOnPhone: true },
  ],
  [
    { kind: "", platform: "android" },
    { clean: false, testOnPhone: true },
  ],
  [
    { kind: "constructor", formats: "exe" },
    { clean: false, testOnPhone: true },
  ],
  [{ target: "web", formats: "apk" }, { unsupported: "Web builds" }],
  [{ type: "chrome extension" }, { unsupported: "Browser extensions" }],
])("normalizes %j", (args, asked) => expect(normalizeBuildArgs(args)).toEqual(asked));

test("exports a game for the system that the agent names as the kind", async () => {
  // Both prompts are declined, because only the wording of the question matters here and nothing
  // needs to be exported.
  const game = toolsIn(folderWith({ "project.godot": 'config/name="Tides"' }), [DONT, DONT]);
  for (const args of [{ kind: "windows" }, { kind: "desktop", targets: "linux" }]) await game.start(args);
  const messages = game.ask.mock.calls.map(([{ message }]) => message);
  expect(messages).toEqual([
    expect.stringMatching(/ as a game for Windows\?$/),
    expect.stringMatching(/ as a game for Linux\?$/),
  ]);
});

test("rejects unsupported builds with instructions, without prompting the person", async () => {
  const page = toolsIn(folderWith({ "index.html": "" }));
  const texts = [];
  // The kinds fail at different points of `start`: the first two as unsupported, "mobile" and
  // "Godot" because the folder gives no plan for them, and `undefined` because no target is
  // detected to fall back on.
  for (const kind of ["iPhone", "Chrome Extension", "mobile", "Godot", undefined]) {
    const { text, isError } = await page.start({ kind });
    expect(isError).toBe(true);
    texts.push(text);
  }
  expect(texts).toEqual([
    expect.stringMatching(/^No build was run: iOS apps cannot be built here\./),
    expect.stringMatching(/^No build was run: a browser extension needs no build here/),
    expect.stringMatching(/^No build was run: this folder is not an Android project/),
    expect.stringMatching(/^No build was run: A game build needs a Godot project .* No buildable project was found\.$/),
    expect.stringMatching(/^No build was run: this folder is not an app this tool builds\./),
  ]);
  expect(page.ask).not.toHaveBeenCalled();
  // A rejected request never reaches `build.start`, so the state stays idle.
  expect((await page.call("status", {})).text).toBe("No build has run in this folder yet.");
});

test("the approval prompt contains the whole build plan", () => {
  const dir = folderWith({
    "app.json": { expo: { name: "Budget Tracker", version: "1.2.0" } },
    "package.json": { dependencies: { expo: "1" } },
    "package-lock.json": "{}",
  });
  const { message, detail, defaultId, cancelId } = approvalQuestion(buildPlan(dir, { formats: ["aab", "apk"] })!);
  expect([message, defaultId, cancelId]).toEqual([
    "Build “Budget Tracker” 1.2.0 as an APK (to install on a phone) and an AAB (for Google Play)?",
    DONT,
    DONT,
  ]);
  // The pattern takes one digit, so it would miss a tenth step.
  expect(detail!.match(/^\d\. .*$/gm)).toEqual([
    "1. Check there is enough free disk space",
    "2. Make sure the build tools are installed (android-sdk, node); you are asked before anything is downloaded",
    "3. Install packages (npm)",
    "4. Generate the Android project (expo prebuild)",
    "5. Build APK and AAB with Gradle",
    "6. Sign with this project’s own upload key (.velmo/keys, made once and kept out of Git)",
    "7. Check the result: who signed it, the package name and the version",
    "8. Copy the APK and AAB to dist/",
  ]);
  expect(buildPlan(dir, { formats: ["aab"] })!.steps).toContain("Copy the AAB to dist/");

  // This folder is both a Godot game and an Electron app, so the requested kind alone decides
  // which plan comes out.
  const game = folderWith({ "project.godot": 'config/name="Stars"', "package.json": { devDependencies: { electron: "1" } } });
  expect(approvalQuestion(buildPlan(game, { kind: "game", targets: ["web", "macos"] })!)).toMatchObject({
    message: "Build “Stars” 1.0.0 as a game for the web and macOS?",
    detail: expect.stringContaining("4. Import the project's assets\n5. Export for Web\n6. Export for macOS"),
  });
  // Skips the disk space and toolchain steps at the start of the plan.
  expect(buildPlan(game, { kind: "desktop" })!.steps.slice(2)).toEqual([
    "Install packages (npm)",
    "Package the desktop app (electron-builder)",
    "Check that the app will show its own page",
    "Put it into dist/desktop",
  ]);
});

test("changes no file unless the person approves before the call is cancelled", async () => {
  const dir = folderWith(androidFiles());
  // Only one click is prepared, so the prompt of the second `start` rejects.
  const { ask, start, build } = toolsIn(dir, [DONT]);
  const refused = { isError: true, text: expect.stringMatching(/^The user did not approve this build/) };
  expect(await start()).toEqual(refused);
  // The prompt fails.
  expect(await start()).toEqual(refused);
  const call = new AbortController();
  // Cancels while the prompt is open and then approves, which is the order in which a late click
  // arrives.
  ask.mockImplementationOnce(async () => {
    call.abort();
    return { response: BUILD, checkboxChecked: false };
  });
  expect(await runToolCall(call.signal, () => start())).toEqual(refused);
  // No `.velmo` folder means that no signing key was made before the approval.
  expect([build.state.status, existsSync(join(dir, ".velmo")), existsSync(join(dir, "dist"))]).toEqual(["idle", false, false]);
});

test("a second call joins the running build, and only cancelling the first call stops it", async () => {
  // Replaced once the build reaches its toolchain step. Until the test calls it, the build waits
  // there, which keeps it running long enough for both calls to time out.
  let ready = (_: { text: string }) => {};
  const ensureToolchains: BuildServices["ensureToolchains"] = (_ids, { signal }) =>
    new Promise((resolve, reject) => {
      ready = resolve;
      signal.addEventListener("abort", () => reject(signal.reason));
    });
  // Two clicks for three calls: one for the build that the first two share, one for the third.
  const { ask, start, call, build } = toolsIn(folderWith(androidFiles()), [BUILD, BUILD], {
    ensureToolchains,
    answerWithin: 300,
  });
  const [first, second] = [new AbortController(), new AbortController()];
  const answers = await Promise.all([
    runToolCall(first.signal, () => start({ formats: "apk" })),
    runToolCall(second.signal, () => start()),
  ]);
  expect(answers).toEqual(Array(2).fill({ text: "still building (toolchains); call velmo_build_status in a minute." }));
  expect(ask).toHaveBeenCalledOnce();
  // The second call only joined, so its cancellation must leave the build running.
  second.abort();
  ready({ text: "Already installed." });
  await vi.waitFor(() => expect(build.state.status).toBe("succeeded"), 60_000);
  const status = await call("status", {});
  expect(status).toMatchObject({ isError: false, text: expect.stringMatching(/ok: APK signed with this app's upload key/) });
  expect((await call("logs", { lines: 1 })).text).not.toContain("\n");

  const third = new AbortController();
  const stopped = runToolCall(third.signal, () => start());
  // The abort has to come after the approval. Any earlier, it would count as a refusal and the
  // answer would be a different text.
  await vi.waitFor(() => expect(build.state.step).toBe("toolchains"));
  third.abort();
  expect(await stopped).toMatchObject({ isError: true, text: expect.stringContaining("The build was stopped.") });
});
