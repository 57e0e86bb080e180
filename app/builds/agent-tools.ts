/** The agent's build tools (`velmo_build_*`). Each folder has one build, shared by the agent, the person and automatic builds. */
import { folderKey } from "../common/folders.ts";
import { createKeyedQueue } from "../common/keyed-queue.ts";
import { withTimeout } from "../common/with-timeout.ts";
import { folderTool, type ResolveToolDir } from "../local-work/tools/tool-folder.ts";
import type { QuestionAnswer, QuestionOptions } from "../questions/question-relay.ts";
import { callStopped, currentSignal, stopWithCall } from "../tools/call-context.ts";
import type { ToolArguments, ToolContent, ToolResult } from "../tools/tool-server.ts";
import { APPROVE, approvalQuestion, type BuildPlan, buildPlan, NOT_APPROVED_TEXT } from "./approval.ts";
import { NOT_ANDROID_TEXT, NOTHING_TO_BUILD_TEXT, normalizeBuildArgs, unsupportedBuildText } from "./arguments.ts";
import { describeBuild } from "./describe.ts";
import { notBuildable } from "./kinds.ts";
import type { ProjectBuild } from "./project-build.ts";
import { detectBuildTargets } from "./targets.ts";
import type { BuildKind, BuildRequest, BuildSnapshot } from "./types.ts";

/** Timeout in ms for the tool's answer. The build continues in the background. */
const ANSWER_WITHIN = 480_000;
/**
 * Also used when `lines` is zero or not a number.
 */
const DEFAULT_LINES = 120;
const MAX_LINES = 600;

/**
 * The descriptions tell the agent when and how to call each tool. They repeat `ANSWER_WITHIN` (8
 * minutes), `DEFAULT_LINES` and `MAX_LINES` as plain text, so change them together with the
 * constants.
 */
export const BUILD_TOOLS = [
  folderTool(
    "start",
    "Build installable files",
    "Build the project in `directory` into what people install or ship, the same way every time: an APK (to install on a phone) and an AAB (for Google Play), signed with the project's upload key (made once in .velmo/keys, kept out of Git), for Expo, React Native, Capacitor, Flutter or Gradle Android projects; a Godot game exported for the web and for computers; an Electron app packaged for this computer. Missing toolchains are installed after asking the person. Results are checked and lie in dist/; an APK is tried on the agent's own emulator phone when that runs. Call it only when the person asked for a build: creating an app is not building it. The person is shown the plan first, and nothing is built unless they approve. Runs in the background and answers when done, or after 8 minutes with \"still building\"; then call velmo_build_status.",
    {
      kind: {
        type: "string",
        description:
          'What to build: "android", "game" (Godot) or "desktop" (Electron). Common names such as mobile, expo or apk are understood; when omitted the folder decides. iOS cannot be built here.',
      },
      formats: {
        anyOf: [{ type: "array", items: { type: "string" } }, { type: "string" }],
        description: "Android only: apk, aab or both; default both.",
      },
      targets: {
        anyOf: [{ type: "array", items: { type: "string" } }, { type: "string" }],
        description: "Games only: web, windows, macos, linux; default the web and this computer's system.",
      },
      testOnPhone: { type: "boolean", description: "Android only: try the APK on the agent's emulator phone (default true)." },
      clean: { type: "boolean", description: "Rebuild from scratch (Expo: regenerate android/)." },
    },
    { readOnlyHint: false, destructiveHint: false, openWorldHint: true },
  ),
  folderTool(
    "status",
    "Build status",
    "The state of the build in `directory`: running step, or the files built, the checks and any failure with its output.",
    {},
    { readOnlyHint: true },
  ),
  folderTool(
    "logs",
    "Build output",
    "The last lines of the build output for `directory` (secrets masked).",
    { lines: { type: "integer", description: "How many lines (default 120, max 600)." } },
    { readOnlyHint: true },
  ),
  folderTool(
    "stop",
    "Stop the build",
    "Stop the build running in `directory`.",
    {},
    { readOnlyHint: false, destructiveHint: false },
  ),
];

type ToolName = (typeof BUILD_TOOLS)[number]["name"];
type Collaborators = {
  resolveToolDir: ResolveToolDir;
  /**
   * Must return the same object for a folder while its build runs. Otherwise a second call would
   * see an idle build and start another one beside it.
   */
  buildFor: (dir: string) => ProjectBuild;
  confirmBuild: (question: QuestionOptions) => Promise<QuestionAnswer>;
  /**
   * In ms. Tests shorten it to get the "still building" answer quickly.
   */
  answerWithin?: number;
};

/**
 * Refusals are returned, not thrown, so the agent reads the reason as the tool's answer.
 */
const failure = (text: string): ToolResult => ({ text, isError: true });

/**
 * Answer for a build that is no longer running. Every status except "succeeded" is marked as an
 * error, so a stopped build is one too.
 */
