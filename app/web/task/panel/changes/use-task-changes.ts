import { useCallback, useEffect, useRef, useState } from "react";
import type { RejectedChange, TaskChangesList } from "../../../../bridge/records.ts";
import { fetchSessionDiff, getLocalBridge, type LocalBridge } from "../../../engine/engine-client.ts";
import type { SessionDiff } from "../../../engine/engine-records.ts";
import { errorMessageOr } from "../../../foundation/errors.ts";
import { useTemporaryState } from "../../../foundation/use-temporary-state.ts";

/** Returns null if this version of the shell doesn't track changes. */
export function getLocalChangesBridge(): LocalBridge["changes"] | null {
  const changes = getLocalBridge()?.changes;
  return typeof changes?.list === "function" ? changes : null;
}

/** Result of one request: the changes tracked by the shell, or the engine's list if the shell doesn't track changes. */
export type ListedChanges = ({ from: "shell" } & TaskChangesList) | { from: "engine"; diff: readonly SessionDiff[] };

export type TaskChanges = ReturnType<typeof useTaskChanges>;

/** Time in ms in which a second click on an undo button confirms the first. */
const CONFIRM_WINDOW_MS = 4_000;

type Task = { sessionId: string; folder: string };

/** Changed files of a task, loaded again when `version` changes, and the actions to accept or undo them. */
export function useTaskChanges({ sessionId, folder }: Task, version: string, onFilesChanged: () => void) {
  const [listed, setListed] = useState<ListedChanges | null>(null);
  const [error, setError] = useState<string | null>(null);
  const [failures, setFailures] = useState<readonly RejectedChange[]>([]);
  const [busy, setBusy] = useState(false);
  const asked = useRef(0);
  const shown = useRef(0);

  /** `failed`: the error of the last action stays visible. */
  const read = useCallback(
    async (after: { failed: boolean } = { failed: false }) => {
      const number = ++asked.current;
      const answer = await list({ sessionId, folder }).catch((thrown) => ({
        error: errorMessageOr(thrown, "Could not read the changes."),
      }));
      // Ignores responses that arrive after the response of a later request.
      if (number < shown.current) return;
      shown.current = number;
      if ("error" in answer) return setError(answer.error);
      setListed(answer);
      if (!after.failed) setError(null);
    },
    [sessionId, folder],
  );
  useEffect(() => void read(), [read, version]);

  /** Waits for a second click as confirmation. `path` is null for all files. */
  const [armed, arm] = useTemporaryState<{ path: string | null }>(CONFIRM_WINDOW_MS);
  const isArmed = (path: string | null) => armed !== null && armed.path === path;

  /** Runs `work` and loads the list again. Does nothing while another action runs. `work` resolves with an error message or null. */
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
  /** Stores the files that could not be restored. Returns the error message if the whole call failed, otherwise null. */
  function storeFailures(answer: Awaited<ReturnType<LocalBridge["changes"]["reject"]>>): string | null {
    if (!answer.ok) return answer.error;
    // Files saved since are left unchanged on purpose. The list marks them.
    setFailures(answer.results.filter(({ ok, kept }) => !ok && !kept));
    if (answer.results.some(({ ok }) => ok)) onFilesChanged();
    return null;
  }
  const pathsOf = (path: string | null) => (path === null ? null : [path]);

  return {
    listed,
    error,
    /** Files that could not be restored. */
    failures,
    dismissFailures: () => setFailures([]),
    busy,
    isArmed,
    refresh: () => void read(),
    /** Accepts the change of one file, or of all files with null. */
    keep: (path: string | null) =>
      decide(async (changes) => {
        const answer = await changes.accept(folder, sessionId, pathsOf(path));
        return answer.ok ? null : answer.error;
      }, "Could not keep the changes."),
    /** Undoes the change of one file, or of all files with null. The first click only asks for confirmation. */
    putBack(path: string | null) {
      if (busy) return;
      if (!isArmed(path)) return arm({ path });
      void decide(
        async (changes) => storeFailures(await changes.reject(folder, sessionId, pathsOf(path))),
        "Could not put the files back.",
      );
    },
    /** Undoes changes in files that an earlier undo left unchanged, because the person may have saved them. */
    putBackSaved: (paths: string[]) =>
      decide(
        async (changes) => storeFailures(await changes.reject(folder, sessionId, paths, true)),
        "Could not put the files back.",
      ),
    /** Reverts an undo: restores the task's version of one file, or with null of all files of the last undo. */
    bringBack: (path: string | null) =>
      decide(
        async (changes) => storeFailures(await changes.restore(folder, sessionId, pathsOf(path))),
        "Could not bring the changes back.",
      ),
    /** Reverts the last "Accept". */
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
