/*
 * Builds the privacy policy as a static page. The wording is a single template in which just the
 * host, the contact link and the links to related pages depend on the deployment. `legalPage` adds
 * the head, the heading and the line with the effective date. The text describes how accounts,
 * storage, analytics and the extension behave, so a change to that behaviour can make a sentence
 * here untrue.
 */
import { contactLink, type Deployment } from "../deployment.ts";
import { html } from "../html.ts";
import { legalPage } from "./legal-page.ts";

/**
 * Several statements are repeated elsewhere and have to agree. The 30 days for deletion and the
 * further 14 days for backups are also on the data deletion page. The minimum age of 16 and the
 * payment processor are also in the terms of service. Section numbers are typed by hand, and the
 * first section refers to section 3 by number, so inserting or moving a section means correcting
 * that reference too.
 */
export function privacyPage(site: Deployment): string {
  // Made once because the policy shows it twice, under the reader's choices and in the closing
  // section. Unlike the data deletion page, it passes no second argument, since questions about
  // privacy have no fixed wording.
  const contact = contactLink(site);
  const host = new URL(site.home).host;
  // Leaves out `about` and `shared`, so the defaults of `legalPage` apply: the line below the
  // heading shows the effective date, the app and the site, and the page gets preview tags, the
  // link to the text summary and the link back. The date is plain text that is printed as written
  // and compared with nothing. Section 13 promises a new effective date with each new version, so
  // edit `effective` whenever the wording changes. The fixed text of the template is markup and
  // isn't escaped, so a literal `&` or `<` in it must be written as an entity.
  return legalPage(site, {
    path: "/privacy",
    title: "Privacy Policy - Velmo",
    heading: "Privacy Policy",
    description: "What Velmo collects, why, and what you can decide.",
    effective: "September 28, 2026",
    body: html`<p>This policy explains what Velmo collects, why, and what you can decide. It covers Velmo at ${host}, its desktop and mobile apps, its browser extension, the apps that people publish with it, and the APIs behind them. Together they are “the Service”.</p>
<h2>1. Information we collect</h2>
<ul>
<li><strong>Account data.</strong> Your name, username, email address and, if you add one, your profile picture.</li>
<li><strong>Authentication data.</strong> What we need to recognize you: a value derived from your password, never the password as you type it, and the sessions you are signed in with. If you sign in with another provider, we receive your name and email address from it.</li>
<li><strong>Content you create.</strong> Your prompts and chats, the files you attach, your workspaces, and what the agent makes in them. When you work in a folder on your own computer, its files stay there. The parts that a task needs are sent to an AI model, as section 3 describes.</li>
<li><strong>Usage and billing.</strong> Your plan, how much of it you have used, and your payment history. Card and bank details go to our payment provider, not to us.</li>
<li><strong>Technical data.</strong> Your IP address, your device, browser and app version, and records of requests and errors. If you turn on product analytics, also which features you use.</li>
</ul>
<h2>2. How we use information</h2>
<p>We use it to:</p>
<ul>
<li>run the Service: sign you in, carry out your tasks, and store and publish your work;</li>
<li>count usage, charge for paid plans and keep the accounts that the law requires;</li>
<li>answer you, and tell you about your account, security and important changes;</li>
<li>find and fix faults, and make the Service better;</li>
<li>prevent abuse, protect people who use the Service, and meet our legal duties.</li>
</ul>
<h2>3. AI processing</h2>
<p>To answer you, the Service sends your prompt and the context it needs to the model providers that it is set up to use. Context can include earlier messages, attached files, parts of your project, and results from services you have connected. Each provider handles this data under its own terms.</p>
<p>Sharing more with model providers than a request needs is your choice, and is off until you allow it. Leave out of your prompts whatever you don’t want a provider to process.</p>
<h2>4. Connectors and third parties</h2>
<p>When you connect an outside service, we store the access it grants and use it for the tasks you ask for. That service receives the requests made for you and handles them under its own privacy policy. You can disconnect it at any time.</p>
<p>Payments are processed by Razorpay. A mail provider delivers our emails, such as confirmation codes, and receives your email address and the message for that. Hosting providers store and transmit data for us. We don’t sell your personal information.</p>
<h2>5. Google user data</h2>
<p>If you connect a Google account, we access only the data that you grant, and use it only for the features you use. We don’t sell it, don’t use it for advertising, and don’t use it to train general AI models. People read it only with your permission, for security, or where the law requires it.</p>
<p>Our use of information received from Google APIs, and its transfer to any other app, adheres to the <a href="https://developers.google.com/terms/api-services-user-data-policy">Google API Services User Data Policy</a>, including its Limited Use requirements.</p>
<h2>6. The Velmo browser extension</h2>
<p>The extension lets the agent help with the pages you have open. It is optional, and works only once you install it.</p>
<ul>
<li><strong>What it reads.</strong> The address, title and content of the pages you ask for help with. It doesn’t collect your browsing history.</li>
<li><strong>What is sent to us.</strong> Your request and the page content it needs, including a picture of the page where that helps. They are handled like any other prompt.</li>
<li><strong>What stays on your device.</strong> The extension’s settings, and the content of pages you don’t ask about.</li>
<li><strong>Developer tools.</strong> To inspect a page or act on it for you, the extension may use your browser’s developer tools on that tab. Your browser shows a notice while it does.</li>
</ul>
<p>Our use of information from the extension adheres to the <a href="https://developer.chrome.com/docs/webstore/program-policies/user-data-faq">Chrome Web Store User Data Policy</a>, including its Limited Use requirements.</p>
<h2>7. Cookies, local storage and analytics</h2>
<p>We use your browser’s storage to keep you signed in and to remember preferences, such as the theme and the size of panels. The desktop application keeps its session in a store of its own on your computer. If you clear this data, you are signed out and your preferences are reset. We don’t use advertising cookies.</p>
<p>To learn what is used, we work with PostHog, a product analytics service hosted in the United States. It receives which pages, screens and features are opened and how often, with your account’s identifier and details of your device and browser. It never receives prompts, documents, chat content or pages that the extension reads, and none of it is used for advertising.</p>
<h2>8. Retention</h2>
<p>We keep your account data and content while your account is active. You can delete content in the Service, and you can delete your account there or ask us to do it. We then delete your data within 30 days of confirming the request, and backup copies within a further 14 days. Some records stay longer where the law requires it, such as invoices. <a href="${site.origin}/data-deletion">Delete your account and data</a> says what is deleted and what is kept.</p>
<h2>9. Your choices</h2>
<ul>
<li>You can change your profile, and delete the chats, files and workspaces you no longer want.</li>
<li>You can disconnect outside services, and turn product analytics and extra sharing on or off.</li>
<li>You can ask for a copy of your personal data, or for its correction or deletion: ${contact}.</li>
</ul>
<h2>10. Security</h2>
<p>Data is encrypted on its way between you and the Service. Passwords are stored only as slow, salted hashes, sessions can be ended, and access to stored data is limited to those who need it for their work. No system is perfectly secure, so use a password that you use nowhere else, and tell us if you notice anything wrong.</p>
<p>Stored data can be reached only by the few people who run the Service, and by the providers who host it for us. Backups are stored apart from the live system.</p>
<h2>11. Children</h2>
<p>The Service is for people aged 16 and over. We don’t knowingly collect personal information from anyone younger. If you believe that a child has given us some, tell us and we will delete it.</p>
<h2>12. International users</h2>
<p>Your information is transferred to, and processed in, the countries where Velmo and its providers run. Their laws may differ from those where you live. We protect your information as this policy describes wherever it is processed.</p>
<h2>13. Changes</h2>
<p>When this policy changes, we post the new version on this page with a new effective date.</p>
<h2>14. Contact</h2>
<p>Privacy questions: ${contact}. See also our <a href="${site.origin}/terms">Terms of Service</a>.</p>`,
  });
}
