/*
 * Renders the terms of service as fixed text in numbered sections, in the same way as the privacy
 * page: TermsPage sets the document title and passes the sections to LegalDocument as children.
 * The site's name and host are filled in when the page is drawn, and the rest is typed in. It
 * keeps no state of its own, and links to the privacy policy through the router.
 */
import { Link } from "@tanstack/react-router";
import { useDocumentTitle } from "../foundation/document-title.ts";
import { useSiteName } from "../foundation/server-config.tsx";
import { LegalContact, LegalDocument, LegalSection, siteHost } from "./legal-document.tsx";

/**
 * Section 12 names sections 4 and 8 to 11 as the ones that outlast the agreement: content,
 * intellectual property, disclaimers, liability and indemnity. The numbers are plain text, so they
 * don't follow when a section is added or moved. A new section after the third, for example, would
 * turn that list into 5 and 9 to 12, and the titles behind it would need new numbers too.
 */
export function TermsPage() {
  // The name is used in the intro and in section 1; elsewhere the text says “the Service”, which
  // the intro defines. Some facts appear in the privacy policy as well and have to change in both:
  // the minimum age of 16, the payment provider, and the promise to post a new version with a new
  // effective date.
  const siteName = useSiteName();
  // Entered a second time as the title of LegalDocument below, so both have to change together.
  // The privacy page refers to this document by the same words in its last section.
  useDocumentTitle("Terms of Service");
  // The host comes from a call made while rendering and not from a constant of the module. Line
  // breaks inside the paragraphs become single spaces, so the text can be wrapped anew without
  // changing what readers see. In section 10 the limit has two cases: a person who paid 20 dollars
  // in each of the three months before a claim has a limit of 60, and one who paid nothing has a
  // limit of 50.
  return (
    <LegalDocument title="Terms of Service">
      <p>
        These terms are the agreement between you and us for using {siteName} at {siteHost()}, its apps and its APIs (“the
        Service”). By using the Service you accept them. Our <Link to="/privacy">Privacy Policy</Link> explains how we handle your
        information.
      </p>

      <LegalSection title="1. The Service">
        <p>
          With {siteName} you describe an outcome, and an agent makes it: apps, websites, documents, automations and other files
          that you can open, change and publish. The Service develops, so features may be added, changed or removed.
        </p>
      </LegalSection>

      <LegalSection title="2. Accounts">
        <ul>
          <li>You must be at least 16 years old, and give correct information when you sign up.</li>
          <li>Keep your password and access keys to yourself. You are responsible for what happens in your account.</li>
          <li>If you use the Service for an organization, you confirm that you may accept these terms for it.</li>
        </ul>
      </LegalSection>

      <LegalSection title="3. Acceptable use">
        <p>You agree not to:</p>
        <ul>
          <li>break the law, or infringe the rights or the privacy of others;</li>
          <li>create or spread malware, spam, fraud, or content that exploits or endangers people;</li>
          <li>get into accounts, systems or data without permission;</li>
          <li>disturb or overload the Service, or get around its limits and safeguards;</li>
          <li>resell access to the Service without our written agreement.</li>
        </ul>
      </LegalSection>

      <LegalSection title="4. Your content">
        <p>
          What you bring to the Service and what you make with it stays yours, as far as the law allows. You give us permission to
          store, copy, process, transmit and show it, only as far as we need to run the Service for you. That includes showing it
          to the people you share it with, and to everyone when you publish it. You confirm that you have the rights that this
          requires.
        </p>
      </LegalSection>

      <LegalSection title="5. AI outputs">
        <p>
          AI can be wrong, and may give similar results to different people. Outputs are provided as they are. Review them before
          you rely on them, publish them or run them, above all where health, money, safety or legal rights are at stake. They are
          no substitute for professional advice.
        </p>
      </LegalSection>

      <LegalSection title="6. Connectors and third-party services">
        <p>
          When you connect an outside service, its own terms apply to your use of it. You allow the Service to act there for you,
          within the access you grant. We don’t control outside services and aren’t responsible for them.
        </p>
      </LegalSection>

      <LegalSection title="7. Plans, seats, and billing">
        <ul>
          <li>Each plan’s price and limits are shown before you buy. Team plans are charged for each seat.</li>
          <li>Payments are processed by Razorpay. Taxes may be added where they apply.</li>
          <li>
            Paid plans renew for the same period until you cancel. After you cancel, the plan runs to the end of that period.
          </li>
          <li>If a payment fails, paid features may pause until it succeeds. We announce price changes before they apply.</li>
        </ul>
      </LegalSection>

      <LegalSection title="8. Intellectual property">
        <p>
          The software of the Service, its design, its name and its logos belong to us or our licensors. These terms let you use
          the Service, but give you no other rights to them. Open-source parts stay under their own licenses. If you send us
          suggestions, we may use them freely.
        </p>
      </LegalSection>

      <LegalSection title="9. Disclaimers">
        <p>
          THE SERVICE AND ITS OUTPUTS ARE PROVIDED “AS IS” AND “AS AVAILABLE”. AS FAR AS THE LAW ALLOWS, WE GIVE NO WARRANTIES,
          EXPRESS OR IMPLIED, INCLUDING WARRANTIES OF MERCHANTABILITY, FITNESS FOR A PARTICULAR PURPOSE AND NON-INFRINGEMENT. WE
          DON’T PROMISE THAT THE SERVICE WILL BE UNINTERRUPTED, SECURE OR FREE OF ERRORS.
        </p>
      </LegalSection>

      <LegalSection title="10. Limitation of liability">
        <p>
          AS FAR AS THE LAW ALLOWS, WE ARE NOT LIABLE FOR INDIRECT, INCIDENTAL, SPECIAL, CONSEQUENTIAL OR PUNITIVE DAMAGES, OR FOR
          LOST PROFITS, REVENUE OR DATA. OUR TOTAL LIABILITY FOR ALL CLAIMS ABOUT THE SERVICE IS LIMITED TO WHAT YOU PAID US IN
          THE THREE MONTHS BEFORE THE CLAIM, OR TO USD 50 IF YOU PAID NOTHING.
        </p>
      </LegalSection>

      <LegalSection title="11. Indemnity">
        <p>
          If somebody makes a claim against us because of your content, your use of the Service or your breach of these terms, you
          will cover the losses and reasonable costs that this causes us, as far as the law allows.
        </p>
      </LegalSection>

      <LegalSection title="12. Termination">
        <p>
          You can stop using the Service and delete your account at any time. We may suspend or end your access if you break these
          terms, if the law requires it, or if your use puts others or the Service at risk. Where we can, we tell you first. Terms
          that are meant to last, such as sections 4 and 8 to 11, stay in force afterwards.
        </p>
      </LegalSection>

      <LegalSection title="13. Changes">
        <p>
          We may change these terms. The new version is posted on this page with a new effective date. If you go on using the
          Service after that date, you accept it.
        </p>
      </LegalSection>

      <LegalSection title="14. Contact">
        <p>
          Questions about these Terms: <LegalContact />.
        </p>
      </LegalSection>
    </LegalDocument>
  );
}
