/*
 * Shows the Git state of the task's folder as a menu button and turns menu choices into Git
 * actions. The status comes from the window's snapshot, so the menu first checks that the window
 * shows the task's folder and otherwise treats the status as unknown. Opening the menu refreshes
 * the status and reads the branches, which are the only Git data kept here. Each choice goes
 * through `runGitAction` or a prompt that leads to it; results return as toasts and as a new
 * snapshot, not as return values.
 */
import { type ReactNode, useState } from "react";
import type { GithubPageName, GitRepository, GitStatus, PendingOperation } from "../../../bridge/records.ts";
import { defaultRemote } from "../../../common/default-remote.ts";
import { pluralize } from "../../../common/pluralize.ts";
import { baseName, samePath } from "../../engine/paths.ts";
import { askForName } from "../../foundation/dialogs.tsx";
import { getBrowserBridge, useMaybeWorkbench } from "../../studio/workbench/workbench.ts";
import {
  ArrowDown,
  ArrowUp,
  ArrowUpRight,
  Button,
  ChevronDown,
  Count,
  FolderPlus,
  GitBranch,
  GitBranchPlus,
  GitCommit,
  Globe,
  Link,
  LogOut,
  Menu,
  MenuItem,
  MenuSeparator,
  Spinner,
} from "../../ui/index.ts";
import { isGithubRemote } from "../github/needs-github.ts";
import { useGithubStatus } from "../github/use-github-status.ts";
import type { LocalWorkspace } from "../use-local-workspace.ts";
import { askAndCommit, type GitPlace, openGithubPage, runGitAction } from "./git-commands.ts";

/**
 * Limits the switch items only. Branches beyond the limit get no item in this menu.
 */
const MAX_BRANCHES = 12;
/**
 * The array order is the order in the menu. The page name is also the key that `openGithubPage`
 * looks up in the answer.
 */
const GITHUB_PAGES: readonly [page: GithubPageName, label: string][] = [
  ["repo", "View repository on GitHub"],
  ["commits", "View commits on GitHub"],
  ["branches", "View branches on GitHub"],
  ["pulls", "View pull requests on GitHub"],
];
/** Git reports "HEAD (no branch)" for a detached HEAD. */
const branchOf = ({ branch }: GitRepository) => (!branch || branch === "HEAD (no branch)" ? "No branch" : branch);

type Props = {
  sessionId: string;
  /** Folder of the task. The menu works only while the window shows the same folder. */
  folder: string;
  /**
   * Only the snapshot and the way to act are needed, so a caller can pass less than a full
   * workspace.
   */
  workspace: Pick<LocalWorkspace, "state" | "act">;
  onFilesChanged: () => void;
};

