/*
 * Builds the public page that explains how to delete an account and what happens to the data. It
 * supplies the wording and a line of app details, and `legalPage` turns them into the full
 * document. The periods of 30 and 14 days also stand in the privacy policy, so change both
 * together.
 */
import { contactLink, type Deployment } from "../deployment.ts";
import { html } from "../html.ts";
import { legalPage } from "./legal-page.ts";

/**
 * With `shared: false`, `legalPage` leaves out the preview tags, the link to the text summary and
 * the link back to the home page. Store name and developer each bring their own separator, so
 * nothing dangles when one is empty.
 */
export function dataDeletionPage(site: Deployment): string {
  // Used twice: passing `about` replaces the default line that would print `effective`, so the
  // date has to be written into `about` as well.
  const effective = "October 5, 2026";
  // Repeats the subject that the first step tells people to use; keep the two the same.
  const request = contactLink(site, "Delete my Velmo account");
  return legalPage(site, {
    path: "/data-deletion",
    title: "Delete your account and data - Velmo",
    heading: "Delete your Velmo account and data",
    description: "How to delete your Velmo account, what we delete, and what we have to keep.",
    effective,
    shared: false,
    about: html`App: <strong>Velmo</strong>${site.storeName && ` (“${site.storeName}” in the phone stores)`}${site.company && ` · Developer: ${site.company}`} · Site: <a href="${site.home}/">${site.home}</a> · Effective date: ${effective}`,
    body: html`<p>This page applies to accounts made in the Android and iOS apps, in the desktop application and on the web.</p>
<h2>Delete it yourself</h2>
<p>Sign in to the Velmo app on your computer, open Settings and go to “Delete account”. Your account, every workspace you own and your profile photo are deleted for good. If you have a paid plan, cancel it first.</p>
<h2>Or ask us by email</h2>
<ol>
<li>Write to ${request} with the subject “Delete my Velmo account”.</li>
<li>Send it from the address you sign in with. Otherwise we ask you to confirm in another way that the account is yours.</li>
<li>If you have a paid plan, cancel it first: in Settings, or in the subscriptions of your phone’s store.</li>
<li>We confirm that we received your request, and write again when the deletion is finished.</li>
</ol>
<p>You can also keep your account and remove only some of its data: delete single workspaces, and disconnect the accounts you connected.</p>
<h2>What we delete</h2>
<p>Within 30 days of confirming your request we delete:</p>
<ul>
<li>your account and profile;</li>
<li>your workspaces and everything in them;</li>
<li>your connected accounts, with their access tokens;</li>
<li>everything you published: your sites stop being served;</li>
<li>your settings and preferences.</li>
</ul>
<p>Backup copies go as the backups expire, within a further 14 days.</p>
<h2>What we keep, and for how long</h2>
<ul>
<li>Payment and invoice records, as long as Indian tax and accounting law requires.</li>
<li>Usage statistics that identify nobody.</li>
<li>A record of your deletion request, with the email address and the dates, for up to 12 months.</li>
</ul>
<h2>Questions</h2>
<p>Write to ${contactLink(site)}. See also our <a href="${site.origin}/privacy">Privacy Policy</a> and <a href="${site.origin}/terms">Terms of Service</a>.</p>`,
  });
}
