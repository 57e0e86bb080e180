import { type Deployment, headTag } from "../deployment.ts";
import { html, Markup } from "../html.ts";
import { SITE_STYLE, socialTags } from "../page.ts";

const STYLE = `main { width: min(680px, 100vw - 40px); padding: 48px 0 96px; }
h1 { margin: 40px 0 12px; font: 600 34px/1.2 var(--font-ui); letter-spacing: -.02em; }
h2 { margin: 40px 0 8px; font: 600 20px/28px var(--font-ui); letter-spacing: 0; }
p + p, ul, ol, p + ul { margin-top: 12px; } ul, ol { padding-left: 22px; } li { margin-top: 6px; }`;

type Document = {
  path: string;
  title: string;
  heading: string;
  description: string;
  effective: string;
  body: Markup;
  /** The line below the heading, beside the date. By default, the product and its URL. */
  about?: Markup;
  /** Whether the page is listed for language models and has tags for link previews. */
  shared?: boolean;
};

/** A legal document as a static page, without script. */
export function legalPage(site: Deployment, { shared = true, ...page }: Document): string {
  const home = html`<a href="${site.home}/">${site.home}</a>`;
  return html`<!doctype html>
<html lang="en">
<head>
<meta charset="utf-8">
<meta name="viewport" content="width=device-width, initial-scale=1">
<title>${page.title}</title>
<meta name="description" content="${page.description}">
<meta name="robots" content="index,follow">
<link rel="canonical" href="${site.home}${page.path}">
<link rel="icon" type="image/svg+xml" href="/brand/velmo-icon.svg">
${shared && [headTag("link", { rel: "alternate", type: "text/plain", title: "LLM summary", href: "/llms.txt" }), socialTags(site, page)]}
<script src="/analytics.js" defer></script>
<style>${new Markup(SITE_STYLE() + STYLE)}</style>
</head>
<body>
<main>
${shared && html`<p><a href="${site.origin}/">← Velmo</a></p>`}
<h1>${page.heading}</h1>
<p class="soft">${page.about ?? html`Effective date: ${page.effective} · App: <strong>Velmo</strong> · Site: ${home}`}</p>
${page.body}
</main>
</body>
</html>
`.text;
}
