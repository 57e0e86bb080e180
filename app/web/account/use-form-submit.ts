import { useCallback, useEffect, useMemo, useRef, useState } from "react";
import { focusIfLost } from "../ui/index.ts";
import { authErrorMessage } from "./sign-in.ts";

/**
 * One piece of a form's work at a time: whether it goes on, what went wrong and what went well. `run` shows the sentence
 * that the work gives back as an error; a failure is told as `fallback` unless the server said it better. Fields may be
 * disabled while it works: the one that had the focus has it again afterwards.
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
