/*
 * Builds the terms of service as a static page: the wording is here, and `legalPage` adds the
 * frame, the effective date and the preview tags. Only the link to the privacy policy and the
 * contact link vary with the deployment.
 */
import { contactLink, type Deployment } from "../deployment.ts";
import { html } from "../html.ts";
import { legalPage } from "./legal-page.ts";

/**
 * The age of 16 and the payment processor are also named in the privacy policy, so change them in
 * both. `effective` is typed by hand and doesn't follow edits to the text. The path becomes part
 * of the canonical address, and the footer and the privacy policy link to the same path.
 */
export const termsPage = (site: Deployment): string =>
  legalPage(site, {
    path: "/terms",
    title: "Terms of Service - Velmo",
    heading: "Terms of Service",
    description: "The agreement between you and Velmo.",
    effective: "August 21, 2026",
    body: html`<p>By using Velmo you accept these terms. Our <a href="${site.origin}/privacy">Privacy Policy</a> explains how we handle your information.</p>
<h2>1. The Service</h2>
<p>With Velmo you describe an outcome, and an agent makes it: apps, websites, documents and other files that you can open, change and publish. The Service develops, so features may be added, changed or removed.</p>
<h2>2. Accounts and acceptable use</h2>
<ul>
<li>You must be at least 16 years old, give correct information, and keep your password and access keys to yourself.</li>
<li>Don’t use Velmo to break the law, to harm or deceive people, or to get into systems or data without permission.</li>
<li>Don’t disturb or overload the Service, get around its limits, or resell it without our written agreement.</li>
</ul>
<h2>3. AI outputs</h2>
<p>AI can be wrong. Outputs are provided as they are: review them before you rely on them, publish them or run them.</p>
<h2>4. Billing</h2>
<p>Each plan’s price and limits are shown before you buy. Paid plans renew until you cancel, and a cancelled plan runs to the end of the time you paid for. Payments are processed by Razorpay.</p>
<h2>5. Disclaimers and liability</h2>
<p>THE SERVICE AND ITS OUTPUTS ARE PROVIDED “AS IS”, WITHOUT WARRANTIES OF ANY KIND, AS FAR AS THE LAW ALLOWS. WE ARE NOT LIABLE FOR INDIRECT OR CONSEQUENTIAL DAMAGES. OUR TOTAL LIABILITY IS LIMITED TO WHAT YOU PAID US IN THE THREE MONTHS BEFORE THE CLAIM, OR TO USD 50 IF YOU PAID NOTHING.</p>
<h2>6. Contact</h2>
<p>Questions: ${contactLink(site)}.</p>`,
  });
