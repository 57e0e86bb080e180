/*
 * Renders the privacy policy as fixed text in numbered sections, with a few values filled in when
 * it is drawn: the site's name, its host and, where one is configured, the host of published apps.
 * PrivacyPage sets the document title and hands the whole text to LegalDocument, which gets the
 * heading as a prop and the sections as children. The page keeps no state of its own and starts no
 * query here. Readers go on to the terms through a router link, and to the outside policies
 * through OutsideLink.
 */
import { Link } from "@tanstack/react-router";
import { useDocumentTitle } from "../foundation/document-title.ts";
import { useSiteName } from "../foundation/server-config.tsx";
import { LegalContact, LegalDocument, LegalSection, OutsideLink, siteHost } from "./legal-document.tsx";

/**
 * Vite fills this in at build time, so a new host takes effect with a new build. An unset variable
 * gives undefined, and trimming turns a value of mere spaces into an empty one. Both are falsy, so
 * the intro then goes straight from “publish with it” to the comma. With the value “apps ” the
 * sentence reads “publish with it at apps, and the APIs”; without the trim, the stray space would
 * stand before that comma.
 */
const APPS_HOST = import.meta.env.VITE_APPS_HOST?.trim();

/**
 * Section numbers are typed into the titles, so adding or moving a section means renumbering by
 * hand. Section 1 also refers to “section 3” in its text, which has to stay the section on AI
 * processing. Much of the wording describes how the product behaves, such as product analytics and
 * extra sharing being off until someone turns them on, so a change to that behaviour needs a
 * change here too. Section 13 speaks of a new effective date, but no date is passed from here:
 * LegalDocument gets a title and children.
 */
