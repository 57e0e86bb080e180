/** State of a window: its local folder, task and running project. Plain data only, without Node.js or DOM types. */
import type { RunnerSnapshot } from "./runner-records.ts";

/** State of a window's local folder, not of a cloud workspace. */
export type WorkspaceSnapshot = {
  /** The window's folder. */
  folder: { dir: string; name: string; exists: boolean } | null;
  project: WorkspaceProject | null;
  /** The task that is open in this window. */
  session: TaskState | null;
  phase: Phase;
  runner: RunnerSnapshot | null;
  git: GitStatus | null;
  /** The running Git action. */
  gitBusy: string | null;
  /** Increases when a task's list of changes has changed and must be loaded again. */
  changesRevision: number;
  lastGitOp: GitOutcome | null;
  pending: PendingOperation | null;
  network: { online: boolean; checkedAt: number };
  /** False if the coding engine is frozen, or busy for half a minute. */
  engineResponds: boolean;
  resume: ResumeOffer | null;
  recent: RecentFolder[];
  previewOpen: boolean;
  device: PreviewDevice;
  /** Only in the result of `workspace.get()`. */
  platform?: string;
};

export type PreviewDevice = "desktop" | "tablet" | "mobile";

export type WorkspaceProject = {
  kind: string;
  frameworkLabel?: string;
  packageManager?: string;
  mobile: boolean;
  previewable: boolean;
  reason?: string;
  git: boolean;
  /** Commands that running the project executes. Empty for a static site. */
  runs: string[];
  /** The person has permanently approved exactly these commands and scripts. */
  runAllowed: boolean;
};

export type EngineStatus = "idle" | "busy" | "retry";
export type PlanItem = { content: string; status: string; priority?: string };
export type TaskState = {
  id: string;
  status: EngineStatus;
  retry: { attempt: number; message: string } | null;
  todos: PlanItem[];
  error: string | null;
};

export type PhaseId = "plan" | "build" | "test" | "run" | "ready";
export type PhaseStep = { id: PhaseId; label: string; state: "pending" | "active" | "done" | "failed" };
/** Progress of the current request: five steps, the current one, and its label. */
export type Phase = { steps: PhaseStep[]; current: PhaseId | null; label: string; failed: boolean };

export type GitCounts = Record<"modified" | "added" | "deleted" | "renamed" | "untracked" | "conflicted", number>;
export type GitRepository = {
  ok: true;
  repo: true;
  root: string;
  /** The folder is inside a repository whose root is another folder. */
  nested: boolean;
  branch: string | null;
  upstream: string | null;
  ahead: number;
  behind: number;
  counts: GitCounts;
  /** Complete in the result of `git:refresh`, truncated in the window's state. */
  files: { path: string; code: string }[];
  remotes: { name: string; url: string }[];
  lastCommit: string | null;
  /** A merge or rebase that isn't finished. */
  underWay: "merge" | "rebase" | null;
  changes: number;
  clean: boolean;
};
export type GitStatus =
  GitRepository | { ok: true; repo: false } | { ok: false; category: string; message?: string; detail?: string };
export type GitOutcome = {
  action: string;
  ok: boolean;
  message: string;
  category?: string;
  detail?: string;
  at: number;
  retried?: boolean;
};
/** A push that waits for the network. The person has already approved it. */
export type PendingOperation = {
  action: string;
  dir: string;
  attempts: number;
  at: number;
  branch?: string;
  address?: string;
};

/** A file that seems to contain credentials. */
export type SecretFile = { file: string; reason: string };
/** Result of a Git action. The fields besides `message` depend on the action. */
export type GitAnswer = {
  ok: boolean;
  message?: string;
  /** For failures: the kind of failure, and the last lines of Git's output. */
  action?: string;
  category?: string;
  detail?: string;
  /** The person declined. */
  cancelled?: true;
  noop?: true;
  already?: boolean;
  replaced?: true;
  gitignoreAdded?: string[];
  sha?: string;
  files?: number;
  secrets?: SecretFile[];
  branch?: string;
  remote?: string;
  /** Current URL of the remote. */
  current?: string;
  upToDate?: boolean;
  ahead?: number;
  /** Pages of the pushed commit, if the remote is on GitHub. */
  github?: GithubPages;
  /** The person continues in their browser. */
  manual?: true;
};
export type GitBranches = { ok: true; current: string | null; branches: string[] };

export type GithubPageName = "repo" | "commit" | "commits" | "branch" | "branches" | "pulls" | "compare";
/** URLs of a repository's pages on GitHub. Some need a branch or a commit. */
export type GithubPages = Partial<Record<GithubPageName, string>> & { repo: string };
export type GithubPagesAnswer =
  { ok: true; remote: string; branch?: string; sha?: string; pages: GithubPages } | { ok: false; message: string };

/** A task that was interrupted by a lost connection. */
export type ResumeOffer = {
  sessionId: string;
  dir: string | null;
  reason: string;
  auto: boolean;
  sent?: boolean;
  resumed?: boolean;
};

export type RecentFolder = { dir: string; name: string; lastOpened: number; exists: boolean };

/** An entry of `chats:list`. */
export type ChatRow = {
  id: string;
  title: string;
  directory?: string;
  updated: number;
  pinned: boolean;
  missing: boolean;
  current: boolean;
  status: EngineStatus;
  otherFolder: boolean;
};
