import { useState } from "react";
import type { OrgSummary } from "../../../server-api/index.ts";
import { errorMessageOr } from "../foundation/errors.ts";
import { addToast } from "../ui/index.ts";

/** One deed of the section at a time: which one goes on, and how to do one. Answers whether it went well; if not, it said why. */
export type Deeds = {
  busy: string | null;
  run: (key: string, failed: string, work: () => Promise<unknown>) => Promise<boolean>;
};
export function useDeeds(): Deeds {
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
