import { useCallback, useEffect, useRef, useState } from "react";
import type { EngineMessage, LocalMessagePart } from "../../engine/engine-records.ts";
import { getActivityBridge } from "../activity-entries.ts";
import { interruptedAnswer, type RetryKind, retryRequestText } from "./retry-prompt.ts";

/** Lock in ms against double clicks. The lock ends earlier if the task starts to work or the request fails. */
export const RETRY_LOCK_MS = 10_000;

/** Sends "Try again" or "Go on" with the list of finished steps. The chat shows only these words. */
export function useRetryWithSteps(
  taskId: string,
  messages: readonly EngineMessage[],
  busy: boolean,
  send: (text: string, parts: LocalMessagePart[]) => Promise<unknown>,
  onError: (error: unknown) => void,
) {
  const [retrying, setRetrying] = useState(false);
  const locked = useRef(false);
  const timer = useRef<ReturnType<typeof setTimeout>>(undefined);
  const latest = useRef({ send, onError, messages });
  latest.current = { send, onError, messages };

  const unlock = useCallback(() => {
    clearTimeout(timer.current);
    locked.current = false;
    setRetrying(false);
  }, []);
  useEffect(() => {
    if (busy) unlock();
  }, [busy, unlock]);
  useEffect(() => () => clearTimeout(timer.current), []);

  const retry = useCallback(
    async (again: RetryKind) => {
      if (locked.current) return;
      locked.current = true;
      setRetrying(true);
      timer.current = setTimeout(unlock, RETRY_LOCK_MS);
      const snapshot = await getActivityBridge()
        ?.snapshot(taskId)
        .catch(() => null);
      try {
        const text = retryRequestText(again, snapshot?.entries ?? [], interruptedAnswer(latest.current.messages));
        await latest.current.send(again, [{ type: "text", synthetic: true, text }]);
      } catch (error) {
        unlock();
        latest.current.onError(error);
      }
    },
    [taskId, unlock],
  );
  return { retry, retrying };
}
