import { escapeHtml, html, Markup } from "./html.ts";

/** A deployment's settings for the public pages. Pages omit whatever isn't set. */
export type Deployment = {
  /** The origin of links to the product; empty if the pages are on the same host. */
  origin: string;
  /** The same, but never empty, for files that need absolute URLs. */
  home: string;
  contact: string;
  blog: string;
  /** The programme's own website, if it has one. */
  startups: string;
  /** The developer documentation's own host; empty if it exists only at `/developers/`. */
  developers: string;
  /** The API's base URL for accepted startups. */
  startupApi: string;
  /** The product's profiles on other websites. */
  profiles: string[];
  /** The app's name and its developer's company in the phones' app stores. */
  storeName: string;
  company: string;
  /** The build for people who run their own server. */
  isTest: boolean;
};

export function readDeployment(env: Record<string, string | undefined>): Deployment {
  const setting = (name: string) => (env[name] ?? "").trim().replace(/\/+$/, "");
  const origin = setting("VITE_SITE_ORIGIN");
  const server = setting("VITE_SERVER_HOST") || "localhost";
  const home = origin || `${/^(localhost|127\.)/.test(server) ? "http" : "https"}://${server}`;
  return {
    origin,
    home,
    contact: setting("VITE_CONTACT_EMAIL"),
    blog: setting("VITE_BLOG_URL"),
    startups: setting("VITE_STARTUPS_ORIGIN"),
    developers: setting("VITE_DEVELOPERS_ORIGIN"),
    startupApi: setting("VITE_STARTUP_API_URL") || `${home}/v1`,
    profiles: setting("VITE_PROFILE_PAGES").split(/\s+/).filter(Boolean),
    storeName: setting("VITE_STORE_NAME"),
    company: setting("VITE_COMPANY_NAME"),
    isTest: env.VITE_FLAVOR === "test",
  };
}

/** A link to the contact address, or to the support page if none is set. */
export function contactLink({ contact, origin }: Deployment, subject = "") {
  if (!contact) return html`<a href="${origin}/support/">Velmo support</a>`;
  return html`<a href="mailto:${contact}${subject && `?subject=${encodeURIComponent(subject)}`}">${contact}</a>`;
}

/** JSON-LD for search engines. */
export const structuredData = (graph: object) =>
  new Markup(`<script type="application/ld+json">${JSON.stringify(graph).replaceAll("<", "\\u003c")}</script>`);

/** A `<meta>` or `<link>` tag. */
export const headTag = (tag: "meta" | "link", attributes: Record<string, string | undefined>) =>
  new Markup(
    `<${tag}${Object.entries(attributes)
      .map(([name, value]) => ` ${name}="${escapeHtml(value ?? "")}"`)
      .join("")}>`,
  );
