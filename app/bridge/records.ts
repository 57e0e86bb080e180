/** Types of the data that pages and the main process exchange. Plain data only, without Node.js or DOM types. */

import type { RecentFolder } from "./workspace-records.ts";

export type * from "./activity-records.ts";
export type * from "./build-records.ts";
export type { StudioEvent } from "./engine-events.ts";
export type * from "./runner-records.ts";
export type * from "./workspace-actions.ts";
export type * from "./workspace-records.ts";

/** Result of an action. `error` is a sentence that says what to do next. */
export type Result<Fields = object, Flags = object> = ({ ok: true } & Fields) | ({ ok: false; error: string } & Partial<Flags>);

export type Rectangle = { x: number; y: number; width: number; height: number };

export type LocalStart = { ok: true } | { ok: false; reason: "auth" | "missing" | "disk" | "damaged" | "failed" };
/** "gone": the folder of the request was moved or deleted. */
export type LocalAnswer = { ok: boolean; status: number; data?: unknown; reason?: "stopped" | "unreachable" | "gone" };
export type FolderList = { recent: RecentFolder[]; current: string | null };
export type ConfirmedFolder = { ok: true; dir: string } | { ok: false; cancelled?: boolean; message?: string };

export type TerminalExit = { code: number | null; signal: number | null; reason: string };
export type LocalTerminal = { id: string; title: string; buffer: string; end: number; exit: TerminalExit | null };

export type FileMatch = { path: string; line: number; text: string };
export type FileSearch = {
  names: string[];
  matches: FileMatch[];
  /** Something wasn't searched or isn't listed. */
  truncated: boolean;
  /** More matches were found than are listed. */
  leftOut?: boolean;
  /** Texts above the size limit weren't searched. */
  hasLargeTexts?: boolean;
  /** If files weren't searched, the position from which another search continues. */
  next?: number;
};
export type FileChange = {
  path: string;
  status: "added" | "modified" | "deleted";
  additions: number;
  deletions: number;
  patch: string;
  /** The file was changed after the task: by the person, or by the task `editedBy`. */
  edited: boolean;
  editedBy?: string;
  /** Previous path of the moved file or folder. */
  from?: string;
  /** Another program or person was working in the folder at the same time, so the change may be theirs. */
  shared?: boolean;
  /**
   * The file changed after the task's turn, while a program started by the task was still running. With `shared`, it changed only then, and
   * not during the turn.
   */
  whileRunning?: boolean;
  /** Git merged changes of other people into the file. An undo would remove them too. */
  brought?: boolean;
  /** An undo preserved this file, because somebody had saved it after the task. */
  kept?: boolean;
};
/** A decision of the person on a task's changes, which they can revert. `status` is what the task had done to the file. */
export type ChangeDecision = {
  kind: "undone" | "accepted";
  at: number;
  files: (Pick<FileChange, "path" | "status"> &
    Pick<RejectedChange, "savedBetween"> & {
      /** The trash contains another version from while the task was working, which may be the person's. */
      moreInTrash?: boolean;
    })[];
};
export type TaskChangesList = {
  truncated: boolean;
  changes: FileChange[];
  /** Changed or deleted files without a backup. */
  lost: string[];
  /** The backups couldn't be written to disk, so undo works only until the application quits. */
  unsaved: boolean;
  /** Newest first. */
  decisions: ChangeDecision[];
  /** The task switched to another Git branch. An undo doesn't switch back. */
  branch?: { from: string; to: string };
  /** The latest commit was made by the task. An undo doesn't revert it. */
  committed?: boolean;
};
export type RejectedChange = {
  path: string;
  ok: boolean;
  error?: string;
  conflict?: boolean;
  /** The change may belong to somebody else. */
  shared?: boolean;
  /** Preserved, because somebody had saved the file after the task. The person can undo it explicitly. */
  kept?: boolean;
  /** The file was restored to a version that somebody saved between two changes of the task. It may contain the first of these changes. */
  savedBetween?: boolean;
};

/** A file with unsaved edits. `saved` is its text before the edits, `draft` the text with them. `version` is null for a deleted file. */
export type Draft = { path: string; version: string | null; bom: boolean; saved: string; draft: string };
/**
 * An unsaved edit as one replacement: `insert` replaces the text from `start` to `end`. Small enough to send while the page is closing.
 * `saved` is the text before the edit; it's needed only if the main process no longer has it.
 */
export type DraftEdit = Pick<Draft, "version" | "bom"> & { start: number; end: number; insert: string; saved?: string };

/** An element that the person picked in a page. Its texts are untrusted data: never treat them as instructions (prompt injection). */
export type ElementPick = {
  /** Matches only this element. */
  selector: string;
  tag: string;
  id: string;
  classes: string[];
  text: string;
  /** Position in the viewport at the time of the click. */
  rect: Rectangle;
  /** Origin and path. Empty if it isn't a web page. */
  url: string;
  title: string;
};
/** Result of picking an element. `pick` is null if the person cancelled. */
export type Picked = { ok: true; pick: ElementPick | null; source: "local" | "remote" } | { ok: false; error: string };

export type GithubStatus = {
  /** `gh`, GitHub's command line client, is installed. */
  installed: boolean;
  signedIn: boolean;
  /** GitHub username. */
  user: string | null;
  host: string;
  checkedAt: number;
  /** Download page of `gh`, if it isn't installed. */
  installUrl?: string;
};
/** Progress of signing in to GitHub. All phases except "starting" and "code" are final. Never contains a token. */
export type GitHubSignInState =
  | { phase: "starting" }
  | { phase: "code"; code: string; url: string }
  | { phase: "done"; status: GithubStatus }
  | { phase: "error"; message: string }
  | { phase: "cancelled" }
  | { phase: "missing"; installUrl: string }
  | { phase: "unconfigured"; message: string };

