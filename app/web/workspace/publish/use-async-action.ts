import { useState } from "react";
import { errorMessageOr } from "../../foundation/errors.ts";

/** One piece of work at a time: its name while it goes on, and what went wrong with the last. `run` answers whether it worked. */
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
