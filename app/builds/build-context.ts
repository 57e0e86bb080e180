import { setTimeout as pause } from "node:timers/promises";
import type { KeyCopies } from "./signing/key-copies.ts";
import type { UploadKey } from "./signing/upload-key.ts";
import type {
  AppIdentity,
  BuildArtifact,
  BuildError,
  BuildRecipe,
  BuildRequest,
  BuildSnapshot,
  BuildTarget,
  PhoneTest,
} from "./types.ts";
import type { ShortFolders } from "./windows/short-build-paths.ts";

/**
 * What a build needs from the rest of the application. `interactive`: the person may be prompted. `signal` is aborted when the build is
 * stopped.
 */
export type BuildServices = {
  ensureToolchains: (
    ids: string[],
    how: { reason: string; interactive: boolean; askAgain: boolean; signal: AbortSignal; task?: string },
  ) => Promise<{ isError?: boolean; text: string; forPerson?: string; unavailable?: true }>;
  /** Returns the project's upload key. Rejects with a message for the person. */
  uploadKey: (
    dir: string,
    how: { appName: string; packages: string[]; env: NodeJS.ProcessEnv; interactive: boolean; signal: AbortSignal },
  ) => Promise<UploadKey>;
  /** Record of the apps signed on this computer, across all projects. */
  signed: Pick<KeyCopies, "signersOf" | "lastBuild" | "noteBuild">;
  /** Environment variables for the build's programs. Called for each build. */
  env: () => NodeJS.ProcessEnv;
  /** Gradle home folder shared by all projects, so that each library is downloaded once. Null uses the person's own. */
  gradleHome: string | null;
  /** Folder outside all projects for temporary files and stashed artifacts, which a packager would otherwise include in the app. */
  workFolder: string;
  /** Resolves when artifacts stashed by interrupted builds were restored. Builds wait for it. */
  resultsBack?: Promise<unknown>;
  /** Only on Windows, where paths have a length limit. */
  shortFolders?: ShortFolders;
  /** Path of `adb` for the agent's emulator phone. If missing, APKs aren't tested. */
  adb?: () => string;
  /** Free disk space for a folder. */
  freeBytes?: (dir: string) => Promise<number>;
  /** Delay before a retry or after an app was launched. Rejects when the signal is aborted. */
  wait?: (ms: number, signal: AbortSignal) => Promise<void>;
};

export const waitFor = (ms: number, signal: AbortSignal): Promise<void> => pause(ms, undefined, { signal });

/** `stage` defaults to the current step, and `forPerson` to the category's message, or the summary. */
export type FailedBuild = Pick<BuildError, "category" | "summary"> & Partial<BuildError>;

/** An expected build failure, with its cause. Other errors are treated as unexpected. */
export class BuildFailure extends Error {
  readonly error: FailedBuild;
  constructor(error: FailedBuild) {
    super(error.summary);
    this.error = error;
  }
}

/** What a running build gives to the code for its kind (Android, game, desktop). */
export type BuildWork = {
  dir: string;
  target: BuildTarget;
  app: AppIdentity;
  request: BuildRequest;
  env: NodeJS.ProcessEnv;
  /** Temporary folder outside the project. Deleted after the build. */
  scratch: string;
  signal: AbortSignal;
  services: BuildServices;
  /** Sets the name of the current step. */
  begin: (step: string) => void;
  /** Adds a warning for the person. `reasons` are shown only to the agent. */
  warn: (text: string, reasons?: string[]) => void;
  log: (line: string) => void;
};

export type PreparedBuild = {
  recipe: Pick<BuildRecipe, "steps">;
  /** Working folder of the steps, if it isn't the project folder. */
  buildDir?: string;
  env: NodeJS.ProcessEnv;
  /** Set only for steps that run Gradle. */
  signingEnv: Record<string, string>;
  secrets: string[];
  /** Folders that the project builds web pages into or packages. Their earlier artifacts are stashed during the build. */
  packedFolders?: string[];
  /** Collects the artifacts after the last step. `isSound` is false if an important check failed. */
  collect: () => Promise<{
    artifacts: BuildArtifact[];
    checks: NonNullable<BuildSnapshot["checks"]>;
    isSound: boolean;
    phoneTest?: PhoneTest | null;
  }>;
};

/** Implementation of one kind of build. */
export type KindOfBuild = {
  /** Error text: what a folder needs for this kind of build. */
  hint: string;
  /** Why toolchains are needed, shown to the person. */
  reason: (appName: string) => string;
  spaceNeeded: (target: BuildTarget, dir: string) => number;
  /** Plan for the approval prompt: `what` completes "Build this app as", `steps` follow the toolchain check. Doesn't change any file. */
  plan: (dir: string, target: BuildTarget, request: BuildRequest) => { what: string; steps: string[] };
  prepare: (work: BuildWork) => Promise<PreparedBuild>;
};
