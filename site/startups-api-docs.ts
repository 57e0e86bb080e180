import type { Deployment } from "./deployment.ts";
import { html } from "./html.ts";
import { section, sitePage } from "./page.ts";

export const startupsApiDocs = (site: Deployment): string =>
  sitePage(site, {
    path: "/startups/api-docs",
    title: "The Velmo API for Startups",
    description: "How accepted startups call the Velmo models.",
    analytics: false,
    header: html`<a href="${site.origin}/startups">Program</a><a class="button" href="${site.origin}/startups/dashboard">Go to dashboard</a>`,
    footer: ["home", "startupSignIn", "models", "privacy", "terms"],
    body: html`<main id="main">
<h1>The Velmo API</h1>
<p class="lede">Accepted startups call it with their key, which the API tab of the <a href="${site.origin}/startups/dashboard">dashboard</a> makes.</p>
<div class="rows">
${section("Header", html`<p><code>Authorization: Bearer</code> and the key.</p>`)}
${section("POST /v1/chat/completions", html`<p>Takes <code>model</code> and <code>messages</code>, and answers a chat completion. With <code>stream</code> it comes piece by piece.</p>`)}
${section("GET /v1/models", html`<p>Lists the models. The name <code>velmo</code> means the first one.</p>`)}
${section("Limits", html`<p>The API tab shows yours. Too many requests are answered with 429, used up tokens with 402, a wrong key with 401.</p>`)}
</div>
</main>`,
  });
