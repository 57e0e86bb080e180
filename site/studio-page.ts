/** What the studio's HTML page contains for search engines and for readers without scripts. */
import { DOWNLOAD_LINKS } from "../app/common/download-links.ts";
import {
  BEHAVIOURS,
  CONNECTORS,
  INPUTS,
  LANDING_PLANS,
  MODEL_CARDS,
  PLATFORMS,
  PRODUCTS,
  QUESTIONS,
  UPLOAD_LIMIT,
} from "../app/common/product-facts.ts";
import { type Deployment, headTag, structuredData } from "./deployment.ts";
import { html, Markup } from "./html.ts";
import { socialTags } from "./page.ts";

export const TITLE = "Velmo AI — the Indian intelligence company";
/**
 * Used as the meta description, in the social tags, in the organization's structured data and as
 * the first paragraph for readers without scripts, so it must remain plain text.
 */
export const SUMMARY =
  "Velmo makes what you describe: documents, sheets, slides, sites and apps, as files you can open, change and ship.";
/**
 * Takes the first plan as the free one. Its name and grant are published beside a price of 0, so
 * the free plan has to stay first in `LANDING_PLANS`.
 */
const [FREE] = LANDING_PLANS;
/** Plans for a single person. */
export const OWN_PLANS = LANDING_PLANS.filter(({ id }) => id !== "team");
/**
 * The added question goes only into the structured data of the home page. The text for readers
 * without scripts takes the first five of `QUESTIONS` and so doesn't show it.
 */
const ALL_QUESTIONS = [
  ...QUESTIONS,
  { title: "How large may a file be?", text: `Up to ${UPLOAD_LIMIT} for each file you attach.` },
];

const questionPage = (questions: { title: string; text: string }[]) => ({
  "@type": "FAQPage",
  mainEntity: questions.map(({ title, text }) => ({
    "@type": "Question",
    name: title,
    acceptedAnswer: { "@type": "Answer", text },
  })),
});
/**
 * The same function under the name that other pages import, so a change to its shape changes the
 * startups page too.
 */
export const faqData = questionPage;

/** Structured data of the two models, as software applications. */
export function softwareEntries({ home }: Deployment) {
  // The cards are told apart by position alone: the general model must come first and the security
  // model second. Swapped cards would put each name and description under the other's id, and with
  // fewer than two, reading `name` would throw.
  const [general, security] = MODEL_CARDS;
  // `replace` with a string changes the first match only and heeds case, which is enough as long
  // as `PLATFORMS` names each system once. The general model's entry carries the free plan as its
  // offer and the texts of the first five behaviours as its features.
  return [
    {
      "@type": "SoftwareApplication",
      "@id": `${home}/#velmo`,
      name: general!.name,
      description: general!.blurb,
      url: `${home}/`,
      applicationCategory: "BusinessApplication",
      operatingSystem: PLATFORMS.replace("Mac", "macOS").replace("iPhone", "iOS"),
      offers: { "@type": "Offer", price: "0", priceCurrency: "USD", description: `${FREE!.name} plan: ${FREE!.grant}` },
      featureList: BEHAVIOURS.slice(0, 5).map(({ text }) => text),
    },
    {
      "@type": "SoftwareApplication",
      "@id": `${home}/#velmo-tulm`,
      name: security!.name,
      description: security!.blurb,
      url: `${home}/models/`,
      applicationCategory: "SecurityApplication",
    },
  ];
}

export function organization({ home, contact, profiles }: Deployment) {
  return {
    "@type": "Organization",
    "@id": `${home}/#organization`,
    name: "Velmo",
    legalName: "Velmo",
    url: `${home}/`,
    logo: { "@type": "ImageObject", url: `${home}/brand/velmo-icon-512.png`, width: 512, height: 512 },
    image: `${home}/brand/og-image.png`,
    description: SUMMARY,
    ...(profiles.length && { sameAs: profiles }),
    ...(contact && {
      email: contact,
      contactPoint: { "@type": "ContactPoint", contactType: "customer support", email: contact, availableLanguage: "en" },
    }),
  };
}
export const website = ({ home }: Deployment) => ({
  "@type": "WebSite",
  "@id": `${home}/#website`,
  name: "Velmo",
  url: `${home}/`,
  publisher: { "@id": `${home}/#organization` },
});

/** Redirects from `www.` to the bare host: the session is stored per host. */
const toBareHost = ({ origin }: Deployment) =>
  origin &&
  new Markup(
    `<script>if (location.hostname === ${JSON.stringify(`www.${new URL(origin).hostname}`)}) location.replace(location.href.replace("//www.", "//"));</script>`,
  );

