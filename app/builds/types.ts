/** How a folder is built. What it can become and what became of it, pages know too: `bridge/build-records.ts`. */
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
/** Where a game can be played. */
export type GameTarget = "web" | "windows" | "macos" | "linux";

/** One program that a build runs. */
export type RecipeStep = {
  /** Shown while it runs, in the plan before the build, and in what failed. */
  name: string;
  /** A name to look up on the path, or a full path. */
  command: string;
  args: string[];
  cwd: string;
  /** For this step alone, over the build's own. */
  env?: Record<string, string>;
  timeoutMs?: number;
  /** It runs Gradle, by itself or through Flutter: it alone gets the signing key. */
  gradle?: true;
  /** It looks at nothing but the project, so a failure that nothing else explains is the project's: what is said of it then. */
  ownFault?: string;
  /** It installs the project's packages. How that ended is noted, so that one that broke off is done again. */
  installs?: true;
  /** Made executable before. */
  makeExecutable?: string;
};

/** All that one build runs, in order, and where each of its results is left: a file, or a folder that holds it. */
export type BuildRecipe = { steps: RecipeStep[]; outputs: Record<string, string> };

export type BuildRequest = {
  kind?: BuildKind;
  /** Android: in the order in which they are made. */
  formats?: AndroidFormat[];
  /** Games: the web and this computer's system, unless others are named. */
  targets?: GameTarget[];
  /** From scratch. */
  clean?: boolean;
  /** Android: on the agent's own phone, where it runs. */
  testOnPhone?: boolean;
  auto?: boolean;
};
