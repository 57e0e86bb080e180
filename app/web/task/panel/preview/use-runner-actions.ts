import { useCallback, useEffect, useRef, useState } from "react";
import type { WorkspaceAction } from "../../../../bridge/records.ts";
import { isRecord } from "../../engine-records.ts";

type Answer = Record<string, unknown>;

/**
 * Sends what the person asks of the running app, never the same twice at once, and keeps the sentence of a failure until it is
 * dismissed or no longer about what is shown.
 */
export function useRunnerActions(act: (action: WorkspaceAction) => Promise<unknown>, about: string) {
  const [failure, setFailure] = useState<string | null>(null);
  const [sending, setSending] = useState<string | null>(null);
  const sent = useRef<string | null>(null);
  useEffect(() => setFailure(null), [about]);

  const note = useCallback((type: string | null) => {
    sent.current = type;
    setSending(type);
  }, []);
  const send = useCallback(
    async (action: WorkspaceAction, fallback: string): Promise<Answer | null> => {
      if (sent.current === action.type) return null;
      note(action.type);
      setFailure(null);
      let answer: Answer | null = null;
      try {
        const told = await act(action);
        answer = isRecord(told) ? told : null;
        if (answer?.ok === false) setFailure(String(answer.message || fallback));
      } catch (error) {
        setFailure((error instanceof Error && error.message) || fallback);
      }
      // A later action may be on its way by now.
      if (sent.current === action.type) note(null);
      return answer;
    },
    [act, note],
  );
  return { send, sending, failure, dismiss: () => setFailure(null) };
}
