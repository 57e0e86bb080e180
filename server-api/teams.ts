/** Teams share seats and an allowance for AI. A person uses one team's allowance at a time, or their own. */

export type OrgRole = "admin" | "member";
export type OrgSummary = { orgId: string; name: string };
export type OrgList = {
  orgs: OrgSummary[];
  /** Null while the person uses their own allowance. */
  activeOrgId: string | null;
};

/** What the person reads before they join. */
export type OrgInvitation = { name: string };
