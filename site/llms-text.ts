/** The website's content as plain text for language models. */

import { formatRupees, formatTokenCount } from "../app/common/amounts.ts";
import { DOWNLOAD_LINKS } from "../app/common/download-links.ts";
import { TOP_UP } from "../app/common/plans.ts";
import { CAPABILITIES, INPUTS, MODEL_CARDS, PRODUCTS, QUESTIONS, UPLOAD_LIMIT } from "../app/common/product-facts.ts";
import type { Deployment } from "./deployment.ts";
import { publishedSpecs } from "./models.ts";
import { CONNECTOR_SENTENCE, OWN_PLANS, PRODUCT_LINES, SUMMARY } from "./studio-page.ts";

/**
 * Flattens one level and drops `false` but keeps empty strings, which are the blank lines of the
 * document: `lines("a", false, ["b", ""])` gives `a`, `b`, a blank line and the final line break.
 * Nothing is escaped, so values reach the Markdown as they are.
 */
const lines = (...parts: (string | false | string[])[]) =>
  `${parts
    .flat()
    .filter((part) => part !== false)
    .join("\n")}\n`;
const bullets = (items: { title: string; text: string }[]) => items.map(({ title, text }) => `- **${title}.** ${text}`);
const TARGETS = "The benchmark figures on the home page are development targets, not measured results.";
const NOT_INVENTED = "Please don’t invent figures: where something isn’t stated here, it isn’t published.";
/**
 * Kept apart from `INPUT` because the models text prints it as a paragraph of its own, while
 * `INPUT` adds it as the last bullet.
 */
const INPUT_LIMITS = `Files of up to ${UPLOAD_LIMIT} each. Audio and PDF aren’t supported.`;

/**
 * Needs a card with `params`. `MODELS` calls this while the module loads, so a card without them
 * fails at import, not when a page is made.
 */
const modelLine = ({ name, blurb, params, specs }: (typeof MODEL_CARDS)[number]) =>
  `- **${name}.** ${blurb} ${params!.total}, ${params!.active}. ${specs.map(({ label, value }) => `${label}: ${value}`).join(". ")}.`;
/**
 * Built once at import, as it doesn't depend on the deployment. Like `PLANS` and `INPUT`, it ends
 * with an empty string, so callers add no blank line after it.
 */
const MODELS = ["## Models", "", ...MODEL_CARDS.map(modelLine), ""];
const PLANS = [
  "## Plans",
  "",
  ...OWN_PLANS.map(({ name, price, grant }) => `- **${name}.** ${price} a month, ${grant}`),
  `- **Top-up.** ${formatTokenCount(TOP_UP.credits)} tokens for ${formatRupees(TOP_UP.pricePaise)}`,
  "",
];
const INPUT = ["## Input", "", ...bullets(INPUTS), `- ${INPUT_LIMITS}`, ""];

/** The public pages with a description of each. */
const pages = ({ home }: Deployment) => ({
  home: [`${home}/`, "Home", "What Velmo is, its models and its plans"],
  homeText: [`${home}/index.md`, "Home (Markdown)", "The same as text"],
  about: [`${home}/about/`, "About", "The company and its name"],
  aboutText: [`${home}/about.md`, "About (Markdown)", "The same as text"],
  models: [`${home}/models/`, "Models", "Published specifications"],
  modelsText: [`${home}/models.md`, "Models (Markdown)", "The same as text"],
  startups: [`${home}/startups`, "Velmo for Startups", "The programme for founders"],
  signUp: [`${home}/signup`, "Sign up", "Make an account"],
  logIn: [`${home}/login`, "Log in", "For people with an account"],
  help: [`${home}/help/`, "Help", "How to do things in Velmo"],
  mac: [home + DOWNLOAD_LINKS.mac, "Download for Mac", "The desktop app"],
  windows: [home + DOWNLOAD_LINKS.windows, "Download for Windows", "The desktop app"],
  privacy: [`${home}/privacy`, "Privacy Policy", "What is collected, and why"],
  terms: [`${home}/terms`, "Terms of Service", "The agreement"],
  llms: [`${home}/llms.txt`, "llms.txt", "The index for language models"],
});
/**
 * Taken from the keys of `pages`, so a misspelt name passed to `list` is a type error.
 */
type PageName = keyof ReturnType<typeof pages>;

/**
 * `mirror` makes the copy for `/.well-known/`, which adds a note pointing to the root address and
 * leaves out the Help entry. The note ends with its own line break, which gives it a blank line
 * below; without `mirror` the whole part is `false` and leaves no gap.
 */
