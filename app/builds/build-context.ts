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

/** What a build needs from outside of its folder. `interactive`: the person may be asked; the signal is the build's stop. */
export type BuildServices = {
  ensureToolchains: (
    ids: string[],
    how: { reason: string; interactive: boolean; askAgain: boolean; signal: AbortSignal; task?: string },
  ) => Promise<{ isError?: boolean; text: string; forPerson?: string }>;
  /** The key that signs the project's Android files; fails with a sentence for the person. */
  uploadKey: (
    dir: string,
    how: { appName: string; packages: string[]; env: NodeJS.ProcessEnv; interactive: boolean; signal: AbortSignal },
  ) => Promise<UploadKey>;
  /** What was signed on this computer, in whichever folder. */
  signed: Pick<KeyCopies, "signersOf" | "lastBuild" | "noteBuild">;
  /** What the project's programs run with, read anew for each build. */
  env: () => NodeJS.ProcessEnv;
  /** One for all projects, so that each library is downloaded once. Without one, the person's own is used. */
  gradleHome: string | null;
  /** Outside of every project: what a project's packager must not find lies there while it works. */
  workFolder: string;
  /** Until what lay there when the application ended is back in its projects. */
  resultsBack?: Promise<unknown>;
  /** On Windows, where paths have a limit. */
  shortFolders?: ShortFolders;
  /** The program that reaches the agent's phone; without one nothing is tried there. */
  adb?: () => string;
  /** On the disk of a folder. */
  freeBytes?: (dir: string) => Promise<number>;
  /** Before a step is run again, or until an app has opened; ends early with the signal. */
  wait?: (ms: number, signal: AbortSignal) => Promise<void>;
};

export const waitFor = (ms: number, signal: AbortSignal): Promise<void> => pause(ms, undefined, { signal });

/** Without a stage, the build's step is meant; without words for people, those of its category, or the summary. */
export type FailedBuild = Pick<BuildError, "category" | "summary"> & Partial<BuildError>;

/** Ends a build, with what is known of the reason. Any other error is one that nobody foresaw. */
export class BuildFailure extends Error {
  readonly error: FailedBuild;
  constructor(error: FailedBuild) {
    super(error.summary);
    this.error = error;
  }
}

/** A build under way, for what only its kind knows. */
export type BuildWork = {
  dir: string;
  target: BuildTarget;
  app: AppIdentity;
  request: BuildRequest;
  env: NodeJS.ProcessEnv;
  /** A place outside of the project, gone with the build. */
  scratch: string;
  signal: AbortSignal;
  services: BuildServices;
  /** Says what is done now. */
  begin: (step: string) => void;
  /** In people's words; the reasons are for the agent alone. */
  warn: (text: string, reasons?: string[]) => void;
  log: (line: string) => void;
};

export type PreparedBuild = {
  recipe: Pick<BuildRecipe, "steps">;
  /** Where the steps run, when that isn't the project's folder. */
  buildDir?: string;
  env: NodeJS.ProcessEnv;
  /** Only for the steps that run Gradle. */
  signingEnv: Record<string, string>;
  secrets: string[];
  /** Folders that the project builds pages into or packs, where earlier results may lie. */
  packedFolders?: string[];
  /** Called after the last step. `isSound` is false when a check failed that counts. */
  collect: () => Promise<{
    artifacts: BuildArtifact[];
    checks: NonNullable<BuildSnapshot["checks"]>;
    isSound: boolean;
    phoneTest?: PhoneTest | null;
  }>;
};

/** How one kind of build differs from the others. */
export type KindOfBuild = {
  /** Why a folder can't be built into it. */
  hint: string;
  /** What toolchains are asked for, for the person. */
  reason: (appName: string) => string;
  spaceNeeded: (target: BuildTarget, dir: string) => number;
  /** What the person agrees to: what it makes, after "Build this app as", and how, once the tools are there. Only reads. */
  plan: (dir: string, target: BuildTarget, request: BuildRequest) => { what: string; steps: string[] };
  prepare: (work: BuildWork) => Promise<PreparedBuild>;
};
