/** Finds the website that a short name such as "blog" means. If several match, the agent must ask, so that no wrong site is opened. */

const bareForm = (text: string) =>
  text
    .trim()
    .toLowerCase()
    .replace(/^[a-z][a-z0-9+.-]*:\/\//, "")
    .replace(/[/?#].*$/s, "")
    .replace(/:\d+$/, "")
    .replace(/^www\./, "")
    .replace(/\.$/, "");

/**
 * `options` depends on the reason: "ambiguous" carries the hosts that fit, "none" carries all
 * known hosts, so that the agent can offer them.
 */
type NoMatch = { ok: false; reason: "none" | "ambiguous"; options: string[] };
export type SiteMatch = { ok: true; host: string } | NoMatch;

/** Minimum length for a partial match: shorter names match too many sites. */
const SHORTEST_PART = 3;

export function matchSite(query: string, candidates: readonly string[]): SiteMatch {
  const wanted = bareForm(query);
  const options = [...new Set(candidates.map(bareForm).filter(Boolean))];
  if (!wanted) return { ok: false, reason: "none", options };
  // Must come before the suffix step: there, "example.com" would fit blog.example.com and
  // shop.example.com, too.
  if (options.includes(wanted)) return { ok: true, host: wanted };
  const label = (host: string) => host.split(".", 1)[0] ?? "";
  const isLong = wanted.length >= SHORTEST_PART;
  // Ordered from strict to loose: whole first label, parent domain, start of the first label, any
  // substring.
  const steps: ((host: string) => boolean)[] = [
    (host) => label(host) === wanted,
    (host) => host.endsWith(`.${wanted}`),
    (host) => isLong && label(host).startsWith(wanted),
    (host) => isLong && host.includes(wanted),
  ];
  // The first step with a hit decides, even if it is ambiguous. Looser steps could only add hosts,
  // not settle the choice.
  for (const fits of steps) {
    const found = options.filter(fits);
    if (found.length > 1) return { ok: false, reason: "ambiguous", options: found };
    if (found[0]) return { ok: true, host: found[0] };
  }
  return { ok: false, reason: "none", options };
}

export function describeNoMatch(query: string, { reason, options }: NoMatch, serverName: string): string {
  const names = options.join(", ");
  if (reason === "ambiguous") {
    return `“${query}” could be any of these websites on ${serverName}: ${names}. Ask the user which one, or pass its full address as url.`;
  }
  const known = names ? `The websites known on ${serverName} are: ${names}.` : `No website is known on ${serverName} yet.`;
  return `No website like “${query}” was found on ${serverName}. ${known} Pass the site’s own address as url, or ask the user.`;
}
