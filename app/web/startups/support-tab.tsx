/*
 * Renders the support page: a mail form or a pointer to the public support page, quick links, and
 * expandable questions. The form starts from a draft that another page may have left in tab
 * storage, and removes the stored copy once it is mounted. Edits then live in component state
 * alone. Sending makes no request of its own: it builds a `mailto:` URL from the state and gives
 * it to the browser, so the person still sends the message from their email app.
 */
import { type SyntheticEvent, useEffect, useRef, useState } from "react";
import { sitePage } from "../foundation/downloads.ts";
import { LEGAL_CONTACT_EMAIL } from "../public-pages/legal-document.tsx";
import { Button, Field, TextArea, TextInput } from "../ui/index.ts";
import { STARTUP_PROGRAM_URL, startupsDocsUrl } from "./addresses.ts";
import type { StartupDashboardData } from "./dashboard-data.ts";
import { Eyebrow, Lede, OutsideLink, PageSection, PageTitle, Sheet, StartupsTabLink } from "./parts.tsx";
import { clearSupportDraft, loadSupportDraft, SUPPORT_TOPICS, supportMail } from "./support-draft.ts";

/**
 * Doubles as the answer to "Who can apply?" below. It must stay above `STARTUP_FAQ`, because that
 * array reads it while the module loads.
 */
export const WHO_CAN_APPLY =
  "Founders of startups at every stage, from an idea to Series B and beyond, funded or not, in any country. You need a Velmo account with an email address that reaches you.";

/**
 * Pairs of question and answer, shown in this order. The first two start expanded, so moving
 * entries changes which answers are visible at once. The question is also the React key and must
 * be unique. `as const` keeps each entry a pair, which lets the `map` below destructure it into
 * two strings.
 */
const STARTUP_FAQ = [
  [
    "Can I use my existing Velmo account?",
    "Yes. One account opens this dashboard and the rest of Velmo, however you sign in to it.",
  ],
  [
    "Can I change my application after I submit it?",
    "Until the review is done you can edit it as often as you like. Once it is approved it is locked, and the Velmo team changes it for you: press “Request a change” on the Program tab.",
  ],
  [
    "What do approved startups get?",
    "This dashboard with your plan and tokens, and an API key with which your own product calls the Velmo models.",
  ],
  [
    "How long does the review take?",
    "People read every application, so it depends on how many there are. You get an email when yours arrives and another with the decision, which is final.",
  ],
  ["Who can apply?", WHO_CAN_APPLY],
  ["Is it free to apply?", "Yes. Making an account and applying cost nothing, and neither needs a card."],
] as const;

/** A contact form and frequent questions. */
export function StartupsSupportTab({ data }: { data: StartupDashboardData }) {
  // An empty contact address would leave the form nothing to send to, so a sentence with a link
  // takes its place. `data.registration` may be missing. The form then gets no company name, and
  // the mail ends without a signature line. In the list of questions, `index < 2` opens entries 0
  // and 1.
  return (
    <>
      <Eyebrow>Support</Eyebrow>
      <PageTitle>How can we help?</PageTitle>
      <Lede>Questions about the program, your credits or the API. Check the answers below, or write to the Velmo team.</Lede>
      <div className="startups-columns mt-14" data-columns="wide-first">
        <Sheet title="Write to us">
          {LEGAL_CONTACT_EMAIL ? (
            <SupportForm companyName={data.registration?.companyName} />
          ) : (
            <p className="text-ink-soft">
              The{" "}
              <OutsideLink href={sitePage("/support/")} className="startups-link text-ink">
                support page
              </OutsideLink>{" "}
              says how to reach the people who run this deployment.
            </p>
          )}
        </Sheet>
        <nav aria-label="Quick links" className="grid px-2">
          <h2 className="mb-3 text-[20px] leading-7">Quick links</h2>
          <StartupsTabLink tab="account" className={LINK}>
            <QuickLink title="Account settings" about="Your name, sign-in email and password." go="Open settings →" />
          </StartupsTabLink>
          <OutsideLink href={startupsDocsUrl(data.access?.docsUrl)} className={LINK}>
            <QuickLink title="API docs" about="Models, endpoints and limits for the Velmo API." go="Read the docs ↗" />
          </OutsideLink>
          <OutsideLink href={STARTUP_PROGRAM_URL} className={LINK}>
            <QuickLink
              title="Program details"
              about="How Velmo for Startups works, from applying to building."
              go="See the program ↗"
            />
          </OutsideLink>
        </nav>
      </div>
      <PageSection title="Common questions">
        <div className="max-w-[720px]">
          {STARTUP_FAQ.map(([question, answer], index) => (
            <details key={question} open={index < 2} className="group border-t border-line py-4">
              <summary className="flex justify-between gap-4 font-semibold">
                {question}
                <span aria-hidden="true" className="font-normal text-ink-soft group-open:rotate-45">
                  +
                </span>
              </summary>
              <p className="mt-2 max-w-[600px] text-ink-soft">{answer}</p>
            </details>
          ))}
        </div>
      </PageSection>
    </>
  );
}