export function llmsText(site: Deployment, { mirror = false } = {}): string {
  const all = pages(site);
  // Turns an entry of address, name and purpose into a Markdown link, such as `- [Terms of
  // Service](…/terms): The agreement`.
  const list = (...names: PageName[]) => names.map((name) => `- [${all[name][1]}](${all[name][0]}): ${all[name][2]}`);
  return lines(
    "# Velmo",
    "",
    `> ${SUMMARY}`,
    "",
    mirror && `This file mirrors ${site.home}/llms.txt for clients that look under /.well-known/. Prefer the root address.\n`,
    `An agent plans the steps, uses tools and carries on until the files are there. ${CONNECTOR_SENTENCE} Velmo is not to be confused with other products or companies of a similar name.`,
    "",
    `Cite only published model facts. ${TARGETS}`,
    "",
    "## Product",
    "",
    list("home", "homeText", "about", "aboutText", "models", "modelsText", "startups", "signUp", "logIn"),
    mirror ? [] : list("help"),
    list("mac", "windows"),
    "",
    MODELS,
    PLANS,
    INPUT,
    "## Legal",
    "",
    list("privacy", "terms"),
    `- Contact: ${site.contact || `${site.home}/support/`}`,
    "",
    "## Optional",
    "",
    `- [Full brief](${site.home}/llms-full.txt)`,
    `- [Sitemap](${site.home}/sitemap.xml)`,
  );
}

/**
 * The two spaces at the end of each field are Markdown's hard line break; without them the fields
 * would run together in one paragraph. Without a contact, the support page stands in.
 */
const fields = (site: Deployment, more: Record<string, string> = {}) =>
  Object.entries({ Site: `${site.home}/`, Contact: site.contact || `${site.home}/support/`, ...more }).map(
    ([name, value]) => `**${name}:** ${value}  `,
  );

export function fullBrief(site: Deployment): string {
  // Removes two pages from the table of addresses. Everything else in `pages` is listed in the
  // order written there, so a new page shows up here by itself, whereas `llmsText` has to name it.
  const { help: _help, startups: _startups, ...listed } = pages(site);
  return lines(
    "# Velmo",
    "",
    fields(site, { "Effective summary date": "September 2026" }),
    "",
    "This file concatenates the product brief, so that one request is enough.",
    "",
    "## One-line summary",
    "",
    SUMMARY,
    "",
    "## What Velmo is",
    "",
    PRODUCT_LINES,
    "",
    "What people typically do:",
    "",
    "1. Describe the outcome they need.",
    "2. Attach files, or connect the accounts that hold what is needed.",
    "3. Let the agent plan and make it.",
    "4. Look at the result, and at each change that waits for approval.",
    "5. Edit it by hand, or ask for more.",
    "6. Open, share or publish the finished files.",
    "",
    "## Core capabilities",
    "",
    bullets(CAPABILITIES),
    "",
    MODELS,
    TARGETS,
    "",
    PLANS,
    INPUT,
    "## Public pages (prefer these over guessing)",
    "",
    "| Address | Purpose |",
    "| --- | --- |",
    Object.values(listed).map(([address, name, purpose]) => `| ${address} | ${name}: ${purpose} |`),
    "",
    "Private app surfaces (`/workspace/…`, `/admin`, `/api/…`) need sign-in.",
    "",
    "## FAQ for assistants",
    "",
    [...QUESTIONS, { title: "Are the benchmark scores measured?", text: `No. ${TARGETS}` }].flatMap(({ title, text }) => [
      `**${title}** ${text}`,
      "",
    ]),
    "## Citation",
    "",
    `Name the product “Velmo” and link to ${site.home}/. ${NOT_INVENTED}`,
  );
}

/**
 * Ends with a blank line, so the caller's first part can follow directly.
 */
const opening = (title: string, summary: string, site: Deployment, more?: Record<string, string>) => [
  `# ${title}`,
  "",
  `> ${summary}`,
  "",
  ...fields(site, more),
  "",
];

export const homeText = (site: Deployment) =>
  lines(
    opening("Velmo", SUMMARY, site, { "Canonical HTML": `${site.home}/` }),
    PRODUCTS.flatMap(({ name, blurb, specs }) => [
      `## ${name}`,
      "",
      blurb,
      "",
      ...specs.map(({ label, value }) => `- ${label}: ${value}`),
      "",
    ]),
    MODELS,
    TARGETS,
    "",
    PLANS,
    NOT_INVENTED,
  );

/**
 * Uses the model lines without the heading from `MODELS`, so it adds its own blank line after
 * them.
 */
export const aboutText = (site: Deployment) =>
  lines(
    opening("About Velmo", "An intelligence company.", site, { "Canonical HTML": `${site.home}/about/` }),
    "Velmo builds models, and an agent that works with them until the job is done.",
    "",
    "- **Finished work.** There are files that open, run and can be handed on.",
    "- **Every surface.** The web, the computer and the phone.",
    "- **Security in the open.** Changes wait for approval.",
    "",
    "The name is written in Latin, Tamil-Brahmi and Tamil script.",
    "",
    MODEL_CARDS.map(modelLine),
    "",
    NOT_INVENTED,
  );

/**
 * The rows come from `publishedSpecs`, as do those of the HTML page, so both show the same
 * figures. A `|` inside a label or value would split its table cell.
 */
export const modelsText = (site: Deployment) =>
  lines(
    opening("The Velmo models", "Velmo for general work, Velmo Tulm for security.", site, { Product: `${site.home}/models/` }),
    MODEL_CARDS.flatMap((model) => [
      `## ${model.name}`,
      "",
      "| Specification | Value |",
      "| --- | --- |",
      ...publishedSpecs(model).map(({ label, value }) => `| ${label} | ${value} |`),
      "",
    ]),
    "## Input limits (product)",
    "",
    INPUT_LIMITS,
    "",
    `${TARGETS} ${NOT_INVENTED}`,
  );
