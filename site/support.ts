import { DOWNLOAD_LINKS } from "../app/common/download-links.ts";
import { contactLink, type Deployment } from "./deployment.ts";
import { html } from "./html.ts";
import { section, sitePage } from "./page.ts";

export function supportPage(site: Deployment): string {
  const { origin, contact } = site;
  const helpCenter = html`<a href="${origin}/help/">Help Center</a>`;
  return sitePage(site, {
    path: "/support/",
    title: "Velmo support",
    description: "How to reach Velmo’s support, and answers on plans, teams, your data and the apps.",
    header: html`<a href="${origin}/">Back to Velmo</a>`,
    footer: ["home", "help", "about", "mac", "windows", "privacy", "terms", "deletion", "llms", "contact"],
    body: html`<main id="main">
<h1>Support</h1>
<p class="lede">${
      contact
        ? html`Write to ${contactLink(site)} with any question about Velmo, your account or a payment. Many answers are in the ${helpCenter}.`
        : html`Whoever runs this Velmo for you can help with your account. Many answers are in the ${helpCenter}.`
    }</p>
<div class="rows">
${site.isTest && section("Velmo Test", TEST_ANSWERS)}
${section("What to include", html`<p>The address you sign in with, the platform you use, and what you expected to happen.</p>`)}
${section("Plans and billing", html`<p>Your plan, its tokens and your payments are in the Velmo app on your computer: open Settings and go to “Usage & billing”. A plan you cancel runs to the end of the time you paid for.</p>`)}
${section("Teams and companies", html`<p>Seats are in the app’s Settings under “Team”, where owners and admins invite people. For a company, write to us and we will set up your team.</p>`)}
${section("Your data", html`<p>You can delete your account in the app’s Settings, under “Delete account”. What happens to your data then is in <a href="${origin}/data-deletion.html">Data deletion</a> and the <a href="${origin}/privacy">Privacy Policy</a>.</p>`)}
${section("Desktop and phone apps", html`<p>Get Velmo for <a href="${origin}${DOWNLOAD_LINKS.mac}">Mac</a> or <a href="${origin}${DOWNLOAD_LINKS.windows}">Windows</a>. The desktop app keeps itself up to date.</p><p>To work on JavaScript projects on your own computer, it needs <a href="https://nodejs.org/">Node.js</a>.</p>`)}
</div>
</main>`,
  });
}

/** Answers for people whose server runs on their own computer. */
const TEST_ANSWERS = html`<p><strong>Where is my confirmation email?</strong> The built-in server sends none. Its code and link are in the server’s log: choose Open Server Log Folder in the Test menu.</p>
<p><strong>How do I turn on AI?</strong> Copy your OpenRouter key, then choose Use OpenRouter Key from Clipboard… in the Test menu.</p>
<p><strong>Something hangs.</strong> Choose Restart Built-in Server in the Test menu. Nothing is lost.</p>`;
