/*
 * Renders the help centre as one static HTML page from the `HELP` list. The list is walked three
 * times: for the topic cards, for the side navigation and for the articles themselves, so the
 * three views stay in the same order. Links between them are plain fragment links, which lets the
 * page be read in full without its script. The finished parts go to `sitePage`, which adds the
 * frame, the shared styles and the footer.
 */
import { contactLink, type Deployment } from "./deployment.ts";
import { HELP } from "./help-articles.ts";
import { html, Markup } from "./html.ts";
import { inlineScript, sitePage } from "./page.ts";

/**
 * Wrapped in `Markup` because `html` would otherwise turn the `>` of a selector such as `.articles
 * > section` into `&#62;`, which a browser doesn't decode inside a style element. `sitePage` puts
 * these rules before the shared stylesheet, so at equal specificity the shared rule wins. The line
 * above an article depends on an earlier visible sibling: if the first of three is hidden, the
 * second has no line and the third has one. On narrow screens the second header link, here Models,
 * is hidden.
 */
const STYLE = new Markup(`<style>
.search { position: relative; margin: 36px 0 40px; }
.search svg { position: absolute; left: 22px; top: 20px; color: var(--ink-soft); pointer-events: none; }
.search input { width: 100%; height: 60px; padding: 0 20px 0 56px; border: 1px solid var(--line-strong); border-radius: 12px; background: var(--surface); color: var(--ink); font: 18px var(--font-ui); }
.search input:focus { border-color: var(--focus); outline: 3px solid color-mix(in oklab, var(--focus) 25%, transparent); }
.search input::placeholder { color: var(--ink-soft); }
.topics { display: grid; grid-template-columns: repeat(4, 1fr); gap: 12px; font-size: 14px; line-height: 20px; }
.topics a { padding: 20px; border: 1px solid var(--line); border-radius: 14px; background: var(--surface); color: var(--ink-soft); text-decoration: none; }
.topics a:hover { border-color: var(--line-strong); }
.topics strong { display: block; color: var(--ink); font-size: 15px; font-weight: 600; }
.topics small { display: block; margin-top: 24px; font-size: 13px; }
.help { display: grid; grid-template-columns: var(--line-at); gap: 24px; align-items: start; margin-top: 64px; }
.side { position: sticky; top: 64px; max-height: calc(100vh - 64px); overflow: auto; margin-left: -10px; padding: 8px 0 24px; font-size: 13px; line-height: 20px; overscroll-behavior: contain; }
.side h2 { padding: 0 10px; color: var(--ink-soft); font: 500 12px/28px var(--font-ui); letter-spacing: 0; }
.side ul { margin-bottom: 18px; list-style: none; }
.side a { display: block; width: fit-content; min-width: 266px; padding: 5px 10px; border-radius: 8px; color: var(--ink-soft); text-decoration: none; }
.side a:hover { color: var(--ink); }
.side a[aria-current] { background: var(--tint); color: var(--ink); font-weight: 600; }
.articles { max-width: 640px; padding: 0; width: auto; margin: 0; }
.articles > section { margin-bottom: 72px; }
.articles h2 { margin-bottom: 12px; }
article { padding: 28px 0; }
article:not([hidden]) ~ article { border-top: 1px solid var(--line); }
article p, article ol { margin-top: 8px; } article ol { padding-left: 26px; } article li { margin-top: 6px; } article li::marker { color: var(--ink-soft); }
kbd { padding: 1px 6px; border: 1px solid var(--line-strong); border-radius: 5px; font: 13px var(--font-code); }
@media (width < 960px) { .topics { grid-template-columns: 1fr 1fr; } .topics small { margin-top: 12px; } .help { margin-top: 48px; } }
@media (width < 960px) { .side { display: none; } }
@media (width < 640px) { .top nav a:not(.button):nth-of-type(2) { display: none; } }
</style>`);

/**
 * Zero takes the plural: lists of 0, 1 and 2 give "0 articles", "1 article" and "2 articles".
 */
const count = (articles: unknown[]) => `${articles.length} article${articles.length === 1 ? "" : "s"}`;

/**
 * Topic ids and article ids become element ids on the same page, so they must differ from each
 * other and from `q`, `topics`, `empty` and `main`; with a duplicate, a link goes to the first
 * match. `main` is also the target of the frame's skip link. The side navigation shows an
 * article's `label` and falls back to its `heading` when there is none. The message for an empty
 * search starts hidden, and the script is placed after the markup, so the elements exist when it
 * runs.
 */
export const helpPage = (site: Deployment): string =>
  sitePage(site, {
    path: "/help/",
    title: "Help Center · Velmo",
    description: "How to work with Velmo on your phone, on your computer and on the web.",
    head: [STYLE],
    header: html`<a href="${site.origin}/support/">Contact support</a><a href="${site.origin}/models/">Models</a><a class="button" href="${site.origin}/login">Open Velmo</a>`,
    footer: ["home", "support", "about", "mac", "windows", "privacy", "terms", "deletion"],
    body: html`<main>
<h1>How can we help?</h1>
<div class="search"><svg width="20" height="20" viewBox="0 0 24 24" fill="none" stroke="currentColor" stroke-width="1.8" stroke-linecap="round" aria-hidden="true"><circle cx="11" cy="11" r="8"/><path d="m21 21-4.3-4.3"/></svg>
<input id="q" type="search" placeholder="Search help articles" aria-label="Search help articles" autocomplete="off"></div>
<div class="topics" id="topics">${HELP.map(
      ({ id, name, about, articles }) =>
        html`<a href="#${id}"><strong>${name}</strong>${about}<small>${count(articles)}</small></a>`,
    )}</div>
<div class="help">
<nav class="side" aria-label="Help articles">${HELP.map(
      ({ name, articles }) =>
        html`<div><h2>${name}</h2><ul>${articles.map(
          ({ id, label, heading }) => html`<li><a href="#${id}">${label ?? heading}</a></li>`,
        )}</ul></div>`,
    )}</nav>
<div class="articles" id="main" tabindex="-1">
<div id="empty" role="status" hidden><h3>No articles match your search.</h3><p>Try another word, or write to ${contactLink(site)}.</p></div>
${HELP.map(
  ({ id, name, articles }) => html`<section id="${id}"><h2>${name}</h2>
${articles.map(({ id, heading, body }) => html`<article id="${id}"><h3>${heading}</h3>${body}</article>\n`)}</section>\n`,
)}<div><h2>Still need help?</h2><p>Write to ${contactLink(site)}.</p></div>
</div></div>
</main>`,
    script: inlineScript("help-search.js"),
  });
