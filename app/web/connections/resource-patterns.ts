/**
 * Resources are matched by URL patterns such as `https://host/:team/files/*`. ":name" matches one path segment, "*" matches the rest, and a
 * host that starts with "*." matches all subdomains.
 */
import type { AccountDescription, ConnectorResource } from "../../../server-api/index.ts";

export const stripScheme = (address: string) => address.replace(/^[a-z][a-z0-9+.-]*:\/\//i, "");
/** Normalizes a URL for comparison: removes the scheme and converts to lower case. */
const bare = (address: string) => stripScheme(address.trim().toLowerCase());

/** Returns whether a typed host matches "*.domain", or could when completed. Returns null for patterns without a wildcard host. */
function matchesWildcardHost(typed: string, pattern: string): boolean | null {
  if (!pattern.startsWith("*.")) return null;
  const host = typed.split("/")[0] as string;
  const domain = (pattern.split("/")[0] as string).slice(1);
  return host.endsWith(domain) || domain.startsWith(`.${host}`);
}

/** Returns whether the typed text could be the beginning of a matching URL. */
export function matchesUrlPattern(typedText: string, urlPattern: string): boolean {
  const [typed, pattern] = [bare(typedText), bare(urlPattern)];
  if (!typed) return false;
  const byHost = matchesWildcardHost(typed, pattern);
  if (byHost !== null) return byHost;
  const [given, wanted] = [typed.split("/"), pattern.split("/")];
  for (let index = 0; index < Math.max(given.length, wanted.length); index++) {
    const [have, want] = [given[index], wanted[index]];
    const last = index === given.length - 1;
    if (want === "*" || have === undefined) return true;
    if (want === undefined) return last && have === "";
    if (want.startsWith(":")) {
      if (have === "") return true;
    } else if (have !== want) {
      return last && (have.startsWith(want) || want.startsWith(have));
    }
  }
  return true;
}

export type PatternMatch = { kind: "full" } | { kind: "none" } | { kind: "prefix"; suffix: string };
const FULL: PatternMatch = { kind: "full" };
const NONE: PatternMatch = { kind: "none" };

/**
 * Returns whether the typed URL matches completely, not at all, or as a prefix. For a prefix, `suffix` is the missing part of the pattern.
 */
export function classifyUrlAgainstPattern(typedText: string, urlPattern: string): PatternMatch {
  const text = typedText.trim();
  const typed = bare(text);
  const prefix = (suffix: string): PatternMatch => ({ kind: "prefix", suffix });
  if (!typed) return prefix(stripScheme(urlPattern));
  const scheme = /^[a-z][a-z0-9+.-]*:\/\//i.exec(urlPattern)?.[0] ?? "";
  if (text.length <= scheme.length && urlPattern.toLowerCase().startsWith(text.toLowerCase())) {
    return prefix(urlPattern.slice(text.length));
  }
  const byHost = matchesWildcardHost(typed, bare(urlPattern));
  if (byHost !== null) return byHost ? FULL : NONE;
  const [given, wanted] = [typed.split("/"), stripScheme(urlPattern).split("/")];
  for (let index = 0; index < Math.max(given.length, wanted.length); index++) {
    const [have, want] = [given[index], wanted[index]];
    const last = index === given.length - 1;
    const rest = wanted.slice(index).join("/");
    if (want === "*") return have === undefined ? prefix("/*") : FULL;
    if (have === undefined) return prefix(`/${rest}`);
    if (want === undefined) return last && have === "" ? FULL : NONE;
    if (want.startsWith(":")) {
      if (have === "") return prefix(rest);
    } else if (have !== want.toLowerCase()) {
      return last && want.toLowerCase().startsWith(have) ? prefix(rest.slice(have.length)) : NONE;
    }
  }
  return FULL;
}

const wordsOf = (text: string) => text.toLowerCase().split(/\s+/).filter(Boolean);
export const containsWords = (text: string, query: string) => {
  const searched = text.toLowerCase();
  return wordsOf(query).every((word) => searched.includes(word));
};
export const matchesResourceWords = (query: string, { title, description, urlPattern }: ConnectorResource) =>
  containsWords(`${title} ${description} ${urlPattern}`, query);
/** Returns whether to suggest the resource for the typed text. */
export const resourceMatches = (query: string, resource: ConnectorResource) =>
  matchesUrlPattern(query, resource.urlPattern) || matchesResourceWords(query, resource);

/** Returns the positions of the placeholders that the person still has to replace. */
export function urlPlaceholders(address: string): { start: number; end: number }[] {
  return [...address.matchAll(/(?<=\/):[a-z_]\w*|(?<=\/)\*(?=\/)/gi)].map(({ index, 0: text }) => ({
    start: index,
    end: index + text.length,
  }));
}

/** Returns the fixed beginning of the pattern, ending with "/". Returns null if it has no scheme or host. */
export function patternBaseUrl(pattern: string): string | null {
  const [, host, path = ""] = /^([a-z][a-z0-9+.-]*:\/\/[^/*:]+(?::\d+)?)(\/[^*:]*)?/i.exec(pattern) ?? [];
  return host ? `${host}${path}`.replace(/\/?$/, "/") : null;
}

export const patternHost = (pattern: string): string | null => stripScheme(pattern).split("/")[0]?.replace(/\*+$/, "") || null;

/** Returns the URL patterns for which the account lacks permission. */
export function missingGrants(
  { grantedResourceUrlPatterns: granted }: AccountDescription,
  { grantable, urlPattern }: ConnectorResource,
): string[] {
  return !grantable || !granted || granted.includes(urlPattern) ? [] : [urlPattern];
}

/** Adds a missing scheme and removes a trailing "/*". */
export function normalizeResourceUrl(text: string): string {
  const address = text.trim();
  const whole = address && !/^https?:\/\//i.test(address) ? `https://${address}` : address;
  return whole.replace(/\/\*$/, "");
}

/** Matches every URL. Offered only if no other resource type matches. */
export const CATCH_ALL = "https://*";

/** Returns whether a complete URL matches the pattern. A trailing slash makes no difference. */
export function urlPatternAccepts(urlPattern: string, url: string): boolean {
  if (!URL.canParse(url)) return false;
  if (urlPattern === CATCH_ALL) return /^https?:$/.test(new URL(url).protocol);
  try {
    const pattern = new URLPattern(urlPattern);
    return pattern.test(url) || pattern.test(url.endsWith("/") ? url.replace(/\/+$/, "") : `${url}/`);
  } catch {
    return false;
  }
}