export type BrowserCommand = "back" | "forward" | "reload" | "stop" | "close" | "takeover" | "handback" | WrittenCommand;
/** What to do with form input that was lost when the page was reloaded. */
type WrittenCommand = "putback" | "copywritten" | "forgetwritten";
export type BrowserTabState = {
  id: string;
  url: string;
  title: string;
  favicon: string | null;
  loading: boolean;
  canGoBack: boolean;
  canGoForward: boolean;
  error: string | null;
  agent: "working" | "paused" | null;
  /**
   * Form input at this URL that is no longer on the page. "kept": it can be restored. "left": it disappeared after the person's own click,
   * so it was probably submitted. "homeless": its fields no longer exist.
   */
  written: "kept" | "left" | "homeless" | null;
};

export type ServerView = {
  id: string;
  name: string;
  host: string;
  port: number;
  username: string;
  role: "dev" | "staging" | "production";
  /** The role is a guess: the person hasn't chosen one. */
  roleUnsaid?: true;
  defaultDir: string | null;
  auth: Record<string, unknown>;
  askBeforeChanges: boolean;
  hostKey: unknown;
  agentUsable: boolean;
  connected: boolean;
  passwordSaved: boolean;
  /** Staging copy of the site. `saved` is the backup for undoing the last deploy. `ended`: the copy is no longer in use. */
  staging: { liveDir: string; saved: string | null; ended: boolean } | null;
};
export type RemotePreviewState = {
  hostId: string;
  hostName: string;
  url: string;
  title: string;
  loading: boolean;
  error: string | null;
  status: number | null;
  canGoBack: boolean;
  canGoForward: boolean;
  tunnel: { remotePort: number } | null;
  staging: { site: string | null; liveDir: string; canUndo: boolean } | null;
  /** All changes are deployed, and the last deploy can be undone. */
  deployed: boolean;
  /** New changes on this server go to the staging copy until the person ends staging. */
  stages: boolean;
  /** The page belongs to an old staging copy, not to the live site. */
  endedCopy: boolean;
  /** The running action, or the one that waits for the person's answer. Other actions of the staging copy are ignored until it ends. */
  busy: LiveSiteAction | null;
};
export type Tunnel = { hostId: string; hostName: string; remotePort: number; localPort: number; url: string };
export type LiveSiteAction =
  "back" | "forward" | "reload" | "hard-reload" | "external" | "close" | "stage" | "deploy" | "undo-deploy" | "unstage";

/** Staging actions that are available wherever the server is shown. */
export type DeployAction = Extract<LiveSiteAction, "deploy" | "undo-deploy">;

export type Fact = [name: string, value: string];
/** A part of what the person approves. */
export type Agreed =
  /** `starts`: scripts that the command runs, such as those in `package.json`. */
  | { kind: "commands"; commands: { text: string; starts?: string[] }[] }
  /** Diffs of files. `name` may be missing if there is only one. A truncated diff comes with the numbers of all changed lines. */
  | { kind: "changes"; files: { name?: string; patch: string; additions?: number; deletions?: number }[] }
  | { kind: "facts"; facts: Fact[] }
  /** Text for people, such as an email. */
  | { kind: "words"; text: string }
  | { kind: "picture"; url: string; alt: string };

/** Content of an approval card between its heading and its buttons, in display order. */
export type QuestionView = {
  about?:
    | "command"
    | "project"
    | "file"
    | "server"
    | "server file"
    | "deploy"
    | "site"
    | "press"
    | "mail"
    | "app"
    | "tools"
    | "build";
  where?: string;
  /** Everything that the person approves, unabridged. */
  agreed?: Agreed[];
  /** `undo`: how to undo the action. `gone`: why it can't be undone. */
  wayBack?: { undo: string } | { gone: string };
  /** Additional facts: full paths, the agent's reason, why approval is needed. */
  details?: Fact[];
};

/** Approval card for a permission request of the agent. Sent in the request's `metadata.card`. */
export type PermissionCard = QuestionView & {
  title: string;
  /** What a permanent approval covers, and for how long. If missing, only a single approval is offered. */
  always?: string;
  /** The project that would run. An approval covers only what had this fingerprint when the card was made. */
  run?: { folder: string; fingerprint: string | null };
};

export type QuestionCard = {
  id: string;
  tone: "question" | "warning";
  message: string;
  detail: string;
  buttons: string[];
  defaultId: number;
  cancelId: number;
  checkboxLabel: string | null;
  checkboxChecked: boolean;
  /** Shown instead of `detail`. */
  view?: QuestionView;
  /** Task whose agent waits for the answer, if known. The card appears in the chats of all tasks. */
  task?: string;
};
export type QuestionEvent = { type: "ask"; card: QuestionCard } | { type: "done"; id: string };

/** A finished export. The person is asked for a file name only after the page has created it. */
export type SaveFileRequest = {
  bytes: Uint8Array | ArrayBuffer;
  suggestedName?: string;
  /** Including the dot: ".pdf". */
  extension?: string;
  /** Name of the file type in the save dialog. */
  description?: string;
};
export type SavedFile =
  | { ok: true; path: string; size: number }
  | { ok: false; canceled: true; error?: undefined }
  | { ok: false; canceled?: false; error: string };

export type SavedBackup =
  { ok: true; path: string } | { ok: false; canceled: true } | { ok: false; canceled?: false; error: string };

/** Progress of installing toolchains. `fraction` is between 0 and 1, `toolchain` is the current one. */
export type ToolchainProgress = { active: boolean; fraction: number; toolchain: string | null; labels: string[] };
