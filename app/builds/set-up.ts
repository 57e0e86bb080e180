/** Gives builds their place in the application: one for each folder, with what they need from outside of it. */
import { realpathSync } from "node:fs";
import { basename, join } from "node:path";
import { app } from "electron";
import { envForPrograms } from "../common/child-environment.ts";
import { folderKey } from "../common/folders.ts";
import { isFile } from "../common/on-disk.ts";
import type { Engine } from "../engine/engine.ts";
import type { Questions } from "../questions/set-up.ts";
import type { WorkspaceService } from "../workspace/set-up.ts";
import { BUILD_TOOLS, createBuildTools } from "./agent-tools.ts";
import type { BuildServices } from "./build-work.ts";
import { ProjectBuild } from "./project-build.ts";
import type { Signing } from "./signing/set-up.ts";
import { createShortFolders } from "./windows/short-folders.ts";

/** The engine waits this long for a call. */
const LONGEST_CALL = 3_600_000;

type Collaborators = {
  engine: Pick<Engine, "lendTools">;
  questions: Pick<Questions, "askOneAtATime">;
  workspace: Pick<WorkspaceService, "store" | "resolveToolDir">;
  signing: Pick<Signing, "uploadKey" | "signed">;
  ensureToolchains: BuildServices["ensureToolchains"];
};

export function setUpBuilds({ engine, questions, workspace, signing, ensureToolchains }: Collaborators) {
  const builds = new Map<string, ProjectBuild>();
  const env = envForPrograms();
  const ownAdb = join(app.getPath("userData"), "android-sdk/platform-tools", process.platform === "win32" ? "adb.exe" : "adb");
  const services: BuildServices = {
    ensureToolchains,
    uploadKey: signing.uploadKey,
    signed: signing.signed,
    env: () => env,
    gradleHome: join(app.getPath("userData"), "toolchains/gradle-home"),
    workFolder: join(app.getPath("userData"), "builds"),
    ...(process.platform === "win32" && { shortFolders: createShortFolders() }),
    // Two versions of adb would end each other's work.
    adb: () => (isFile(ownAdb) ? ownAdb : "adb"),
  };

  function buildFor(dir: string): ProjectBuild {
    // One folder has one build, whichever path leads to it.
    const key = folderKey(realpathSync(dir));
    const existing = builds.get(key);
    if (existing) return existing;
    const build = new ProjectBuild(dir, services);
    build.on("state", ({ status, kind, artifacts = [] }) => {
      if (status !== "succeeded" && status !== "failed") return;
      const files = artifacts.map(({ file }) => basename(file));
      workspace.store.updateProject(dir, { lastBuild: { status, kind, at: Date.now(), files } });
    });
    builds.set(key, build);
    return build;
  }

  engine.lendTools({
    key: "velmo_build",
    label: "build tools",
    timeout: LONGEST_CALL,
    spec: {
      name: "velmo-build",
      title: "Velmo builds",
      version: app.getVersion(),
      tools: BUILD_TOOLS,
      call: createBuildTools({ resolveToolDir: workspace.resolveToolDir, buildFor, ask: questions.askOneAtATime }),
    },
  });

  return {
    areRunning: () => [...builds.values()].some(({ state }) => state.status === "building"),
    /** Ends every build with what it started. */
    stopAll: () => Promise.all([...builds.values()].map((build) => build.stop())),
  };
}