/** Menu with the Git status of the task's folder and the daily Git actions. */
export function GitMenu({ sessionId, folder, workspace: { state, act }, onFilesChanged }: Props) {
  const [branches, setBranches] = useState<readonly string[]>([]);
  const workbench = useMaybeWorkbench();
  const github = useGithubStatus();
  // Actions run in the window's folder, not in `folder`. Without this check, the menu of one task
  // could show or change the repository of another.
  const isWindows = samePath(state?.folder?.dir, folder);
  const git = isWindows ? (state?.git ?? null) : null;
  const busy = isWindows ? (state?.gitBusy ?? null) : null;
  // Narrows the status to a real repository. Null covers three cases: not read yet, Git failed,
  // and a folder without a repository.
  const repository = git?.ok && git.repo ? git : null;
  // Undefined means no repository or no remote. The items for creating and connecting a repository
  // also check `isRoot`, which rules out the first case.
  const remote = repository ? defaultRemote(repository.remotes)?.url : undefined;
  const onGithub = remote !== undefined && isGithubRemote(remote);
  /** Whether the folder is the root of its repository. In a larger repository, other actions than a push would change other folders, too. */
  const isRoot = repository !== null && !repository.nested;
  const changes = repository?.changes ?? 0;
  // Null hides the page items. A side panel alone isn't enough, because showing a page also needs
  // the browser bridge.
  const openPage = workbench && getBrowserBridge() ? workbench.openPage : null;
  const place: GitPlace = { sessionId, act, onFilesChanged, openPage };

  function opened(isOpen: boolean) {
    if (!isOpen) return;
    // The GitHub status matters only for the sign-out item, so it isn't read for other remotes. A
    // failure leaves that item as it was.
    if (onGithub) void github.refresh().catch(() => {});
    void act({ type: "git:refresh" }).catch(() => {});
    // The old list stays visible until the answer arrives. A refusal or an error empties it, so
    // that no outdated branch is offered.
    act({ type: "git:branches" }).then(
      (answer) => setBranches(answer?.ok && "branches" in answer ? answer.branches : []),
      () => setBranches([]),
    );
  }

  // Builds an item that is disabled while any Git action runs, so two actions can't be started
  // from here at once. The label is also the React key, so labels must differ within a list.
  // Sign-out and the page items don't use this helper and stay enabled while Git is busy.
  const does = (icon: ReactNode, label: string, work: () => unknown, disabled = false) => (
    <MenuItem key={label} icon={icon} disabled={busy !== null || disabled} onSelect={() => void work()}>
      {label}
    </MenuItem>
  );
  // Offered both without a repository and inside a bigger one, where it gives the folder a
  // repository of its own.
  const start = does(<FolderPlus />, "Start a Git repository", () => runGitAction(place, { type: "git:init" }, "Git"));

  // "Git" stands for a status that isn't known yet, "No Git" for a failed status or a folder
  // without a repository.
  const name = git ? (repository ? branchOf(repository) : "No Git") : "Git";
  const label = busy ? `${name} · ${busy}…` : name;
  // What a repository offers depends on two facts. A nested folder with a remote gets only "Push",
  // while a root also gets commit, branches, pull and the remote's address. Commit stays enabled
  // without changes if an operation is under way, because finishing a merge can need a commit with
  // no changed files. The current branch is filtered out before the list is cut, so it doesn't use
  // up a place.
  return (
    <Menu
      align="end"
      className="min-w-[250px]"
      onOpenChange={opened}
      trigger={
        <Button
          variant="quiet"
          className="px-2"
          disabled={!isWindows}
          aria-label={changes ? `${label}, ${pluralize(changes, "change")}` : label}
          title={label}
        >
          {busy ? <Spinner /> : <GitBranch />}
          <span className="hidden max-w-32 truncate @min-[640px]:inline">{label}</span>
          {changes > 0 && <Count>{changes}</Count>}
          <ChevronDown className="text-ink-faint @max-[560px]:hidden" />
        </Button>
      }
    >
      <GitHead git={git} remote={remote} waits={isWindows ? state?.pending : null} />
      <MenuSeparator />
      {git?.ok && !isRoot && start}
      {isRoot && (
        <>
          {does(<GitCommit />, "Commit changes…", () => askAndCommit(place), !changes && !repository.underWay)}
          {does(<GitBranchPlus />, "New branch…", () => askAndBranch(place))}
          {branches
            .filter((branch) => branch !== repository.branch)
            .slice(0, MAX_BRANCHES)
            .map((branch) =>
              does(<GitBranch />, `Switch to ${branch}`, () =>
                runGitAction(place, { type: "git:switch", name: branch }, "Switch"),
              ),
            )}
          <MenuSeparator />
          {remote === undefined && does(<Globe />, "Create a GitHub repository…", () => askAndCreate(place, folder))}
        </>
      )}
      {remote !== undefined && does(<ArrowUp />, "Push", () => runGitAction(place, { type: "git:push" }, "Push"))}
      {remote !== undefined && isRoot && does(<ArrowDown />, "Pull", () => runGitAction(place, { type: "git:pull" }, "Pull"))}
      {onGithub && (
        <>
          <MenuSeparator />
          {github.status?.installed && github.status.signedIn && (
            <MenuItem icon={<LogOut />} onSelect={() => void github.signOut()}>
              Sign out of GitHub (@{github.status.user})
            </MenuItem>
          )}
          {openPage &&
            GITHUB_PAGES.map(([page, words]) => (
              <MenuItem key={page} icon={<span className="size-4 flex-none" />} onSelect={() => void openGithubPage(place, page)}>
                <span className="flex items-center justify-between gap-3">
                  {words}
                  <ArrowUpRight className="text-ink-faint" />
                </span>
              </MenuItem>
            ))}
        </>
      )}
      {isRoot && (
        <>
          <MenuSeparator />
          {does(<Link />, remote === undefined ? "Connect an existing repository…" : "Change the repository URL…", () =>
            askAndConnect(place),
          )}
        </>
      )}
    </Menu>
  );
}

