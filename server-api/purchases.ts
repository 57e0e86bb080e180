/** Purchases: domains, plans and AI tokens, and their payment. */
import type { BillingStatus } from "./billing.ts";

/** Contact details that domain registries require. */
export type Registrant = {
  name: string;
  /** May be empty. */
  company: string;
  email: string;
  phoneCountryCode: string;
  phone: string;
  address: string;
  city: string;
  state: string;
  /** Two-letter country code. */
  country: string;
  postcode: string;
};

export type DomainOffer = {
  domain: string;
  /** Price for one year in paise (1/100 rupee). */
  pricePaise: number;
  availability: "available" | "taken" | "unknown";
};

export type DomainPurchase = {
  domain: string;
  boughtAt: Date;
  state: "paying" | "registering" | "registered" | "failed" | "refunded";
  expiresAt?: Date;
  /** The published site that uses or will use this domain. */
  siteSlug?: string;
  attached: boolean;
  /** Whether the account can renew the domain. Somebody else may have bought it after the registration ended. */
  canRenew?: boolean;
  /** Why the registration failed. */
  problem?: string;
};

export type DomainShopState = { registrant?: Registrant; domains: DomainPurchase[] };

export type DomainOrder = { kind: "domain"; domain: string; years: number; siteSlug: string };
export type Purchase = DomainOrder | { kind: "plan"; plan: string } | { kind: "topup" };

/** An unpaid order. The person pays in the payment provider's widget, or on the provider's page at `url`. */
export type StartedCheckout = {
  /** A sentence that the person must accept before paying. */
  note?: string;
  /** "redirect": use the page at `url`, not the widget. */
  mode?: string;
  /** Public key for the provider's widget. Without it, use the page at `url`. */
  keyId?: string;
  orderId?: string;
  /** Replaces `orderId` for monthly subscriptions. */
  subscriptionId?: string;
  amountPaise?: number;
  currency?: string;
  name?: string;
  description?: string;
  prefillEmail?: string;
  url?: string;
};

/** Signed payment data from the provider's widget. The server verifies it. */
export type PaymentProof = {
  razorpayPaymentId: string;
  razorpaySignature: string;
  razorpayOrderId?: string;
  razorpaySubscriptionId?: string;
};

export type CheckoutResult = {
  /** `processing`: the purchase isn't applied to the account yet. */
  state: "applied" | "processing" | "failed" | "cancelled";
  /** Message for the person. Missing if they cancelled the purchase. */
  message?: string;
  /** Billing status after the purchase. */
  status?: BillingStatus;
};