export const studioHead = (site: Deployment): string =>
  html`${toBareHost(site)}
${Object.entries({
  description: SUMMARY,
  robots: "index,follow,max-image-preview:large",
  "theme-color": "#171717",
  "application-name": "Velmo",
  author: "Velmo",
}).map(([name, content]) => headTag("meta", { name, content }))}
${[
  { rel: "canonical", href: `${site.home}/` },
  { rel: "alternate", type: "text/plain", title: "LLM summary", href: "/llms.txt" },
  { rel: "alternate", type: "text/markdown", title: "Velmo for language models", href: "/index.md" },
  { rel: "describedby", href: "/llms.txt" },
  { rel: "sitemap", type: "application/xml", title: "Sitemap", href: "/sitemap.xml" },
  { rel: "apple-touch-icon", href: "/brand/velmo-icon-192.png" },
].map((link) => headTag("link", link))}
${socialTags(site, { path: "/", title: TITLE, description: SUMMARY })}
${Object.entries({
  "og:locale": "en_US",
  "og:image:width": "1200",
  "og:image:height": "630",
  "og:image:alt": "Velmo — intelligence that finishes",
}).map(([property, content]) => headTag("meta", { property, content }))}
${structuredData({
  "@context": "https://schema.org",
  "@graph": [
    organization(site),
    website(site),
    {
      "@type": "WebPage",
      "@id": `${site.home}/#webpage`,
      url: `${site.home}/`,
      name: TITLE,
      isPartOf: { "@id": `${site.home}/#website` },
      about: { "@id": `${site.home}/#organization` },
      primaryImageOfPage: { "@type": "ImageObject", url: `${site.home}/brand/og-image.png`, width: 1200, height: 630 },
    },
    ...softwareEntries(site),
    questionPage(ALL_QUESTIONS),
  ],
})}`.text;

/** The home page's text for readers without scripts. */
export const studioCopy = (site: Deployment): string => {
  // The space after the link separates neighbours that are written without a gap below. The path
  // is joined directly to the origin, so it has to begin with a slash; this holds for the entries
  // of `DOWNLOAD_LINKS` as well.
  const link = (path: string, name: string) => html`<a href="${site.origin}${path}">${name}</a> `;
  // The style is inside `noscript`, so it applies only when scripts are off. It then hides the
  // empty `#root` and lets the page scroll. In the list of models, `value` looks a spec up by its
  // label: “Context” may be absent and its sentence is then left out, but “Experts”, “Input” and
  // `params` are expected on each card. The labels must match those in `MODEL_CARDS` letter for
  // letter.
  return html`<noscript>
<style>html, body { height: auto !important; overflow: auto !important; } #root { display: none; } .copy { max-width: 40rem; margin: auto; padding: 3rem 1.25rem; font: 16px/26px system-ui, sans-serif; } .copy h1 { font-size: 40px; line-height: 1.1; } .copy h2 { margin: 2.5rem 0 .25rem; font-size: 20px; } .copy p { margin: .5rem 0; } .copy ul { padding-left: 1.25rem; list-style: disc; } .copy a { text-decoration: underline; }</style>
<main class="copy">
<h1>Velmo</h1>
<p>${SUMMARY}</p>
<h2>What Velmo does</h2>
<ul>${BEHAVIOURS.map(({ title, text }) => html`<li><strong>${title}.</strong> ${text}</li>`)}</ul>
<h2>The Velmo models</h2>
<ul>${MODEL_CARDS.map(({ name, params, specs }) => {
    const value = (label: string) => specs.find((spec) => spec.label === label)?.value;
    const context = value("Context");
    return html`<li><strong>${name}.</strong> ${params!.total}, ${params!.active}. Experts: ${value("Experts")}. ${context && `Context: ${context}. `}Input: ${value("Input")}.</li>`;
  })}</ul>
<p>${link("/models/", "Full model cards")}</p>
<h2>Plans</h2>
<ul>${OWN_PLANS.map(({ name, price, grant }) => html`<li><strong>${name}.</strong> ${price} a month, ${grant}</li>`)}</ul>
<h2>What you can give it</h2>
<ul>${INPUTS.map(({ title, text }) => html`<li><strong>${title}.</strong> ${text}</li>`)}</ul>
<p>Audio and PDF aren’t supported.</p>
<h2>Frequently asked questions</h2>
${QUESTIONS.slice(0, 5).map(({ title, text }) => html`<p><strong>${title}</strong> ${text}</p>`)}
<h2>Get started</h2>
<p>${link("/signup", "Start free")}${link("/login", "Log in")}</p>
<p>Building a company? See ${link("/startups", "Velmo for Startups")}</p>
<p>${link(DOWNLOAD_LINKS.mac, "Download for Mac")}${link(DOWNLOAD_LINKS.windows, "Download for Windows")}${link("/models/", "Models")}${link("/startups", "Velmo for Startups")}${link("/about/", "About")}${site.blog && html`<a href="${site.blog}">Blog</a> `}${link("/privacy", "Privacy Policy")}${link("/terms", "Terms of Service")}${link("/llms.txt", "llms.txt")}</p>
</main>
</noscript>`.text;
};

/** The product's connectors and features as text, for `llms.txt` and similar files. */
export const CONNECTOR_SENTENCE = `It works with the accounts you connect: ${CONNECTORS.join(", ")}.`;
/**
 * The asterisks are Markdown for bold, so these lines suit text files and would show the asterisks
 * if put into HTML.
 */
export const PRODUCT_LINES = PRODUCTS.map(({ name, blurb }) => `**${name}.** ${blurb}`);
