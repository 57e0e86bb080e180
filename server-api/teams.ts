/** Teams share seats and an allowance for AI. A person uses one team's allowance at a time, or their own. */

export type OrgRole = "admin" | "member";
export type OrgSummary = {
  orgId: string;
  name: string;
  /** "team" for a paid one, with an allowance of its own. */
  plan: "team" | "free";
  memberCount: number;
  seatLimit: number;
  /** The person's own. */
  role: "owner" | OrgRole;
  /** The end of the time that is paid for, of a paid team. */
  paidUntil?: string;
};
export type OrgList = {
  orgs: OrgSummary[];
  /** Null while the person uses their own allowance, as they do when their team pays for none. */
  activeOrgId: string | null;
  /** Whose AI tokens aren't used up: teams by their id, and null for the person's own. */
  withTokens: (string | null)[];
};
export type OrgRenewal = {
  renews: boolean;
  /** The end of the time that is paid for. */
  until: string;
  /** Fewer seats that are wanted from then on. */
  next?: { seats: number; from: string };
  /** Whoever paid is no longer in the team. */
  payerLeft: boolean;
  /** Who pays each month, where that is another member. Whoever adds seats pays for all of them from then on. */
  payer?: string;
};
/** A team as its members see it. Everybody in it and everybody invited has a seat. */
export type OrgDetail = {
  orgId: string;
  name: string;
  plan: "team" | "free";
  seatLimit: number;
  /** By members, and by those who are invited and aren't members yet. */
  takenSeats: number;
  myRole: "owner" | OrgRole;
  canManageBilling: boolean;
  /** Of a paid team. */
  renewal?: OrgRenewal;
  members: { username: string; role: "owner" | OrgRole }[];
  invites: { email: string; role: OrgRole; tokenHash: string }[];
};

/** What the person reads before they join. */
export type OrgInvitation = {
  name: string;
  /** The address that it is for. */
  email: string;
  /** Whoever sent it, unless they have left Velmo. */
  invitedBy: string | null;
};
export type JoinedOrg = { orgId: string; name: string };
