import { useState } from "react";
import { errorMessageOr } from "../../foundation/errors.ts";

/**
 * Runs one async action at a time. Provides the name of the running action and the last error message. `run` resolves with true on success.
 */
export function useAsyncAction() {
  const [running, setRunning] = useState<string | null>(null);
  const [error, setError] = useState("");
  async function run(name: string, work: () => Promise<void>, fallback: string): Promise<boolean> {
    setRunning(name);
    setError("");
    try {
      await work();
      return true;
    } catch (failure) {
      setError(errorMessageOr(failure, fallback));
      return false;
    } finally {
      setRunning(null);
    }
  }
  return { running, error, setError, run };
}
