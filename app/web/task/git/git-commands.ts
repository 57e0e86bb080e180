/** Actions of the Git menu: prompts for missing input, runs the action in the window's folder, and shows the result. */
import { useEffect } from "react";
import type { GitAnswer, GithubPageName, GitRepository, WorkspaceAction, WorkspaceSnapshot } from "../../../bridge/records.ts";
import { defaultRemote } from "../../../common/default-remote.ts";
import { pluralize } from "../../../common/pluralize.ts";
import { askForName } from "../../foundation/dialogs.tsx";
import { addToast } from "../../ui/index.ts";
import { isGithubRemote } from "../github/needs-github.ts";
import { GITHUB_NEEDED, type GithubNeeded } from "../github/use-sign-in-assist.ts";
import type { LocalWorkspace } from "../use-local-workspace.ts";

type GitAction = Extract<WorkspaceAction, { type: `git:${string}` }>;

export type GitPlace = {
  /** Id of the task that the folder belongs to. */
  sessionId: string;
  act: LocalWorkspace["act"];
  onFilesChanged: () => void;
  /** Opens a page in the side panel. Null if there is no side panel. */
  openPage: ((url: string) => void) | null;
};

const REASON_LINES = 4;
/** Last lines of Git's output, for unknown errors and for the list of conflicting files. */
const reasonOf = ({ category, detail }: GitAnswer) =>
  (category === "unknown" || category === "conflict") && detail ? detail.split("\n").slice(-REASON_LINES).join("\n") : undefined;

/** Reads the remotes again: they may have been changed in a terminal. */
async function isOnGithub({ act }: GitPlace): Promise<boolean> {
  const status = await act({ type: "git:refresh" }).catch(() => null);
  return status?.ok === true && status.repo && isGithubRemote(defaultRemote(status.remotes)?.url ?? "");
}

/** Runs a Git action and shows its result. Returns whether it succeeded. `label` names the action in messages. */
export async function runGitAction(place: GitPlace, action: GitAction, label: string): Promise<boolean> {
  const answer = (await place.act(action).catch(({ message }: Error) => ({ ok: false, message }))) as GitAnswer | null;
  if (!answer || answer.cancelled) return false;
  const { ok, category } = answer;
  if (action.type === "git:commit" && category === "identity") {
    const identity = await promptForIdentity();
    return identity !== null && runGitAction(place, { ...action, ...identity }, label);
  }
  if (!ok && category === "auth" && (action.type === "git:create-github" || (await isOnGithub(place)))) {
    const detail: GithubNeeded = {
      sessionId: place.sessionId,
      retry: () => void runGitAction(place, action, label),
      fallbackMessage: answer.message || `${label} failed`,
    };
    window.dispatchEvent(new CustomEvent(GITHUB_NEEDED, { detail }));
    return false;
  }
  if (ok && (action.type === "git:switch" || action.type === "git:branch-create" || action.type === "git:pull")) {
    place.onFilesChanged();
  }
  if (answer.github) place.openPage?.(answer.github.commit ?? answer.github.repo);
  const description = ok ? undefined : reasonOf(answer);
  addToast({
    title: answer.message || `${label} ${ok ? "done" : "failed"}`,
    variant: ok ? "success" : "error",
    ...(description && { description }),
  });
  return ok;
}

/** Commit messages of failed commits, by task id. They are offered again at the next attempt. */
const failedCommitMessages = new Map<string, string>();

/** Label of a changed file in the commit dialog. */
function lineOf({ path, code }: GitRepository["files"][number]): string {
  const what = code === "??" || code[0] === "A" ? " (new)" : code.includes("D") ? " (deleted)" : "";
  return `${path}${what}`;
}

export async function askAndCommit(place: GitPlace) {
  // Reads the current files: the commit includes all of them.
  const status = await place.act({ type: "git:refresh" }).catch(() => null);
  const files = status?.ok && status.repo ? status.files : [];
  const message = await askForName({
    title: "Commit changes",
    label: "What changed",
    initial: failedCommitMessages.get(place.sessionId) ?? "",
    placeholder: "Describe the change",
    confirmLabel: "Commit",
    icon: "rename",
    ...(files.length && { about: { title: `Commits ${pluralize(files.length, "file")}`, lines: files.map(lineOf) } }),
  });
  if (!message) return;
  failedCommitMessages.set(place.sessionId, message);
  if (await runGitAction(place, { type: "git:commit", message }, "Commit")) failedCommitMessages.delete(place.sessionId);
}

/** For each folder, the time of the last delayed push whose result was shown. */
const shownPushResults = new Map<string, number>();

/** Shows the result of a push that was delayed until the connection was back. No click started it, so nothing else reports it. */
export function useRetriedPush(workspace: WorkspaceSnapshot | null) {
  useEffect(() => {
    if (workspace) showRetriedPush(workspace);
  }, [workspace]);
}

export function showRetriedPush({ folder, lastGitOp }: Pick<WorkspaceSnapshot, "folder" | "lastGitOp">) {
  if (!folder || !lastGitOp?.retried || shownPushResults.get(folder.dir) === lastGitOp.at) return;
  shownPushResults.set(folder.dir, lastGitOp.at);
  const { ok, message } = lastGitOp;
  if (ok) addToast({ title: message, variant: "success" });
  else addToast({ title: "The push that waited for the connection has failed.", description: message, variant: "error" });
}

/** Prompts for the author of commits, if Git has no name and e-mail address configured on this computer. */
async function promptForIdentity(): Promise<{ name: string; email: string } | null> {
  const title = "Who commits here?";
  const name = await askForName({ title, label: "Your name, as others will read it", confirmLabel: "Next", icon: "rename" });
  if (!name) return null;
  const email = await askForName({ title, label: "Your email address", confirmLabel: "Commit", icon: "rename" });
  return email ? { name, email } : null;
}

export async function openGithubPage({ act, openPage }: GitPlace, page: GithubPageName): Promise<void> {
  const answer = await act({ type: "git:github" }).catch(() => null);
  const url = answer?.ok ? answer.pages[page] : undefined;
  if (url) openPage?.(url);
  else addToast({ title: (!answer?.ok && answer?.message) || "Could not work out the GitHub address.", variant: "error" });
}
