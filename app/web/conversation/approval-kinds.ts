import type { ApprovableKind } from "../../../server-api/index.ts";
import type { WorkspaceStub } from "../foundation/open-workspace.ts";
import { defineQuery } from "../foundation/query-cache.ts";

export type ApprovalKind = ApprovableKind & { orphaned: boolean };
type Kinds = {
  kinds: ApprovalKind[];
  /** One of the two lists failed to load. */
  isPartial: boolean;
};

export const autoApprovalKey = ({ gatekeeperId, actionKind }: Pick<ApprovalKind, "gatekeeperId" | "actionKind">) =>
  `${gatekeeperId}:${actionKind.tag}`;

/**
 * Kinds of actions that agents may perform without approval, or that could be allowed: those that the connections offer, and approval rules
 * whose connection is gone.
 */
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
    const keys = new Set(kinds.map(autoApprovalKey));
    const rules = approved.status === "fulfilled" ? approved.value.filter((rule) => !keys.has(autoApprovalKey(rule))) : [];
    // If the offered kinds failed to load, it is unknown which rules are orphaned. All are then shown as rules of an unnamed connection.
    const [resourceTitle, orphaned] = offered.status === "fulfilled" ? ["Unavailable connection", true] : ["Connection", false];
    return {
      kinds: [...kinds, ...rules.map((rule) => ({ ...rule, resourceTitle, alreadyEnabled: true, orphaned }))],
      isPartial: offered.status === "rejected" || approved.status === "rejected",
    };
  },
  { what: "auto-approval rules", freshFor: 0 },
);
