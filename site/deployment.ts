import { escapeHtml, html, Markup } from "./html.ts";

/** What a deployment says of itself. Whatever it leaves out isn't mentioned on its pages. */
export type Deployment = {
  /** The product's web host as links name it; empty where the pages lie on that host themselves. */
  origin: string;
  /** The same for files that must hold whole addresses. */
  home: string;
  contact: string;
  blog: string;
  /** The web host that the startups programme has for itself. */
  startups: string;
  /** Where the documentation for developers stands by itself; empty where it is only at `/developers/`. */
  developers: string;
  /** Where accepted startups call the API. */
  startupApi: string;
  /** The product's pages elsewhere. */
  profiles: string[];
  /** The name in the phones' stores, and the company that stands there as its developer. */
  storeName: string;
  company: string;
  /** The build for people who run a server of their own. */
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

/** Where people write to; the support page, for a deployment that names no address. */
export function contactLink({ contact, origin }: Deployment, subject = "") {
  if (!contact) return html`<a href="${origin}/support/">Velmo support</a>`;
  return html`<a href="mailto:${contact}${subject && `?subject=${encodeURIComponent(subject)}`}">${contact}</a>`;
}

/** Structured data for search engines. */
export const structuredData = (graph: object) =>
  new Markup(`<script type="application/ld+json">${JSON.stringify(graph).replaceAll("<", "\\u003c")}</script>`);

/** One entry of a page's head, by its attributes. */
export const headTag = (tag: "meta" | "link", attributes: Record<string, string | undefined>) =>
  new Markup(
    `<${tag}${Object.entries(attributes)
      .map(([name, value]) => ` ${name}="${escapeHtml(value ?? "")}"`)
      .join("")}>`,
  );
