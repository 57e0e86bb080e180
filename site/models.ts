/*
 * Renders the page of published model figures and supplies the rows that the Markdown version
 * reuses. `publishedSpecs` puts the parameters first and adds the platforms if a card doesn't
 * state its own "Available on". `modelCards` turns those rows into cards, and `modelsPage` places
 * them between the introduction and the links to sign up.
 */
import { MODEL_CARDS, type ModelCard, PLATFORMS } from "../app/common/product-facts.ts";
import { type Deployment, headTag, structuredData } from "./deployment.ts";
import { html } from "./html.ts";
import { sitePage } from "./page.ts";
import { softwareEntries } from "./studio-page.ts";

/** A model's published specifications, parameters first. */
export const publishedSpecs = ({ params, specs }: ModelCard) => [
  ...(params ? [{ label: "Parameters", value: `${params.total}, ${params.active}` }] : []),
  ...specs,
  ...(specs.some(({ label }) => label === "Available on") ? [] : [{ label: "Available on", value: PLATFORMS }]),
];

/**
 * Returns a list, which `html` joins without separators. The model's id becomes the element's id,
 * so a fragment link can point at a card; it must be unique on the page.
 */
export const modelCards = () =>
  MODEL_CARDS.map(
    (model) => html`<article class="card" id="${model.id}"><h2>${model.name}</h2><p>${model.blurb}</p>
<dl class="specs">${publishedSpecs(model).map(({ label, value }) => html`<div><dt>${label}</dt><dd>${value}</dd></div>`)}</dl></article>\n`,
  );

/**
 * The `main` id is the target of the frame's skip link. A footer entry without a value, such as
 * `contact` when the deployment has none, renders as nothing.
 */
export const modelsPage = (site: Deployment): string =>
  sitePage(site, {
    path: "/models/",
    title: "Velmo models — Velmo and Velmo Tulm",
    description: "The published specifications of Velmo, for general work, and Velmo Tulm, for security.",
    head: [
      headTag("link", { rel: "alternate", type: "text/plain", title: "LLM summary", href: "/llms.txt" }),
      headTag("link", { rel: "alternate", type: "text/markdown", title: "Models for language models", href: "/models.md" }),
      structuredData({
        "@context": "https://schema.org",
        "@type": "CollectionPage",
        name: "The Velmo models",
        url: `${site.home}/models/`,
        about: softwareEntries(site),
      }),
    ],
    header: html`<a href="${site.origin}/about/">About</a><a href="${site.origin}/">Back to Velmo</a>`,
    footer: ["home", "about", "mac", "windows", "privacy", "terms", "support", "llms", "contact"],
    body: html`<main id="main">
<h1>The Velmo models</h1>
<p class="lede">Two models: Velmo for general work, Velmo Tulm for security. These are their published figures.</p>
<div class="cards rows">${modelCards()}</div>
<p class="lede">The chart on the <a href="${site.origin}/#benchmarks">home page</a> shows the scores we are aiming for, not measured results.</p>
<section class="part"><h2>Try them</h2><div><p>Velmo is free to begin.</p>
<p class="buttons"><a class="button first" href="${site.origin}/signup">Start free</a><a class="button" href="${site.origin}/">Home</a></p></div></section>
</main>`,
  });
