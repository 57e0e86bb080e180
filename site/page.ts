import { readFileSync } from "node:fs";
import { join } from "node:path";
import { DOWNLOAD_LINKS } from "../app/common/download-links.ts";
import { contactLink, type Deployment, headTag } from "./deployment.ts";
import { html, Markup } from "./html.ts";

const read = (path: string) => readFileSync(join(import.meta.dirname, path), "utf8");
const compact = (css: string) => css.replace(/\/\*[\s\S]*?\*\//g, "").replace(/\s+/g, " ");
/** The studio's colours and measures, and what the public pages make of them. */
export const SITE_STYLE = () => compact(read("../app/web/ui/tokens.css") + read("site.css"));
/** A script of this folder, as it stands in a page. */
export const inlineScript = (name: string) => new Markup(`<script>\n${read(name)}</script>`);

type Page = {
  /** Its clean address. */
  path: string;
  title: string;
  description: string;
  /** What stands in the head beside the rest. */
  head?: Markup[];
  /** What stands beside the logo, where that isn't the product's name. */
  brand?: string;
  /** Where the logo leads, where that isn't the first page. */
  brandPath?: string;
  /** What it is to those who put a link to it somewhere: "website", if not said. */
  type?: string;
  /** Links of the header's right side. */
  header: Markup;
  /** The footer's links, by the names in `footerLinks`. */
  footer: (keyof ReturnType<typeof footerLinks>)[];
  body: Markup;
  /** Runs at the page's end; without it the page stays readable. */
  script?: Markup;
  /** Whether the host's script for visits is loaded. */
  analytics?: boolean;
};

type Shared = { path: string; title: string; description: string; type?: string; siteName?: string; address?: string };
/** What a page shows to those who put a link to it somewhere. */
export const socialTags = (site: Deployment, { path, type = "website", siteName = "Velmo", ...page }: Shared) => {
  const shown = { title: page.title, description: page.description, image: `${site.home}/brand/og-image.png` };
  return [
    ...Object.entries({ ...shown, url: page.address ?? site.home + path, type, site_name: siteName }).map(([name, content]) =>
      headTag("meta", { property: `og:${name}`, content }),
    ),
    ...Object.entries({ ...shown, card: "summary_large_image" }).map(([name, content]) =>
      headTag("meta", { name: `twitter:${name}`, content }),
    ),
  ];
};

const footerLinks = (site: Deployment) => {
  const page = (path: string, name: string) => html`<a href="${site.origin}${path}">${name}</a>`;
  return {
    home: page("/", "Home"),
    help: page("/help/", "Help"),
    support: page("/support/", "Support"),
    about: page("/about/", "About"),
    models: page("/models/", "Models"),
    mac: page(DOWNLOAD_LINKS.mac, "Mac app"),
    windows: page(DOWNLOAD_LINKS.windows, "Windows app"),
    startupSignIn: page("/startups/signin", "Startup sign in"),
    blog: site.blog && html`<a href="${site.blog}">Blog</a>`,
    privacy: page("/privacy", "Privacy Policy"),
    terms: page("/terms", "Terms of Service"),
    deletion: page("/data-deletion.html", "Data deletion"),
    llms: page("/llms.txt", "llms.txt"),
    contact: site.contact && contactLink(site),
    guide: html`<a href="${site.origin}${GUIDES.desktop}" target="_blank" data-guide>Startup user guide</a>`,
  };
};
export const GUIDES = {
  desktop: "/startups/guide/velmo-for-startups-user-guide-desktop.pdf",
  mobile: "/startups/guide/velmo-for-startups-user-guide-mobile.pdf",
};

const LOGO = html`<svg viewBox="0 0 40 40" width="22" height="22" aria-hidden="true"><rect width="40" height="40" rx="10" fill="currentColor"/><path d="M12 11.5 20 28l8-16.5" fill="none" stroke="var(--ground)" stroke-width="4" stroke-linecap="round" stroke-linejoin="round"/></svg>`;

type Frame = Pick<Page, "title" | "description" | "header" | "body" | "script"> & {
  /** Where the page lies, as a whole address. */
  address: string;
  /** The host of the product's pictures, where that is another. */
  pictures?: string;
  head: (Markup | false | undefined)[];
  brand: { name: string | Markup; path: string };
  links: (Markup | string | false)[];
  /** The last words of the page. */
  closing?: string;
};
/** What every public page has around its words. It is read without a script, and asks for nothing before it shows. */
export const framedPage = ({ brand, closing = "© Velmo", ...page }: Frame): string =>
  html`<!doctype html>
<html lang="en">
<head>
<meta charset="utf-8">
<meta name="viewport" content="width=device-width, initial-scale=1">
<title>${page.title}</title>
<meta name="description" content="${page.description}">
<meta name="robots" content="index,follow">
<link rel="canonical" href="${page.address}">
<link rel="icon" type="image/svg+xml" href="${page.pictures}/brand/velmo-icon.svg">
${page.head}
</head>
<body>
<a class="skip" href="#main">Skip to content</a>
<header class="top"><div>
<a class="brand" href="${brand.path}">${LOGO} ${brand.name}</a>
<nav aria-label="Site">${page.header}</nav>
</div></header>
${page.body}
<footer><nav aria-label="More pages">${page.links}</nav><span>${closing}</span></footer>
${page.script}
</body>
</html>
`.text;
export const siteStyle = () => html`<style>${new Markup(SITE_STYLE())}</style>`;

/** A whole page of the public site. */
export function sitePage(site: Deployment, { analytics = true, ...page }: Page): string {
  const links = footerLinks(site);
  return framedPage({
    ...page,
    address: site.home + page.path,
    head: [
      ...socialTags(site, page),
      ...(page.head ?? []),
      analytics && html`<script src="/analytics.js" defer></script>`,
      siteStyle(),
    ],
    brand: { name: page.brand ?? "Velmo", path: site.origin + (page.brandPath ?? "/") },
    links: page.footer.map((name) => links[name]),
  });
}

/** A section with its name left of the upright line. */
export const section = (title: string, content: Markup, id = "") =>
  html`<section class="row"${id && new Markup(` id="${id}"`)}><h2>${title}</h2><div>${content}</div></section>\n`;

/** A page that only leads to another. */
export const redirectPage = (to: string, name: string, sentence?: Markup) =>
  html`<!doctype html>
<html lang="en">
<head>
<meta charset="utf-8">
<meta name="viewport" content="width=device-width, initial-scale=1">
<title>${name}</title>
<meta http-equiv="refresh" content="0; url=${to}">
<link rel="canonical" href="${to}">
<script>location.replace(${new Markup(JSON.stringify(to).replaceAll("<", "\\u003c"))} + location.search + location.hash);</script>
</head>
<body><p>${sentence} <a href="${to}">${name}</a></p></body>
</html>
`.text;
