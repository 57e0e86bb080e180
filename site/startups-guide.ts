/*
 * Makes the startups' user guide as one complete HTML document, ready to be printed. The chapters
 * are the same for both forms; the form changes the paper size, the margins, the font sizes and
 * the number of columns. The site's own style comes first and the print rules after it, so that
 * the latter win where both set the same property.
 */
import { html, Markup } from "./html.ts";
import { SITE_STYLE } from "./page.ts";

/**
 * The order is the order of the steps: the number is the index plus one, so “Apply” is printed as
 * Step 2. The bodies are made once, when the module loads, and both forms share them, so nothing
 * in them can depend on the paper size. The request sample starts at the left margin because a
 * `pre` keeps its line breaks and spaces, and indenting it here would indent it in print. A
 * section avoids page breaks inside it, so a chapter that doesn't fit on the rest of a page moves
 * to the next one.
 */
const CHAPTERS = [
  {
    title: "Make your account",
    body: html`<p>Open the page “Velmo for Startups” and press “Register your startup”. If you already use Velmo, sign in with that account instead.</p><p>We send a code to your email address. Enter it to confirm that the address is yours.</p>`,
  },
  {
    title: "Apply",
    body: html`<p>The form asks about you, your company, what you are building and what you want to use Velmo for. Short, plain answers are best.</p><p>You can edit your application until the review is done.</p>`,
  },
  {
    title: "Follow your application",
    body: html`<p>Sign in to your startup dashboard. It shows where your application stands, and the decision when there is one.</p>`,
  },
  {
    title: "Make your API key",
    body: html`<p>Once you are accepted, open API in your dashboard and make a key. It is shown once: copy it, and keep it where you keep your other secrets. Never put it into an app or a page that people download.</p>`,
  },
  {
    title: "Call the models",
    body: html`<p>Send your messages to the address that the API page shows, with your key in the header:</p><pre>POST /v1/chat/completions
Authorization: Bearer YOUR_KEY

{
  "model": "velmo",
  "messages": [{ "role": "user", "content": "Hello" }]
}</pre><p>The API page also shows your limits and what you have used.</p>`,
  },
  {
    title: "Get help",
    body: html`<p>Open Support in your dashboard, and write to the team.</p>`,
  },
];

/** The startups' guide as a page to be printed to PDF, in paper or phone size. */
export const startupsGuide = (form: "desktop" | "mobile"): string =>
  html`<!doctype html>
<html lang="en">
<meta charset="utf-8">
<title>Velmo for Startups: user guide</title>
<style>${new Markup(SITE_STYLE())}
@page { size: ${form === "desktop" ? "A4" : "105mm 210mm"}; margin: ${form === "desktop" ? "24mm 22mm" : "12mm 9mm"}; }
:root { color-scheme: light; --font-ui: "Geist Variable", sans-serif; --font-display: "Newsreader Variable", serif; --font-code: "Geist Mono Variable", monospace; }
body { background: none; font-size: ${form === "desktop" ? "11pt" : "10.5pt"}; line-height: 1.55; }
h1 { margin-bottom: 8mm; font-size: ${form === "desktop" ? "44pt" : "27pt"}; }
section { display: grid; grid-template-columns: ${form === "desktop" ? "56mm 1fr" : "1fr"}; gap: 3mm 8mm; padding: 7mm 0; border-top: 1px solid #ddd; break-inside: avoid; }
h2 { font-size: 17pt; } small { display: block; color: var(--ink-soft); font: 9pt var(--font-ui); letter-spacing: 0; }
p + p, pre + p { margin-top: 2.5mm; } pre { margin-top: 3mm; padding: 4mm; border-radius: 2mm; background: #f1f1ee; white-space: pre-wrap; font: 8.5pt/1.5 var(--font-code); }
</style>
<h1>Velmo for Startups</h1>
${CHAPTERS.map(({ title, body }, index) => html`<section><h2><small>Step ${index + 1}</small>${title}</h2><div>${body}</div></section>\n`)}
</html>
`.text;
