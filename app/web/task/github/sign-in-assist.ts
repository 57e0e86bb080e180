/**
 * Notices that a task needs GitHub while nobody is signed in there, and has the failed step done again afterwards. What is shown and
 * owed outlives the task's page: the person is on GitHub's meanwhile.
 */
import type { ActivityEntry, GithubSignIn } from "../../../bridge/records.ts";
import { createListeners } from "../../../common/listeners.ts";
import type { GithubBridge } from "./github-bridge.ts";
import { isGhCommand, isGitHubCommand, looksLikeGitHubAuthFailure, wantsGitHub, wantsToConnect } from "./needs-github.ts";

/**
 * "offered" waits for the person's press: only that, or a step that GitHub refused, begins a sign-in. Unless they `asked` to be
 * signed in, the offer ends with the turn, which did without.
 */
type Phase = GithubSignIn | { phase: "offered"; asked: boolean };
/** What comes after it: what failed is done again "by itself", or "on request" where the person has stopped it or said something since. */
export type SignInCardState = Phase & { retries?: "by itself" | "on request" | undefined };

const RETRY = "GitHub is connected now. Please retry the GitHub step that just failed.";
const REFUSED = "GitHub refused the credentials. Try signing out of GitHub from the Git menu and asking again.";
const LAST_WORDS = 4_000;

type Given = {
  github: GithubBridge | null;
  /** What a command of the task has printed. */
  outputOf: (entry: string) => Promise<string>;
};
type Place = { repoOnGitHub: boolean; onFallback: (message: string) => void };

export function createSignInAssist({ github, outputOf }: Given) {
  let card: Phase | null = null;
  let shown: SignInCardState | null = null;
  /** What waits for the sign-in: an action of the person's own, and a word to the agent. */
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
  function follow(state: GithubSignIn) {
    if (card?.phase !== "offered") show(state);
    // Somebody signed in elsewhere in Velmo.
    else if (state.phase === "done") show(null);
  }
  function drop() {
    retry = null;
    nudge = undefined;
  }

  /** Begins a sign-in, unless the person is signed in. What is told of it meanwhile is newer than the answer. */
  async function ask() {
    let told: GithubSignIn | undefined;
    const end = github?.onSignIn((state) => {
      told = state;
    });
    const answer = await github?.ensure().catch(() => null);
    end?.();
    return answer && told ? { ...answer, state: told } : answer;
  }
  /** Has the person sign in, unless they are; whether a sign-in is shown now. */
  async function ensure(): Promise<boolean> {
    const answer = await ask();
    if (!answer || answer.ready) return false;
    show(answer.state ?? { phase: "starting" });
    return true;
  }

  async function offer(asked: boolean) {
    const status = await github?.status().catch(() => null);
    if (status && !status.signedIn && !card) show({ phase: "offered", asked });
  }

  /** The agent's step failed for want of GitHub. */
  async function mend({ onFallback }: Place, refused?: string) {
    nudge = "by itself";
    if (await ensure()) return;
    nudge = undefined;
    if (refused) onFallback(refused);
  }

  /** Whether something of an entry is new; each is told of many times. */
  function isNew(id: string) {
    if (acted.has(id)) return false;
    acted.add(id);
    return true;
  }

  return {
    card: () => shown,
    subscribe: changes.subscribe,

    /** Looks at what the task's agent does. */
    async heard(entry: ActivityEntry, place: Place) {
      if (entry.kind === "tool") {
        const noAccess = entry.status === "failed" && entry.error?.includes("GitHub did not give access");
        if (entry.tool === "velmo_reference_add" && noAccess && isNew(entry.id)) await mend(place);
        return;
      }
      if (entry.kind !== "command" || entry.host || !isGitHubCommand(entry.command, place)) return;
      if (entry.status === "running") {
        // Git may have other credentials than GitHub's client: it is heard when it fails.
        if (isGhCommand(entry.command) && isNew(`${entry.id} runs`)) await offer(false);
      } else if (entry.status !== "stopped" && (entry.status === "failed" || entry.exit) && isNew(entry.id)) {
        const output = await outputOf(entry.id).catch(() => "");
        if (looksLikeGitHubAuthFailure(`${output.slice(-LAST_WORDS)}\n${entry.error ?? ""}`)) await mend(place, REFUSED);
      }
    },

    /** The person says something to the agent. */
    async said(text: string, place: Pick<Place, "repoOnGitHub">) {
      const isUnderWay = card?.phase === "starting" || card?.phase === "code";
      // They may not want any more what just failed, so it isn't repeated unasked. The next message drops it.
      const mayWait = isUnderWay || (card?.phase === "done" && nudge === "by itself");
      nudge = nudge && mayWait ? "on request" : undefined;
      if (card && !isUnderWay && !retry && !nudge) show(null);
      else tell();
      if (wantsGitHub(text, place)) await offer(wantsToConnect(text));
    },

    /** An action of the person's own failed for want of a sign-in. */
    async needed(action: (() => void) | null, onFailure: () => void) {
      retry = action ?? retry;
      if (await ensure()) return;
      if (retry === action) retry = null;
      onFailure();
    },

    /** Called whenever the card or the task's state changes: what waited for the sign-in is done once it and the turn are over. */
    settle({ busy, stopped }: { busy: boolean; stopped: boolean }, tellAgent: (text: string) => void) {
      const ended = works && !busy;
      works = busy;
      if (busy) return;
      // What the person stopped doesn't go on by itself.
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
      const answer = await ask();
      if (answer?.ready && answer.status) show({ phase: "done", status: answer.status });
      else show(answer?.state ?? { phase: "error", message: "GitHub sign-in did not finish." });
    },
    /** The person wants done what waited for a word of theirs. */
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
