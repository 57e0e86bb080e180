/** The host's own small pages, dialogs and the application menu, live at addresses that only their own window knows. */
export const HOST_PAGES = "http://velmo-host.localhost/";

type HostPage = { html: string; answer: (form: URLSearchParams) => void };
const pages = new Map<string, () => HostPage>();

/** Shows a page at a path, made anew for whoever opens it, until it is withdrawn. */
export function offerPage(path: string, make: () => HostPage) {
  pages.set(path, make);
}
/** Whether it was there. */
export const withdrawPage = (path: string) => pages.delete(path);

export async function servePage(address: string, method: string, body?: Buffer): Promise<Response> {
  const url = new URL(address);
  const page = pages.get(url.pathname.slice(1))?.();
  if (!page) return new Response("This question has been answered.", { status: 410 });
  if (method === "POST") {
    page.answer(new URLSearchParams(body?.toString("utf8") ?? ""));
    return new Response(null, { status: 204 });
  }
  return new Response(page.html, {
    headers: {
      "content-type": "text/html; charset=utf-8",
      "content-security-policy": "default-src 'unsafe-inline'; connect-src 'self'",
    },
  });
}

export function escapeHtml(text: string): string {
  return text.replace(/[&<>"']/g, (char) => `&#${char.charCodeAt(0)};`);
}

export function pageHtml(title: string, body: string): string {
  return `<!doctype html><html lang="en"><meta charset="utf-8"><title>${escapeHtml(title)}</title><style>
:root{color-scheme:light dark;font:13px/1.5 system-ui,sans-serif;background:light-dark(#fff,#1e1e1c);color:light-dark(#171717,#ececea)}
body{margin:0;padding:20px}h1{font-size:14px;margin:0 0 8px}p{margin:0 0 16px;white-space:pre-wrap;overflow-wrap:anywhere;color:light-dark(#5d5c57,#a6a59f)}
form{display:flex;flex-wrap:wrap;gap:8px;align-items:center;justify-content:flex-end}label{flex:1 0 100%;display:flex;gap:8px;align-items:center}
input[type=text]{flex:1;font:inherit;padding:6px 8px}button{font:inherit;padding:6px 14px;border-radius:8px;border:1px solid #8886;background:transparent;color:inherit;cursor:pointer}
button.main{background:light-dark(#171717,#ececea);color:light-dark(#fff,#171717)}button:focus-visible{outline:2px solid #2a62c4;outline-offset:2px}
menu{list-style:none;margin:0;padding:0}menu menu{margin:0 0 12px 8px}menu button{width:100%;display:flex;justify-content:space-between;border:0;text-align:left}
hr{border:0;border-top:1px solid #8884}button:disabled{opacity:.5}</style>${body}<script>
document.addEventListener("submit",(e)=>{e.preventDefault();const f=new URLSearchParams(new FormData(e.target,e.submitter));fetch(location.href,{method:"POST",body:f})});
document.addEventListener("keydown",(e)=>{if(e.key!=="Escape")return;const c=document.querySelector("[data-cancel]");if(c)c.click();else fetch(location.href,{method:"POST"})});
document.querySelector("[autofocus]")?.focus()</script></html>`;
}
