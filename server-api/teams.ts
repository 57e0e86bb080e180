/** Teams share seats and an AI allowance. A person uses either their own allowance or that of one team. */

export type OrgRole = "admin" | "member";
export type OrgSummary = {
  orgId: string;
  name: string;
  /** "team": a paid plan with its own AI allowance. */
  plan: "team" | "free";
  memberCount: number;
  seatLimit: number;
  /** Role of the signed-in person. */
  role: "owner" | OrgRole;
  /** End of the paid period. Only for paid teams. */
  paidUntil?: string;
};
export type OrgList = {
  orgs: OrgSummary[];
  /** The team whose allowance the person uses. Null if they use their own, also because their team has no paid plan. */
  activeOrgId: string | null;
  /** Allowances with AI tokens left: team ids, and null for the person's own allowance. */
  withTokens: (string | null)[];
};
export type OrgRenewal = {
  renews: boolean;
  /** End of the paid period. */
  until: string;
  /** Reduced number of seats from the next renewal on. */
  next?: { seats: number; from: string };
  /** The person who pays has left the team. */
  payerLeft: boolean;
  /** Name of the paying member, if that isn't the signed-in person. A member who adds seats pays for all seats from then on. */
  payer?: string;
};
/** A team as its members see it. Members and pending invitations each take a seat. */
export type OrgDetail = {
  orgId: string;
  name: string;
  plan: "team" | "free";
  seatLimit: number;
  /** Members plus pending invitations. */
  takenSeats: number;
  myRole: "owner" | OrgRole;
  canManageBilling: boolean;
  /** Only for paid teams. */
  renewal?: OrgRenewal;
  members: { username: string; role: "owner" | OrgRole }[];
  invites: { email: string; role: OrgRole; tokenHash: string }[];
};

/** Shown to the invited person before they join. */
export type OrgInvitation = {
  name: string;
  /** Email address that was invited. */
  email: string;
  /** Name of the sender. Null if their account was deleted. */
  invitedBy: string | null;
};
export type JoinedOrg = { orgId: string; name: string };
