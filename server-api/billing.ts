/** Billing: AI tokens (also called credits), plans, and who pays above the free allowance. */

/** Dates are strings for `new Date()`. */
export type PlanRenewal = {
  kind: "manual" | "app_store" | "one_time" | "subscription";
  /** Only for subscriptions: "renewing", "cancelling", "payment_failed", or a value that newer servers add. */
  state?: string;
  endsAt?: string;
  renewsAt?: string;
};

export type BillingStatus = {
  /** False if this deployment has no billing. */
  enabled: boolean;
  plan: string;
  monthlyCreditGrant: number;
  /** Tokens bought in addition to the plan. They don't expire. */
  topupCredits: number;
  /** Sum of all remaining tokens. */
  creditsRemaining: number;
  /** Daily limit for the monthly grant; 0 = no daily limit. */
  dailyBurstCredits: number;
  /** The monthly grant and the daily limit again, for the startup programme. */
  monthlyAiLimit: number;
  dailyAiLimit: number;
  /** Purchased plans renew automatically. */
  autoRenew?: boolean;
  /** The server waits for the payment provider to confirm a payment. */
  pendingCheckout: boolean;
  /** Sentence for the person about a recent refund. */
  refund?: string;
  renewal?: PlanRenewal;
  /** The person's own paid subscription while a granted plan is active. */
  beside?: { plan: string; renewal: PlanRenewal };
};

export type AiTokenUsage = {
  unlimited: boolean;
  hostedAiLimits: boolean;
  /** The limit that is used up or will be first: "rolling", "daily", or any other value for the monthly one. */
  windowKind?: string;
  resetAt?: string;
  burstLimit?: number;
  burstUsed?: number;
  /** Daily limit of a team. */
  dailyLimit?: number;
  dailyUsed?: number;
  /** Missing while the person uses a team's allowance. */
  monthlyLimit?: number;
  monthlyUsed?: number;
  topupRemaining?: number;
  /** Name of the team whose allowance the person used until its paid seats ended recently. */
  endedTeam?: string;
  /** The person's own Cloudflare account pays for usage above the free tokens. */
  connected?: boolean;
  /** The Cloudflare connection has several accounts, and the person hasn't selected one. */
  needsAccountSelection?: boolean;
};

export type PlanOffer = { id: string; label: string; pricePaise: number; monthlyCredits: number };
export type BillingCatalog = { plans: PlanOffer[]; topUp: { credits: number; pricePaise: number } };

export type CancelledPlan = { state: string; message: string; status: BillingStatus };

export type CloudflareAccount = { accountId: string; accountName: string };
