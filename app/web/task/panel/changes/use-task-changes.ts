import { useCallback, useEffect, useRef, useState } from "react";
import type { RejectedChange, TaskChangesList } from "../../../../bridge/records.ts";
import { fetchSessionDiff, getLocalBridge, type LocalBridge } from "../../../engine/engine-client.ts";
import type { SessionDiff } from "../../../engine/engine-records.ts";
import { errorMessageOr } from "../../../foundation/errors.ts";
import { useTemporaryState } from "../../../foundation/use-temporary-state.ts";

/** The shell's record of what each task changed, when this shell keeps one. */
export function getLocalChangesBridge(): LocalBridge["changes"] | null {
  const changes = getLocalBridge()?.changes;
  return typeof changes?.list === "function" ? changes : null;
}

/** What one reading gave: the shell's record, or the engine's list where the shell keeps none. */
export type ListedChanges = ({ from: "shell" } & TaskChangesList) | { from: "engine"; diff: readonly SessionDiff[] };

export type TaskChanges = ReturnType<typeof useTaskChanges>;

/** How long a first press on "Reject" waits for the second. */
const CONFIRM_WINDOW_MS = 4_000;

type Task = { sessionId: string; folder: string };

/** One task's changed files, read anew when `version` changes, and the person's word on them. */
export function useTaskChanges({ sessionId, folder }: Task, version: string, onFilesChanged: () => void) {
  const [listed, setListed] = useState<ListedChanges | null>(null);
  const [error, setError] = useState<string | null>(null);
  const [failures, setFailures] = useState<readonly RejectedChange[]>([]);
  const [busy, setBusy] = useState(false);
  const asked = useRef(0);
  const shown = useRef(0);

  /** After a failed decision its failure stays to be read. */
  const read = useCallback(
    async (after: { failed: boolean } = { failed: false }) => {
      const number = ++asked.current;
      const answer = await list({ sessionId, folder }).catch((thrown) => ({
        error: errorMessageOr(thrown, "Could not read the changes."),
      }));
      // What was asked for later is shown already.
      if (number < shown.current) return;
      shown.current = number;
      if ("error" in answer) return setError(answer.error);
      setListed(answer);
      if (!after.failed) setError(null);
    },
    [sessionId, folder],
  );
  useEffect(() => void read(), [read, version]);

  /** What the next press would put back: a path, or null for everything. */
  const [armed, arm] = useTemporaryState<{ path: string | null }>(CONFIRM_WINDOW_MS);
  const isArmed = (path: string | null) => armed !== null && armed.path === path;

  /** Runs `work` unless some runs already, then reads the list again. `work` gives its failure, or null. */
  async function decide(work: (changes: LocalBridge["changes"]) => Promise<string | null>, failure: string) {
    const changes = getLocalChangesBridge();
    if (busy || !changes) return;
    setBusy(true);
    arm(null);
    const failed = await work(changes).catch((thrown) => errorMessageOr(thrown, failure));
    if (failed !== null) setError(failed || failure);
    await read({ failed: failed !== null });
    setBusy(false);
  }
  /** Lists the files that could not be put back. Answers the error if the whole call failed. */
  function told(answer: Awaited<ReturnType<LocalBridge["changes"]["reject"]>>): string | null {
    if (!answer.ok) return answer.error;
    // What somebody saved since is kept, and the list says so.
    setFailures(answer.results.filter(({ ok, kept }) => !ok && !kept));
    if (answer.results.some(({ ok }) => ok)) onFilesChanged();
    return null;
  }
  const pathsOf = (path: string | null) => (path === null ? null : [path]);

  return {
    listed,
    error,
    /** The files that could not be put back. */
    failures,
    dismissFailures: () => setFailures([]),
    busy,
    isArmed,
    refresh: () => void read(),
    /** Keeps one file's change, or with null all. */
    keep: (path: string | null) =>
      decide(async (changes) => {
        const answer = await changes.accept(folder, sessionId, pathsOf(path));
        return answer.ok ? null : answer.error;
      }, "Could not keep the changes."),
    /** Puts one file back as it was, or with null all: at the second press, the first one only asks. */
    putBack(path: string | null) {
      if (busy) return;
      if (!isArmed(path)) return arm({ path });
      void decide(
        async (changes) => told(await changes.reject(folder, sessionId, pathsOf(path))),
        "Could not put the files back.",
      );
    },
    /** Puts a file back that an undo had left as somebody saved it. */
    putBackSaved: (path: string) =>
      decide(async (changes) => told(await changes.reject(folder, sessionId, [path], true)), "Could not put the file back."),
    /** Brings the task's work back into a file that was put back, or with null into all of the last time. */
    bringBack: (path: string | null) =>
      decide(
        async (changes) => told(await changes.restore(folder, sessionId, pathsOf(path))),
        "Could not bring the changes back.",
      ),
    /** What was accepted last is to be decided again. */
    takeBack: () =>
      decide(async (changes) => {
        const answer = await changes.takeBack!(folder, sessionId);
        return answer.ok ? null : answer.error;
      }, "Could not take that back."),
  };
}

async function list({ sessionId, folder }: Task): Promise<ListedChanges | { error: string }> {
  const changes = getLocalChangesBridge();
  if (!changes) return { from: "engine", diff: await fetchSessionDiff(sessionId, folder) };
  const answer = await changes.list(folder, sessionId);
  if (!answer.ok) return { error: answer.error };
  return { from: "shell", ...answer };
}
