/*
 * Takes one project folder from a request to a final state. `start` hands over to `#build`, which
 * resets the state, awaits `#make` and turns whatever that throws into a failed state. `#make`
 * finds the target, checks disk space and toolchains, lets the build kind prepare a recipe, and
 * has `#run` execute its steps one by one, with retries. Listeners follow all this through `set`
 * and `#log`, and one abort signal per build carries a stop to every stage. Earlier artifacts are
 * stashed outside the project while the steps run, and are put back before the results are
 * collected.
 */
import { EventEmitter } from "node:events";
import { basename, join, resolve } from "node:path";
import { freeBytesAt } from "../common/disk-full.ts";
import { folderKey } from "../common/folders.ts";
import { sha256 } from "../common/sha256.ts";
import { missingTool } from "../local-work/project/failures.ts";
import { recordInstall } from "../local-work/project/packages.ts";
import { deleteTemporaryFiles, restoreArtifacts, stashArtifacts } from "./artifacts.ts";
import { BuildFailure, type BuildServices, type FailedBuild, type PreparedBuild, waitFor } from "./build-context.ts";
import { classifyBuildFailure, MAX_STEP_ATTEMPTS, PERSON_MESSAGES, retryPlan } from "./failures.ts";
import { appIdentity } from "./identity.ts";
import { KINDS, notBuildable } from "./kinds.ts";
import { runStep, type StepResult } from "./step.ts";
import { detectBuildTargets } from "./targets.ts";
import type { BuildArtifact, BuildKind, BuildRequest, BuildSnapshot, BuildState, RecipeStep } from "./types.ts";

/** UTF-8 locale: without it, Java can't open paths with non-ASCII characters. English messages: `failures.ts` parses them. */
const LOCALE = process.platform === "linux" ? { LC_ALL: "C.UTF-8" } : {};
const MAX_LOG_LINES = 3_000;
/**
 * Number of last output lines that go into an error as its excerpt.
 */
const EXCERPT_LINES = 40;

type BuildEvents = { state: [BuildSnapshot]; log: [line: string] };

/** The build of one project folder. `start` during a running build returns that build. `start` never rejects: failures are in `state`. */
export class ProjectBuild extends EventEmitter<BuildEvents> {
  readonly dir: string;
  /** Read-only for other code: change it with `set`. */
  readonly state: BuildState = { status: "idle" };
  /** Last output lines, without colours and secrets. */
  readonly logs: { at: number; line: string }[] = [];
  /** All artifacts made since the application started, by path. */
  readonly made = new Map<string, BuildArtifact>();
  readonly #services: BuildServices;
  /** Folder outside the project for temporary files and stashed artifacts. */
  readonly #place: string;
  /**
   * Replaced at each start, because an aborted controller can't be used again.
   */
  #stop = new AbortController();
  #running: Promise<BuildSnapshot> | null = null;

  constructor(dir: string, services: BuildServices) {
    super();
    this.dir = resolve(dir);
    this.#services = services;
    // Derived from the folder alone, so a later run of the application finds the same place, with
    // whatever an interrupted build left in it.
    this.#place = join(services.workFolder, sha256(folderKey(this.dir)).slice(0, 16));
  }

  /** A copy of the state that can be sent to other processes. */
  snapshot(): BuildSnapshot {
    // `structuredClone` throws on functions, so the state may hold plain data only.
    return structuredClone({ ...this.state, dir: this.dir });
  }

  /**
   * Merges only the top level: a list or nested object in `patch` replaces the old one whole. To
   * add to a list, pass a copy with the new item.
   */
  set(patch: Partial<BuildState>) {
    Object.assign(this.state, patch);
    this.emit("state", this.snapshot());
  }

