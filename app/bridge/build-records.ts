/** Build targets of a folder, and the state of its build. */

export type BuildKind = "android" | "game" | "desktop";

export type BuildTarget = {
  id: BuildKind;
  /** Framework or build system of the project. */
  via: "flutter" | "expo" | "capacitor" | "react-native" | "gradle" | "godot" | "electron";
  label: string;
  /** Ids of the required toolchains in the catalog. */
  toolchains: string[];
  needsNode?: true;
};

export type AppIdentity = { name: string; version: string };

export type BuildArtifact = {
  kind: string;
  file: string;
  bytes: number | null;
  /** From the manifest of an APK. */
  package?: string | null;
  versionName?: string | null;
  versionCode?: string | null;
  label?: string | null;
  minSdk?: string | null;
  targetSdk?: string | null;
};

export type BuildError = {
  /** The step that failed. */
  stage: string;
  category: string;
  /** For the agent. */
  summary: string;
  /** For the person: what happened, and what they can do. */
  forPerson: string;
  /** Output lines that show the error. */
  excerpt: string;
  /** Not caused by the project's code: another attempt may succeed. */
  retryable: boolean;
  /** The build needs a toolchain that doesn't exist for this computer, so every attempt fails. */
  unavailable?: true;
};

/** Result of testing a new APK on the agent's phone. */
export type PhoneTest =
  /** No phone was available. */
  | { ran: false; detail: string }
  | { ran: true; ok: false; step: "install"; detail: string }
  | {
      ran: true;
      /** The app stayed open and didn't crash. */
      ok: boolean;
      inFront: boolean;
      /** Crash log of the app. */
      crash: string | null;
      /** Base64-encoded PNG. */
      screenshot: string | null;
    };

/** State of the automatic builds in the task that made the app. */
export type AutoBuild = {
  attempts: number;
  /** Number of fixes requested from the agent. */
  fixes: number;
  /** The agent is working on a fix. The end of its turn starts another build. */
  awaitingFix: boolean;
  /** No more automatic builds until the person sends a message to the task. */
  gaveUp: boolean;
  reason: string | null;
};

export type BuildState = {
  status: "idle" | "building" | "succeeded" | "failed";
  kind?: BuildKind;
  /** Started automatically: the build must not prompt the person. */
  auto?: boolean;
  step?: string;
  startedAt?: number | null;
  finishedAt?: number | null;
  target?: BuildTarget | null;
  app?: AppIdentity;
  /** Working folder of the build's steps. */
  buildDir?: string;
  artifacts?: BuildArtifact[];
  checks?: { ok: boolean; what: string }[];
  /** For the person: what the build changed or found. */
  warnings?: string[];
  /** For the agent: the reasons for the warnings. */
  reasons?: string[];
  error?: BuildError | null;
  phoneTest?: PhoneTest | null;
  autoBuild?: AutoBuild;
  /** Steps that failed and were retried. */
  retries?: { step: string; attempt: number; category: string }[];
};

export type BuildSnapshot = BuildState & { dir: string };
/** Additional features of this version of the application. */
export type BuildCapabilities = { exportKey: boolean };
