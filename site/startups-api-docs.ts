/*
 * Builds the page that explains the startup API, from getting a key to the first request. The
 * chapter titles live in two tables that feed both the sidebar and the section headings, so the
 * links and their targets share the same ids. Addresses in the text and in the code samples come
 * from the deployment, which also decides whether the page says that the API is not open yet. The
 * inlined script relies on the markup made here: `data-tabs`, the tab roles, the `.copy` button
 * and the section ids.
 */
import { readFileSync } from "node:fs";
import { join } from "node:path";
import { buildQuickstartSample, QUICKSTART_LANGUAGES } from "../app/common/startup-quickstart.ts";
import { type CodeLanguage, coloured } from "./code.ts";
import { contactLink, type Deployment } from "./deployment.ts";
import { html, Markup } from "./html.ts";
import { modelCards } from "./models.ts";
import { inlineScript, sitePage } from "./page.ts";

/**
 * A function, so `code.css` is read when a page is built and not when the module is loaded. The
 * numbers in the sidebar come from a CSS counter on the links of the `ol`, separately from the
 * numbers that `chapter` writes into the headings; both follow the order of `GUIDE`.
 * `scroll-margin-top` equals the `top` of the sticky sidebar, so a section reached by a link stops
 * level with it.
 */
const STYLE = () => html`<style>${new Markup(readFileSync(join(import.meta.dirname, "code.css"), "utf8"))}
.guide { display: grid; grid-template-columns: var(--line-at); gap: 24px; align-items: start; }
.side { position: sticky; top: 88px; margin-left: -10px; font-size: 14px; line-height: 20px; }
.side h2 { padding: 0 10px; color: var(--ink-soft); font: 500 12px/28px var(--font-ui); letter-spacing: 0; }
.side ol, .side ul { margin-bottom: 20px; list-style: none; counter-reset: step; }
.side a { display: block; width: fit-content; padding: 5px 10px; border-radius: 8px; color: var(--ink-soft); text-decoration: none; }
.side ol a { counter-increment: step; } .side ol a::before { content: counter(step) ". "; }
.side a:hover { color: var(--ink); } .side a[aria-current] { background: var(--tint); color: var(--ink); font-weight: 600; }
.eyebrow { display: flex; align-items: center; gap: 12px; margin-bottom: 12px; color: var(--ink-soft); font-size: 14px; }
.tag { padding: 1px 8px; border: 1px solid var(--line-strong); border-radius: 99px; font-size: 11px; font-weight: 600; letter-spacing: .04em; }
.guide h1 { font-size: clamp(40px, 4.6vw, 56px); }
.aside { margin-top: 28px; padding: 14px 18px; border-radius: 12px; background: var(--warn-tint); font-size: 15px; line-height: 24px; }
.guide section { margin-top: 64px; scroll-margin-top: 88px; } .guide section > * + * { margin-top: 16px; }
.guide section > h2 { font-size: 34px; } .guide section ul, .guide section ol { padding-left: 22px; } .guide li + li { margin-top: 6px; }
.guide .cards > * { margin: 0; } .card .specs > div { grid-template-columns: 104px 1fr; }
.tabs { display: flex; gap: 4px; padding: 8px 8px 0; }
.tabs button { height: 28px; padding: 0 10px; border: 0; border-radius: 7px; background: none; color: var(--ink-soft); font: 13px var(--font-ui); cursor: pointer; }
.tabs button:hover { color: var(--ink); } .tabs [aria-selected="true"] { background: var(--tint); color: var(--ink); } .tabs .copy { margin-left: auto; }
details { border-top: 1px solid var(--line); } details + details { margin: 0 !important; } summary { padding: 14px 0; font-weight: 600; cursor: pointer; } details p { padding-bottom: 18px; color: var(--ink-soft); }
@media (width < 960px) { .side { display: none; } .guide .cards { margin-top: 16px; } }
@media (width < 560px) { .top nav a:not(.button) { display: none; } }
</style>`;

/**
 * The id becomes the id of the `pre`, and with `-tab` added that of its button, so it must be
 * unique on the whole page and not just within one block. That is why the callers use prefixes
 * such as `store-` and `request-`. The first panel of a block starts selected and the others start
 * hidden, so a block needs at least one panel: the script reads the first tab as soon as it runs.
 */
