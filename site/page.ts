import { readFileSync } from "node:fs";
import { join } from "node:path";
import { DOWNLOAD_LINKS } from "../app/common/download-links.ts";
import { contactLink, type Deployment, headTag } from "./deployment.ts";
import { html, Markup } from "./html.ts";

const read = (path: string) => readFileSync(join(import.meta.dirname, path), "utf8");
const compact = (css: string) => css.replace(/\/\*[\s\S]*?\*\//g, "").replace(/\s+/g, " ");
/** The studio's design tokens and the public pages' styles. */
export const SITE_STYLE = () => compact(read("../app/web/ui/tokens.css") + read("site.css"));
/** A script from this folder as an inline `<script>`. */
export const inlineScript = (name: string) => new Markup(`<script>\n${read(name)}</script>`);

type Page = {
  /** The path, without `index.html`. */
  path: string;
  title: string;
  description: string;
  /** Further tags for `<head>`. */
  head?: Markup[];
  /** The name beside the logo; by default "Velmo". */
  brand?: string;
  /** The logo's link; by default the home page. */
  brandPath?: string;
  /** The Open Graph type; by default "website". */
  type?: string;
  /** Links on the right side of the header. */
  header: Markup;
  /** Keys of `footerLinks`. */
  footer: (keyof ReturnType<typeof footerLinks>)[];
  body: Markup;
  /** Runs at the end of the page. The page must also work without it. */
  script?: Markup;
  /** Whether the page loads the host's analytics script. */
  analytics?: boolean;
};

type Shared = { path: string; title: string; description: string; type?: string; siteName?: string; address?: string };
/** Open Graph and Twitter tags for link previews. */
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
  /** The page's absolute URL. */
  address: string;
  /** The origin of the product's images, if it is another one. */
  pictures?: string;
  head: (Markup | false | undefined)[];
  brand: { name: string | Markup; path: string };
  links: (Markup | string | false)[];
  /** The last text on the page. */
  closing?: string;
};
/** The frame of every public page. Renders without scripts or further requests. */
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

/** A complete page of the public website. */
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

/** A section with its title in the left column. */
export const section = (title: string, content: Markup, id = "") =>
  html`<section class="row"${id && new Markup(` id="${id}"`)}><h2>${title}</h2><div>${content}</div></section>\n`;

/** A page that redirects to another one. */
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