/**
 * The `group` class is what `group-hover:underline` in `QuickLink` reacts to: hovering anywhere on
 * the link underlines its last line. Both constants are declared below the component that uses
 * them, which works because they are read at render time, after the module has loaded.
 */
const LINK = "group block border-t border-line py-4";
/**
 * Only the content of a link. The caller wraps it in a tab link or an outside link and puts `LINK`
 * on that wrapper.
 */
const QuickLink = ({ title, about, go }: { title: string; about: string; go: string }) => (
  <>
    <strong className="block">{title}</strong>
    <span className="block text-base text-ink-soft">{about}</span>
    <span className="mt-1 block text-base font-medium group-hover:underline">{go}</span>
  </>
);

/**
 * Holds the request while it is being written. The topic buttons, the subject and the message each
 * replace one property of `draft` and copy the rest, so a change in one keeps the others.
 */
function SupportForm({ companyName }: { companyName: string | undefined }) {
  // Passing the function itself makes React read storage for the initial state, not on each
  // render. `begun` has no setter, so it goes on telling whether the form was prefilled after the
  // stored copy is gone.
  const [begun] = useState(loadSupportDraft);
  // `loadSupportDraft` has already replaced an unknown topic with "Program", so one of the topic
  // buttons is pressed from the start in both cases.
  const [draft, setDraft] = useState(begun ?? { topic: "Program", subject: "", message: "" });
  const [problem, setProblem] = useState("");
  const field = useRef<HTMLTextAreaElement>(null);
  // Runs after mounting, when the textarea exists. Removing the draft here and not in the state
  // initializer keeps that initializer free of side effects, since React may call it twice in
  // development. Without the removal, the old request would fill the form again on the next visit
  // in this tab.
  useEffect(() => {
    if (!begun) return;
    clearSupportDraft();
    const { current } = field;
    // Scrolling comes first and centers the field. `preventScroll` then stops the focus call from
    // moving the page again.
    current?.scrollIntoView({ block: "center" });
    current?.focus({ preventScroll: true });
    // Puts the caret behind the prefilled text, so typing continues it. A message of 40 characters
    // gives the empty selection 40 to 40.
    current?.setSelectionRange(current.value.length, current.value.length);
  }, [begun]);

  // With topic "API", a blank subject, the message "Hi" and the company "Acme", the mail gets the
  // subject "[Velmo for Startups · API] Question" and the body "Hi", an empty line and "— Acme".
  function send(event: SyntheticEvent) {
    event.preventDefault();
    // Only the message is required, and spaces or line breaks alone don't count. A blank subject
    // is accepted because `supportMail` fills in "Question".
    if (!draft.message.trim()) return setProblem("Write your message first.");
    window.location.href = supportMail(LEGAL_CONTACT_EMAIL, draft, companyName);
  }
  // `noValidate` turns off the browser's own validation messages, so the check in `send` reports
  // the problem at the message field.
  return (
    <form onSubmit={send} noValidate className="mt-5 grid gap-5 text-base">
      {/* biome-ignore lint/a11y/useSemanticElements: a fieldset can't lay its legend beside the choices */}
      <div role="group" aria-label="Topic" className="flex flex-wrap gap-1.5">
        {SUPPORT_TOPICS.map((topic) => (
          <Button
            key={topic}
            size="small"
            className="rounded-pill"
            variant={draft.topic === topic ? "primary" : "secondary"}
            aria-pressed={draft.topic === topic}
            onClick={() => setDraft({ ...draft, topic })}
          >
            {topic}
          </Button>
        ))}
      </div>
      <Field label="Subject">
        <TextInput
          value={draft.subject}
          maxLength={120}
          placeholder="A short summary"
          onChange={(event) => setDraft({ ...draft, subject: event.target.value })}
        />
      </Field>
      <Field label="Message" error={problem}>
        <TextArea
          ref={field}
          grows
          rows={6}
          value={draft.message}
          placeholder="Tell us what happened and what you expected."
          onChange={(event) => {
            // Any edit removes the error, even if the text is still blank. The check runs again on
            // the next send.
            setProblem("");
            setDraft({ ...draft, message: event.target.value });
          }}
        />
      </Field>
      <div className="flex flex-wrap items-center justify-between gap-3">
        <p className="text-ink-soft">
          Opens your email app, ready to send to{" "}
          <a href={`mailto:${LEGAL_CONTACT_EMAIL}`} className="startups-link text-ink">
            {LEGAL_CONTACT_EMAIL}
          </a>
        </p>
        <Button type="submit" size="large">
          Send by email
        </Button>
      </div>
    </form>
  );
}
