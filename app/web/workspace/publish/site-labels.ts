import type { DomainPurchase, SiteDomain, SiteState } from "../../../../server-api/index.ts";
import { slugify } from "../../../common/slug.ts";

/** Suggests a host name from an app's title. The result may be empty or too short. */
export const suggestSiteSlug = (title: string) => slugify(title).slice(0, 63);

/** DNS record that connects a domain with the site. A bare domain can't have a CNAME record. */
export function dnsRecordFor(hostname: string, { cname, ip }: NonNullable<SiteState["domainTarget"]>) {
  const isBare = !hostname.startsWith("www.") && hostname.split(".").length < 3;
  return isBare && ip ? { type: "A", value: ip } : { type: "CNAME", value: cname };
}

const CERTIFICATES: Record<string, string> = {
  issued: "Connected, certificate issued.",
  pending: "Connected; the certificate is being issued, which takes a minute or two.",
};
const POINTS: Record<string, string> = { ok: "DNS points here", elsewhere: "DNS points somewhere else" };

/** Status of a domain in one or two sentences. */
export function describeDomain({ state, certificate, checked }: SiteDomain): string {
  if (state === "attached") {
    const connected = CERTIFICATES[certificate] ?? "Connected. The certificate is managed by the deployment.";
    return checked?.error ? `${connected} ${checked.error}` : connected;
  }
  if (!checked) return "DNS changes can take a while to spread. Use the check button once the records are in place.";
  if (checked.error) return checked.error;
  const txt = checked.txt === "found" ? "verification record found" : "verification record not found yet";
  return `Last check: ${txt}; ${POINTS[checked.dns] ?? "DNS record not found yet"}.`;
}

/** Status of a domain purchase, as shown on the site `here`. */
export function describeDomainPurchase({ state, expiresAt, siteSlug, attached, problem }: DomainPurchase, here: string): string {
  const place = siteSlug === here ? "this site" : siteSlug;
  switch (state) {
    case "paying":
      return "Waiting for the payment.";
    case "registering":
      return "Paid. Registering now; this takes a minute.";
    case "registered": {
      if (expiresAt && expiresAt <= new Date()) return `Ended on ${expiresAt.toLocaleDateString()}.`;
      const until = expiresAt ? ` until ${expiresAt.toLocaleDateString()}` : "";
      return `Registered${until}.${place ? ` ${attached ? "Attached" : "Being attached"} to ${place}.` : ""}`;
    }
    case "failed":
      return `Could not be registered${problem ? `: ${problem}` : ""}. The payment is being refunded.`;
    case "refunded":
      return "Could not be registered; the payment was refunded.";
    default:
      return "";
  }
}
