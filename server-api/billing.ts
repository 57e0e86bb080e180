/** What AI costs people: the tokens they have, the plans they can buy, and who pays beyond the free ones. Credits are tokens. */

/** Date-times are texts that `Date` reads. */
export type PlanRenewal = {
  kind: "manual" | "app_store" | "one_time" | "subscription";
  /** Of a subscription: "renewing", "cancelling", "payment_failed" or something newer. */
  state?: string;
  endsAt?: string;
  renewsAt?: string;
};

export type BillingStatus = {
  /** Whether this deployment bills at all. */
  enabled: boolean;
  plan: string;
  monthlyCreditGrant: number;
  /** Bought beside the plan, and good until they are used. */
  topupCredits: number;
  /** Everything that is left. */
  creditsRemaining: number;
  /** What may be used of the grant in one day; 0 for as much as there is. */
  dailyBurstCredits: number;
  /** The same two limits, as the startups programme names them. */
  monthlyAiLimit: number;
  dailyAiLimit: number;
  /** Plans that are bought here renew by themselves. */
  autoRenew?: boolean;
  /** The server waits for a payment that was just made. */
  pendingCheckout: boolean;
  /** A sentence about a payment that went back lately. */
  refund?: string;
  renewal?: PlanRenewal;
  /** What the person pays for each month while they have a plan that was given to them. */
  beside?: { plan: string; renewal: PlanRenewal };
};

export type AiTokenUsage = {
  /** No limit applies. */
  unlimited: boolean;
  hostedAiLimits: boolean;
  /** The window that ran out, or will first: "rolling", "daily", or any other for the month's. */
  windowKind?: string;
  resetAt?: string;
  burstLimit?: number;
  burstUsed?: number;
  /** A team's allowance for a day. */
  dailyLimit?: number;
  dailyUsed?: number;
  /** Absent while the person uses a team's allowance. */
  monthlyLimit?: number;
  monthlyUsed?: number;
  topupRemaining?: number;
  /** The team whose allowance the person used until a while ago, when its paid seats ended. */
  endedTeam?: string;
  /** The person's own Cloudflare connection pays for what goes beyond the free tokens. */
  connected?: boolean;
  /** It reaches several accounts, and none is chosen. */
  needsAccountSelection?: boolean;
};

export type PlanOffer = { id: string; label: string; pricePaise: number; monthlyCredits: number };
export type BillingCatalog = { plans: PlanOffer[]; topUp: { credits: number; pricePaise: number } };

export type CancelledPlan = { state: string; message: string; status: BillingStatus };

export type CloudflareAccount = { accountId: string; accountName: string };
