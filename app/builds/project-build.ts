import { EventEmitter } from "node:events";
import { basename, join, resolve } from "node:path";
import { freeBytesAt } from "../common/disk-full.ts";
import { folderKey } from "../common/folders.ts";
import { sha256 } from "../common/sha256.ts";
import { missingTool } from "../local-work/project/failures.ts";
import { noteInstalled } from "../local-work/project/packages.ts";
import { clearPlace, restoreArtifacts, stashArtifacts } from "./artifacts.ts";
import { BuildFailure, type BuildServices, type FailedBuild, type PreparedBuild, waitFor } from "./build-context.ts";
import { classifyBuildFailure, IN_WORDS, MAX_STEP_ATTEMPTS, retryPlan } from "./failures.ts";
import { appIdentity } from "./identity.ts";
import { KINDS, notBuildable } from "./kinds.ts";
import { runStep, type StepResult } from "./step.ts";
import { detectBuildTargets } from "./targets.ts";
import type { BuildArtifact, BuildKind, BuildRequest, BuildSnapshot, BuildState, RecipeStep } from "./types.ts";

/** Java opens folders with other letters than English ones, and what failed is told in the words that `failures.ts` knows. */
const LOCALE = process.platform === "linux" ? { LC_ALL: "C.UTF-8" } : {};
const MAX_LOG_LINES = 3_000;
const EXCERPT_LINES = 40;

type BuildEvents = { state: [BuildSnapshot]; log: [line: string] };

/**
 * Builds the project of one folder into files that people install or ship, the same way every time. Whoever starts it while it runs
 * joins the build under way. No call fails: what went wrong stands in the state.
 */
export class ProjectBuild extends EventEmitter<BuildEvents> {
  readonly dir: string;
  /** Only read by others; `set` changes it. */
  readonly state: BuildState = { status: "idle" };
  /** The last lines, without colours and secrets. */
  readonly logs: { at: number; line: string }[] = [];
  /** All that it made since the application started, by file. */
  readonly made = new Map<string, BuildArtifact>();
  readonly #services: BuildServices;
  /** Outside of the project, for what a packager must not find there. */
  readonly #place: string;
  #stop = new AbortController();
  #running: Promise<BuildSnapshot> | null = null;

  constructor(dir: string, services: BuildServices) {
    super();
    this.dir = resolve(dir);
    this.#services = services;
    this.#place = join(services.workFolder, sha256(folderKey(this.dir)).slice(0, 16));
  }

  /** A copy, for other processes. */
  snapshot(): BuildSnapshot {
    return structuredClone({ ...this.state, dir: this.dir });
  }

  set(patch: Partial<BuildState>) {
    Object.assign(this.state, patch);
    this.emit("state", this.snapshot());
  }