/** Status line at the top of the menu. */
function GitHead({
  git,
  remote,
  waits,
}: {
  git: GitStatus | null;
  remote: string | undefined;
  waits: PendingOperation | null | undefined;
}) {
  // The width limit makes long error messages and remote addresses wrap instead of widening the
  // menu.
  const line = (text: ReactNode) => <div className="max-w-[320px] px-[9px] py-1.5 text-small text-ink-soft">{text}</div>;
  // The order of these checks matters: each one rules out a case, and only a real repository has
  // the counts read below.
  if (!git) return line("Reading Git…");
  if (!git.ok) return line(git.message || "Git is not available.");
  if (!git.repo) return line("This folder is not a Git repository yet.");
  const { changes, ahead, behind, underWay } = git;
  // Zero counts are left out, except that no changes are stated in words. With 0 changes, 2 ahead
  // and 0 behind, the line reads "nothing to commit · 2 to push".
  const standing = [
    ...(underWay ? [`${underWay} not finished`] : []),
    changes ? pluralize(changes, "change") : "nothing to commit",
    ...(ahead ? [`${ahead} to push`] : []),
    ...(behind ? [`${behind} to pull`] : []),
  ];
  return line(
    <>
      <p className="text-base text-ink">
        <strong className="font-semibold">{branchOf(git)}</strong> · {standing.join(" · ")}
      </p>
      <p className="break-words">{remote ?? "No remote repository"}</p>
      {waits && <p>A push of {waits.branch} waits for the connection.</p>}
      {git.nested && <p>Inside a bigger repository.</p>}
    </>,
  );
}

async function askAndBranch(place: GitPlace) {
  const name = await askForName({
    title: "New branch",
    label: "Branch name",
    placeholder: "velmo/hero-section",
    confirmLabel: "Create",
    icon: "rename",
  });
  // A dismissed or empty prompt gives no name, and then nothing runs. The other two prompts below
  // follow the same rule.
  if (name) await runGitAction(place, { type: "git:branch-create", name }, "Branch");
}

async function askAndCreate(place: GitPlace, folder: string) {
  // Suggests the last part of the folder's path, which the person can change.
  const name = await askForName({
    title: "Create a GitHub repository",
    label: "Repository name",
    initial: baseName(folder),
    confirmLabel: "Create",
    icon: "project",
  });
  // The repository is always created as private; the prompt doesn't ask about it.
  if (name) await runGitAction(place, { type: "git:create-github", name, visibility: "private" }, "GitHub");
}

async function askAndConnect(place: GitPlace) {
  const url = await askForName({
    title: "Connect a repository",
    label: "Repository URL",
    placeholder: "https://github.com/you/project.git",
    confirmLabel: "Connect",
    icon: "project",
  });
  // `replace` is set for a first connection too, because the same prompt serves both "Connect" and
  // "Change the repository URL".
  if (url) await runGitAction(place, { type: "git:remote", url, replace: true }, "Remote");
}
