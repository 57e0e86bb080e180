/*
 * Writes the robots.txt and sitemap.xml texts, for the main site from its deployment settings and
 * for the documentation host from a list of paths. Both sitemaps go through sitemapOf and share
 * one date of last change, while the main site's rules are built from space-separated lists.
 */
import type { Deployment } from "./deployment.ts";
import { escapeHtml } from "./html.ts";

// Listed by name, since some crawlers only follow rules that name them.
const CRAWLERS =
  "GPTBot ChatGPT-User OAI-SearchBot ClaudeBot Claude-SearchBot Claude-User anthropic-ai PerplexityBot Perplexity-User Google-Extended GoogleOther Applebot-Extended Amazonbot Bytespider CCBot meta-externalagent FacebookBot *";
/**
 * Rules match from the start of a path, and the longest match wins. So `/` opens the site, yet
 * `/startups/dashboard` stays closed although `/startups` is allowed.
 */
const OPEN =
  "/ /about /models /privacy /terms /login /signup /startups /startups/signin /startups/signup /startups/api-docs /llms.txt /llms-full.txt /index.md /about.md /models.md /sitemap.xml";
/** Pages that require signing in. */
const SIGNED_IN =
  "/workspace/ /brimlo/ /admin /api/ /gatekeeper/ /gatekeepers/ /invite/ /blueprint-screenshot/ /explore /workspaces /outputs /profile /context /providers /agent /agents /blueprints /startups/dashboard /startups/apply";
/**
 * Splits at single spaces, so a doubled space in a list would produce a rule with an empty value.
 */
const each = (name: string, values: string) => values.split(" ").map((value) => `${name}: ${value}`);

/**
 * The user agents stand in one run without blank lines, which makes them one group that shares all
 * the rules below it. A blank line there would split the group.
 */
export const robots = ({ home }: Deployment): string =>
  [
    ...each("User-agent", CRAWLERS),
    ...each("Allow", OPEN),
    ...each("Disallow", SIGNED_IN),
    "",
    `Sitemap: ${home}/sitemap.xml`,
    "",
  ].join("\n");

/**
 * The address is a path in PAGES but must be absolute by the time it reaches sitemapOf. Priority
 * is printed with one decimal, so 1 becomes `1.0`.
 */
type Entry = [address: string, changes: "weekly" | "monthly", priority: number];
const PAGES: Entry[] = [
  ["/", "weekly", 1],
  ["/about/", "monthly", 0.9],
  ["/models/", "monthly", 0.9],
  ["/help/", "weekly", 0.6],
  ["/support/", "monthly", 0.6],
  ["/startups", "monthly", 0.9],
  ["/startups/signin", "monthly", 0.8],
  ["/startups/signup", "monthly", 0.8],
  ["/startups/api-docs", "monthly", 0.6],
  ["/privacy", "monthly", 0.5],
  ["/terms", "monthly", 0.5],
  ["/index.md", "monthly", 0.4],
  ["/about.md", "monthly", 0.4],
  ["/models.md", "monthly", 0.4],
  ["/llms.txt", "monthly", 0.4],
  ["/llms-full.txt", "monthly", 0.3],
];

/** An XML sitemap. */
const sitemapOf = (entries: Entry[], changed: string): string =>
  `<?xml version="1.0" encoding="UTF-8"?>
<urlset xmlns="http://www.sitemaps.org/schemas/sitemap/0.9">
${entries
  .map(
    ([address, changes, priority]) =>
      `<url><loc>${escapeHtml(address)}</loc><lastmod>${changed}</lastmod><changefreq>${changes}</changefreq><priority>${priority.toFixed(1)}</priority></url>`,
  )
  .join("\n")}
</urlset>
`;

/** Update this date when the pages change. */
const LAST_CHANGE = "2026-12-31";
/** The files for crawlers on the developer documentation's own host. `pages` are paths on that host. */
export const developerCrawlerFiles = (host: string, pages: string[]): Record<string, string> => ({
  "robots.txt": ["User-agent: *", "Allow: /", "", `Sitemap: ${host}/sitemap.xml`, ""].join("\n"),
  "sitemap.xml": sitemapOf(
    pages.map((path) => [`${host}/${path}`, "monthly", path ? 0.6 : 1]),
    LAST_CHANGE,
  ),
});

/**
 * `home` has no trailing slash and the paths begin with one, so plain joining works. The blog has
 * an address of its own, so it is added unprefixed, and only if set.
 */
export const sitemap = ({ home, blog }: Deployment): string =>
  sitemapOf(
    [...PAGES.map(([path, ...rest]): Entry => [home + path, ...rest]), ...(blog ? [[blog, "weekly", 0.8] as Entry] : [])],
    LAST_CHANGE,
  );
