import { PLANS } from "../../app/common/plans.ts";
import { contactLink, type Deployment, headTag } from "../deployment.ts";
import { html, Markup } from "../html.ts";
import { framedPage, socialTags } from "../page.ts";

/** Links between pages are relative, since the documentation is served on its own host and under `/developers/`. */
export type Place = {
  site: Deployment;
  /** The relative path from this page to the first one: "./", "../", … */
  up: string;
  /** The API's base URL. */
  api: string;
};
type Page = { path: string; title?: string; description: string; body: (place: Place) => Markup };

const NAVIGATION = { "quickstart/": "Quickstart", "reference/": "Reference", "samples/": "Samples" };
export const KEY_STEP = "quickstart/#key";

export function docsPage(site: Deployment, { path, title, description, body }: Page): string {
  const up = "../".repeat(path.split("/").length - 1) || "./";
  const portal = site.developers || `${site.home}/developers`;
  // On the documentation's own host, links to the product must be absolute.
  const product = site.developers ? site.home : site.origin;
  const shown = { path, title: title ? `${title} — Velmo Developers` : "Velmo Developers — API docs", description };
  const pages = Object.entries(NAVIGATION);
  return framedPage({
    ...shown,
    address: `${portal}/${path}`,
    pictures: product,
    head: [
      headTag("meta", { name: "theme-color", content: "#141110" }),
      ...socialTags(site, { ...shown, address: `${portal}/${path}`, siteName: "Velmo Developers" }),
      headTag("link", { rel: "stylesheet", href: `${up}docs.css` }),
    ],
    brand: { name: html`Velmo <span>Developers</span>`, path: up },
    header: html`${pages.map(
      ([to, name]) => html`<a href="${up}${to}"${path.startsWith(to) && new Markup(' aria-current="page"')}>${name}</a>`,
    )}<a class="button" href="${up}${KEY_STEP}">Get API key</a>`,
    body: html`<main id="main">${body({ site, up, api: `${site.home}/api/v1` })}</main>`,
    links: [
      html`<a href="${up}">Developers</a>`,
      ...pages.map(([to, name]) => html`<a href="${up}${to}">${name}</a>`),
      html`<a href="${up}${KEY_STEP}">API keys</a>`,
      html`<a href="${product}/privacy">Privacy Policy</a>`,
      html`<a href="${product}/terms">Terms of Service</a>`,
      site.contact && contactLink(site),
    ],
    closing: `© Velmo · ${new URL(portal).host}`,
  });
}

type Cell = Markup | string;
export const table = (head: string[], rows: Cell[][]) =>
  html`<div class="table"><table>${head.length > 0 && html`<thead><tr>${head.map((name) => html`<th scope="col">${name}</th>`)}</tr></thead>`}
<tbody>${rows.map((row) => html`<tr>${row.map((cell) => html`<td>${cell}</td>`)}</tr>\n`)}</tbody></table></div>`;
/** A table of fields or settings with their descriptions. */
export const fields = (head: string[], rows: [name: string, ...about: Cell[]][]) =>
  table(
    head,
    rows.map(([name, ...about]) => [html`<code>${name}</code>`, ...about]),
  );

export const contents = (entries: Record<string, string>) =>
  html`<nav class="contents" aria-label="On this page">${Object.entries(entries).map(
    ([to, name]) => html`<a href="${to.includes("/") ? to : `#${to}`}">${name}</a>`,
  )}</nav>`;

/** The test flavour's built-in server doesn't use these prices. */
export const testPrices = ({ isTest }: Deployment) =>
  isTest && html`<p class="hint">Velmo Test’s own server is simpler: there, a call costs the tokens that it really takes.</p>`;

const number = (amount: number) => amount.toLocaleString("en");
const FREE_TOKENS = PLANS[0].monthlyCredits;
/** The minimum price of an API call: that of one chat message. */
const MESSAGE_TOKENS = 12_000;
/** Prices as text, so that all pages show the same numbers. */
export const PRICES = {
  free: number(FREE_TOKENS),
  message: number(MESSAGE_TOKENS),
  freeCalls: number(FREE_TOKENS / MESSAGE_TOKENS),
  sample: number(5 * MESSAGE_TOKENS),
  samplePart: `${(500 * MESSAGE_TOKENS) / FREE_TOKENS}%`,
};
