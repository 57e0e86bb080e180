/*
 * Builds the About page as a string: fixed prose, the name in three scripts, and one card for each
 * model. The deployment's settings supply the link prefixes, the absolute addresses in the
 * structured data and the contact link, and sitePage puts head, header, body and footer together.
 * The model cards take their names and blurbs from MODEL_CARDS, while their figures come from
 * publishedSpecs and are then narrowed by a list of labels kept here.
 */
import { MODEL_CARDS } from "../app/common/product-facts.ts";
import { contactLink, type Deployment, headTag, structuredData } from "./deployment.ts";
import { html, Markup } from "./html.ts";
import { publishedSpecs } from "./models.ts";
import { section, sitePage } from "./page.ts";
import { BRAHMI_NAME } from "./wordmark.ts";

/**
 * The fixed 72px first row gives all three scripts the same height, so the captions line up
 * although the Latin text is 40px, the Tamil 32px and the drawing 44px high. On narrow screens the
 * Tamil size follows the width: 5.6vw is about 20px on a 360px screen, and the 22px cap takes over
 * from about 393px.
 */
const STYLE = new Markup(`<style>
.name { display: grid; grid-template-columns: repeat(3, 1fr); gap: 12px; margin-bottom: 32px; }
.name figure { display: grid; grid-template-rows: 72px auto; align-items: center; padding: 28px 20px 18px; border: 1px solid var(--line); border-radius: 14px; background: var(--surface); text-align: center; }
.name span { font: 600 40px/1 var(--font-display); letter-spacing: -.02em; } .name [lang=ta] { font: 600 32px/1.2 var(--font-ui); letter-spacing: 0; }
.name svg { height: 44px; max-width: 100%; margin: auto; fill: currentColor; }
.name figcaption { color: var(--ink-soft); font-size: 13px; }
@media (width < 560px) { .name figure { padding: 16px 6px 12px; } .name span { font-size: 28px; } .name [lang=ta] { font-size: min(22px, 5.6vw); } .name svg { height: 30px; } }
</style>`);
/**
 * Keyed by model id, with the spec labels a card may show. Labels are compared exactly, so a label
 * reworded in publishedSpecs drops out of the card without an error. A model with no entry here
 * keeps its card, but with an empty list of figures. The order on the card is that of
 * publishedSpecs, not of these arrays.
 */
const SHOWN: Record<string, string[]> = {
  velmo: ["Parameters", "Architecture", "Context", "Input"],
  "velmo-tulm": ["Parameters", "Architecture", "Input"],
};

/**
 * Links for readers start with `origin`, which may be empty and then gives paths such as
 * `/models/`. The structured data uses `home`, because its addresses must be absolute. Title and
 * description are shared by the page and the structured data, so the two can't drift apart.
 */
export const aboutPage = (site: Deployment): string => {
  const title = "About Velmo — an intelligence company";
  const description = "Velmo builds models and an agent that finish work, as files you can open, change and ship.";
  return sitePage(site, {
    path: "/about/",
    title,
    description,
    head: [
      headTag("meta", { name: "theme-color", content: "#141110" }),
      headTag("link", { rel: "alternate", type: "text/plain", title: "LLM summary", href: "/llms.txt" }),
      headTag("link", { rel: "alternate", type: "text/markdown", title: "About Velmo for language models", href: "/about.md" }),
      structuredData({
        "@context": "https://schema.org",
        "@type": "AboutPage",
        name: title,
        description,
        url: `${site.home}/about/`,
        isPartOf: { "@type": "WebSite", "@id": `${site.home}/#website`, name: "Velmo", url: `${site.home}/` },
      }),
      STYLE,
    ],
    header: html`<a href="${site.origin}/models/">Models</a><a href="${site.origin}/">Back to Velmo</a>`,
    footer: ["home", "models", "mac", "privacy", "terms", "llms", "contact"],
    body: html`<main id="main">
<h1>An intelligence company.</h1>
<p class="lede">We build models, and an agent that works with them until the job is done.</p>
<p class="lede">You describe an outcome. You get a document, a sheet, a site or an app, and it is yours to change.</p>
<section class="part wide"><h2>What we are building for</h2><div>
${section("Finished work", html`<p>An answer is where work begins. Velmo goes on until there are files that open, run and can be handed on.</p>`)}
${section("Every surface", html`<p>The same account and the same work on the web, on your computer and on your phone.</p>`)}
${section("Security in the open", html`<p>Changes wait for your approval, and you see what is asked for before you agree. Velmo Tulm is a model of its own for security work.</p>`)}
</div></section>
<section class="part"><h2>The name</h2><div>
<div class="name"><figure><span>Velmo</span><figcaption>Latin</figcaption></figure><figure>${BRAHMI_NAME}<figcaption>Tamil-Brahmi</figcaption></figure><figure><span lang="ta">வெல்மோ</span><figcaption>Tamil</figcaption></figure></div>
<p>The name stands here in three scripts: the one you are reading, Tamil-Brahmi, in which Tamil was first cut into stone, and the one that Tamil is written in today.</p>
<p>It sounds the same in all of them.</p>
</div></section>
<section class="part wide"><h2>Our models</h2><div>
<div class="cards">${MODEL_CARDS.map(
      (model) =>
        html`<article class="card"><h3>${model.name}</h3><p>${model.blurb}</p><dl class="specs">${publishedSpecs(model)
          .filter(({ label }) => SHOWN[model.id]?.includes(label))
          .map(({ label, value }) => html`<div><dt>${label}</dt><dd>${value}</dd></div>`)}</dl></article>\n`,
    )}</div>
<p class="buttons"><a class="button" href="${site.origin}/models/">All figures</a></p>
</div></section>
<section class="part"><h2>Work with us</h2><div>
<p>If you want to build with Velmo, or on it, write to ${contactLink(site)}.</p>
<p class="buttons"><a class="button first" href="${site.origin}/">Try Velmo</a><a class="button" href="${site.origin}/models/">Models</a></p>
</div></section>
</main>`,
  });
};
