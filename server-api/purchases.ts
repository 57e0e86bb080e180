/** What a person buys: domains for their sites, plans and AI tokens, and the payment for it. */
import type { BillingStatus } from "./billing.ts";

/** Whom a domain is registered to, as registries ask for it. */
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
  /** Two letters. */
  country: string;
  postcode: string;
};

export type DomainOffer = {
  domain: string;
  /** For one year, in hundredths of a rupee. */
  pricePaise: number;
  availability: "available" | "taken" | "unknown";
};

export type DomainPurchase = {
  domain: string;
  boughtAt: Date;
  state: "paying" | "registering" | "registered" | "failed" | "refunded";
  expiresAt?: Date;
  /** The site that it leads to, or will. */
  siteSlug?: string;
  attached: boolean;
  /** Why it could not be registered. */
  problem?: string;
};

/** Everything that the person has with the registrar. */
export type DomainShopState = { registrant?: Registrant; domains: DomainPurchase[] };

export type DomainOrder = { kind: "domain"; domain: string; years: number; siteSlug: string };
export type Purchase = DomainOrder | { kind: "plan"; plan: string } | { kind: "topup" };

/** An order that waits to be paid, in the payment provider's own window or on its page at `url`. */
export type StartedCheckout = {
  /** A sentence that the person must accept first. */
  note?: string;
  /** "redirect": only the page will do. */
  mode?: string;
  /** The provider's public key for its window; without it, the page. */
  keyId?: string;
  orderId?: string;
  /** In place of an order, for what is paid again each month. */
  subscriptionId?: string;
  amountPaise?: number;
  currency?: string;
  name?: string;
  description?: string;
  prefillEmail?: string;
  url?: string;
};

/** What the provider's window gives whoever paid. */
export type PaymentProof = {
  razorpayPaymentId: string;
  razorpaySignature: string;
  razorpayOrderId?: string;
  razorpaySubscriptionId?: string;
};

export type CheckoutResult = {
  /** "processing": what was bought comes a little later. */
  state: "applied" | "processing" | "failed" | "cancelled";
  /** For the person; a purchase that they gave up has none. */
  message?: string;
  /** As it is after the purchase. */
  status?: BillingStatus;
};
