import type { ApprovableKind } from "../../../server-api/index.ts";
import type { WorkspaceStub } from "../foundation/open-workspace.ts";
import { defineQuery } from "../foundation/query-cache.ts";

export type ApprovalKind = ApprovableKind & { orphaned: boolean };
type Kinds = {
  kinds: ApprovalKind[];
  /** One of the two lists behind it is missing. */
  isPartial: boolean;
};

export const kindKey = ({ gatekeeperId, actionKind }: Pick<ApprovalKind, "gatekeeperId" | "actionKind">) =>
  `${gatekeeperId}:${actionKind.tag}`;

/** What agents may do outside without asking, or could be let: what the connections offer, and rules that outlived them. */
export const approvalKinds = defineQuery(
  async (overseer: WorkspaceStub, _workspaceId: string): Promise<Kinds> => {
    const [offered, approved] = await Promise.allSettled([
      overseer.listPreApprovableActions(),
      overseer.listAutoApprovedActionKinds(),
    ]);
    if (offered.status === "rejected" && approved.status === "rejected") throw offered.reason;
    if (offered.status === "rejected") console.error("Failed to load auto-approval catalog:", offered.reason);
    if (approved.status === "rejected") console.error("Failed to load auto-approval rules:", approved.reason);
    const kinds = offered.status === "fulfilled" ? offered.value.map((kind) => ({ ...kind, orphaned: false })) : [];
    const keys = new Set(kinds.map(kindKey));
    const rules = approved.status === "fulfilled" ? approved.value.filter((rule) => !keys.has(kindKey(rule))) : [];
    // Without the offers, nobody knows which rules outlived theirs.
    const [resourceTitle, orphaned] = offered.status === "fulfilled" ? ["Unavailable connection", true] : ["Connection", false];
    return {
      kinds: [...kinds, ...rules.map((rule) => ({ ...rule, resourceTitle, alreadyEnabled: true, orphaned }))],
      isPartial: offered.status === "rejected" || approved.status === "rejected",
    };
  },
  { what: "auto-approval rules", freshFor: 0 },
);