  start(request: BuildRequest = {}): Promise<BuildSnapshot> {
    if (this.#running) return this.#running;
    this.#stop = new AbortController();
    const running = this.#build(request, this.#stop.signal).finally(() => {
      this.#running = null;
    });
    this.#running = running;
    return running;
  }

  /** Ends the build with everything it started. */
  async stop(): Promise<void> {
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
    this.logs.length = 0;
    if (!auto) delete this.state.autoBuild;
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
      // Whatever fails after a stop fails for it.
      if (signal.aborted) return this.#failed({ category: "stopped", summary: "The build was stopped." });
      return this.#failed(error instanceof BuildFailure ? error.error : unforeseen(error));
    });
    await clearPlace(this.#place).catch(() => {});
    for (const artifact of result.artifacts ?? []) this.made.set(artifact.file, artifact);
    this.set({ ...result, finishedAt: Date.now() });
    return this.snapshot();
  }

  #failed(error: FailedBuild): Partial<BuildState> {
    const { step: stage = "build" } = this.state;
    const forPerson = IN_WORDS[error.category] ?? error.summary;
    return { status: "failed", error: { stage, excerpt: "", retryable: false, forPerson, ...error } };
  }

  /** What the state is once the build is through. */
  async #make(kind: BuildKind, request: BuildRequest, signal: AbortSignal): Promise<Partial<BuildState>> {
    const { dir } = this;
    const services = this.#services;
    const { reason, spaceNeeded, prepare } = KINDS[kind];
    const targets = detectBuildTargets(dir);
    const target = targets.find(({ id }) => id === kind);
    if (!target) throw new BuildFailure({ category: "not-buildable", summary: notBuildable(kind, targets) });
    const app = appIdentity(dir);
    this.set({ target, app, buildDir: dir });

    await this.#checkSpace(spaceNeeded(target, dir));
    this.set({ step: "toolchains" });
    const interactive = !request.auto;
    // Who has just approved this build wants its tools too, whatever they said another day.
    const asking = { reason: reason(app.name), interactive, askAgain: interactive, signal };
    const tools = await services.ensureToolchains(target.toolchains, asking);
    this.#log(`[toolchains] ${tools.text.split("\n", 1)[0]}`);
    const { isError, text: summary, forPerson } = tools;
    if (isError) throw new BuildFailure({ category: "toolchain", summary, ...(forPerson && { forPerson }) });
    signal.throwIfAborted();

    await services.resultsBack;
    await restoreArtifacts(dir, this.#place);
    const begin = (step: string) => {
      signal.throwIfAborted();
      this.set({ step });
    };
    const warn = (text: string, reasons: string[] = []) =>
      this.set({ warnings: [...this.state.warnings!, text], reasons: [...this.state.reasons!, ...reasons] });
    const env = { ...services.env(), ...LOCALE };
    const log = (line: string) => this.#log(line);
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
    return { artifacts, checks, phoneTest, ...(isSound ? { status: "succeeded" } : this.#failed(error)), step: "done" };
  }

  async #checkSpace(needed: number) {
    const free = await (this.#services.freeBytes ?? freeBytesAt)(this.dir);
    if (free >= needed) return;
    const [need, left] = [needed, free].map((bytes) => `${(bytes / 1e9).toFixed(1)} GB`);
    throw new BuildFailure({
      stage: "disk space",
      category: "disk",
      summary: `This build needs about ${need} of free disk space and ${left} is free. Ask the user to free some space (or move the project to a disk with room), then build again.`,
      forPerson: `This build needs about ${need} of free disk space, and ${left} is free. Free some space, then try again.`,
    });
  }

  /** Runs a step, and again where the machinery failed and not the project. */
  async #run(first: RecipeStep, { env, signingEnv, secrets }: PreparedBuild, signal: AbortSignal) {
    let step = first;
    for (let attempt = 1; ; attempt++) {
      this.#log(`$ ${[basename(step.command), ...step.args].join(" ")}`);
      const result = await runStep(step, {
        env: step.gradle ? { ...env, ...signingEnv } : env,
        signal,
        secrets,
        onLine: (line) => this.#log(line),
      });
      if (step.installs) noteInstalled(step.cwd, !result.failure && !signal.aborted);
      signal.throwIfAborted();
      if (!result.failure) return;
      const excerpt = result.tail.slice(-EXCERPT_LINES).join("\n");
      const failure = whyItFailed(step, excerpt, result.failure);
      const plan = retryPlan(failure, attempt, step);
      if (!plan) {
        const summary = attempt > 1 ? `${failure.summary} (tried ${attempt} times)` : failure.summary;
        throw new BuildFailure({ ...failure, summary, excerpt });
      }
      const seconds = plan.delayMs / 1_000;
      this.#log(
        `[build] ${step.name} failed: ${failure.summary} Trying again in ${seconds} s (attempt ${attempt + 1} of ${MAX_STEP_ATTEMPTS}).`,
      );
      this.set({ retries: [...this.state.retries!, { step: step.name, attempt, category: failure.category }] });
      await (this.#services.wait ?? waitFor)(plan.delayMs, signal);
      step = plan.step;
    }
  }
}

/** What the system refused has a code, and often a kind of its own, such as a full disk. Other errors are sentences. */
function unforeseen({ code, message }: NodeJS.ErrnoException): FailedBuild {
  const failure = code ? classifyBuildFailure(message) : null;
  return failure && failure.category !== "unknown" ? failure : { category: "unknown", summary: message };
}

function whyItFailed(step: RecipeStep, excerpt: string, { kind, message }: NonNullable<StepResult["failure"]>) {
  if (kind === "timeout") return { category: "timeout", summary: message };
  if (kind === "missing") {
    const name = basename(step.command);
    // The project's own package manager may be one that Velmo doesn't install.
    const { category, summary, toolName, installUrl } = missingTool(name);
    if (!toolName) return { category: "toolchain", summary: `${name} was not found: ensure its toolchain.` };
    const forPerson = `${toolName} isn’t installed on this computer. Get it from ${installUrl}, reopen Velmo, then try again.`;
    return { category, summary, forPerson };
  }
  const failure = classifyBuildFailure(`${excerpt}\n${message}`);
  if (failure.category !== "unknown") return failure;
  if (step.ownFault) return { category: "build", summary: step.ownFault };
  return { ...failure, forPerson: `“${step.name}” failed. Ask the agent to look into it, then try again.` };
}
