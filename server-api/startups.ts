/** The startups programme: what founders send, what reviewers decide, and the key to the API. Times are milliseconds since 1970. */

/** Texts travel as they were typed. What each may be is said in `app/common/startup-registration.ts`. */
export type StartupApplication = {
  founderName: string;
  founderRole: string;
  contact?: string;
  companyName: string;
  website?: string;
  description: string;
  industry: string;
  stage: string;
  /** And the city. */
  country: string;
  teamSize: string;
  foundedYear: number;
  businessModel: string;
  problem: string;
  plannedUse: string;
  additionalInfo?: string;
  acceptedTerms: boolean;
};

export type StartupStatus = "pending" | "approved" | "rejected";

export type StartupRegistration = StartupApplication & {
  status: StartupStatus;
  /** Says which application, one for each account. It is the account's id where that has no username. */
  username: string;
  /** Where the decision is sent. */
  email: string;
  /** The founder has shown that the address is theirs. Missing where the server doesn't say. */
  emailVerified?: boolean;
  submittedAt: number;
  /** The same until the founder edits it. */
  updatedAt: number;
  reviewedBy?: string;
  reviewedAt?: number;
  approvedAt?: number;
  /** The founder reads it. */
  rejectionReason?: string;
  /** The newest e-mail about it: "received", "approved" or "rejected". Any state but "sent" and "failed" says that this deployment sends none. */
  emailDelivery?: { kind: string; state: string; at: number };
};
export type StartupRegistrationList = { registrations: StartupRegistration[]; pendingCount: number };

export type StartupApiAccess = {
  /** The API takes startups' keys already. */
  apiLive: boolean;
  /** `maskedKey` shows the last four characters. */
  key: { maskedKey: string; createdAt: number; lastUsedAt?: number } | null;
  baseUrl: string;
  planName: string;
  requestsPerMinute: number;
  monthlyTokens: number;
  /** An address, or a path of the public site. */
  docsUrl?: string;
};
