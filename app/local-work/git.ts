/** Git for the folders of windows: status, one action at a time per folder, and retries of pushes that failed without network. */
import { existsSync } from "node:fs";
import type { BaseWindow } from "electron";
import type { ActionName } from "../bridge/workspace-actions.ts";
import type { GitAnswer, GitOutcome, GitStatus, PendingOperation } from "../bridge/workspace-records.ts";
import { defaultRemote } from "../common/default-remote.ts";
import { folderKey, folderName, foldersOverlap } from "../common/folders.ts";
import type { RepositoryState } from "../engine/activity/normalizer.ts";
import type { Turns } from "../engine/events/turns.ts";
import { gitBranches, gitCreateBranch, gitSwitchBranch, ownFilters } from "../git/branches.ts";
import { gitCommit, gitInit, readIdentity } from "../git/commit.ts";
import { gitPull, gitPush, gitSetRemote, type PushPlan, planPush } from "../git/remotes.ts";
import { gitStatus, ownRepository } from "../git/status.ts";
import { createGithubRepo, githubCli, githubRepoName } from "../github/create-repository.ts";
import { GITHUB } from "../github/links.ts";
import { githubPagesFor } from "../github/repository-pages.ts";
import type { Actions } from "./actions.ts";
import type { ChangeTracker } from "./changes/change-tracker.ts";
import { CHOOSE_FOLDER } from "./choose-folder.ts";
import type { Dialogs } from "./folders.ts";
import type { WorkspaceWindows } from "./windows.ts";
import type { WorkspaceStore } from "./workspace-state.ts";

/** Paths that a commit writes. */
const WRITTEN = [".git", ".gitignore"];
const MAX_NAMES = 200;
const MAX_TRIES = 3;
/** Minimum delay in ms between retries of a push if no network outage was detected. */
const PAUSE = 60_000;

type Collaborators = {
  store: WorkspaceStore;
  windows: Pick<WorkspaceWindows, "broadcast" | "taskFolders">;
  turns: Pick<Turns, "working" | "folders">;
  ask: Dialogs["ask"];
  openExternal: (url: string) => Promise<unknown>;
  changes: Pick<ChangeTracker, "byPerson">;
  /** Called when the state of a folder's repository has changed. */
  onRepo: (state: RepositoryState) => void;
};

