import { createHash } from "node:crypto";
import { originOf } from "./navigation-policy.ts";

/** External origins that the studio uses, by CSP directive. */
const CSP_HOSTS = {
  connect: [
    "https://us.i.posthog.com",
    "https://us-assets.i.posthog.com",
    "https://api.razorpay.com",
    "https://lumberjack.razorpay.com",
  ],
  frame: ["https://api.razorpay.com", "https://*.razorpay.com"],
  style: ["https://fonts.googleapis.com", "https://api.fontshare.com"],
  font: ["https://fonts.gstatic.com", "https://cdn.fontshare.com", "https://api.fontshare.com"],
};
const RUNNABLE = new Set(["", "module", "text/javascript", "application/javascript"]);

/** Returns the CSP hash sources for the inline scripts of a page, in page order. */
export function inlineScriptHashes(html: string): string[] {
  // Browsers normalise line endings before they hash a script.
  const text = html.replace(/\r\n?/g, "\n");
  const hashes = new Set<string>();
  for (const [, attributes = "", content = ""] of text.matchAll(/<script(\s[^>]*)?>([\s\S]*?)<\/script\s*>/gi)) {
    if (/\ssrc\s*=/i.test(attributes)) continue;
    const type = /\stype\s*=\s*["']?([^"'\s>]*)/i.exec(attributes)?.[1] ?? "";
    if (!RUNNABLE.has(type.toLowerCase())) continue;
    hashes.add(`'sha256-${createHash("sha256").update(content, "utf8").digest("base64")}'`);
  }
  return [...hashes];
}

/** Returns the origin of the payment provider's script, which the page names in a meta element. Returns null for the page's own origin. */
function checkoutOrigin(html: string): string | null {
  const address = /<meta name="checkout-script" content="(https:[^"]+)"/.exec(html)?.[1];
  return address && URL.canParse(address) ? originOf(address) : null;
}

function policy(directives: Record<string, (string | null | undefined)[]>): string {
  return Object.entries(directives)
    .map(([name, sources]) => [name, ...new Set(sources.filter(Boolean))].join(" "))
    .join("; ");
}

/** Returns the studio's policy. Scripts run only from its origin, as hashed inline scripts, and from the payment provider. */
export function appCsp(appUrl: string, html: string): string {
  const server = originOf(appUrl);
  const checkout = checkoutOrigin(html);
  return policy({
    "default-src": ["'self'"],
    "script-src": ["'self'", ...inlineScriptHashes(html), "'wasm-unsafe-eval'", checkout],
    "style-src": ["'self'", "'unsafe-inline'", ...CSP_HOSTS.style],
    "img-src": ["'self'", "data:", "blob:", "https:"],
    "font-src": ["'self'", "data:", ...CSP_HOSTS.font],
    "media-src": ["'self'", "data:", "blob:", "https:"],
    "connect-src": ["'self'", server, server?.replace(/^http/, "ws"), checkout, ...CSP_HOSTS.connect],
    "frame-src": ["'self'", server, "srcdoc:", checkout, ...CSP_HOSTS.frame],
    "worker-src": ["'self'", "blob:"],
    "object-src": ["'none'"],
    "base-uri": ["'none'"],
    "frame-ancestors": ["'none'"],
    "form-action": ["'self'", server],
  });
}

/** Returns the policy of the document that shows an app preview: a sandbox without network access. */
export function brimloFrameCsp(scriptHashes: string[] = []): string {
  return policy({
    // Forms may run scripts of the page; `form-action` prevents them from sending data.
    sandbox: ["allow-scripts", "allow-forms"],
    "default-src": ["'none'"],
    "script-src": ["data:", ...scriptHashes],
    "style-src": ["data:", "'unsafe-inline'"],
    "font-src": ["data:"],
    "img-src": ["data:", "blob:"],
    "media-src": ["data:", "blob:"],
    "connect-src": ["'none'"],
    "frame-src": ["'none'"],
    "object-src": ["'none'"],
    "base-uri": ["'none'"],
    "form-action": ["'none'"],
    "frame-ancestors": ["'self'"],
  });
}

/**
 * Returns the policy of the document for a connector's management app. It has no script hashes, because a hash would disable
 * `'unsafe-inline'`.
 */
export function gatekeeperFrameCsp(): string {
  return policy({
    sandbox: ["allow-scripts", "allow-modals"],
    "default-src": ["'none'"],
    "script-src": ["data:", "'unsafe-inline'", "'unsafe-eval'"],
    "style-src": ["data:", "'unsafe-inline'"],
    "font-src": ["data:"],
    "img-src": ["data:", "blob:"],
    "media-src": ["data:", "blob:"],
    "connect-src": ["'none'"],
    "worker-src": ["'none'"],
    "frame-src": ["'none'"],
    "object-src": ["'none'"],
    "base-uri": ["'none'"],
    "form-action": ["'none'"],
    "frame-ancestors": ["'self'"],
  });
}
