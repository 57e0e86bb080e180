/** What a window shows of the local code workspace. Plain data only: these types hold in pages and in Node alike. */
import type { RunnerSnapshot } from "./runner-records.ts";

export type WorkspaceSnapshot = {
  /** The folder this window works in, and whether it is still there. */
  folder: { dir: string; name: string; exists: boolean } | null;
  project: WorkspaceProject | null;
  /** The local task open in this window. */
  session: TaskState | null;
  phase: Phase;
  runner: RunnerSnapshot | null;
  git: GitStatus | null;
  /** The Git action running in the folder now. */
  gitBusy: string | null;
  /** Grows whenever a task's change list changes: read the list again. */
  changesRevision: number;
  lastGitOp: GitOutcome | null;
  pending: PendingOperation | null;
  network: { online: boolean; checkedAt: number };
  resume: ResumeOffer | null;
  recent: RecentFolder[];
  previewOpen: boolean;
  device: PreviewDevice;
  /** Only in the answer to `workspace.get()`. */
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
  /** The commands that running the project executes; none for a static site. */
  runs: string[];
  /** For each of them, the project's own scripts that it starts. */
  starts: string[][];
  /** Those that installing its packages starts, whether a run needs that or not. */
  installs: string[];
  /** The person allowed these very commands and scripts for good. */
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
/** How far the current request is: five steps, the one in focus, and the line that says so. */
export type Phase = { steps: PhaseStep[]; current: PhaseId | null; label: string; failed: boolean };

export type GitCounts = Record<"modified" | "added" | "deleted" | "renamed" | "untracked" | "conflicted", number>;
export type GitRepository = {
  ok: true;
  repo: true;
  root: string;
  /** The folder lies inside a repository that is not its own. */
  nested: boolean;
  branch: string | null;
  upstream: string | null;
  ahead: number;
  behind: number;
  counts: GitCounts;
  /** All of them in the answer to `git:refresh`, the first ones in what a window shows. */
  files: { path: string; code: string }[];
  remotes: { name: string; url: string }[];
  lastCommit: string | null;
  /** What somebody began here and hasn't finished. */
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
/** A push that waits for the network, as the person agreed to it. */
export type PendingOperation = {
  action: string;
  dir: string;
  attempts: number;
  at: number;
  branch?: string;
  address?: string;
};

/** A file that looks like a credential. */
export type SecretFile = { file: string; reason: string };
/** How a Git action ended. What is told beside `message` differs from one to the next. */
export type GitAnswer = {
  ok: boolean;
  message?: string;
  /** Of a failure: what kind it is, and Git's own last words. */
  action?: string;
  category?: string;
  detail?: string;
  /** The person answered no. */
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
  /** Where the remote leads already. */
  current?: string;
  upToDate?: boolean;
  ahead?: number;
  /** Where the push landed, when that is at GitHub. */
  github?: GithubPages;
  /** The person goes on by themselves, in their browser. */
  manual?: true;
};
export type GitBranches = { ok: true; current: string | null; branches: string[] };

export type GithubPageName = "repo" | "commit" | "commits" | "branch" | "branches" | "pulls" | "compare";
/** The addresses of a repository's pages at GitHub; some need a branch or a commit. */
export type GithubPages = Partial<Record<GithubPageName, string>> & { repo: string };
export type GithubPagesAnswer =
  { ok: true; remote: string; branch?: string; sha?: string; pages: GithubPages } | { ok: false; message: string };

/** A task whose request broke off with the connection. */
export type ResumeOffer = {
  sessionId: string;
  dir: string | null;
  reason: string;
  auto: boolean;
  sent?: boolean;
  resumed?: boolean;
};

export type RecentFolder = { dir: string; name: string; lastOpened: number; exists: boolean };

/** One chat of the `chats:list` action. */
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
