/** What the project runner of a folder tells the studio and the agent. Plain data only. */

export type PackageManager = "npm" | "pnpm" | "yarn" | "bun";
/** How a dev server is told its port; null: it reads `PORT`. */
export type PortKind = "vite" | "next" | "port" | null;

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
  /** The package manager's name, or `npx`. */
  bin: string;
  args: string[];
  /** The package.json script it runs. */
  script: string | null;
  portKind: PortKind;
  /** It starts several programs side by side, each with a port of its own. */
  several?: true;
  /** Whether the started server shows an edit without a restart. */
  reloadsOnEdit: boolean;
};

/** What a folder holds and how to run it, worked out anew on every call. */
export type DetectedProject = {
  kind: ProjectKind;
  dir: string;
  git?: boolean;
  name?: string;
  /** The folder to serve when it is not `dir` itself. */
  root?: string;
  /** The file to open where there is no index.html. */
  page?: string;
  packageManager?: PackageManager;
  /** The lock file's name, `packageManager` (the package.json field) or `default`. */
  packageManagerSource?: string;
  framework?: string;
  frameworkLabel?: string;
  mobile?: boolean;
  needsInstall?: boolean;
  command?: ProjectCommand | null;
  previewable: boolean;
  /** Set for what is no page at all, such as a browser extension: no failure, there is just nothing to preview. */
  noPreview?: true;
  /** One sentence on why nothing runs. */
  reason?: string;
  scripts?: string[];
};

export type RunStatus = "idle" | "installing" | "starting" | "verifying" | "running" | "failed" | "stopped";
export type RunStage = "detect" | "install" | "start" | "runtime" | "verify";

export type OutputCategory =
  "port" | "database" | "network" | "permission" | "missing-tool" | "missing-module" | "build" | "unknown";
export type RunCategory = OutputCategory | "not-runnable" | "not-found" | "bad-answer" | "page-timeout";

export type DatabaseIssue = "unreachable" | "credentials" | "missing-setting" | "no-database" | "no-table" | "sqlite-file";

/** What a failed command's output says went wrong. */
export type FailureClass = {
  category: OutputCategory;
  summary: string;
  databaseIssue?: DatabaseIssue;
  /** Missing tools: the command as typed, never a path. */
  tool?: string;
  /** Known runtimes and package managers: the name people know and the page to install it from. */
  toolName?: string;
  installUrl?: string;
  systemTool?: boolean;
  /** Velmo can install it, and asks when the person runs the project again. */
  toolchain?: "node";
};

/** Why a run failed: the step, the kind of failure, and the output lines that show it, with secrets masked. */
export type RunFailure = Omit<FailureClass, "category"> & {
  stage: RunStage;
  category: RunCategory;
  excerpt: string;
  /** What the agent is to do about it; people read the summary alone. */
  advice?: string;
  command?: string;
  /** Running the same step again may succeed once the network is back. */
  retryable?: boolean;
  exitCode?: number | null;
  /** The packages are there, whatever their installation ended with: the app may work all the same. */
  startable?: true;
  /** Only the person can do something about it, outside of Velmo; then it runs again. */
  forPerson?: true;
};

/** One thing about a page's layout or content to put right; never a failure by itself. */
export type QualityFinding = { check: string; where: string; detail: string };

export type InteractionFinding = { kind: "rpc" | "error"; text: string };
/** What pressing the page's main button did. */
export type Interaction = {
  ok: boolean;
  skipped: boolean;
  reason?: string;
  unstable?: true;
  label?: string;
  changed?: boolean;
  /** Looks wrong, and may be right. */
  doubt?: string;
  /** What of the press was not checked. */
  unchecked?: string;
  findings: InteractionFinding[];
};

/** Whether the page works, as somebody looking at it would judge. Whatever was heard is in one of its parts. */
export type PageCheck = {
  ok: boolean;
  /** Faults of the app. */
  errors: string[];
  /** What looks wrong and may come of something else, such as an answer that a check doesn't let the page have. */
  doubts?: string[];
  /** What could not be judged, each with its reason. */
  unchecked?: string[];
  warnings?: string[];
  /** Nothing to see: no text, picture, control or media. */
  blank: boolean;
  title?: string;
  quality?: QualityFinding[];
  interaction?: Interaction;
  /** Addresses outside the project could not be reached, and the page needs them. */
  cutOff?: true;
  timedOut?: true;
  /** The button whose press made it hang. */
  hangsOn?: string;
  /** No page check was available. */
  skipped?: true;
};

export type LogStream = "system" | "stdout" | "stderr";
export type RunnerLogEntry = { t: number; stream: LogStream; line: string };

/** One folder's run as it is now. */
export type RunnerState = {
  status: RunStatus;
  dir: string;
  updatedAt: number;
  /** The current step as a headline. */
  phase?: string;
  project?: DetectedProject;
  /** The number of the current start: a new one makes the preview load its page again, even on the same address. */
  run?: number;
  /** The command line as shown, port flags included, or "built-in static server". */
  command?: string;
  port?: number;
  url?: string;
  verification?: PageCheck & { checkedAt: number };
  error?: RunFailure;
  /** A file changed that the running server shows only after a restart. */
  stale?: boolean;
};

/** The state with the last lines of the log. */
export type RunnerSnapshot = RunnerState & { logTail: RunnerLogEntry[] };
