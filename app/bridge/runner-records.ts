/** State of the project runner, for the studio and the agent. Plain data only. */

export type PackageManager = "npm" | "pnpm" | "yarn" | "bun";
/** How a dev server gets its port. Null: from the environment variable `PORT`. */
export type PortKind = "vite" | "next" | "port" | "webpack" | null;

export type ProjectKind =
  | "node"
  | "static"
  | "empty"
  | "unknown"
  | "missing"
  | "unreadable"
  | "browser-extension"
  | "safari-extension"
  | "notebook"
  | "desktop-app";

export type ProjectCommand = {
  /** Name of the package manager, or `npx`. */
  bin: string;
  args: string[];
  /** Name of the script in `package.json`. */
  script: string | null;
  portKind: PortKind;
  /** The command starts several programs in parallel, each with its own port. */
  several?: true;
  /** Whether the running server shows edits without a restart. */
  reloadsOnEdit: boolean;
};

/** Type of the project, and how to run it. Detected again on each call. */
export type DetectedProject = {
  kind: ProjectKind;
  dir: string;
  git?: boolean;
  name?: string;
  /** Folder to serve, if it isn't `dir`. */
  root?: string;
  /** Page to open, if there is no `index.html`. */
  page?: string;
  packageManager?: PackageManager;
  /** Name of the lock file, `packageManager` (field in `package.json`) or `default`. */
  packageManagerSource?: string;
  framework?: string;
  frameworkLabel?: string;
  mobile?: boolean;
  needsInstall?: boolean;
  command?: ProjectCommand | null;
  previewable: boolean;
  /** The project has no page by design, such as a browser extension. This isn't an error. */
  noPreview?: true;
  /** Sentence: why nothing can be run. */
  reason?: string;
  scripts?: string[];
};

export type RunStatus = "idle" | "installing" | "starting" | "verifying" | "running" | "failed" | "stopped";
export type RunStage = "detect" | "install" | "start" | "runtime" | "verify";

export type OutputCategory =
  "port" | "database" | "network" | "permission" | "missing-tool" | "missing-module" | "build" | "unknown";
export type RunCategory = OutputCategory | "not-runnable" | "not-found" | "bad-answer" | "page-timeout";

export type DatabaseIssue = "unreachable" | "credentials" | "missing-setting" | "no-database" | "no-table" | "sqlite-file";

/** Cause of a failure, detected from the command's output. */
export type FailureClass = {
  category: OutputCategory;
  summary: string;
  databaseIssue?: DatabaseIssue;
  /** The missing program, without its path. */
  tool?: string;
  /** Display name and download page of known runtimes and package managers. */
  toolName?: string;
  installUrl?: string;
  systemTool?: boolean;
  /** Velmo can install the missing tool, and offers it when the person runs the project again. */
  toolchain?: "node";
};

/** Why a run failed. Secrets in `excerpt` are masked. */
export type RunFailure = Omit<FailureClass, "category"> & {
  stage: RunStage;
  category: RunCategory;
  excerpt: string;
  /** Instructions for the agent. The person sees only `summary`. */
  advice?: string;
  command?: string;
  /** A retry may succeed after the network is back. */
  retryable?: boolean;
  exitCode?: number | null;
  /** The installation reported an error, but the packages are there: starting the app may work. */
  startable?: true;
  /** Only the person can fix this, outside Velmo. Running the project again may then succeed. */
  forPerson?: true;
};

/** A suggestion about the page's layout or content. Never makes the check fail. */
export type QualityFinding = { check: string; where: string; detail: string };

export type InteractionFinding = { kind: "rpc" | "error"; text: string };
/** Result of clicking the page's main button. */
export type Interaction = {
  ok: boolean;
  skipped: boolean;
  reason?: string;
  unstable?: true;
  label?: string;
  changed?: boolean;
  /** Possible problem. */
  doubt?: string;
  /** What couldn't be checked. */
  unchecked?: string;
  findings: InteractionFinding[];
};

/** Result of checking the page in a browser. Each observation is in exactly one of the lists. */
export type PageCheck = {
  ok: boolean;
  /** Errors of the app. */
  errors: string[];
  /** Possible errors that may have another cause, such as a request that the check blocked. */
  doubts?: string[];
  /** What couldn't be checked, with the reasons. */
  unchecked?: string[];
  warnings?: string[];
  /** The page shows no text, image, control or media. */
  blank: boolean;
  title?: string;
  quality?: QualityFinding[];
  interaction?: Interaction;
  /** The page needs external URLs that couldn't be reached. */
  cutOff?: true;
  timedOut?: true;
  /** URL of the page, or of a script without which it is empty, that didn't arrive in time. The page is checked again when it arrives. */
  awaitedScript?: string;
  /** No page check was available. */
  skipped?: true;
};

export type LogStream = "system" | "stdout" | "stderr";
export type RunnerLogEntry = { t: number; stream: LogStream; line: string };

export type RunnerState = {
  status: RunStatus;
  dir: string;
  updatedAt: number;
  /** Name of the current step. */
  phase?: string;
  project?: DetectedProject;
  /** Number of the current run. The preview reloads its page when it changes, even if the URL is the same. */
  run?: number;
  /** Command line with port options, or "built-in static server". */
  command?: string;
  port?: number;
  url?: string;
  verification?: PageCheck & { checkedAt: number };
  error?: RunFailure;
  /** A file has changed, and the server must be restarted to show it. */
  stale?: boolean;
};

/** The runner's state with the last log lines. */
export type RunnerSnapshot = RunnerState & { logTail: RunnerLogEntry[] };
