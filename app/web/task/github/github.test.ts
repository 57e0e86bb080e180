/*
 * Checks which texts, commands and errors count as needing GitHub, and then plays whole sign-ins
 * against a fake bridge. `openTask` connects the assistant to that bridge and, like a task page,
 * calls `settle` after every change of the card. The tests drive it with turns, commands and
 * messages, and look at the card's phase and at what was sent to the agent. The order of the steps
 * is the subject of most sign-in tests: a retry needs both the approval and the end of the turn.
 */
import { expect, test, vi } from "vitest";
import type { ActivityEntry, GitHubSignInState, GithubStatus } from "../../../bridge/records.ts";
import type { GithubBridge } from "./github-bridge.ts";
import { isGitHubCommand, isGithubRemote, looksLikeGitHubAuthFailure, wantsGitHub } from "./needs-github.ts";
import { createSignInAssist } from "./sign-in-assist.ts";

// "always" and "never" hold for any repository; "there" holds only if the repository is on GitHub.
// Near misses are included on purpose: "pushed" isn't the word "push", and a full stop between
// "Sign in" and "GitHub" separates the two.
test.each([
  ["connect my github", "always"],
  ["Log in to Git Hub", "always"],
  ["open a PR", "always"],
  ["Open a PR", "never"],
  ["what does pr mean", "never"],
  ["make a pull-request", "always"],
  ["create a new repo on github", "always"],
  ["create a new repo", "never"],
  ["push the changes", "there"],
  ["push the button further down", "there"],
  ["pushed pixels", "never"],
  ["Sign in. GitHub is nice", "never"],
  ["clone git@github.com:ada/tea.git", "always"],
])("“%s” needs GitHub %s", (text, when) => {
  // Asks first without and then with a repository on GitHub, so "there" must give [false, true].
  const answers = [false, true].map((repoOnGitHub) => wantsGitHub(text, { repoOnGitHub }));
  expect(answers).toEqual([when === "always", when !== "never"]);
});

// `mygh` must not count as `gh`, and a quoted folder after `-C` may contain a space. A clone names
// its own address, so cloning from example.com is "never" even inside a repository on GitHub.
test.each([
  ["gh pr list", "always"],
  ["cd app && gh pr create --fill", "always"],
  ["mygh pr list", "never"],
  ["git -C app push", "there"],
  ["git -C 'my app' push", "there"],
  ["git clone https://GitHub.com/ada/tea", "always"],
  ["git clone https://example.com/tea", "never"],
  ["git status", "never"],
])("the command “%s” talks to GitHub %s", (command, when) => {
  const answers = [false, true].map((repoOnGitHub) => isGitHubCommand(command, { repoOnGitHub }));
  expect(answers).toEqual([when === "always", when !== "never"]);
});

test("GitHub remotes and authentication errors are recognized", () => {
  // The last two only resemble GitHub: one continues the host name after "github.com", the other
  // puts letters directly before it.
  const remotes = ["https://github.com/a/b", "git@github.com:a/b", "https://github.com.example/a", "https://mygithub.com/a/b"];
  expect(remotes.map(isGithubRemote)).toEqual([true, true, false, false]);
  // The last line is an ordinary refused push. It must not count, or a sign-in would be offered
  // for a problem that it can't solve.
  const refusals = [
    "fatal: could not read Username for 'https://github.com': terminal prompts disabled",
    "You are not logged into any GitHub hosts.",
    "git@github.com: Permission denied (publickey).",
    "error: failed to push some refs",
  ];
  expect(refusals.map(looksLikeGitHubAuthFailure)).toEqual([true, true, true, false]);
});

const ADA: GithubStatus = { installed: true, signedIn: true, user: "ada", host: "github.com", checkedAt: 0 };
const CODE: GitHubSignInState = { phase: "code", code: "TEAP-0T42", url: "https://github.com/login/device" };

/** A task page with a shell that isn't signed in to GitHub yet. */
function openTask({ output = "fatal: terminal prompts disabled" } = {}) {
  // Shared by `ensure` and `status`, and changed only by `approve`, so both calls agree about the
  // sign-in.
  let signedIn = false;
  const listeners = new Set<(state: GitHubSignInState) => void>();
  // Sends an event to all current listeners, as the bridge does during a sign-in.
  const news = (state: GitHubSignInState) => listeners.forEach((listener) => void listener(state));
  const ensure = vi.fn(async () => {
    if (signedIn) return { ready: true, status: ADA };
    // The sign-in event can arrive before the response of this call.
    news(CODE);
    // Carries the older phase on purpose. The card must show the code from the event, not go back
    // to "starting".
    return { ready: false, status: ADA, state: { phase: "starting" } };
  });
  const github = {
    ensure,
    status: async () => ({ ...ADA, signedIn }),
    cancel: vi.fn(async () => ({ ok: true })),
    onSignIn(listener: typeof news) {
      listeners.add(listener);
      return () => listeners.delete(listener);
    },
  } as unknown as GithubBridge;
  // Every command gets the same output, so a test chooses between an authentication error and
  // another error for the whole task.
  const assist = createSignInAssist({ github, outputOf: async () => output });
  // `told` collects the messages for the person when a sign-in can't help, `said` the messages to
  // the agent.
  const told: string[] = [];
  const said: string[] = [];
  const place = { repoOnGitHub: true, onFallback: (message: string) => void told.push(message) };
  // Kept between calls, so a test names only what changes. `stopped` therefore stays true until a
  // test resets it.
  const state = { busy: false, stopped: false };
  const settle = (change: Partial<typeof state> = {}) =>
    assist.settle(Object.assign(state, change), (text) => void said.push(text));
  // Lets an approval outside a turn trigger the retry at once: the new card phase calls `settle`
  // with the current state.
  assist.subscribe(() => settle());
  return {
    assist,
    ensure,
    told,
    said,
    settle,
    place,
    // `more` comes last and so replaces the null exit code, which stands for a command that is
    // still running.
    command: (id: string, command: string, more: object) =>
      assist.heard({ id, kind: "command", command, exit: null, ...more } as ActivityEntry, place),
    phase: () => assist.card()?.phase,
    approve() {
      // Must come before the event: a retry that the event triggers could call `ensure` again and
      // has to find the person signed in.
      signedIn = true;
      news({ phase: "done", status: ADA });
    },
  };
}

