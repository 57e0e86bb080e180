/** Types of build recipes and requests. Types that pages also use are in `bridge/build-records.ts`. */
import type { BuildKind } from "../bridge/build-records.ts";

export type {
  AppIdentity,
  BuildArtifact,
  BuildError,
  BuildKind,
  BuildSnapshot,
  BuildState,
  BuildTarget,
  PhoneTest,
} from "../bridge/build-records.ts";

export type AndroidFormat = "apk" | "aab";
/** Export platform of a game. */
export type GameTarget = "web" | "windows" | "macos" | "linux";

/** One program that a build runs. */
export type RecipeStep = {
  /** Shown in the plan, during the build and in errors. */
  name: string;
  /** A program name to look up in PATH, or an absolute path. */
  command: string;
  args: string[];
  cwd: string;
  /** Added to the build's environment variables. */
  env?: Record<string, string>;
  /** The step runs Gradle, directly or through Flutter. Only these steps get the signing key. */
  gradle?: true;
  /** Error text if the step fails for an unknown reason. Set it only if such a failure must be the project's fault. */
  ownFault?: string;
  /** The step installs the project's packages. Its result is stored, so that an interrupted installation is repeated. */
  installs?: true;
  /** Called after each attempt, also a failed or stopped one. */
  onEnd?: () => void;
  /** File to make executable before the step. */
  makeExecutable?: string;
};

/** The steps of a build in order, and the path of each output: a file, or the folder that contains it. */
export type BuildRecipe = { steps: RecipeStep[]; outputs: Record<string, string> };

export type BuildRequest = {
  kind?: BuildKind;
  /** Android: formats to build, in this order. */
  formats?: AndroidFormat[];
  /** Games: default is the web and this computer's system. */
  targets?: GameTarget[];
  /** Rebuild from scratch. */
  clean?: boolean;
  /** Android: test the APK on the agent's emulator phone if it's running. */
  testOnPhone?: boolean;
  auto?: boolean;
};