  start(request: BuildRequest = {}): Promise<BuildSnapshot> {
    if (this.#running) return this.#running;
    this.#stop = new AbortController();
    // `#build` runs up to its first `await` within this call, so the status is already `building`
    // when `start` returns.
    const running = this.#build(request, this.#stop.signal).finally(() => {
      // Callers get the promise that `finally` returns, so this has happened by the time they see
      // the result, and they can start the next build at once.
      this.#running = null;
    });
    this.#running = running;
    return running;
  }

  /** Stops the build and kills everything it started. Resolves when the build has ended. */
  async stop(): Promise<void> {
    // Without a running build this has no effect: the next start makes a new controller.
    this.#stop.abort();
    await this.#running;
  }

  #log(line: string) {
    this.logs.push({ at: Date.now(), line });
    if (this.logs.length > MAX_LOG_LINES) this.logs.shift();
    this.emit("log", line);
  }

  async #build(request: BuildRequest, signal: AbortSignal): Promise<BuildSnapshot> {
    const { kind = "android", auto = false } = request;
    // Empties the array in place, so that code holding a reference to it sees the new lines.
    this.logs.length = 0;
    if (!auto) delete this.state.autoBuild;
    // Every result field is reset here, because `set` keeps what a patch doesn't name: a failed
    // build would otherwise show the artifacts of the one before. The empty lists are also what
    // `warn` and `#run` add to.
    this.set({
      status: "building",
      kind,
      auto,
      step: "detect",
      startedAt: Date.now(),
      finishedAt: null,
      target: null,
      error: null,
      phoneTest: null,
      artifacts: [],
      checks: [],
      warnings: [],
      reasons: [],
      retries: [],
    });
    const result = await this.#make(kind, request, signal).catch((error: Error) => {
      // After a stop, all errors are consequences of it.
      if (signal.aborted) return this.#failed({ category: "stopped", summary: "The build was stopped." });
      // A `BuildFailure` already carries its category and messages; other errors have yet to be
      // classified.
      return this.#failed(error instanceof BuildFailure ? error.error : unexpectedError(error));
    });
    // Runs after failures and stops too. An error while deleting must not change the result.
    await deleteTemporaryFiles(this.#place).catch(() => {});
    // Includes artifacts that failed a check; after a thrown failure there are none.
    for (const artifact of result.artifacts ?? []) this.made.set(artifact.file, artifact);
    this.set({ ...result, finishedAt: Date.now() });
    return this.snapshot();
  }

  /**
   * `error` is spread last, so its own fields replace the defaults. For example, lack of disk
   * space is found while the step is still `detect`, but is reported under its own stage, `disk
   * space`.
   */
  #failed(error: FailedBuild): Partial<BuildState> {
    const { step: stage = "build" } = this.state;
    const forPerson = PERSON_MESSAGES[error.category] ?? error.summary;
    return { status: "failed", error: { stage, excerpt: "", retryable: false, forPerson, ...error } };
  }

  /** Runs the build and returns the resulting state. */
  async #make(kind: BuildKind, request: BuildRequest, signal: AbortSignal): Promise<Partial<BuildState>> {
    const { dir } = this;
    const services = this.#services;
    const { reason, spaceNeeded, prepare } = KINDS[kind];
    const targets = detectBuildTargets(dir);
    const target = targets.find(({ id }) => id === kind);
    if (!target) throw new BuildFailure({ category: "not-buildable", summary: notBuildable(kind, targets) });
    const app = appIdentity(dir);
    this.set({ target, app, buildDir: dir });

    // Comes before the toolchains, so that the person isn't asked to install anything for a build
    // that lacks space.
    await this.#checkSpace(spaceNeeded(target, dir));
    this.set({ step: "toolchains" });
    const interactive = !request.auto;
    // The person has just approved this build, so prompt for toolchains again, even if they declined them earlier.
    const asking = { reason: reason(app.name), interactive, askAgain: interactive, signal };
    const tools = await services.ensureToolchains(target.toolchains, asking);
    this.#log(`[toolchains] ${tools.text.split("\n", 1)[0]}`);
    const { isError, text: summary, forPerson, unavailable } = tools;
    if (isError) {
      // Adds only fields that have a value: an undefined `forPerson` would overwrite the default
      // message in `#failed`.
      const more = { ...(forPerson && { forPerson }), ...(unavailable && { unavailable }) };
      throw new BuildFailure({ category: "toolchain", summary, ...more });
    }
    // The person may have stopped the build while the prompt was open.
    signal.throwIfAborted();

    await services.resultsBack;
    // Normally finds nothing. It matters if the application ended during a build, when the
    // `finally` below never ran.
    await restoreArtifacts(dir, this.#place);
    const begin = (step: string) => {
      // Checked before each step, so that none starts after a stop.
      signal.throwIfAborted();
      this.set({ step });
    };
    const warn = (text: string, reasons: string[] = []) =>
      this.set({ warnings: [...this.state.warnings!, text], reasons: [...this.state.reasons!, ...reasons] });
    // `LOCALE` comes last, to override the locale of the computer.
    const env = { ...services.env(), ...LOCALE };
    const log = (line: string) => this.#log(line);
    // `prepare` reports its own steps through `begin`, so an error in it names the step where it
    // happened.
    const prepared = await prepare({
      dir,
      target,
      app,
      request,
      env,
      scratch: join(this.#place, "work"),
      signal,
      services,
      begin,
      warn,
      log,
    });
    this.set({ buildDir: prepared.buildDir ?? dir });
    // Stashing is inside the `try`, so that artifacts come back even if it fails halfway.
    try {
      await stashArtifacts(dir, this.#place, prepared.packedFolders ?? []);
      for (const step of prepared.recipe.steps) {
        begin(step.name);
        await this.#run(step, prepared, signal);
      }
    } finally {
      await restoreArtifacts(dir, this.#place);
    }
    begin("checking the results");
    const { artifacts, checks, isSound, phoneTest = null } = await prepared.collect();
    if (!artifacts.length) {
      const excerpt = this.logs.slice(-EXCERPT_LINES).map(({ line }) => line);
      const summary = "The build finished but produced none of the expected files.";
      throw new BuildFailure({ category: "build", summary, excerpt: excerpt.join("\n") });
    }
    const stage = "checking the results";
    const error = { stage, category: "check", summary: "The build finished, but a check failed (see checks)." };
    // A failed check keeps the artifacts and ends with the step `done`, whereas a thrown failure
    // leaves the step at which it happened.
    return { artifacts, checks, phoneTest, ...(isSound ? { status: "succeeded" } : this.#failed(error)), step: "done" };
  }

  async #checkSpace(needed: number) {
    const free = await (this.#services.freeBytes ?? freeBytesAt)(this.dir);
    if (free >= needed) return;
    // Counts in decimal gigabytes: 2.34e9 bytes become “2.3 GB”.
    const [need, left] = [needed, free].map((bytes) => `${(bytes / 1e9).toFixed(1)} GB`);
    throw new BuildFailure({
      stage: "disk space",
      category: "disk",
      summary: `This build needs about ${need} of free disk space and ${left} is free. Ask the user to free some space (or move the project to a disk with room), then build again.`,
      forPerson: `This build needs about ${need} of free disk space, and ${left} is free. Free some space, then try again.`,
    });
  }

  /** Runs a step. Retries it after infrastructure failures, but not after errors in the project. */
  async #run(first: RecipeStep, { env, signingEnv, secrets }: PreparedBuild, signal: AbortSignal) {
    let step = first;
    // Has no limit of its own: the loop ends when the step succeeds, an error is thrown or
    // `retryPlan` returns nothing.
    for (let attempt = 1; ; attempt++) {
      this.#log(`$ ${[basename(step.command), ...step.args].join(" ")}`);
      // Only Gradle steps get the signing variables; other commands, such as package scripts, run
      // without them.
      const result = await runStep(step, {
        env: step.gradle ? { ...env, ...signingEnv } : env,
        signal,
        secrets,
        onLine: (line) => this.#log(line),
      });
      step.onEnd?.();
      // Comes before the check for a stop, so that an interrupted install is recorded as
      // unsuccessful.
      if (step.installs) recordInstall(step.cwd, !result.failure && !signal.aborted);
      // A stopped step also looks like a failed one, and would otherwise be classified and perhaps
      // retried.
      signal.throwIfAborted();
      if (!result.failure) return;
      const excerpt = result.tail.slice(-EXCERPT_LINES).join("\n");
      const failure = classifyStepFailure(step, excerpt, result.failure);
      const plan = retryPlan(failure, attempt, step);
      if (!plan) {
        const summary = attempt > 1 ? `${failure.summary} (tried ${attempt} times)` : failure.summary;
        throw new BuildFailure({ ...failure, summary, excerpt });
      }
      const seconds = plan.delayMs / 1_000;
      this.#log(
        `[build] ${step.name} failed: ${failure.summary} Trying again in ${seconds} s (attempt ${attempt + 1} of ${MAX_STEP_ATTEMPTS}).`,
      );
      // Recorded before the wait, so that listeners see the retry while it is pending.
      this.set({ retries: [...this.state.retries!, { step: step.name, attempt, category: failure.category }] });
      await (this.#services.wait ?? waitFor)(plan.delayMs, signal);
      // The plan may change the command, for example by adding `--no-daemon` after a Gradle crash.
      step = plan.step;
    }
  }
}

/** Classifies an unexpected error. System errors have a `code` and may match a known category, such as a full disk. */
function unexpectedError({ code, message }: NodeJS.ErrnoException): FailedBuild {
  const failure = code ? classifyBuildFailure(message) : null;
  // A message that fits no known category is shown as it stands.
  return failure && failure.category !== "unknown" ? failure : { category: "unknown", summary: message };
}

function classifyStepFailure(step: RecipeStep, excerpt: string, { kind, message }: NonNullable<StepResult["failure"]>) {
  if (kind === "missing") {
    const name = basename(step.command);
    // The project may use a package manager that Velmo doesn't install.
    const { category, summary, toolName, installUrl } = missingTool(name);
    // `missingTool` names only tools that the person has to install, such as pnpm. For others,
    // such as Gradle, the agent is told to ensure the toolchain.
    if (!toolName) return { category: "toolchain", summary: `${name} was not found: ensure its toolchain.` };
    const forPerson = `${toolName} isn’t installed on this computer. Get it from ${installUrl}, reopen Velmo, then try again.`;
    return { category, summary, forPerson };
  }
  const failure = classifyBuildFailure(`${excerpt}\n${message}`);
  if (failure.category !== "unknown") return failure;
  // Comes after the known categories, so that a full disk, for instance, isn't blamed on the
  // project.
  if (step.ownFault) return { category: "build", summary: step.ownFault };
  return { ...failure, forPerson: `“${step.name}” failed. Ask the agent to look into it, then try again.` };
}