function result(build: BuildSnapshot): ToolResult {
  const { status, phoneTest } = build;
  const text = describeBuild(build);
  // There may be no phone test, or one that ended without a screenshot; both give null.
  const picture = phoneTest && "screenshot" in phoneTest ? phoneTest.screenshot : null;
  const seen: ToolContent[] = [
    { type: "text", text },
    { type: "image", data: picture, mimeType: "image/png" },
  ];
  // `content` is added only with a picture, and it then holds the text again beside the image.
  return { text, isError: status !== "succeeded", ...(picture && { content: seen }) };
}

export function createBuildTools({ resolveToolDir, buildFor, confirmBuild: ask, answerWithin = ANSWER_WITHIN }: Collaborators) {
  // One queue for all calls of these tools. Created per call, it couldn't hold back a second call
  // for the same folder.
  const inQueue = createKeyedQueue();

  /**
   * Returns whether the person approved the plan. Approvals aren't stored, and an approval after the tool call was cancelled doesn't count.
   */
  async function buildApproved(plan: BuildPlan): Promise<boolean> {
    // A prompt that fails gives null, which counts as declined.
    const answer = await ask(approvalQuestion(plan)).catch(() => null);
    // Checked after the wait, because the call may be cancelled while the prompt is open.
    return answer?.response === APPROVE && !callStopped();
  }

  /** Starts a build after the person's approval, or joins the running build. Returns null if the person declined. */
  const begin = (build: ProjectBuild, plan: BuildPlan, request: BuildRequest) =>
    // Queued per folder: with two simultaneous calls, the second joins the build of the first, and the person is prompted once.
    inQueue(folderKey(build.dir), async () => {
      // Read inside the queue, when earlier calls for this folder have finished asking. Of two
      // simultaneous calls, the first sees "idle", asks and starts; the second then sees
      // "building", skips the prompt and gets `ownsWork: false`.
      const ownsWork = build.state.status !== "building";
      if (ownsWork && !(await buildApproved(plan))) return null;
      // The running build is wrapped in an object on purpose. An async function that returned the
      // promise itself would wait for it, and the queue would stay blocked until the build ended.
      return { running: build.start(request), ownsWork };
    });

  const tools: Record<ToolName, (build: ProjectBuild, args: ToolArguments) => Promise<ToolResult>> = {
    // All checks that need no person come first, so the prompt appears only for a request that has
    // a plan. After approval the answer is whichever comes first: the end of the build or the time
    // limit.
    async start(build, args) {
      const { dir } = build;
      const asked = normalizeBuildArgs(args);
      if (asked.unsupported) return failure(unsupportedBuildText(asked.unsupported));
      const targets = detectBuildTargets(dir);
      const has = (id: BuildKind) => targets.some((target) => target.id === id);
      // A kind named by the agent wins; otherwise the first detected target decides.
      const { kind: named = targets[0]?.id, ...options } = asked;
      // A Godot game is a program for computers, too.
      const kind = named === "desktop" && !has("desktop") && has("game") ? "game" : named;
      if (!kind) return failure(NOTHING_TO_BUILD_TEXT);
      const request = { ...options, kind };
      const plan = buildPlan(dir, request);
      // There is no plan when the folder holds no project of the requested kind, for example
      // "android" in a folder with only a web page.
      if (!plan) return failure(kind === "android" ? NOT_ANDROID_TEXT : `No build was run: ${notBuildable(kind, targets)}`);
      const begun = await begin(build, plan, request);
      if (!begun) return failure(NOT_APPROVED_TEXT);
      const { running, ownsWork } = begun;
      // The two limits differ: the timeout ends only the waiting, while cancelling the call stops
      // the build itself, and only if this call started it.
      const ended = await withTimeout(
        stopWithCall(currentSignal(), running, () => build.stop(), { ownsWork }),
        answerWithin,
      );
      // Running out of time is not an error, since the build goes on and its status can be asked
      // for.
      return ended ? result(ended) : { text: `still building (${build.state.step}); call velmo_build_status in a minute.` };
    },

    async status(build) {
      const snapshot = build.snapshot();
      if (snapshot.status === "idle") return { text: "No build has run in this folder yet." };
      // A running build goes without the error mark that `result` would give it.
      return snapshot.status === "building" ? { text: describeBuild(snapshot) } : result(snapshot);
    },

    async logs({ logs }, args) {
      // Keeps the count between 1 and 600: "abc" or 0 gives 120, -5 gives 1, 5000 gives 600 and
      // 2.7 gives 2. The lower bound matters because `slice(-0)` would return the whole log.
      const lines = Math.trunc(Math.min(MAX_LINES, Math.max(1, Number(args.lines) || DEFAULT_LINES)));
      const text = logs.slice(-lines).map(({ line }) => line);
      return { text: text.join("\n") || "(no output yet)" };
    },

    async stop(build) {
      // Not awaited, so the agent gets its answer before the build has ended.
      void build.stop();
      return { text: "stopping" };
    },
  };

  // The folder is resolved anew for each call, and its build is looked up from that.
  return async (name: string, args: ToolArguments): Promise<ToolResult> =>
    tools[name as ToolName](buildFor(await resolveToolDir(args)), args);
}
