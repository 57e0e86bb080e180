import { isRecord } from "../common/is-record.ts";
import { JsonFile } from "../common/json-file.ts";
import { type ApprovalMode, normalizeMode } from "./policy.ts";

/** What the person decided about the agent's phone: the runtime's folder, and whether they are asked. Read anew at each use. */
export function phoneSettings(path: string) {
  const file = new JsonFile(path, {
    what: "the mobile automation settings",
    understand: (stored) => (isRecord(stored) ? stored : null),
  });
  const change = (changed: { home?: string | undefined; approvals?: ApprovalMode }) => file.save({ ...file.load(), ...changed });
  return {
    /** Where the mobile runtime lies; null while the agent has none. */
    home(): string | null {
      const home = file.load()?.home;
      return typeof home === "string" ? home : null;
    },
    /** Whether it was saved. */
    setHome: (home: string | null) => change({ home: home ?? undefined }),
    approvalMode: () => normalizeMode(file.load()?.approvals),
    setApprovalMode: (approvals: ApprovalMode) => change({ approvals }),
  };
}
export type PhoneSettings = ReturnType<typeof phoneSettings>;
