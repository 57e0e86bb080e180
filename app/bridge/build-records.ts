/** What a folder can be built into, and what became of it. */

export type BuildKind = "android" | "game" | "desktop";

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
  /** For the agent. */
  summary: string;
  /** What happened and what people can do about it. */
  forPerson: string;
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

/** What became of the builds that nobody asked for, in the task that made the app. */
export type AutoBuild = {
  attempts: number;
  /** How many times the agent was asked to mend the project. */
  fixes: number;
  /** The agent mends it now; the end of its turn builds again. */
  awaitingFix: boolean;
  /** There are no more until the person writes to the task. */
  gaveUp: boolean;
  reason: string | null;
};

/** A folder's build, as far as it is. */
export type BuildState = {
  status: "idle" | "building" | "succeeded" | "failed";
  kind?: BuildKind;
  /** Nobody asked for this build, so it puts no questions to anybody. */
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
  /** What is behind them, for the agent. */
  reasons?: string[];
  error?: BuildError | null;
  phoneTest?: PhoneTest | null;
  autoBuild?: AutoBuild;
  /** Each run of a step that failed and was followed by another. */
  retries?: { step: string; attempt: number; category: string }[];
};

export type BuildSnapshot = BuildState & { dir: string };
/** What the shell can do with builds beside making them. */
export type BuildCapabilities = { exportKey: boolean };
