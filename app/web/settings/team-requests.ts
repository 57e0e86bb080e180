import { useState } from "react";
import type { OrgSummary } from "../../../server-api/index.ts";
import { errorMessageOr } from "../foundation/errors.ts";
import { addToast } from "../ui/index.ts";

/**
 * Sends one request at a time. `busy` is the key of the running one. `run` returns whether it succeeded, and shows a toast if it failed.
 */
export type Requests = {
  busy: string | null;
  run: (key: string, failed: string, work: () => Promise<unknown>) => Promise<boolean>;
};
export function useRequests(): Requests {
  const [busy, setBusy] = useState<string | null>(null);
  return {
    busy,
    async run(key, failed, work) {
      setBusy(key);
      try {
        await work();
        return true;
      } catch (error) {
        addToast({ title: errorMessageOr(error, failed), variant: "error" });
        return false;
      } finally {
        setBusy(null);
      }
    },
  };
}

export const planLabel = ({ plan }: Pick<OrgSummary, "plan">) => (plan === "team" ? "Team" : "Free");
