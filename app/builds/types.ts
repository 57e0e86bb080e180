/** What a folder can be built into, how, and what became of it. Plain data only. */

export type BuildKind = "android" | "game" | "desktop";
export type AndroidFormat = "apk" | "aab";
/** Where a game can be played. */
export type GameTarget = "web" | "windows" | "macos" | "linux";

/** One kind of build that a folder supports. */
export type BuildTarget = {
  id: BuildKind;
  /** What the project is made with. */
  via: "flutter" | "expo" | "capacitor" | "react-native" | "gradle" | "godot" | "electron";
  label: string;
  /** What has to be installed, by the catalog's ids. */
  toolchains: string[];
  needsNode?: true;
};

export type AppIdentity = { name: string; version: string };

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
  /** It looks at nothing but the project, so whatever fails in it is the project's. */
  prebuild?: true;
  /** Made executable before. */
  makeExecutable?: string;
  /** Packs a desktop app, which is looked at first. */
  checkDesktopApp?: true;
};

/** All that one build runs, in order, and where each of its results is left: a file, or a folder that holds it. */
export type BuildRecipe = { steps: RecipeStep[]; outputs: Record<string, string> };

export type BuildArtifact = {
  kind: string;
  file: string;
  bytes: number | null;
  /** What an APK's manifest says. */
  package?: string | null;
  versionName?: string | null;
  versionCode?: string | null;
  label?: string | null;
  minSdk?: string | null;
  targetSdk?: string | null;
};

export type BuildError = {
  /** Where the build ended. */
  stage: string;
  category: string;
  summary: string;
  /** The output lines that show it. */
  excerpt: string;
  /** The code is not at fault, and building again can pass. */
  retryable: boolean;
};

/** How a new APK did on the agent's phone. */
export type PhoneTest =
  /** There was no phone to try it on. */
  | { ran: false; detail: string }
  | { ran: true; ok: false; step: "install"; detail: string }
  | {
      ran: true;
      /** It is open, and nothing of it crashed. */
      ok: boolean;
      inFront: boolean;
      /** What the phone noted of the app's own crash. */
      crash: string | null;
      /** A PNG picture in base64. */
      screenshot: string | null;
    };

/** A folder's build, as far as it is. */
export type BuildState = {
  status: "idle" | "building" | "succeeded" | "failed";
  kind?: BuildKind;
  /** Nobody asked for it, so nobody is asked anything. */
  auto?: boolean;
  step?: string;
  startedAt?: number | null;
  finishedAt?: number | null;
  target?: BuildTarget | null;
  app?: AppIdentity;
  /** The folder in which the steps run. */
  buildDir?: string;
  artifacts?: BuildArtifact[];
  checks?: { ok: boolean; what: string }[];
  /** What the build changed or found that people should know. */
  warnings?: string[];
  error?: BuildError | null;
  phoneTest?: PhoneTest | null;
  /** Each run of a step that failed and was followed by another. */
  retries?: { step: string; attempt: number; category: string }[];
};

export type BuildSnapshot = BuildState & { dir: string };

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