export function createGit({ store, windows, turns, ask, openExternal, changes, onRepo }: Collaborators) {
  const gitStatuses = new Map<string, GitStatus>();
  const gitOps = new Map<string, string>();
  const lastGitOps = new Map<string, GitOutcome>();
  const lastRepos = new Map<string, string>();
  const reading = new Set<string>();
  /** Running actions except pushes. Quitting waits for them: interrupted, they could leave the person's files half changed. */
  const changing = new Set<Promise<unknown>>();

  async function refreshGit(dir: string | null): Promise<GitStatus | null> {
    if (!dir) return null;
    const key = folderKey(dir);
    const status = await gitStatus(dir);
    gitStatuses.set(key, status);
    if (status.ok && status.repo) report(dir, status);
    windows.broadcast();
    return status;
  }

  function report(dir: string, { branch, remotes, ahead, behind, changes }: Extract<GitStatus, { repo: true }>) {
    const remote = defaultRemote(remotes)?.url ?? null;
    const state = { directory: dir, branch, remote, ahead, behind, changes };
    const text = JSON.stringify(state);
    if (lastRepos.get(folderKey(dir)) === text) return;
    lastRepos.set(folderKey(dir), text);
    onRepo(state);
  }

  /** Refreshes the status in the background. Skipped while a refresh or an action is running, since each action ends with a refresh. */
  function look(dir: string) {
    const key = folderKey(dir);
    if (gitOps.has(key) || reading.has(key)) return;
    reading.add(key);
    void refreshGit(dir).finally(() => reading.delete(key));
  }

  function note(dir: string, action: string, { ok, message = "", category, detail }: GitAnswer): GitOutcome {
    const outcome = { action, ok, message, ...(category && { category }), ...(detail && { detail }), at: Date.now() };
    lastGitOps.set(folderKey(dir), outcome);
    return outcome;
  }

  /** Runs one Git action in the folder. Returns a failed result if another action is running there. */
  async function run(dir: string | null, label: string, work: (dir: string) => Promise<GitAnswer>): Promise<GitAnswer> {
    if (!dir) return CHOOSE_FOLDER;
    const key = folderKey(dir);
    const busy = gitOps.get(key);
    if (busy) return { ok: false, message: `Git is busy (${busy}).` };
    gitOps.set(key, label);
    windows.broadcast();
    let answer: GitAnswer;
    const working = work(dir);
    if (label !== "push") changing.add(working);
    try {
      answer = await working;
    } finally {
      changing.delete(working);
      gitOps.delete(key);
      windows.broadcast();
    }
    store.updateProject(dir, { lastGitOp: note(dir, label, answer) });
    await refreshGit(dir);
    return answer;
  }

  /** Like `run`, but attributes the written files to the person: undoing a task that works there at the same time preserves them. */
  const keep: typeof run = (folder, label, work) => run(folder, label, (dir) => changes.byPerson(dir, WRITTEN, () => work(dir)));

  /** Returns why the folder's files may not change now, or null. A running task would continue with other files than it has read. */
  function whyNotNow(dir: string): string | null {
    const works = turns.working().some((id) => {
      const folder = turns.folders.folderOf(id);
      return folder !== null && foldersOverlap(folder, dir);
    });
    return works ? "A task is working in this folder. Wait until it is done, or stop it first." : null;
  }

  async function switchBranch(window: BaseWindow, dir: string, name: unknown): Promise<GitAnswer> {
    const filters = await ownFilters(dir);
    if (typeof filters !== "string") return filters;
    if (filters && store.project(dir).filtersAllowed !== filters) {
      const answer = await ask(window, {
        type: "warning",
        message: "Let this folder start programs of its own?",
        detail: `Allow it only if you trust where the folder comes from. To switch branches, Git would run:\n\n${filters}`,
        buttons: ["Allow", "Cancel"],
        defaultId: 1,
        cancelId: 1,
        noLink: true,
      });
      if (answer !== 0) return { ok: false, cancelled: true, message: "Switch cancelled." };
      store.updateProject(dir, { filtersAllowed: filters });
      // Race condition: check again, because the person allowed exactly these programs, and the settings may have changed since.
      return switchBranch(window, dir, name);
    }
    const why = whyNotNow(dir);
    return why ? { ok: false, message: why } : gitSwitchBranch(dir, name);
  }

  async function push(window: BaseWindow, dir: string): Promise<GitAnswer> {
    let plan = await planPush(dir);
    for (;;) {
      if (!plan.ok) return plan;
      const { branch, address } = plan;
      const answer = await ask(window, {
        type: "question",
        message: `Push ${branch} to ${address}?`,
        detail: "Your commits will be uploaded to the remote repository.",
        buttons: ["Push", "Cancel"],
        defaultId: 0,
        cancelId: 1,
        noLink: true,
      });
      if (answer !== 0) return { ok: false, cancelled: true, message: "Push cancelled." };
      // The person confirmed this address, so read it again and compare.
      plan = await planPush(dir);
      if (plan.ok && plan.address === address) return pushAgreed(dir, { ...plan, branch });
    }
  }

  async function pushAgreed(dir: string, { branch, remote, address }: PushPlan): Promise<GitAnswer> {
    const pushed = await gitPush(dir, branch, remote);
    if (pushed.ok) {
      store.setPendingPush(dir, null);
      const pages = pushed.upToDate ? null : await githubPagesFor(dir);
      return pages?.ok ? { ...pushed, github: pages.pages } : pushed;
    }
    if (pushed.category !== "network") return pushed;
    const attempts = (store.pendingPush(dir)?.attempts ?? 0) + 1;
    store.setPendingPush(dir, attempts > MAX_TRIES ? null : { attempts, branch, address });
    if (attempts > MAX_TRIES) return pushed;
    return { ...pushed, message: `${pushed.message} It will be retried automatically when the connection is back.` };
  }

  /** Whether another branch is checked out than the one that waits to be pushed, or none. False if the Git status is unknown. */
  function isOnOtherBranch({ dir, branch }: PendingOperation): boolean {
    const status = gitStatuses.get(folderKey(dir));
    return status?.ok === true && !(status.repo && status.branch === branch);
  }

  /**
   * Retries a push, if the branch and the address are still those that the person confirmed. With another address, the push is dropped; with
   * another branch, it waits.
   */
  async function pushAgain(dir: string) {
    const key = folderKey(dir);
    const pending = store.pendingPush(dir);
    if (!pending || gitOps.has(key)) return;
    gitOps.set(key, "push");
    try {
      const plan = await planPush(dir);
      if (plan.ok ? plan.address !== pending.address : plan.category === "no-remote") store.setPendingPush(dir, null);
      if (!plan.ok || plan.branch !== pending.branch || plan.address !== pending.address) return;
      windows.broadcast();
      const pushed = await gitPush(dir, plan.branch, plan.remote);
      const { branch, address } = plan;
      const attempts = pending.attempts + 1;
      const isBroken = pushed.category === "network";
      const waits = isBroken && attempts <= MAX_TRIES;
      store.setPendingPush(dir, waits ? { attempts, branch, address } : null);
      // The window already shows that the push will be retried.
      if (waits) return;
      const end = pushed.ok ? "(retried after reconnect)" : isBroken ? "It is not tried again by itself." : "";
      const message = `${pushed.message} ${end}`.trim();
      const { detail: _forTheLog, ...outcome } = note(dir, "push", { ...pushed, message });
      lastGitOps.set(key, { ...outcome, retried: true });
    } finally {
      gitOps.delete(key);
      look(dir);
    }
  }

  async function createGithub(dir: string, asked: unknown, visibility: unknown): Promise<GitAnswer> {
    const own = await ownRepository(dir, "create-github");
    if (!own.ok) return own;
    const name = githubRepoName(asked || folderName(dir));
    const { installed, authed } = await githubCli();
    if (!installed || !authed) {
      await openExternal(`https://${GITHUB}/new?name=${encodeURIComponent(name)}`);
      const message = "GitHub opened in your browser. Create the repository there (leave it empty), then paste its URL below.";
      return { ok: false, category: installed ? "gh-auth" : "gh-missing", manual: true, message };
    }
    const made = await createGithubRepo(dir, name, { visibility: visibility === "public" ? "public" : "private" });
    return made.ok ? { ok: true, message: `Created ${made.url ?? made.repo} and set it as origin.` } : made;
  }

  const actions = {
    "git:refresh": ({ state }) => refreshGit(state.folder),
    "git:init": ({ state }) =>
      keep(state.folder, "init", async (dir) => {
        const made = await gitInit(dir);
        return made.ok ? { ...made, message: made.already ? "Already a Git repository." : "Git repository created." } : made;
      }),
    "git:commit": ({ state }, { message, name, email }) =>
      keep(state.folder, "commit", async (dir) => {
        const identity = readIdentity(name, email);
        if (email && !identity) return { ok: false, message: "Not committed: Git needs a name and an email address." };
        return gitCommit(dir, message, identity);
      }),
    "git:branches": ({ state }) => (state.folder ? gitBranches(state.folder) : CHOOSE_FOLDER),
    "git:branch-create": ({ state }, { name }) => run(state.folder, "branch", (dir) => gitCreateBranch(dir, name)),
    "git:switch": ({ window, state }, { name }) => run(state.folder, "switch", (dir) => switchBranch(window, dir, name)),
    "git:remote": ({ state }, { url, replace }) =>
      run(state.folder, "remote", async (dir) => {
        const set = await gitSetRemote(dir, url, { replace: Boolean(replace) });
        return set.ok ? { ...set, message: set.already ? "Remote already set." : "Remote configured." } : set;
      }),
    "git:create-github": ({ state }, { name, visibility }) =>
      run(state.folder, "create-github", (dir) => createGithub(dir, name, visibility)),
    "git:github": ({ state }) => (state.folder ? githubPagesFor(state.folder) : CHOOSE_FOLDER),
    "git:push": ({ window, state }) => run(state.folder, "push", (dir) => push(window, dir)),
    "git:pull": ({ state }) =>
      run(state.folder, "pull", async (dir) => {
        const why = whyNotNow(dir);
        return why ? { ok: false, message: why } : gitPull(dir, () => whyNotNow(dir));
      }),
  } satisfies Pick<Actions, Extract<ActionName, `git:${string}`>>;

  return {
    actions,
    look,
    /** Refreshes the status of each folder with an open task. */
    lookAround: () => windows.taskFolders().forEach(look),
    /** Called after each successful network check. `again`: the network was unreachable before. */
    async networkReached(again: boolean) {
      const due = store.pendingPushes.filter(
        (push) =>
          existsSync(push.dir) && (again || (!isOnOtherBranch(push) && (push.attempts === 1 || Date.now() - push.at >= PAUSE))),
      );
      await Promise.all(due.map(({ dir }) => pushAgain(dir)));
    },
    settled: () => Promise.allSettled(changing),
    /** Returns the Git state that a window shows. */
    view(dir: string | null) {
      if (!dir) return { git: null, gitBusy: null, lastGitOp: null, pending: null };
      const key = folderKey(dir);
      return {
        git: shortened(gitStatuses.get(key) ?? null),
        gitBusy: gitOps.get(key) ?? null,
        lastGitOp: lastGitOps.get(key) ?? store.project(dir).lastGitOp ?? null,
        pending: store.pendingPush(dir),
      };
    },
  };
}

/** Truncates the file list: every change sends the snapshot to every window, and nobody reads thousands of names. */
const shortened = (status: GitStatus | null): GitStatus | null =>
  status?.ok && status.repo && status.files.length > MAX_NAMES ? { ...status, files: status.files.slice(0, MAX_NAMES) } : status;

export type WorkspaceGit = ReturnType<typeof createGit>;