type Panel = { id: string; label: string; language: CodeLanguage; code: string };
/** A code block with several versions in tabs. */
const codeBox = (name: string, panels: Panel[]) =>
  html`<div class="code" data-tabs><div class="tabs"><div role="tablist" aria-label="${name}">${panels.map(
    ({ id, label }, index) =>
      html`<button type="button" role="tab" id="${id}-tab" aria-controls="${id}" aria-selected="${index === 0 ? "true" : "false"}">${label}</button>`,
  )}</div><button type="button" class="copy">Copy</button></div>
${panels.map(
  ({ id, language, code }, index) =>
    html`<pre id="${id}" role="tabpanel" aria-labelledby="${id}-tab" tabindex="0"${index > 0 && new Markup(" hidden")}><code>${coloured(language, code)}</code></pre>`,
)}</div>`;

/**
 * The keys are the section ids, and their order sets the step numbers, from 1 for `before` to 5
 * for `models`. The body calls `chapter` for each key by hand, so a new or moved entry needs the
 * same change there. The notice “Steps 1 to 3 work today” counts on this order too: it means
 * `before`, `key` and `store`.
 */
const GUIDE = {
  before: "Before you start",
  key: "Get your API key",
  store: "Store your key",
  request: "Your first request",
  models: "Choose a model",
};
/**
 * These chapters have no step number and stand in a list of their own in the sidebar. A key must
 * not repeat one from `GUIDE`: both sections would get the same id, and the title given here would
 * win in `chapter`.
 */
const REFERENCE = { limits: "Limits", safety: "Keeping your key safe", questions: "Questions and help" };
/**
 * The type of `id` admits just the keys of the two tables, so a misspelt chapter fails the type
 * check instead of losing its title.
 */
const chapter = (id: keyof typeof GUIDE | keyof typeof REFERENCE, content: Markup) => {
  // `indexOf` gives -1 for a key that is not in `GUIDE`, which makes the step 0. For `request` it
  // gives 3, so the heading reads “4. Your first request”.
  const step = Object.keys(GUIDE).indexOf(id) + 1;
  const name = { ...GUIDE, ...REFERENCE }[id];
  // For a reference chapter the first value in the heading is `false`, which the `html` tag has to
  // leave out.
  return html`<section id="${id}"><h2>${step > 0 && `${step}. `}${name}</h2>${content}</section>\n`;
};