test("after a GitHub authentication error, the agent is asked once to retry when its turn is over", async () => {
  const task = openTask();
  task.settle({ busy: true });
  // A running `git` command shows nothing, since it may succeed with credentials of its own.
  await task.command("1", "git push", { status: "running" });
  expect(task.phase()).toBeUndefined();
  await task.command("1", "git push", { status: "completed", exit: 128 });
  // Repeats the same entry, which is ignored by its id. The next command is a new failure in the
  // same turn, but still leads to a single retry message.
  await task.command("1", "git push", { status: "completed", exit: 128 });
  await task.command("2", "git fetch", { status: "completed", exit: 128 });
  expect(task.phase()).toBe("code");
  task.approve();
  expect(task.said).toEqual([]);
  // The end of this turn sends the retry. The end of the next one closes the card and must not
  // send it again.
  task.settle({ busy: false });
  task.settle({ busy: true });
  task.settle({ busy: false });
  expect(task.said).toEqual(["GitHub is connected now. Please retry the GitHub step that just failed."]);
  expect(task.phase()).toBeUndefined();

  // The person is signed in by now, so another refusal can't be solved by a sign-in. It gives the
  // fallback message, with no card and no second retry.
  await task.command("3", "git push", { status: "completed", exit: 128 });
  expect(task.told).toEqual([expect.stringMatching(/^GitHub refused the credentials/)]);
  expect([task.phase(), task.said.length]).toEqual([undefined, 1]);
});

test.each(["stopped", "said never mind to"])("what the person %s isn't retried automatically after the sign-in", async (what) => {
  const task = openTask();
  task.settle({ busy: true });
  await task.command("1", "git push", { status: "completed", exit: 128 });
  // Either way the sign-in is still open when the turn ends. Stopping the turn or sending a
  // message then changes the retry from automatic to on request.
  task.settle({ busy: false, stopped: what === "stopped" });
  if (what !== "stopped") await task.assist.said("Never mind, leave it here", task.place);
  expect(task.phase()).toBe("code");
  task.approve();
  expect(task.said).toEqual([]);
  // The card still offers to retry.
  expect(task.assist.card()).toMatchObject({ phase: "done", retries: "on request" });
  // A further turn passes in between, to show that its end neither removes the offer nor sends the
  // retry.
  task.settle({ busy: true });
  task.settle({ busy: false, stopped: false });
  task.assist.retry();
  expect(task.said).toEqual([expect.stringContaining("Please retry")]);
});

test("messages and running commands only offer the sign-in", async () => {
  const task = openTask({ output: "error: failed to push some refs" });
  // This counts as asking to connect, because "link" stands shortly before "GitHub". Such an offer
  // outlasts a turn and goes away with the next message.
  await task.assist.said("Add a link to my GitHub in the footer", task.place);
  task.settle({ busy: true });
  task.settle({ busy: false });
  expect(task.phase()).toBe("offered");
  await task.assist.said("Make it blue", task.place);
  expect(task.phase()).toBeUndefined();

  task.settle({ busy: true });
  // A running `gh` command is enough for an offer, but one that nobody asked for, so it disappears
  // with the end of the turn.
  await task.command("1", "gh pr create", { status: "running" });
  expect(task.phase()).toBe("offered");
  await task.command("2", "git push", { status: "completed", exit: 1 });
  task.settle({ busy: false });
  expect(task.phase()).toBeUndefined();
  // An offer must not start a sign-in by itself; only a click or a refusal by GitHub does.
  expect(task.ensure).not.toHaveBeenCalled();
});

test("an action of the person is retried after the sign-in, and shows its error if a sign-in can't help", async () => {
  const task = openTask();
  const [push, failed] = [vi.fn(), vi.fn()];
  await task.assist.needed(push, failed);
  expect(task.phase()).toBe("code");
  // No turn is running, so the approval alone repeats the push.
  task.approve();
  expect(push).toHaveBeenCalledOnce();
  // Already signed in, the same action gets its failure callback instead of a retry, which
  // prevents an endless loop of attempts.
  await task.assist.needed(push, failed);
  expect([push.mock.calls.length, failed.mock.calls.length]).toEqual([1, 1]);
});
