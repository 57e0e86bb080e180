/** The tool `git`. With "ask before changes" on, it is the only way to push, and it checks commits for secrets. */
import { pluralize } from "../../common/pluralize.ts";
import { validBranchName } from "../../git/branches.ts";
import { shellQuote } from "../ssh/shell-quote.ts";
import type { SshSession } from "../ssh/ssh-session.ts";
import type { StagedAccess } from "../staging/staged-access.ts";
import { confirmLooks } from "./command-paths.ts";
import { confirmInside, resolveInWorkspace } from "./remote-files.ts";
import {
  currentBranch,
  defaultBranch,
  git,
  githubCompareUrl,
  isElsewhere,
  NAMES_PROGRAMS,
  namesPrograms,
  originUrl,
  PROTECTED_BRANCH,
  pushAddresses,
  pushRefspec,
  stageAll,
  stageChecked,
} from "./remote-git.ts";
import type { Place } from "./server-access.ts";
import { hasShell, runScript, type ScriptRun } from "./shell-script.ts";
import { clipText, fail, numberArg, type ToolAnswer, type ToolArgs, textArg, UNTRUSTED } from "./tool-answer.ts";

/** Operations that need no approval, unless the repository's settings name programs. */
const UNASKED = /^(?:status|log|diff|branch|commit)$/;

/**
 * Precedes the answer of an operation if the folder has a staging copy, so the agent doesn't
 * expect its staged edits in Git's output.
 */
const OF_LIVE =
  "This is the repository of the live site. What you changed in its staging copy comes into it when the user deploys: commit then.";

/**
 * What each operation receives: the live folder, the open session and the unchecked arguments.
 * Each operation validates the arguments it uses.
 */
type Call = Place & { session: SshSession; args: ToolArgs };

/**
 * Builds the tool from a table of operations. `gitTool` does what they share: it finds the live
 * folder, connects, checks for a shell and asks if the repository's settings name programs. The
 * operations then check their own arguments, ask their own questions and log what they change.
 * `isAllowed` follows “ask before changes”, `mayReplaceFiles` protects live folders, and
 * `isAgreed` asks in any case.
 */
