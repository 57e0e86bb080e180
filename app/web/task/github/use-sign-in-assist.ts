import { useCallback, useEffect, useMemo, useRef, useSyncExternalStore } from "react";
import { getActivityBridge, useActivityEntries } from "../activity-entries.ts";
import { getGithubBridge } from "./github-bridge.ts";
import { createSignInAssist, type SignInAssist } from "./sign-in-assist.ts";

/** Window event: an action of the Git menu needs a sign-in. */
export const GITHUB_NEEDED = "velmo:github-needed";
export type GithubNeeded = {
  /** Id of the task. */
  sessionId: string;
  retry?: () => void;
  /** Error message to show if a sign-in can't help. */
  fallbackMessage?: string;
};

/** Sign-in state by task id. It outlives the task page. */
const assists = new Map<string, SignInAssist>();

function assistFor(task: string): SignInAssist {
  const outputOf = async (entry: string) => {
    const { output = {} } = (await getActivityBridge()?.snapshot(task)) ?? {};
    return (output[entry] ?? []).map(({ text }) => text).join("");
  };
  const assist = assists.get(task) ?? createSignInAssist({ github: getGithubBridge(), outputOf });
  assists.set(task, assist);
  return assist;
}

type Task = {
  sessionId: string;
  busy: boolean;
  /** The person stopped the last turn. */
  stopped: boolean;
  repoOnGitHub: boolean;
  /** Sends a message to the agent in the person's name. */
  send: (text: string) => Promise<unknown>;
  onFallback: (message: string) => void;
};

/** State and actions of the GitHub sign-in card on a task page. */
export function useGitHubSignInAssist({ sessionId, busy, stopped, ...rest }: Task) {
  const assist = useMemo(() => assistFor(sessionId), [sessionId]);
  const card = useSyncExternalStore(assist.subscribe, assist.card);
  const latest = useRef(rest);
  latest.current = rest;

  useActivityEntries(sessionId, (entry) => {
    if (entry.sessionId === sessionId) void assist.heard(entry, latest.current);
  });
  useEffect(() => {
    function onNeeded({ detail }: CustomEvent<GithubNeeded>) {
      if (detail.sessionId !== sessionId) return;
      const { retry = null, fallbackMessage } = detail;
      void assist.needed(retry, () => fallbackMessage && latest.current.onFallback(fallbackMessage));
    }
    window.addEventListener(GITHUB_NEEDED, onNeeded as EventListener);
    return () => {
      window.removeEventListener(GITHUB_NEEDED, onNeeded as EventListener);
      if (!assist.card()) assists.delete(sessionId);
    };
  }, [assist, sessionId]);
  useEffect(() => {
    assist.settle({ busy, stopped }, (text) => void inOneWindow(sessionId, () => latest.current.send(text)));
  }, [assist, sessionId, busy, stopped, card]);

  const message = useCallback((text: string) => void assist.said(text, latest.current), [assist]);
  return useMemo(
    () => ({
      card,
      message,
      retry: assist.retry,
      dismiss: assist.dismiss,
      cancel: assist.cancel,
      again: () => void assist.begin(),
    }),
    [assist, card, message],
  );
}

/** Every window that shows the task gets the sign-in event at the same time. The lock lets only one of them send the retry message. */
async function inOneWindow(task: string, work: () => Promise<unknown>) {
  await navigator.locks.request(`velmo:github-retry:${task}`, { ifAvailable: true }, async (lock) => {
    if (!lock) return;
    await work();
    await new Promise((resolve) => setTimeout(resolve, 2_000));
  });
}
