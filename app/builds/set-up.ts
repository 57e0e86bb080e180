/** Connects builds to the application: one `ProjectBuild` per folder, the agent's tools, automatic builds, and events for the studio. */
import { realpathSync } from "node:fs";
import { basename, join, sep } from "node:path";
import { app, shell } from "electron";
import { envForPrograms } from "../common/child-environment.ts";
import { isFile } from "../common/file-stats.ts";
import { folderKey, sameFolder } from "../common/folders.ts";
import type { LocalEngine } from "../engine/set-up.ts";
import type { WorkspaceService } from "../local-work/set-up.ts";
import type { Questions } from "../questions/set-up.ts";
import type { Windows } from "../window/main-window.ts";
import { BUILD_TOOLS, createBuildTools } from "./agent-tools.ts";
import { agentAdb } from "./android/agent-phone.ts";
import { APPROVE, approvalQuestion, buildPlan } from "./approval.ts";
import { type OrphanedArtifacts, restoreAllArtifacts } from "./artifacts.ts";
import { createAutoBuild } from "./auto-build.ts";
import type { BuildServices } from "./build-context.ts";
import { quoted } from "./identity.ts";
import { createPhoneInstall } from "./phone-install.ts";
import { ProjectBuild } from "./project-build.ts";
import type { Signing } from "./signing/set-up.ts";
import { createShortFolders } from "./windows/short-build-paths.ts";

/** Interval in ms for sending log lines to pages in batches: Gradle prints thousands of lines. */
const LOG_FLUSH_MS = 250;
/**
 * Upper limit for `linesOf`, which slices from the end: after 1,000 logged lines a page gets the
 * last 200.
 */
const STATUS_LOG_LINES = 200;
const MOBILE_TOOLCHAINS = ["jdk", "android-sdk", "node"];

/**
 * Each `Pick` names just the members that `setUpBuilds` uses, so using another member of a
 * collaborator means adding it here first.
 */
type Collaborators = {
  windows: Pick<Windows, "notifyStudios">;
  engine: Pick<LocalEngine, "lendTools" | "feed" | "client">;
  questions: Pick<Questions, "askOneAtATime">;
  workspace: Pick<WorkspaceService, "store" | "resolveToolDir" | "changes" | "onTurnShown">;
  signing: Pick<Signing, "uploadKey" | "signed">;
  ensureToolchains: BuildServices["ensureToolchains"];
};

const log = (line: string) => console.log(`[velmo] ${line}`);

/**
 * The tools, automatic builds and returned methods all reach builds through the one `builds` map
 * in this closure. Call this once per process: a second call would start with an empty map, and a
 * folder could then get two builds that know nothing of each other.
 */
