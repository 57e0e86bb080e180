/*
 * Builds the developer documentation as a map from output path to text and writes nothing to disk
 * itself. Page bodies from the neighbouring modules are framed by docsPage, while stylesheets and
 * sample downloads are read from the source folders. The crawler files join next, everything moves
 * under "developers/", and the redirects are derived from that finished list. A page added to
 * portalFiles therefore gets its redirect and its place in the crawlers' list by itself.
 */
import { readFileSync } from "node:fs";
import { basename, join } from "node:path";
import { developerCrawlerFiles } from "../crawlers.ts";
import type { Deployment } from "../deployment.ts";
import { redirectPage, SITE_STYLE } from "../page.ts";
import { docsPage } from "./frame.ts";
import { home } from "./home.ts";
import { quickstart } from "./quickstart.ts";
import { reference } from "./reference.ts";
import { samples, supportTriage } from "./samples.ts";

/**
 * Resolves against this module's folder and not the working directory, so the build can start from
 * anywhere. A missing file throws.
 */
const read = (path: string) => readFileSync(join(import.meta.dirname, path), "utf8");
const SAMPLE = "samples/support-triage/";

/** The files of the developer documentation, by path on its host. */
const portalFiles = (site: Deployment): Record<string, string> => ({
  "docs.css": SITE_STYLE() + read("../code.css") + read("docs.css"),
  "index.html": docsPage(site, {
    path: "",
    description: "Call Velmo’s models from your own programs, with the OpenAI or Anthropic client that you know.",
    body: home,
  }),
  "quickstart/index.html": docsPage(site, {
    path: "quickstart/",
    title: "Quickstart",
    description: "From an API key to a reply in your own code, in ten minutes.",
    body: quickstart,
  }),
  "reference/index.html": docsPage(site, {
    path: "reference/",
    title: "API reference",
    description: "Every endpoint, field and error of the Velmo API.",
    body: reference,
  }),
  "samples/index.html": docsPage(site, {
    path: "samples/",
    title: "Samples",
    description: "Whole programs that use the Velmo API, to download and run.",
    body: samples,
  }),
  [`${SAMPLE}index.html`]: docsPage(site, {
    path: SAMPLE,
    title: "Support inbox triage",
    description: "A sample program that sorts customer messages and drafts the replies.",
    body: supportTriage,
  }),
  [`${SAMPLE}triage.mjs`]: read(`${SAMPLE}triage.mjs`).replace("https://velmo.example", site.home),
  [`${SAMPLE}tickets.json`]: read(`${SAMPLE}tickets.json`),
});

export function developerFiles(site: Deployment): Record<string, string> {
  const portal = portalFiles(site);
  const pages = Object.keys(portal).filter((name) => name.endsWith("index.html"));
  // Uses the names before "developers/" is added, since crawlers see paths from the
  // documentation's own host: "quickstart/index.html" becomes "quickstart/", and "index.html"
  // becomes "".
  const forCrawlers = site.developers
    ? developerCrawlerFiles(
        site.developers,
        pages.map((name) => name.replace("index.html", "")),
      )
    : {};
  const files = Object.entries({ ...portal, ...forCrawlers }).map(([name, text]) => [`developers/${name}`, text] as const);
  // Relative links need the trailing slash of a page's URL: redirect URLs without it.
  const folders = files.filter(([name]) => name.endsWith("/index.html")).map(([name]) => name.replace("/index.html", ""));
  // The target is relative to the folder's parent: "developers/samples/support-triage.html" leads
  // to "support-triage/", and "developers.html" to "developers/".
  const redirects = folders.map(
    (folder) => [`${folder}.html`, redirectPage(`${basename(folder)}/`, "Velmo Developers")] as const,
  );
  return Object.fromEntries([...files, ...redirects]);
}