export function createGitTool(access: StagedAccess & { openUrl: (url: string) => void }) {
  const { ask, clean, cleanFound, hasCopyOf, isGuarded, livePlace, openUrl, reach, report } = access;

  /** Returns Git's output, marked as untrusted, below a heading of Velmo's own. */
  function gitResult({ host }: Call, heading: string, { code, text, error }: ScriptRun): ToolAnswer {
    // A null code means that no exit status arrived, so the answer must not suggest that Git has
    // finished. It counts as an error too.
    const how = code === null ? "git did not say how it ended and may still be running: check first" : `git exited ${code}`;
    const ended = code === 0 ? "" : ` (${how})`;
    // Secrets are masked before the text is clipped; a secret cut in half might not be recognised.
    const said = clipText(cleanFound(host, [text, error].filter(Boolean).join("\n").trim())) || "(nothing)";
    return { text: clean(host, `${heading}${ended}:\n${UNTRUSTED}\n${said}`), isError: code !== 0 };
  }

  // `more` is spread last, so a caller can replace the default “rule” with whoever really decided.
  const record = ({ host, cwd }: Call, command: string, decision: string, more: object = {}) =>
    report({ kind: "git", host, cwd, command, decision, decidedBy: "rule", ...more });
  // Matches `isAllowed`, which asks under the same condition. Use it only for operations approved
  // that way.
  const decider = ({ host }: Call) => (host.askBeforeChanges ? "user" : "open");

  /** Asks the person if "ask before changes" is on. */
  async function isAllowed(call: Call, reason: string, command: string, recorded = command): Promise<boolean> {
    return !call.host.askBeforeChanges || isAgreed(call, reason, command, recorded);
  }
  /** Asks the person before files in a live folder are replaced, which visitors may see immediately. */
  const asksToReplace = (call: Call) => isGuarded(call.host) || hasCopyOf(call);
  const mayReplaceFiles = async (call: Call, reason: string, command: string) =>
    !asksToReplace(call) || isAgreed(call, reason, command);
  // The prompt shows `command` and the log gets `recorded`; a push shows `git push -u origin x`
  // but logs `git push origin x`. Only a refusal is logged here. After a yes, logging is up to the
  // caller, which may know the exit code by then.
  async function isAgreed(call: Call, reason: string, command: string, recorded = command): Promise<boolean> {
    const { host, cwd } = call;
    if ((await ask({ kind: "git", host, cwd: cwd ?? "", reason, command })) === "yes") return true;
    record(call, recorded, "refused", { decidedBy: "user" });
    return false;
  }

  async function diff(call: Call): Promise<ToolAnswer> {
    const { host, session, workspace, cwd, args } = call;
    let path = textArg(args.path);
    // With “ask before changes” on, the path is resolved against the folder, and one that leads
    // outside is refused before Git sees it.
    if (path && host.askBeforeChanges && workspace && cwd) {
      const file = resolveInWorkspace(cwd, path);
      if (!file) return fail(`${path} is outside ${cwd}.`);
      path = file;
    }
    // The `--` keeps a path that starts with a dash from being read as an option. For staged
    // changes in src/a.ts this gives --staged, --, src/a.ts.
    const limits = [...(args.staged === true ? ["--staged"] : []), ...(path ? ["--", path] : [])];
    const words = ["diff", ...limits];
    // Same check as for the command in `exec`.
    const at = cwd ?? ".";
    const looks = host.askBeforeChanges
      ? await confirmLooks(session, workspace ?? at, [{ words: ["git", ...words], cwd: at }])
      : null;
    // A failed look isn't final: its reason becomes part of the question, and the person may still
    // allow the diff.
    if (looks?.ok === false) {
      const command = ["git", ...words].join(" ");
      if (!(await isAllowed(call, `Show Velmo Code these changes? ${looks.error}`, command))) {
        return fail("The user did not allow showing these changes. Give a `path` without such files.");
      }
      record(call, command, "allowed", { decidedBy: "user" });
    }
    // Without `--no-color`, the repository's settings could put colour codes into the text.
    return gitResult(call, "git diff", await git(session, cwd, ["diff", "--no-color", ...limits]));
  }

  // Serves both “branch” and “switch”; `-c` in `words` tells them apart. The name is validated
  // first because it becomes an argument of Git.
  async function toBranch(call: Call, words: string[]): Promise<ToolAnswer> {
    const { name } = call.args;
    if (!validBranchName(name)) return fail("Give a branch name: letters, numbers, . _ - /, not starting with - .");
    const command = ["git", ...words, name].join(" ");
    // Switching the branch in a live folder replaces the whole site immediately.
    const isNew = words.includes("-c");
    // A new branch starts at the current commit and leaves the files as they are, so only
    // switching to an existing one may need a question.
    if (!isNew && !(await mayReplaceFiles(call, `Switch the whole folder to branch ${name}?`, command))) {
      return fail("The user did not allow switching to that branch.");
    }
    const run = await git(call.session, call.cwd, [...words, name]);
    // Must mirror the condition above: “user” is logged only if the question was really asked.
    const by = isNew || !asksToReplace(call) ? "rule" : "user";
    record(call, command, "allowed", { decidedBy: by, exitCode: run.code });
    return gitResult(call, command, run);
  }

  async function commit(call: Call): Promise<ToolAnswer> {
    const { host, session, cwd, args } = call;
    const message = textArg(args.message);
    if (!message.trim()) return fail("Give a commit message.");
    // Only the checked variant can refuse because of what the files contain, so only its failures
    // are logged as denied.
    const staged = await (host.askBeforeChanges ? stageChecked : stageAll)(session, cwd);
    if (!staged.ok) {
      if (host.askBeforeChanges) record(call, "git commit", "deny", { reason: staged.error });
      return fail(clean(host, staged.error));
    }
    // Git would exit with an error on an empty commit. Here it is a normal answer.
    if (!staged.files.length) return { text: "Nothing to commit: the working tree is clean." };
    // If the list of files was cut off, its length is only a lower bound, and both the log and the
    // heading say “more than”.
    const more = staged.more ? "more than " : "";
    // The message goes through stdin, so line breaks, quotes or a leading dash need no escaping.
    const made = await git(session, cwd, ["commit", "-q", "-F", "-"], { input: message });
    record(call, `git commit (${more}${staged.files.length} files)`, "allowed", { exitCode: made.code });
    if (made.code !== 0) return gitResult(call, "git commit failed", made);
    return gitResult(
      call,
      `Committed ${more}${pluralize(staged.files.length, "file")}`,
      await git(session, cwd, ["log", "--oneline", "-n", "1", "--stat"]),
    );
  }

  async function push(call: Call): Promise<ToolAnswer> {
    const { host, session, cwd } = call;
    const branch = await currentBranch(session, cwd);
    // This is the case with a detached HEAD, for example.
    if (!branch) return fail('Not on a branch: create one with operation "branch" first.');
    // The name comes from the repository, not from the arguments, so it is checked before it
    // enters a command or a question.
    if (!validBranchName(branch)) {
      return fail(
        `Velmo Code pushes only branches with plain names; “${clean(host, branch)}” is not one. Create a branch with operation "branch".`,
      );
    }
    const short = `git push origin ${branch}`;
    // Refuses without a question: with “ask before changes” on, the person can't approve a push to
    // a protected branch here.
    if (host.askBeforeChanges && PROTECTED_BRANCH.test(branch)) {
      record(call, short, "deny", { reason: "protected branch" });
      return fail(
        `${branch} is a protected branch: Velmo Code never pushes to it. Create a branch of your own, push that, and open a pull request.`,
      );
    }
    const addresses = isGuarded(host) ? await pushAddresses(session, cwd) : [];
    // A repository on the same server may deploy a push through a hook.
    const asks =
      host.askBeforeChanges ||
      addresses.some((address) => !isElsewhere(address, [host.host])) ||
      (isGuarded(host) && (await namesPrograms(session, [cwd])));
    const question = `Push branch ${branch} to ${addresses.join(" and ")}?`;
    // Calls `isAgreed` directly, because `asks` can be true on a host without “ask before
    // changes”, where `isAllowed` would let the push through unasked.
    if (asks && !(await isAgreed(call, question, `git push -u origin ${branch}`, short))) {
      return fail("The user did not allow the push. Do not push another way.");
    }
    // The explicit refspec decides what is pushed; without one, Git would follow the repository's
    // push settings.
    const run = await git(session, cwd, ["push", "-u", "origin", pushRefspec(branch)]);
    record(call, short, "allowed", { decidedBy: asks ? "user" : "open", exitCode: run.code });
    return gitResult(call, short, run);
  }

  async function pull(call: Call): Promise<ToolAnswer> {
    const command = "git pull --ff-only";
    if (!(await mayReplaceFiles(call, "Fetch and fast-forward the current branch from origin?", command))) {
      return fail("The user did not allow the pull.");
    }
    // If the branches have diverged, `--ff-only` makes Git fail instead of creating a merge in the
    // live folder. The agent then gets Git's error.
    const run = await git(call.session, call.cwd, ["pull", "--ff-only"]);
    record(call, command, "allowed", { decidedBy: asksToReplace(call) ? "user" : "open", exitCode: run.code });
    return gitResult(call, command, run);
  }

  // Has two ways: `gh` on the server creates the pull request directly; otherwise GitHub's page
  // opens in the user's browser and the person finishes it there. The approval comes first and
  // covers both.
  async function pullRequest(call: Call): Promise<ToolAnswer> {
    const { host, session, cwd, args } = call;
    const head = await currentBranch(session, cwd);
    if (!head || (host.askBeforeChanges && PROTECTED_BRANCH.test(head))) {
      return fail("Open a pull request from a branch of your own (create and push one first).");
    }
    const title = textArg(args.title);
    if (!title.trim()) return fail("Give the pull request a title.");
    if (args.base && !validBranchName(args.base)) return fail("base must be a branch name.");
    // Without a `base` argument, the repository's default branch is the target.
    const base = textArg(args.base) || (await defaultBranch(session, cwd));
    const ends = `${head} → ${base}`;
    const recorded = `${head} -> ${base}`;
    const question = `Open a pull request from ${head} into ${base}: “${title}”?`;
    if (!(await isAllowed(call, question, `pull request ${ends}`, `pull request ${recorded}`))) {
      return fail("The user did not want a pull request opened now.");
    }
    const body = textArg(args.body);
    // The folder is passed as the script's first argument, so it needs no quoting in the script
    // text. The script ends if the folder can't be entered.
    const there = 'cd -- "$1" || exit 1\n';
    const client = "command -v gh >/dev/null 2>&1 && gh auth status >/dev/null 2>&1 && echo yes";
    // Prints “yes” only if the folder can be entered, `gh` is installed and it is signed in.
    // Anything else leads to the browser.
    if ((await runScript(session, there + client, [cwd ?? "."], { timeoutMs: 30_000 })).text.trim() === "yes") {
      // These words become part of the script text, so each is quoted; a title such as “Fix $HOME”
      // stays literal. The description goes through stdin instead.
      const words = ["--title", title, "--base", base, "--head", head, "--body-file", "-"].map(shellQuote).join(" ");
      // Nobody can answer a prompt of `gh` here; with prompts disabled it fails instead of waiting
      // for the timeout.
      const create = `${there}GH_PROMPT_DISABLED=1 exec gh pr create ${words}`;
      const run = await runScript(session, create, [cwd ?? "."], { timeoutMs: 120_000, input: body });
      record(call, `gh pr create ${recorded}`, "allowed", { decidedBy: decider(call), exitCode: run.code });
      return gitResult(call, "Pull request", run);
    }
    const page = githubCompareUrl(await originUrl(session, cwd), base, head, title);
    if (!page) {
      return fail(
        "gh is not signed in on the server and origin is not a GitHub repository, so Velmo cannot open the pull request. Tell the user the branch name to open it themselves.",
      );
    }
    openUrl(page);
    // Logged without an exit code: the page was opened, but whether the person creates the pull
    // request isn't known.
    record(call, `pull request page ${recorded}`, "allowed", { decidedBy: decider(call) });
    return {
      text: `GitHub’s pull request page for ${ends} is open in the user’s browser, with the title filled in; they create it there. Give them the description you wrote so they can paste it:\n\n${body}`,
    };
  }

  // Makes an operation that only runs Git and shows the result. It neither asks nor logs, so use
  // it only for commands that change nothing.
  const plain = (heading: string, words: (args: ToolArgs) => string[]) => async (call: Call) =>
    gitResult(call, heading, await git(call.session, call.cwd, words(call.args)));
  // A Map finds only the names listed here, whatever the agent sends; a plain object would also
  // answer to inherited names such as “constructor”.
  const operations = new Map<unknown, (call: Call) => Promise<ToolAnswer>>([
    ["status", plain("git status", () => ["status", "--short", "--branch"])],
    ["diff", diff],
    [
      "log",
      plain("git log", ({ count }) => {
        // Git needs a whole number: 12.7 becomes 12. Without a count, 20 commits are shown.
        const most = Math.floor(numberArg(count, 20, [1, 200]));
        return ["log", "--oneline", "--decorate", "-n", String(most)];
      }),
    ],
    ["branch", (call) => toBranch(call, ["switch", "-c"])],
    ["switch", (call) => toBranch(call, ["switch"])],
    ["commit", commit],
    ["push", push],
    ["pull", pull],
    ["pull_request", pullRequest],
  ]);

  return async function gitTool(args: ToolArgs): Promise<ToolAnswer> {
    const operation = operations.get(args.operation);
    if (!operation) return fail(`Unknown git operation ${args.operation}.`);
    // The staging copy isn't a Git repository, so Git runs in the live folder.
    const found = await livePlace(args);
    if (!found.ok) return fail(found.error);
    const { host, workspace, cwd } = found;
    const reached = await reach(host);
    if (!reached.ok) return fail(reached.error);
    const { session } = reached;
    try {
      if (!(await hasShell(session))) {
        return fail(`${host.name} gives this account file access only (SFTP), so git cannot run on it.`);
      }
      // Needed only with “ask before changes” on: the folder must then be confirmed on the server
      // as part of the workspace before Git runs in it.
      const inside = host.askBeforeChanges && workspace && cwd ? await confirmInside(session, workspace, cwd) : null;
      if (inside?.ok === false) return fail(inside.error);
      const call = { ...found, session, args };
      const adds = args.operation === "commit";
      // Even reading operations can start programs that the settings name. The cheap tests come
      // first, so the server is searched only for these operations on a guarded host. The others
      // ask their own questions.
      const asksFirst = UNASKED.test(textArg(args.operation)) && isGuarded(host) && (await namesPrograms(session, [cwd], adds));
      if (asksFirst && !(await isAgreed(call, `Run Git here? ${NAMES_PROGRAMS}`, `git ${args.operation}`))) {
        return fail("The user did not allow Git in this folder.");
      }
      const answer = await operation(call);
      return hasCopyOf(found) ? { ...answer, text: `${OF_LIVE}\n${answer.text}` } : answer;
    } catch (error) {
      // Errors thrown by any operation, such as a lost connection, end up here and become an
      // answer for the agent.
      return fail(`Could not run it on ${host.name}: ${(error as Error).message}`);
    }
  };
}
