/**
 * Offers a GitHub sign-in when a task needs one, and retries the failed step afterwards. This state outlives the task page, because the
 * person may leave the page during the sign-in.
 */
import type { ActivityEntry, GitHubSignInState } from "../../../bridge/records.ts";
import { createListeners } from "../../../common/listeners.ts";
import type { GithubBridge } from "./github-bridge.ts";
import { isGhCommand, isGitHubCommand, looksLikeGitHubAuthFailure, wantsGitHub, wantsToConnect } from "./needs-github.ts";

/**
 * "offered" waits for a click. A sign-in starts only by this click or after GitHub rejected a step. Unless the person `asked` to sign in,
 * the offer disappears at the end of the turn, which didn't need GitHub.
 */
type Phase = GitHubSignInState | { phase: "offered"; asked: boolean };
/**
 * Whether the failed step is retried automatically ("by itself") or by a button ("on request"). The button is for steps that the person
 * stopped, or after which they sent another message.
 */
export type SignInCardState = Phase & { retries?: "by itself" | "on request" | undefined };

const RETRY = "GitHub is connected now. Please retry the GitHub step that just failed.";
const REFUSED = "GitHub refused the credentials. Try signing out of GitHub from the Git menu and asking again.";
const LAST_WORDS = 4_000;

type Given = {
  github: GithubBridge | null;
  /** Returns the output of a command by its activity entry. */
  outputOf: (entry: string) => Promise<string>;
};
type Place = { repoOnGitHub: boolean; onFallback: (message: string) => void };

export function createSignInAssist({ github, outputOf }: Given) {
  let card: Phase | null = null;
  let shown: SignInCardState | null = null;
  /** What to retry after the sign-in: `retry` is an action of the person, `nudge` a message to the agent. */
  let retry: (() => void) | null = null;
  let nudge: SignInCardState["retries"];
  let endOfNews: (() => void) | undefined;
  let works = false;
  const acted = new Set<string>();
  const changes = createListeners();

  function tell() {
    shown = card && { ...card, retries: retry ? "by itself" : nudge };
    changes.tell();
  }
  function show(next: Phase | null) {
    card = next;
    if (card) endOfNews ??= github?.onSignIn(follow);
    else {
      endOfNews?.();
      endOfNews = undefined;
    }
    tell();
  }
  function follow(state: GitHubSignInState) {
    if (card?.phase !== "offered") show(state);
    // The person signed in elsewhere in Velmo.
    else if (state.phase === "done") show(null);
  }
  function drop() {
    retry = null;
    nudge = undefined;
  }

  /** Starts a sign-in unless the person is signed in. Events that arrive during the call are newer than its response. */
  async function startSignIn() {
    let told: GitHubSignInState | undefined;
    const end = github?.onSignIn((state) => {
      told = state;
    });
    const answer = await github?.ensure().catch(() => null);
    end?.();
    return answer && told ? { ...answer, state: told } : answer;
  }
  /** Starts a sign-in if needed. Returns true while a sign-in is in progress. */
  async function ensure(): Promise<boolean> {
    const answer = await startSignIn();
    if (!answer || answer.ready) return false;
    show(answer.state ?? { phase: "starting" });
    return true;
  }

  async function offer(asked: boolean) {
    const status = await github?.status().catch(() => null);
    if (status && !status.signedIn && !card) show({ phase: "offered", asked });
  }

  /** Handles a step of the agent that failed without GitHub access. */
  async function handleMissingAccess({ onFallback }: Place, refused?: string) {
    nudge = "by itself";
    if (await ensure()) return;
    nudge = undefined;
    if (refused) onFallback(refused);
  }

  /** Returns true for the first call with an id: each activity entry is reported many times. */
  function isNew(id: string) {
    if (acted.has(id)) return false;
    acted.add(id);
    return true;
  }

  return {
    card: () => shown,
    subscribe: changes.subscribe,

    /** Checks an activity entry of the task. */
    async heard(entry: ActivityEntry, place: Place) {
      if (entry.kind === "tool") {
        const noAccess = entry.status === "failed" && entry.error?.includes("GitHub did not give access");
        if (entry.tool === "velmo_reference_add" && noAccess && isNew(entry.id)) await handleMissingAccess(place);
        return;
      }
      if (entry.kind !== "command" || entry.host || !isGitHubCommand(entry.command, place)) return;
      if (entry.status === "running") {
        // `git` may have other credentials than `gh`, so a `git` command counts only after it failed.
        if (isGhCommand(entry.command) && isNew(`${entry.id} runs`)) await offer(false);
      } else if (entry.status !== "stopped" && (entry.status === "failed" || entry.exit) && isNew(entry.id)) {
        const output = await outputOf(entry.id).catch(() => "");
        if (looksLikeGitHubAuthFailure(`${output.slice(-LAST_WORDS)}\n${entry.error ?? ""}`))
          await handleMissingAccess(place, REFUSED);
      }
    },

    /** Handles a message that the person sends to the agent. */
    async said(text: string, place: Pick<Place, "repoOnGitHub">) {
      const isUnderWay = card?.phase === "starting" || card?.phase === "code";
      // The message may change what the person wants, so the failed step is no longer retried automatically. The next message drops it.
      const mayWait = isUnderWay || (card?.phase === "done" && nudge === "by itself");
      nudge = nudge && mayWait ? "on request" : undefined;
      if (card && !isUnderWay && !retry && !nudge) show(null);
      else tell();
      if (wantsGitHub(text, place)) await offer(wantsToConnect(text));
    },

    /** Handles an action of the person that failed without a sign-in. */
    async needed(action: (() => void) | null, onFailure: () => void) {
      retry = action ?? retry;
      if (await ensure()) return;
      if (retry === action) retry = null;
      onFailure();
    },

    /** Called whenever the card or the state of the task changes. Retries the failed step after both the sign-in and the turn are over. */
    settle({ busy, stopped }: { busy: boolean; stopped: boolean }, tellAgent: (text: string) => void) {
      const ended = works && !busy;
      works = busy;
      if (busy) return;
      // A turn that the person stopped isn't resumed automatically.
      if (ended && stopped && nudge) {
        nudge = "on request";
        tell();
      }
      if (card?.phase === "done" && (retry || nudge === "by itself")) {
        const [action, tells] = [retry, nudge === "by itself"];
        drop();
        action?.();
        if (tells) tellAgent(RETRY);
        return;
      }
      const isOver = card?.phase === "done" || (card?.phase === "offered" && !card.asked);
      if (ended && isOver && !retry && !nudge) show(null);
    },

    async begin() {
      show({ phase: "starting" });
      const answer = await startSignIn();
      if (answer?.ready && answer.status) show({ phase: "done", status: answer.status });
      else show(answer?.state ?? { phase: "error", message: "GitHub sign-in did not finish." });
    },
    /** The person clicked the button to retry. */
    retry() {
      nudge = "by itself";
      tell();
    },
    dismiss() {
      drop();
      show(null);
    },
    cancel() {
      drop();
      show(null);
      void github?.cancel();
    },
  };
}

export type SignInAssist = ReturnType<typeof createSignInAssist>;