export function setUpBuilds({ windows, engine, questions, workspace, signing, ensureToolchains }: Collaborators) {
  // Keyed by `folderKey` of the real path. Entries stay after a build ends, which is why
  // `latestIn` and `linesOf` still work for finished builds.
  const builds = new Map<string, ProjectBuild>();
  const env = envForPrograms();
  const ownAdb = agentAdb(app.getPath("userData"));
  const workFolder = join(app.getPath("userData"), "builds");
  // Starts at once and isn't awaited here. The same promise goes to the builds as `resultsBack`,
  // so the restore runs once however many folders are built.
  const resultsBack = restoreAllArtifacts(workFolder, log);
  // Not awaited: builds don't wait for the person to close this message.
  void resultsBack.then((stranded) => Promise.all(stranded.map(reportOrphanedArtifacts))).catch((error) => log(error.message));
  const services: BuildServices = {
    ensureToolchains,
    uploadKey: signing.uploadKey,
    signed: signing.signed,
    // Returns the object made once at setup, so builds don't see environment changes that happen
    // later.
    env: () => env,
    gradleHome: join(app.getPath("userData"), "toolchains/gradle-home"),
    workFolder,
    resultsBack,
    ...(process.platform === "win32" && { shortFolders: createShortFolders() }),
    // Checks the file at each call, so an adb that appears in the app's data folder later is used
    // without a restart. Until then the bare name leaves the search to PATH.
    adb: () => (isFile(ownAdb) ? ownAdb : "adb"),
  };

  async function reportOrphanedArtifacts({ dir, results, wasTold }: OrphanedArtifacts) {
    const { response } = await questions.askOneAtATime({
      type: "info",
      message: `Earlier builds of ${quoted(basename(dir))} are waiting for you`,
      detail: `A build was cut off, and the project is no longer in ${dir}. Move them to it from ${results}`,
      buttons: ["Show the files", "Not now"],
      defaultId: 0,
      cancelId: 1,
      noLink: true,
    });
    // Button 0 is "Show the files". "Not now" and closing the message both give 1 and return
    // before `wasTold`, so only a person who asked for the files counts as told.
    if (response !== 0) return;
    await shell.openPath(results);
    await wasTold();
  }

  // Gets or creates the build of a folder. Nothing is awaited between the lookup and `builds.set`,
  // so two callers can't create two builds for one folder, and listeners are attached once. Throws
  // if the folder doesn't exist, because `realpathSync` does.
  function buildFor(dir: string): ProjectBuild {
    // `realpathSync`: different paths to a folder share one build.
    const key = folderKey(realpathSync(dir));
    const existing = builds.get(key);
    if (existing) return existing;
    // The build keeps the path as its first caller spelled it, not the resolved one. Later callers
    // who come through a symbolic link get this same build, with the first spelling in its events.
    const build = new ProjectBuild(dir, services);
    build.on("state", ({ status, kind, finishedAt, artifacts = [] }) => {
      // Other states are skipped, so `lastBuild` keeps describing the previous finished build
      // while a new one runs.
      if (status !== "succeeded" && status !== "failed") return;
      const files = artifacts.map(({ file }) => basename(file));
      workspace.store.updateProject(dir, { lastBuild: { status, kind, at: finishedAt ?? Date.now(), files } });
    });
    forwardToStudios(build);
    builds.set(key, build);
    return build;
  }

  // Gives `linesOf` access to the pending lines, which live in the closure of `forwardToStudios`.
  const logFlushers = new Map<ProjectBuild, () => void>();
  function forwardToStudios(build: ProjectBuild) {
    let lines: string[] = [];
    // Does nothing when no line waits, so a timer that fires after `linesOf` has already flushed
    // sends no empty message.
    const flush = () => {
      if (lines.length) windows.notifyStudios("build:log", { dir: build.dir, lines });
      lines = [];
    };
    logFlushers.set(build, flush);
    // States go out at once while lines can wait up to 250 ms, so a page may hear that a build
    // ended before it gets the last lines.
    build.on("state", (snapshot) => windows.notifyStudios("build:state", snapshot));
    build.on("log", (line) => {
      // `push` returns the new length, so only the first line of a batch starts a timer: 1,000
      // lines within 250 ms make one timer and one message.
      if (lines.push(line) === 1) setTimeout(flush, LOG_FLUSH_MS);
    });
  }

  const phoneInstall = createPhoneInstall({ onOver: (link) => windows.notifyStudios("build:qr-closed", link) });

  const autoBuild = createAutoBuild({
    feed: engine.feed,
    buildFor,
    // Read from the settings at each call, so switching automatic builds on or off needs no
    // restart.
    isOn: () => workspace.store.settings.autoBuildApk,
    memory: workspace.store,
    workedAfter: (dir) => workspace.changes.workedAfter(dir),
    async approve(task, dir, signal) {
      const plan = buildPlan(dir, {});
      // Without a plan there is nothing to ask, and the build counts as approved.
      if (!plan) return true;
      const { response } = await questions.askOneAtATime({ ...approvalQuestion(plan, { auto: true }), task }, signal);
      // Every answer other than `APPROVE` declines.
      return response === APPROVE;
    },
    askAgent: (task, dir, text) => engine.client.say(task, dir, text, { synthetic: true }),
    onMobileTask(task) {
      if (!workspace.store.settings.autoBuildApk) return;
      // Prompt while the agent is still working, so that the toolchains are ready when the task finishes.
      const reason =
        "To turn your mobile app into an APK you can install on your phone (and an AAB for Google Play). Velmo builds it automatically when the task finishes.";
      // Nobody keeps this controller, so the signal never aborts: stopping the task doesn't
      // withdraw this request.
      const asking = { task, reason, interactive: true, askAgain: false, signal: new AbortController().signal };
      // Not awaited, so the agent's task goes on meanwhile. The second callback logs a failure
      // that would otherwise be an unhandled rejection.
      void ensureToolchains(MOBILE_TOOLCHAINS, asking).then(
        ({ text }) => log(`mobile toolchains: ${text.split("\n", 1)[0]}`),
        (error) => log(`mobile toolchains: ${error.message}`),
      );
    },
    log,
  });
  workspace.onTurnShown(({ task, folder }) => {
    autoBuild.turnEnded(task, folder).catch((error) => log(`[auto-build] ${basename(folder)}: ${error.message}`));
  });

  // The agent's tools get the same `buildFor` as automatic builds and the callers of this module,
  // so they all work on one build per folder.
  engine.lendTools({
    key: "velmo_build",
    label: "build tools",
    spec: {
      title: "Velmo builds",
      tools: BUILD_TOOLS,
      call: createBuildTools({ resolveToolDir: workspace.resolveToolDir, buildFor, confirmBuild: questions.askOneAtATime }),
    },
  });

  return {
    buildFor,
    /** Whether a build object exists for the folder, even if no build has run. */
    isKnown: (dir: string) => [...builds.values()].some((build) => sameFolder(build.dir, dir)),
    /** The most recent build in the folder or its subfolders. */
    latestIn(dir: string): ProjectBuild | undefined {
      // A build that has never started counts as 0, and the filter below drops it.
      const startOf = ({ state }: ProjectBuild) => state.startedAt ?? 0;
      // The separator at the end of both paths stops false prefix matches: for `/work/app`, the
      // folders `/work/app` and `/work/app/android` match, but `/work/app2` doesn't.
      return [...builds.values()]
        .filter((build) => startOf(build) > 0 && `${folderKey(build.dir)}${sep}`.startsWith(`${folderKey(dir)}${sep}`))
        .sort((one, other) => startOf(other) - startOf(one))[0];
    },
    /** Returns the last log lines. Sends pending lines first, so that a page that subscribes now gets no line twice. */
    linesOf(build: ProjectBuild): string[] {
      logFlushers.get(build)?.();
      return build.logs.slice(-STATUS_LOG_LINES).map(({ line }) => line);
    },
    phoneInstall,
    areRunning: () => [...builds.values()].some(({ state }) => state.status === "building"),
    /** Stops all builds and closes the download link for phones. */
    stopAll() {
      // The returned promise waits only for the builds, and rejects if stopping one of them fails.
      phoneInstall.stop();
      return Promise.all([...builds.values()].map((build) => build.stop()));
    },
  };
}

export type Builds = ReturnType<typeof setUpBuilds>;
