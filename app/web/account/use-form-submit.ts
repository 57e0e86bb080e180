import { useCallback, useEffect, useMemo, useRef, useState } from "react";
import { focusIfLost } from "../ui/index.ts";
import { authErrorMessage } from "./sign-in.ts";

/**
 * State of a form's submit: `busy`, `error` and `info`. `run` shows the string that `work` resolves with as an error. If `work` rejects, it
 * shows the server's message if that is readable, otherwise `fallback`. Restores the focus to a field that was disabled while busy.
 */
export function useFormSubmit() {
  const [busy, setBusy] = useState(false);
  const [error, setError] = useState("");
  const [info, setInfo] = useState("");
  const focused = useRef<HTMLElement | null>(null);
  useEffect(() => {
    if (!busy) focusIfLost(() => focused.current);
  }, [busy]);
  const run = useCallback(async (fallback: string, work: () => Promise<string | undefined>) => {
    focused.current = document.activeElement as HTMLElement | null;
    setBusy(true);
    setError("");
    try {
      setError((await work()) ?? "");
    } catch (failure) {
      setError(authErrorMessage(failure, fallback));
    } finally {
      setBusy(false);
    }
  }, []);
  return useMemo(() => ({ busy, error, info, setError, setInfo, run }), [busy, error, info, run]);
}
export type FormSubmit = ReturnType<typeof useFormSubmit>;
