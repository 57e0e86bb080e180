/** Actions of the studio on the window's local folder: the arguments and the result of each. */
import type { LocalStart } from "./records.ts";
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
/**
 * The cloud workspace to which a folder was published. `shared`: documents that no page links to, and whether the person published them.
 */
export type PublishedSite = { workspaceId: string; brimloId: number; url: string | null; shared?: Record<string, boolean> };

export type WorkspaceActions = {
  "folder:pick": Action<OpenedFolder | null>;
  "folder:new": Action<OpenedFolder | null>;
  "folder:open": Action<OpenedFolder, { dir: string }>;
  "folder:forget": Action<Done, { dir: string }>;
  "folder:reveal": Action<Done>;
  /** The `site:` actions use the folder `dir`, or the window's folder without it. That one may change before a site is published. */
  /** `uncertain`: the folder was replaced since, maybe by another project. Ask the person before its site is updated. */
  "site:get": Action<{ site: PublishedSite | null; uncertain?: boolean }, { dir?: string }>;
  "site:remember": Action<{ ok: boolean }, { dir?: string; site: PublishedSite | null }>;
  /** Whether the folder has changed since the published site was built. */
  "site:changed": Action<{ changed: boolean }, { dir?: string }>;
  /**
   * Builds the folder's site and lists its files. `links` are symbolic links, which aren't included. `unlinked` are files that no page
   * links to: the person must decide whether to publish them. `sending` are pages with forms that won't work, because the site is static.
   * `title` is the title of the first page. `detail` explains a failure.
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
  /** Reads a file that the last `site:build` listed. */
  "site:read": Action<{ ok: true; base64: string } | Refused, { dir?: string; path: string }>;

  "chats:list": Action<ChatRow[]>;
  "chats:open": Action<{ ok: true; id: string; dir: string } | Refused, { id: string; dir?: string }>;
  "chats:new": Action<{ ok: boolean; dir: string | null }>;
  "chats:pin": Action<Done, { id: string; title?: string; dir?: string }>;
  "chats:unpin": Action<Done, { id: string }>;
  /** Replaces a coding engine that doesn't respond. This interrupts all tasks. */
  "engine:restart": Action<LocalStart>;
  "session:focus": Action<Done, { id: string; dir?: string | null }>;
  "session:blur": Action<Done, { id: string }>;
  /** The task's folder was moved: prompts the person for the new location. Null if they cancelled. */
  "session:move": Action<OpenedFolder | null, { id: string }>;

  resume: Action<Done | Refused>;
  "resume:dismiss": Action<Done>;
  "network:check": Action<boolean>;

  "preview:toggle": Action<Done>;
  "preview:close": Action<Done>;
  "preview:device": Action<Done, { device: PreviewDevice }>;
  /** `plain`: an automatic start, which only serves projects that run no command. */
  "run:start": Action<RunnerSnapshot | Refused, { reinstall?: boolean; plain?: boolean; asInstalled?: boolean }>;
  /** Permanently allows the agent to run the project. `fingerprint`: of the commands and scripts that the person has seen. */
  "run:allow": Action<{ ok: boolean }, { fingerprint?: string | null }>;
  "run:stop": Action<RunnerSnapshot | null>;
  "run:check": Action<RunnerSnapshot | null>;
  "run:logs": Action<(RunnerLogEntry & { dir: string | null })[]>;
  "run:open-external": Action<{ ok: true; url: string } | Refused, { dir?: string }>;
  /** `userAction`: only the person can install the missing program. The agent wasn't asked to fix it. */
  "run:fix": Action<
    { ok: true; sessionId: string; dir: string } | (Refused & { installUrl?: string | undefined; userAction?: true })
  >;

  "git:refresh": Action<GitStatus | null>;
  "git:init": Action<GitAnswer>;
  /** `name` and `email` of the author, needed if Git has none configured (category `identity`). */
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
/** An action as sent by the page. */
export type WorkspaceAction<Name extends ActionName = ActionName> = {
  [Type in Name]: { type: Type } & WorkspaceActions[Type]["fields"];
}[Name];
export type ActionAnswer<Name extends ActionName> = WorkspaceActions[Name]["answer"];
/** The arguments as received. The values come from a page and must be validated. */
export type ActionFields<Name extends ActionName> = { [Field in keyof WorkspaceActions[Name]["fields"]]?: unknown };