export function PrivacyPage() {
  // The configured name fills the intro and section 12, so an installation with another name gets
  // a policy that speaks of that name. The name of the browser extension in section 6 is typed
  // into the text instead and doesn't follow the setting. Like the other hooks, this one has to
  // run on each render, before the return.
  const siteName = useSiteName();
  // The same words are passed to LegalDocument below as its title. They are two separate literals,
  // one for the document's title and one for the page itself, so a new wording has to be entered
  // in both places or the two will differ.
  useDocumentTitle("Privacy Policy");
  // JSX drops white space that contains a line break at the edge of text, which is why an explicit
  // space stands before each OutsideLink that begins its own line. Without it, “to the” would run
  // into the link. The comma on the line after the link relies on the same rule: it joins the
  // link's last word with no gap. The intro also defines “the Service”, a term that the later
  // sections use without explaining it again, so it has to stay ahead of them.
  return (
    <LegalDocument title="Privacy Policy">
      <p>
        This policy explains what {siteName} collects, why, and what you can decide. It covers {siteName} at {siteHost()}, the
        apps that people publish with it{APPS_HOST && ` at ${APPS_HOST}`}, and the APIs behind them. Together they are “the
        Service”.
      </p>

      <LegalSection title="1. Information we collect">
        <ul>
          <li>
            <strong>Account data.</strong> Your name, username, email address and, if you add one, your profile picture.
          </li>
          <li>
            <strong>Authentication data.</strong> What we need to recognize you: a value derived from your password, never the
            password as you type it, and the sessions you are signed in with. If you sign in with another provider, we receive
            your name and email address from it.
          </li>
          <li>
            <strong>Content you create.</strong> Your prompts and chats, the files you attach, your workspaces, and what the agent
            makes in them. When you work in a folder on your own computer, its files stay there. The parts that a task needs are
            sent to an AI model, as section 3 describes.
          </li>
          <li>
            <strong>Usage and billing.</strong> Your plan, how much of it you have used, and your payment history. Card and bank
            details go to our payment provider, not to us.
          </li>
          <li>
            <strong>Technical data.</strong> Your IP address, your device, browser and app version, and records of requests and
            errors. If you turn on product analytics, also which features you use.
          </li>
        </ul>
      </LegalSection>

      <LegalSection title="2. How we use information">
        <p>We use it to:</p>
        <ul>
          <li>run the Service: sign you in, carry out your tasks, and store and publish your work;</li>
          <li>count usage, charge for paid plans and keep the accounts that the law requires;</li>
          <li>answer you, and tell you about your account, security and important changes;</li>
          <li>find and fix faults, and make the Service better;</li>
          <li>prevent abuse, protect people who use the Service, and meet our legal duties.</li>
        </ul>
      </LegalSection>

      <LegalSection title="3. AI processing">
        <p>
          To answer you, the Service sends your prompt and the context it needs to the model providers that it is set up to use.
          Context can include earlier messages, attached files, parts of your project, and results from services you have
          connected. Each provider handles this data under its own terms.
        </p>
        <p>
          Sharing more with model providers than a request needs is your choice, and is off until you allow it. Leave out of your
          prompts whatever you don’t want a provider to process.
        </p>
      </LegalSection>

      <LegalSection title="4. Connectors and third parties">
        <p>
          When you connect an outside service, we store the access it grants and use it for the tasks you ask for. That service
          receives the requests made for you and handles them under its own privacy policy. You can disconnect it at any time.
        </p>
        <p>
          Payments are processed by Razorpay. A mail provider delivers our emails, such as confirmation codes, and receives your
          email address and the message for that. Hosting providers store and transmit data for us. We don’t sell your personal
          information.
        </p>
      </LegalSection>

      <LegalSection title="5. Google user data">
        <p>
          If you connect a Google account, we access only the data that you grant, and use it only for the features you use. We
          don’t sell it, don’t use it for advertising, and don’t use it to train general AI models. People read it only with your
          permission, for security, or where the law requires it.
        </p>
        <p>
          Our use of information received from Google APIs, and its transfer to any other app, adheres to the{" "}
          <OutsideLink href="https://developers.google.com/terms/api-services-user-data-policy">
            Google API Services User Data Policy
          </OutsideLink>
          , including its Limited Use requirements.
        </p>
      </LegalSection>

      <LegalSection title="6. The Velmo browser extension">
        <p>The extension lets the agent help with the pages you have open. It is optional, and works only once you install it.</p>
        <ul>
          <li>
            <strong>What it reads.</strong> The address, title and content of the pages you ask for help with. It doesn’t collect
            your browsing history.
          </li>
          <li>
            <strong>What is sent to us.</strong> Your request and the page content it needs, including a picture of the page where
            that helps. They are handled like any other prompt.
          </li>
          <li>
            <strong>What stays on your device.</strong> The extension’s settings, and the content of pages you don’t ask about.
          </li>
          <li>
            <strong>Developer tools.</strong> To inspect a page or act on it for you, the extension may use your browser’s
            developer tools on that tab. Your browser shows a notice while it does.
          </li>
        </ul>
        <p>
          Our use of information from the extension adheres to the{" "}
          <OutsideLink href="https://developer.chrome.com/docs/webstore/program-policies/user-data-faq">
            Chrome Web Store User Data Policy
          </OutsideLink>
          , including its Limited Use requirements.
        </p>
      </LegalSection>

      <LegalSection title="7. Cookies and local storage">
        <p>
          We use your browser’s storage to keep you signed in and to remember preferences, such as the theme and the size of
          panels. The desktop application keeps its session in a store of its own on your computer. If you clear this data, you
          are signed out and your preferences are reset. We don’t use advertising cookies.
        </p>
      </LegalSection>

      <LegalSection title="8. Retention">
        <p>
          We keep your account data and content while your account is active. You can delete content in the Service, and you can
          delete your account there or ask us to do it. Some records stay longer where the law requires it, such as invoices.
          Backups are removed as they expire.
        </p>
      </LegalSection>

      <LegalSection title="9. Your choices">
        <ul>
          <li>You can change your profile, and delete the chats, files and workspaces you no longer want.</li>
          <li>You can disconnect outside services, and turn product analytics and extra sharing on or off.</li>
          <li>
            You can ask for a copy of your personal data, or for its correction or deletion: <LegalContact />.
          </li>
        </ul>
      </LegalSection>

      <LegalSection title="10. Security">
        <p>
          Data is encrypted on its way between you and the Service. Passwords are stored only as slow, salted hashes, sessions can
          be ended, and access to stored data is limited to those who need it for their work. No system is perfectly secure, so
          use a password that you use nowhere else, and tell us if you notice anything wrong.
        </p>
      </LegalSection>

      <LegalSection title="11. Children">
        <p>
          The Service is for people aged 16 and over. We don’t knowingly collect personal information from anyone younger. If you
          believe that a child has given us some, tell us and we will delete it.
        </p>
      </LegalSection>

      <LegalSection title="12. International users">
        <p>
          Your information is transferred to, and processed in, the countries where {siteName} and its providers run. Their laws
          may differ from those where you live. We protect your information as this policy describes wherever it is processed.
        </p>
      </LegalSection>

      <LegalSection title="13. Changes">
        <p>When this policy changes, we post the new version on this page with a new effective date.</p>
      </LegalSection>

      <LegalSection title="14. Contact">
        <p>
          Privacy questions: <LegalContact />. See also our <Link to="/terms">Terms of Service</Link>.
        </p>
      </LegalSection>
    </LegalDocument>
  );
}
