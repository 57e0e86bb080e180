/** Startup programme: applications, review decisions and API keys. Times are Unix timestamps in ms. */

/** Unmodified form input. `app/common/startup-registration.ts` has the validation rules. */
export type StartupApplication = {
  founderName: string;
  founderRole: string;
  contact?: string;
  companyName: string;
  website?: string;
  description: string;
  industry: string;
  stage: string;
  /** Country and city. */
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
  /** Identifies the application: each account has at most one. Contains the account id if the account has no username. */
  username: string;
  /** The decision is sent to this address. */
  email: string;
  /** The founder has confirmed the email address. Missing if the server doesn't know. */
  emailVerified?: boolean;
  submittedAt: number;
  /** Changes only when the founder edits the application. */
  updatedAt: number;
  reviewedBy?: string;
  reviewedAt?: number;
  approvedAt?: number;
  /** Shown to the founder. */
  rejectionReason?: string;
  /**
   * Status of the latest email. `kind` is "received", "approved" or "rejected". A `state` other than "sent" or "failed" means that this
   * deployment sends no emails.
   */
  emailDelivery?: { kind: string; state: string; at: number };
};
export type StartupRegistrationList = { registrations: StartupRegistration[]; pendingCount: number };

export type StartupApiAccess = {
  /** The startup API already accepts keys. */
  apiLive: boolean;
  /** `maskedKey` contains the last four characters. */
  key: { maskedKey: string; createdAt: number; lastUsedAt?: number } | null;
  baseUrl: string;
  planName: string;
  requestsPerMinute: number;
  monthlyTokens: number;
  /** A URL, or a path on the public website. */
  docsUrl?: string;
};
