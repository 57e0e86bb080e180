import { createHash } from "node:crypto";
import type { IncomingMessage, ServerResponse } from "node:http";

const STYLE = `
  :root { color-scheme: light dark; font: 14px/1.5 system-ui, sans-serif; }
  body { margin: 0; min-height: 100vh; display: grid; place-items: center; background: light-dark(#f8f8f7, #161615); color: light-dark(#171717, #ececea); }
  main { width: min(26rem, calc(100vw - 4rem)); padding: 2rem 0; }
  h1 { font-size: 20px; font-weight: 600; margin: 0 0 .5rem; }
  strong { font-weight: 600; color: light-dark(#171717, #ececea); }
  p, li, legend, .note { color: light-dark(#5d5c57, #a6a59f); }
  form { display: grid; gap: 1rem; margin-top: 1.5rem; }
  label { display: grid; gap: .25rem; }
  label.choice { display: block; }
  fieldset { border: 0; margin: 0; padding: 0; min-width: 0; display: grid; gap: .5rem; }
  legend { padding: 0 0 .5rem; }
  .note { display: block; margin-left: 1.6rem; font-size: 12px; overflow-wrap: anywhere; }
  input:not([type=checkbox]) { font: inherit; padding: .5rem .6rem; border-radius: 8px; border: 1px solid light-dark(#17171730, #ffffff2b); background: light-dark(#fff, #1e1e1c); color: inherit; }
  button { font: inherit; font-weight: 500; padding: .55rem 1rem; border: 0; border-radius: 8px; background: light-dark(#171717, #ececea); color: light-dark(#fff, #171717); cursor: pointer; }
  button.quiet { background: none; color: inherit; }
  :focus-visible { outline: 2px solid light-dark(#2a62c4, #86aef5); outline-offset: 2px; }
  a { color: inherit; }
`;

/** Escapes text for HTML content and attributes. */
export function escapeHtml(text: string): string {
  return text.replace(/[&<>"']/g, (character) => `&#${character.charCodeAt(0)};`);
}

type Page = {
  title: string;
  /** HTML. Untrusted text in it must have gone through `escapeHtml`. */
  body: string;
  status?: number;
  /** The only script that the page's Content-Security-Policy allows. */
  script?: string;
  /** Origins that may show the page in a frame. Default: none. */
  framedBy?: string[];
};

/** Responds with one of the server's own small HTML pages. */
export function sendPage(response: ServerResponse, { title, body, status = 200, script = "", framedBy = [] }: Page) {
  const sources = script ? `'sha256-${createHash("sha256").update(script).digest("base64")}'` : "'none'";
  const html = `<!doctype html><html lang="en"><meta charset="utf-8"><meta name="viewport" content="width=device-width">
<title>${escapeHtml(title)}</title><style>${STYLE}</style><main><h1>${escapeHtml(title)}</h1>${body}</main>${script && `<script>${script}</script>`}`;
  response.writeHead(status, {
    "content-type": "text/html; charset=utf-8",
    "content-security-policy": [
      "default-src 'none'; style-src 'unsafe-inline'; form-action 'self'; base-uri 'none'",
      `script-src ${sources}`,
      "connect-src 'self'",
      `frame-ancestors ${framedBy.join(" ") || "'none'"}`,
    ].join("; "),
    "cache-control": "no-store",
    "referrer-policy": "no-referrer",
    "x-content-type-options": "nosniff",
  });
  response.end(html);
}

/** URL of the studio page that linked here, from the `Referer` header. Undefined for other sites and for the server's own small pages. */
export function refererUrl({ headers: { referer } }: IncomingMessage, ownUrl: string): string | undefined {
  return referer?.startsWith(`${ownUrl}/`) && !referer.includes("/gatekeeper/") ? referer : undefined;
}
export const linkBack = (address?: string) => (address ? `<p><a href="${escapeHtml(address)}">Go back to Velmo</a></p>` : "");

/** Closes the window that the studio opened. Browsers don't let scripts close a tab that the person opened: it shows the sentence. */
export function sendDone(response: ServerResponse, sentence: string, next?: string) {
  const script = next ? `location.href = ${JSON.stringify(next).replaceAll("<", "\\u003c")};` : "close();";
  sendPage(response, { title: "You’re done here", body: `<p>${escapeHtml(sentence)}</p>${linkBack(next)}`, script });
}
