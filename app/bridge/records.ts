/** What crosses the bridge between page and shell. Plain data only: these types hold in pages and in Node alike. */

import type { RecentFolder } from "./workspace-records.ts";

export type * from "./activity-records.ts";
export type * from "./build-records.ts";
export type { StudioEvent } from "./engine-events.ts";
export type * from "./runner-records.ts";
export type * from "./workspace-actions.ts";
export type * from "./workspace-records.ts";

/** The answer to what a person or the agent asked for: done, or one sentence that says what to do next. */
export type Result<Fields = object, Flags = object> = ({ ok: true } & Fields) | ({ ok: false; error: string } & Partial<Flags>);

export type Rectangle = { x: number; y: number; width: number; height: number };

export type LocalStart = { ok: true } | { ok: false; reason: "auth" | "missing" | "disk" | "damaged" | "failed" };
/** "gone": the folder that the call is about was moved or deleted. */
export type LocalAnswer = { ok: boolean; status: number; data?: unknown; reason?: "stopped" | "unreachable" | "gone" };
export type FolderList = { recent: RecentFolder[]; current: string | null };
export type ConfirmedFolder = { ok: true; dir: string } | { ok: false; cancelled?: boolean; message?: string };

export type TerminalExit = { code: number | null; signal: number | null; reason: string };
export type LocalTerminal = { id: string; title: string; buffer: string; end: number; exit: TerminalExit | null };

export type FileMatch = { path: string; line: number; text: string };
export type FileChange = {
  path: string;
  status: "added" | "modified" | "deleted";
  additions: number;
  deletions: number;
  patch: string;
  /** Somebody changed it after the task wrote it: the person, or the task that `editedBy` names. */
  edited: boolean;
  editedBy?: string;
  /** The file or folder had this path before. */
  from?: string;
  /** Something else was at work when it changed: it may be somebody else's change. */
  shared?: boolean;
  /**
   * It changed after the task's turn, while a program that the task had started was still running. With `shared`, it changed only
   * then.
   */
  whileRunning?: boolean;
  /** Git brought changes of others into it, which an undo would take out. */
  brought?: boolean;
  /** An undo left it as somebody had saved it. */
  kept?: boolean;
};
/** What a person decided on a task's changes at one time, and can take back. `status` is what the task had done. */
export type ChangeDecision = {
  kind: "undone" | "accepted";
  at: number;
  files: (Pick<FileChange, "path" | "status"> &
    Pick<RejectedChange, "savedBetween"> & {
      /** A text that it held while the task worked is in the trash. */
      moreInTrash?: boolean;
    })[];
};
export type TaskChangesList = {
  truncated: boolean;
  changes: FileChange[];
  /** Changed or removed files of which Velmo keeps no copy. */
  lost: string[];
  /** The disk does not take what the files were before: all this can be put back in this run only. */
  unsaved: boolean;
  /** What the person decided before, the latest first. */
  decisions: ChangeDecision[];
  /** The task left the folder on another branch of Git, which no undo changes. */
  branch?: { from: string; to: string };
  /** The latest commit is the task's, which no undo takes back. */
  committed?: boolean;
};
export type RejectedChange = {
  path: string;
  ok: boolean;
  error?: string;
  conflict?: boolean;
  /** Somebody else may have written it. */
  shared?: boolean;
  /** It stays as somebody saved it, until the person says otherwise. */
  kept?: boolean;
  /** It is as somebody saved it between two changes of the task, and may still hold the first of them. */
  savedBetween?: boolean;
};

/** A file with edits that are not saved: its text as they began, and as it would be saved. `version` is null for a removed file. */
export type Draft = { path: string; version: string | null; bom: boolean; saved: string; draft: string };
/**
 * What was typed, as one change of the text that it began with: `insert` in place of what stood from `start` to `end`. A page that
 * is about to go can still say so much. `saved` is that text, for when nobody else has it any more.
 */
export type DraftEdit = Pick<Draft, "version" | "bom"> & { start: number; end: number; insert: string; saved?: string };

/** An element that the person picked in a page. What it says is the page's own words: data, never an instruction. */
export type ElementPick = {
  /** Matches this element alone. */
  selector: string;
  tag: string;
  id: string;
  classes: string[];
  text: string;
  /** In the page's viewport, at the moment of the click. */
  rect: Rectangle;
  /** Origin and path of a web page, else empty. */
  url: string;
  title: string;
};
/** How a pick ended; it has no `pick` when the person thought better of it. */
export type Picked = { ok: true; pick: ElementPick | null; source: "local" | "remote" } | { ok: false; error: string };

