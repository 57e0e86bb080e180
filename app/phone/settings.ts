import { isRecord } from "../common/is-record.ts";
import { JsonFile } from "../common/json-file.ts";
import { type ApprovalMode, normalizeMode } from "./policy.ts";

/** Stored settings of the agent's phone: the runtime's folder and the approval mode. Read from disk at each use. */
export function phoneSettings(path: string) {
  const file = new JsonFile(path, {
    what: "the mobile automation settings",
    understand: (stored) => (isRecord(stored) ? stored : null),
  });
  type Changes = { home?: string | undefined; approvals?: ApprovalMode };
  /** Changes that couldn't be saved. They apply until the application quits. */
  let unsaved: Changes = {};
  const readRuntimeNote = (): Record<string, unknown> => ({ ...file.load(), ...unsaved });
  /** Returns whether the change was saved. */
  function change(changes: Changes): boolean {
    const isSaved = file.save({ ...readRuntimeNote(), ...changes });
    unsaved = isSaved ? {} : { ...unsaved, ...changes };
    return isSaved;
  }
  return {
    /** Folder of the mobile runtime. Null if mobile automation is off. */
    home(): string | null {
      const { home } = readRuntimeNote();
      return typeof home === "string" ? home : null;
    },
    writeRuntimeHome: (home: string | null) => change({ home: home ?? undefined }),
    approvalMode: () => normalizeMode(readRuntimeNote().approvals),
    setApprovalMode: (approvals: ApprovalMode) => change({ approvals }),
  };
}
export type PhoneSettings = ReturnType<typeof phoneSettings>;
