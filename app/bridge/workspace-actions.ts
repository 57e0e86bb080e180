/** Everything that the studio can ask of local work in its window: for each action the fields it takes and what it answers. */
import type { RunnerLogEntry, RunnerSnapshot } from "./runner-records.ts";
import type { ChatRow, GitAnswer, GitBranches, GithubPagesAnswer, GitStatus, PreviewDevice } from "./workspace-records.ts";

type Action<Answer, Fields = object> = { fields: Fields; answer: Answer };
type Done = { ok: true };
type Refused = { ok: false; message?: string };

export type FolderRefusal = Refused & {
  cancelled?: true;
  exists?: boolean;
  readable?: boolean;
  writable?: boolean;
  tooBroad?: boolean;
};
export type OpenedFolder = { ok: true; dir: string } | FolderRefusal;
/** The cloud workspace that a folder was published to. `shared`: of documents to which no page leads, whether the person put them online. */
export type PublishedSite = { workspaceId: string; brimloId: number; url: string | null; shared?: Record<string, boolean> };

export type WorkspaceActions = {
  "folder:pick": Action<OpenedFolder | null>;
  "folder:new": Action<OpenedFolder | null>;
  "folder:open": Action<OpenedFolder, { dir: string }>;
  "folder:forget": Action<Done, { dir: string }>;
  "folder:reveal": Action<Done>;
  /** These five are about the folder `dir`, or without it about the window's, which may change before a site is published. */
  "site:get": Action<{ site: PublishedSite | null }, { dir?: string }>;
  "site:remember": Action<{ ok: boolean }, { dir?: string; site: PublishedSite | null }>;
  /** Whether the folder was changed since the site that is online was built. */
  "site:changed": Action<{ changed: boolean }, { dir?: string }>;
  /**
   * Makes the folder's site and lists its files, and the links, which are no part of it. To the `unlinked` files no page leads: only the
   * person can say whether they are for everybody. What visitors send from those `sending` reaches nobody: the site only shows files.
   * `title` is what its first page calls itself. `detail` says more of why there is no site.
   */
  "site:build": Action<
    | {
        ok: true;
        files: { path: string; bytes: number }[];
        totalBytes: number;
        links: string[];
        unlinked: string[];
        sending: string[];
        title: string;
      }
    | { ok: false; message: string; detail?: string },
    { dir?: string }
  >;
  /** One of the files that the last build of the folder's site listed. */
  "site:read": Action<{ ok: true; base64: string } | Refused, { dir?: string; path: string }>;

  "chats:list": Action<ChatRow[]>;
  "chats:open": Action<{ ok: true; id: string; dir: string } | Refused, { id: string; dir?: string }>;
  "chats:new": Action<{ ok: boolean; dir: string | null }>;
  "chats:pin": Action<Done, { id: string; title?: string; dir?: string }>;
  "chats:unpin": Action<Done, { id: string }>;
  "session:focus": Action<Done, { id: string; dir?: string | null }>;
  "session:blur": Action<Done, { id: string }>;
  /** The task's folder was moved: the person says where it is now. Null when they choose none. */
  "session:move": Action<OpenedFolder | null, { id: string }>;

  resume: Action<Done | Refused>;
  "resume:dismiss": Action<Done>;
  "network:check": Action<boolean>;

  "preview:toggle": Action<Done>;
  "preview:close": Action<Done>;
  "preview:device": Action<Done, { device: PreviewDevice }>;
  /** `plain`: nobody pressed it, so it starts only what has no command to run. */
  "run:start": Action<RunnerSnapshot | Refused, { reinstall?: boolean; plain?: boolean; asInstalled?: boolean }>;
  "run:allow": Action<{ ok: boolean }>;
  "run:stop": Action<RunnerSnapshot | null>;
  "run:check": Action<RunnerSnapshot | null>;
  "run:logs": Action<(RunnerLogEntry & { dir: string | null })[]>;
  "run:open-external": Action<{ ok: true; url: string } | Refused, { dir?: string }>;
  /** `userAction`: only the person can install what is missing, and nothing was sent to the agent. */
  "run:fix": Action<
    { ok: true; sessionId: string; dir: string } | (Refused & { installUrl?: string | undefined; userAction?: true })
  >;

  "git:refresh": Action<GitStatus | null>;
  "git:init": Action<GitAnswer>;
  /** `name` and `email` say who commits, when Git didn't know (`identity`). */
  "git:commit": Action<GitAnswer, { message: string; name?: string; email?: string }>;
  "git:branches": Action<GitBranches | GitAnswer>;
  "git:branch-create": Action<GitAnswer, { name: string }>;
  "git:switch": Action<GitAnswer, { name: string }>;
  "git:remote": Action<GitAnswer, { url: string; replace?: boolean }>;
  "git:create-github": Action<GitAnswer, { name: string; visibility: string }>;
  "git:push": Action<GitAnswer>;
  "git:pull": Action<GitAnswer>;
  "git:github": Action<GithubPagesAnswer | Refused>;
};

export type ActionName = keyof WorkspaceActions;
/** An action as the page sends it. */
export type WorkspaceAction<Name extends ActionName = ActionName> = {
  [Type in Name]: { type: Type } & WorkspaceActions[Type]["fields"];
}[Name];
export type ActionAnswer<Name extends ActionName> = WorkspaceActions[Name]["answer"];
/** An action's fields as they arrive: a page may send anything. */
export type ActionFields<Name extends ActionName> = { [Field in keyof WorkspaceActions[Name]["fields"]]?: unknown };
