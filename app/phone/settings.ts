import { isRecord } from "../common/is-record.ts";
import { JsonFile } from "../common/json-file.ts";
import { type ApprovalMode, normalizeMode } from "./policy.ts";

/** What the person decided about the agent's phone: the runtime's folder, and whether they are asked. Read anew at each use. */
export function phoneSettings(path: string) {
  const file = new JsonFile(path, {
    what: "the mobile automation settings",
    understand: (stored) => (isRecord(stored) ? stored : null),
  });
  type Changes = { home?: string | undefined; approvals?: ApprovalMode };
  /** What could not be saved holds for this run. */
  let unsaved: Changes = {};
  const read = (): Record<string, unknown> => ({ ...file.load(), ...unsaved });
  /** Whether it was saved. */
  function change(changes: Changes): boolean {
    const isSaved = file.save({ ...read(), ...changes });
    unsaved = isSaved ? {} : { ...unsaved, ...changes };
    return isSaved;
  }
  return {
    /** Where the mobile runtime lies; null while the agent has none. */
    home(): string | null {
      const { home } = read();
      return typeof home === "string" ? home : null;
    },
    setHome: (home: string | null) => change({ home: home ?? undefined }),
    approvalMode: () => normalizeMode(read().approvals),
    setApprovalMode: (approvals: ApprovalMode) => change({ approvals }),
  };
}
export type PhoneSettings = ReturnType<typeof phoneSettings>;