/** The documentation of the API for accepted startups. */
export function startupsApiDocs(site: Deployment): string {
  // The base URL in the table and the address in the samples both come from `startupApi`, so they
  // can't differ.
  const { origin, startupApi } = site;
  // Several links below append `?tab=api` or `?tab=support`, so this address must stay without a
  // query of its own.
  const dashboard = `${origin}/startups/dashboard`;
  // The test flavour's built-in server already accepts these keys.
  const isOpen = site.isTest;
  // The hash has to equal the section's id exactly: the script compares the two to mark the link
  // of the section in view with `aria-current`.
  const list = (entries: Record<string, string>) =>
    Object.entries(entries).map(([id, name]) => html`<li><a href="#${id}">${name}</a></li>`);
  // The tag beside the title and the notice below it depend on the same `isOpen`, so they appear
  // and vanish together. The limits of the Startup plan are written out in the text and not read
  // from a setting, so they have to be changed here when the plan changes. The request samples are
  // made from `QUICKSTART_LANGUAGES`: a language added there gets its own tab without a change on
  // this page.
  return sitePage(site, {
    path: "/startups/api-docs",
    title: "Velmo API for Startups – Docs | Velmo",
    description: "Get your startup’s API key, store it safely and call the Velmo models from your own product.",
    type: "article",
    analytics: false,
    head: [STYLE()],
    brand: "Velmo for Startups",
    brandPath: "/startups.html",
    header: html`<a href="#models">Models</a><a href="${origin}/startups.html">Program</a><a class="button" href="${dashboard}">Go to dashboard</a>`,
    footer: ["home", "startupSignIn", "models", "about", "privacy", "terms", "contact"],
    body: html`<div class="guide" style="width: var(--width); margin: auto; padding-top: 64px">
<nav class="side" aria-label="This guide"><h2>Guide</h2><ol>${list(GUIDE)}</ol><h2>Reference</h2><ul>${list(REFERENCE)}</ul></nav>
<main id="main" style="width: auto; margin: 0; padding: 0; min-width: 0">
<p class="eyebrow">Velmo API for Startups ${!isOpen && html`<span class="tag">LAUNCHING SOON</span>`}</p>
<h1>Build with the Velmo API</h1>
<p class="lede">Call the Velmo models from your own product, with a key of your startup’s own.</p>
${!isOpen && html`<p class="aside"><strong>Not open yet.</strong> Steps 1 to 3 work today. Your key starts working the day the API opens.</p>`}
${chapter(
  "before",
  html`<p>You need a startup that was accepted into Velmo for Startups. If you haven’t applied yet, <a href="${origin}/startups/apply">apply now</a>: it takes a few minutes.</p>`,
)}
${chapter(
  "key",
  html`<ol><li>Open the <a href="${dashboard}?tab=api">API tab</a> of your startup dashboard.</li><li>Press “Generate API key”.</li><li>Copy the key, then press “I’ve saved my key”.</li></ol>
<p>The key is shown this once. Afterwards the dashboard has only its last four characters. Each startup has one key: “Regenerate” replaces it, and the old one stops at once.</p>`,
)}
${chapter(
  "store",
  html`<p>Put the key into the environment of your program, under the name <code>VELMO_API_KEY</code>.</p>
${codeBox("Store your key", [
  { id: "store-unix", label: "macOS / Linux", language: "bash", code: 'export VELMO_API_KEY="your key"' },
  { id: "store-windows", label: "Windows", language: "powershell", code: '$env:VELMO_API_KEY = "your key"' },
])}`,
)}
${chapter(
  "request",
  html`<dl class="specs"><div><dt>Base URL</dt><dd><code>${startupApi}</code></dd></div><div><dt>Endpoint</dt><dd><code>POST /chat/completions</code></dd></div><div><dt>Authentication</dt><dd><code>Authorization: Bearer</code> and your key</dd></div><div><dt>Body</dt><dd>JSON</dd></div></dl>
${codeBox(
  "Your first request",
  QUICKSTART_LANGUAGES.map(({ id, label, grammar }) => ({
    id: `request-${id}`,
    label,
    language: grammar,
    code: buildQuickstartSample(id, startupApi),
  })),
)}`,
)}
${chapter("models", html`<p>The name <code>velmo</code> asks for the general model.</p><div class="cards">${modelCards()}</div>`)}
${chapter(
  "limits",
  html`<p>On the Startup plan, a key can make 60 requests a minute and use 10 million tokens a month. The <a href="${dashboard}?tab=api">API tab</a> shows what applies to yours.</p>`,
)}
${chapter(
  "safety",
  html`<ul><li>Keep it on your server. Whoever opens your web page or your app can read what is in it.</li><li>Keep it out of your repository, and out of chats and screenshots.</li><li>Give it only to those who need it.</li><li>If it may have leaked, press “Regenerate” at once.</li></ul>`,
)}
${chapter(
  "questions",
  html`<details><summary>I lost my key. Can I see it again?</summary><p>No: only a fingerprint of it is kept. Press “Regenerate” to get a new one.</p></details>
<details><summary>Does it use the tokens of my Velmo account?</summary><p>No. Your startup’s key has tokens of its own.</p></details>
<details><summary>Can I have a second key?</summary><p>A startup has one. For your own programs, any Velmo account can make <a href="${origin}/developers/">keys of its own</a>.</p></details>
<details><summary>What does an error 429 mean?</summary><p>There were more requests than your limit allows. Wait a minute and try again.</p></details>
<p>Anything else? Write to us from the support tab of your dashboard, or to ${contactLink(site)}.</p>
<p class="buttons"><a class="button first" href="${dashboard}?tab=api">Open your API key</a><a class="button" href="${dashboard}?tab=support">Contact support</a></p>`,
)}
</main></div>`,
    script: inlineScript("startups-api-docs.js"),
  });
}