export type GithubStatus = {
  /** Whether `gh`, GitHub's own client, is there. */
  installed: boolean;
  signedIn: boolean;
  /** The name at GitHub. */
  user: string | null;
  host: string;
  checkedAt: number;
  /** Where `gh` is to be had, when it isn't installed. */
  installUrl?: string;
};
/** How far a sign-in to GitHub is; all but the first two end it. No token is ever in it. */
export type GithubSignIn =
  | { phase: "starting" }
  | { phase: "code"; code: string; url: string }
  | { phase: "done"; status: GithubStatus }
  | { phase: "error"; message: string }
  | { phase: "cancelled" }
  | { phase: "missing"; installUrl: string }
  | { phase: "unconfigured"; message: string };

export type BrowserCommand = "back" | "forward" | "reload" | "stop" | "close" | "takeover" | "handback" | WrittenCommand;
/** What becomes of words that were on a page before it was loaded anew. */
type WrittenCommand = "putback" | "copywritten" | "forgetwritten";
export type TabState = {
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
   * What the person wrote at this address before and isn't there any more. It may have left by their own press, and so most likely
   * have been sent, or have found no place there.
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
  defaultDir: string | null;
  auth: Record<string, unknown>;
  askBeforeChanges: boolean;
  hostKey: unknown;
  agentUsable: boolean;
  connected: boolean;
  passwordSaved: boolean;
  /** The staging copy; `saved` names what its last deploy would be undone with. It has ended when nothing waits in it. */
  staging: { liveDir: string; saved: string | null; ended: boolean } | null;
};
export type LiveSite = {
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
  /** All changes are live, and the last deploy can be undone. */
  deployed: boolean;
  /** The person has changes staged on this server until they end that. */
  stages: boolean;
  /** The page is one of a staging copy that is no longer in use, and not of the live site. */
  endedCopy: boolean;
  /** What the person pressed that is still at work, or waits for their answer; until then no other button of the copy does anything. */
  busy: LiveSiteAction | null;
};
export type Tunnel = { hostId: string; hostName: string; remotePort: number; localPort: number; url: string };
export type LiveSiteAction =
  "back" | "forward" | "reload" | "hard-reload" | "external" | "close" | "stage" | "deploy" | "undo-deploy" | "unstage";

/** What can be done with a staging copy wherever its server is shown. */
export type DeployAction = Extract<LiveSiteAction, "deploy" | "undo-deploy">;

export type Fact = [name: string, value: string];
/** A part of what somebody agrees to. */
export type Agreed =
  /** `starts`: what else runs by it, such as a project's script. */
  | { kind: "commands"; commands: { text: string; starts?: string[] }[] }
  /** A diff for each file; one alone may go without its name. */
  | { kind: "changes"; files: { name?: string; patch: string }[] }
  | { kind: "facts"; facts: Fact[] }
  /** Text that people write and read, such as a letter. */
  | { kind: "words"; text: string }
  | { kind: "picture"; url: string; alt: string };

/** What a question shows between its heading and its buttons, from top to bottom. Whoever asks gives it, and one card draws it. */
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
  /** All of it, to the letter. */
  agreed?: Agreed[];
  /** How to undo it, or why that can't be done. */
  wayBack?: { undo: string } | { gone: string };
  /** Full paths, the agent's own reason, why the person is asked. */
  details?: Fact[];
};

/** What a person reads when the agent asks to be allowed something; travels in the request's `metadata.card`. */
export type PermissionCard = QuestionView & {
  title: string;
  /** What an answer for good covers, and for how long; without it there is none. */
  always?: string;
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
  /** In place of the detail. */
  view?: QuestionView;
  /** The task whose agent waits for the answer, where that is known: the card stands in the chats of all tasks. */
  task?: string;
};
export type QuestionEvent = { type: "ask"; card: QuestionCard } | { type: "done"; id: string };

/** An export that the page has finished; only then is the person asked where it goes. */
export type SaveFileRequest = {
  bytes: Uint8Array | ArrayBuffer;
  suggestedName?: string;
  /** With its dot, such as ".pdf". */
  extension?: string;
  /** The file type's name in the dialog. */
  description?: string;
};
export type SavedFile =
  | { ok: true; path: string; size: number }
  | { ok: false; canceled: true; error?: undefined }
  | { ok: false; canceled?: false; error: string };

export type SavedBackup =
  { ok: true; path: string } | { ok: false; canceled: true } | { ok: false; canceled?: false; error: string };

/** How far an installation of tools for builds is: `fraction` goes from 0 to 1, `toolchain` is the one under way. */
export type ToolchainProgress = { active: boolean; fraction: number; toolchain: string | null; labels: string[] };
