import { readFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { fileURLToPath } from "node:url";
import typeface from "@fontsource-variable/geist/files/geist-latin-wght-normal.woff2?inline";
import { app } from "./app.ts";

/** Serves the host's own pages, such as dialogs and the application menu. Their URLs are random and known only to their window. */
export const HOST_PAGES = "http://velmo-host.localhost/";

/** `answer` handles a submitted form. It returns the HTML of the next page, or undefined when the dialog is finished. */
type HostPage = { html: string; answer: (form: URLSearchParams) => string | undefined };
const pages = new Map<string, HostPage>();

/** Serves a page at a path until it is withdrawn. */
export function offerPage(path: string, page: HostPage) {
  pages.set(path, page);
}
/** Removes a page. Returns false if there was none. */
export const withdrawPage = (path: string) => pages.delete(path);

export async function servePage(address: string, method: string, body?: Buffer): Promise<Response> {
  const page = pages.get(new URL(address).pathname.slice(1));
  if (!page) return new Response("This question has been answered.", { status: 410 });
  const next = method === "POST" ? page.answer(new URLSearchParams(body?.toString("utf8") ?? "")) : page.html;
  if (!next) return new Response(null, { status: 204 });
  return new Response(next, {
    headers: {
      "content-type": "text/html; charset=utf-8",
      "content-security-policy":
        "default-src 'unsafe-inline'; connect-src 'self'; font-src data:; img-src data:; frame-ancestors 'none'",
    },
  });
}

export function escapeHtml(text: string): string {
  return text.replace(/[&<>"']/g, (char) => `&#${char.charCodeAt(0)};`);
}

let onScreen: string | null = null;
/** Returns the script that runs first in every visible page. */
export function onScreenScript(): string {
  onScreen ??= readFileSync(join(dirname(fileURLToPath(import.meta.url)), "on-screen.host.js"), "utf8");
  return onScreen;
}

const STYLE = `
@font-face{font-family:"Geist Variable";src:url(${typeface});font-weight:100 900}
:root{color-scheme:light dark;font:13px/1.5 "Geist Variable",system-ui,sans-serif;background:light-dark(#f8f8f7,#161615);color:light-dark(#171717,#ececea)}
body{margin:0;padding:22px 24px 20px}h1{font-size:14px;font-weight:600;margin:0 0 6px;overflow-wrap:anywhere}
p{margin:0;white-space:pre-wrap;overflow-wrap:anywhere;color:light-dark(#5d5c57,#a6a59f)}p[role=alert]{color:light-dark(#b3372b,#ee8478)}
form{display:flex;flex-wrap:wrap;gap:8px;align-items:center;justify-content:flex-end;margin-top:18px}label{flex:1 0 100%;display:flex;gap:8px;align-items:center;margin-bottom:8px}
input[type=text]{flex:1;font:inherit;color:inherit;height:32px;box-sizing:border-box;padding:0 10px;border-radius:8px;border:1px solid light-dark(#17171730,#ffffff2b);background:light-dark(#fff,#1e1e1c)}
button{font:inherit;font-weight:530;height:32px;padding:0 13px;border-radius:8px;border:1px solid light-dark(#17171730,#ffffff2b);background:light-dark(#fff,#1e1e1c);color:inherit}
button:hover{background:light-dark(#ebebe7,#2b2b28)}button.main{background:light-dark(#171717,#ececea);border-color:transparent;color:light-dark(#fff,#171717)}button.main:hover{background:light-dark(#33322f,#fff)}
:focus-visible{outline:2px solid light-dark(#2a62c4,#86aef5);outline-offset:1px}button:disabled{opacity:.45}
menu{list-style:none;margin:0;padding:0}menu menu{margin:0 0 10px}menu strong,menu button{padding:0 10px}menu strong{font-size:12px;font-weight:500;color:light-dark(#6a6963,#94938d)}
menu button{width:100%;height:30px;display:flex;align-items:center;justify-content:space-between;border:0;background:none;font-weight:400;text-align:left}
kbd{font:inherit;font-size:12px;color:light-dark(#6a6963,#94938d)}hr{border:0;border-top:1px solid light-dark(#1717171a,#ffffff17);margin:4px 10px}
form>menu[role=menubar]{flex:1;margin:-26px -12px -18px;columns:3;column-gap:20px}menu[role=menubar]>li{break-inside:avoid}
form>menu[role=menu]{flex:1;margin:-34px -18px -14px}menu>li:last-child:has(>hr){display:none}
body::after{content:"";position:fixed;inset:0;border:1px solid light-dark(#17171740,#ffffff38);pointer-events:none}
.places{flex:1 0 100%;height:220px;overflow:auto;border:1px solid light-dark(#1717171a,#ffffff17);border-radius:8px;background:light-dark(#fff,#1e1e1c);margin-bottom:10px;padding:4px;box-sizing:border-box}`;

// Wait for a frame before sending the form, because the answer closes the window: a DevTools client that sent the click should get its
// response first.
const SCRIPT = `
document.addEventListener("submit",async(event)=>{event.preventDefault();const body=new URLSearchParams(new FormData(event.target,event.submitter));
  if(!document.hidden)await new Promise(requestAnimationFrame);const sent=await fetch(location.href,{method:"POST",body});
  if(sent.status!==200)return;document.querySelector("main").replaceWith(new DOMParser().parseFromString(await sent.text(),"text/html").querySelector("main"));fit()});
document.addEventListener("keydown",(event)=>{if(event.key!=="Escape")return;const cancel=document.querySelector("[data-cancel]");if(cancel)cancel.click();else fetch(location.href,{method:"POST"})});
function fit(){const field=document.querySelector("[autofocus]");field?.focus();if(field?.value)field.setSelectionRange?.(field.value.length,field.value.length);
  const more=Math.min(document.body.offsetHeight,screen.availHeight-80)-innerHeight;if(more){resizeBy(0,more);if(!document.querySelector("form>menu[role=menu]"))moveBy(0,-Math.round(more/2))}}
document.fonts.ready.then(fit)`;

const ICON = `data:image/svg+xml,${encodeURIComponent(
  '<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 40 40"><rect width="40" height="40" rx="10" fill="#171717"/><path d="M12 11.5 20 28l8-16.5" fill="none" stroke="#f8f8f7" stroke-width="4" stroke-linecap="round" stroke-linejoin="round"/></svg>',
)}`;

/** Returns the HTML of a host page in the studio's style. The page adjusts its window's height to the content. */
export function pageHtml(title: string, body: string): string {
  return `<!doctype html><html lang="en"><meta charset="utf-8"><title>${escapeHtml(title)}</title><link rel="icon" href="${ICON}"><style>${STYLE}</style>${
    app.hasScreen ? `<script>${onScreenScript()}</script>` : ""
  }${body}<script>${SCRIPT}</script></html>`;
}
