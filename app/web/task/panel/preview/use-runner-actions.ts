import { useCallback, useEffect, useRef, useState } from "react";
import type { ActionAnswer, ActionName, WorkspaceAction } from "../../../../bridge/records.ts";
import { isRecord } from "../../../../common/is-record.ts";
import type { LocalWorkspace } from "../../use-local-workspace.ts";

/**
 * Sends actions for the running app. Ignores an action that is already in progress. The last error stays until it is dismissed or `about`
 * changes.
 */
export function useRunnerActions(act: LocalWorkspace["act"], about: string) {
  const [failure, setFailure] = useState<string | null>(null);
  const [sending, setSending] = useState<string | null>(null);
  const sent = useRef<string | null>(null);
  useEffect(() => setFailure(null), [about]);

  const note = useCallback((type: string | null) => {
    sent.current = type;
    setSending(type);
  }, []);
  const send = useCallback(
    async <Name extends ActionName>(action: WorkspaceAction<Name>, fallback: string): Promise<ActionAnswer<Name> | null> => {
      if (sent.current === action.type) return null;
      note(action.type);
      setFailure(null);
      let answer: ActionAnswer<Name> | null = null;
      try {
        answer = await act(action);
        const told: unknown = answer;
        if (isRecord(told) && told.ok === false) setFailure(String(told.message || fallback));
      } catch (error) {
        setFailure((error instanceof Error && error.message) || fallback);
      }
      // A later action may be in progress by now.
      if (sent.current === action.type) note(null);
      return answer;
    },
    [act, note],
  );
  return { send, sending, failure, dismiss: () => setFailure(null) };
}
