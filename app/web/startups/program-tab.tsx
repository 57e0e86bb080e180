/*
 * Renders the Program tab of the startup dashboard: a guide to applying when the account has no
 * registration, otherwise the state of the application that was sent. The registration's status
 * steers the page, choosing the journey steps, whether the benefits appear and which note follows
 * the answers. Data comes in through props and is only formatted here; the one side effect is a
 * support draft, saved when the founder of an approved application asks for a change. The
 * component that turns a typed website into a link is exported, because the admin's dialog shows
 * the same kind of text.
 */
import { Link } from "@tanstack/react-router";
import type { ReactNode } from "react";
import type { StartupRegistration } from "../../../server-api/index.ts";
import { formatTokenCount } from "../../common/amounts.ts";
import { normalizeStartupWebsite } from "../../common/startup-registration.ts";
import { planName } from "../billing/plan.ts";
import { longDate } from "../foundation/dates.ts";
import { Pill } from "../ui/index.ts";
import { STARTUP_PROGRAM_URL } from "./addresses.ts";
import { UsedSquares } from "./auth-page.tsx";
import type { StartupDashboardData } from "./dashboard-data.ts";
import { STARTUP_STAGE_LABELS, STARTUP_TEAM_SIZE_LABELS } from "./labels.ts";
import {
  ActionLink,
  Actions,
  Eyebrow,
  Lede,
  OutsideLink,
  PageSection,
  PageTitle,
  Rows,
  Sheet,
  StartupsHelpStrip,
  StartupsTabLink,
  StatusBadge,
  type Step,
  Steps,
} from "./parts.tsx";
import { saveSupportDraft } from "./support-draft.ts";
import { WHO_CAN_APPLY } from "./support-tab.tsx";

/** The application's status, the programme's benefits, and the submitted answers. */
export function StartupsProgramTab({ data }: { data: StartupDashboardData }) {
  const { registration } = data;
  // Without a registration there is no status or date to show, so the tab explains the program
  // instead. Everything after this return can rely on a registration being present.
  if (!registration) return <StartupsProgramIntro />;
  const { status } = registration;
  return (
    <>
      <Eyebrow>
        <StatusBadge status={status} />
      </Eyebrow>
      <PageTitle>Your Velmo for Startups program</PageTitle>
      <Lede>Where your application stands, what you get, and what you sent us.</Lede>
      <PageSection title="Your journey">
        <Steps label="Your journey" steps={journeyOf(registration)} />
        {status === "approved" && (
          <Actions>
            <ActionLink variant="primary">
              <Link to="/">Start building</Link>
            </ActionLink>
          </Actions>
        )}
      </PageSection>
      {status === "approved" && <StartupsBenefits data={data} />}
      <PageSection title="What you sent us">
        <Sheet title="Your application" tag={<StatusBadge status={status} />}>
          <div className="mt-5">
            <StartupApplicationDetails registration={registration} />
          </div>
        </Sheet>
        <AfterSending registration={registration} />
      </PageSection>
    </>
  );
}

/**
 * Turns the status into the steps shown under "Your journey". The first step is the same for each
 * status and is dated with the submission. A status that is neither rejected nor approved falls
 * through to the last return, so a pending application reads Applied (done), In review (waiting),
 * Decision (later).
 */
function journeyOf({ status, submittedAt, approvedAt, reviewedAt }: StartupRegistration): Step[] {
  const applied: Step = { title: "Applied", about: longDate(submittedAt), state: "done" };
  // A rejection ends the journey after two steps. The date of the review may be missing, and the
  // word "Reviewed" then takes its place, so that the formatter never gets an absent time.
  if (status === "rejected")
    return [applied, { title: "Not accepted", about: reviewedAt ? longDate(reviewedAt) : "Reviewed", state: "later" }];
  // Approval adds a third step, which is the current one. If the approval has no recorded time,
  // the second step says "Done" instead of a date.
  if (status === "approved")
    return [
      applied,
      { title: "Approved", about: approvedAt ? longDate(approvedAt) : "Done", state: "done" },
      { title: "Building", about: "Your credits are active", state: "now" },
    ];
  // The decision has no date yet, so this step names the way it arrives instead.
  return [
    applied,
    { title: "In review", about: "Now", state: "waiting" },
    { title: "Decision", about: "By email", state: "later" },
  ];
}

/**
 * Rendered only for approved applications. Billing and access can each be absent independently of
 * the other, so each card has its own fallback: a dash for an unknown amount or plan, and general
 * wording for the API key. A monthly limit of 0 also shows the dash, because the check is for a
 * truthy number.
 */
function StartupsBenefits({ data: { billing, access } }: { data: StartupDashboardData }) {
  // The value of the limits card depends on three cases: undefined, as when billing is absent,
  // gives a dash, 0 gives "No cap", and a positive number is formatted as a token count. Keep
  // undefined apart from 0 here, since one means unknown and the other means unlimited.
  const daily = billing?.dailyAiLimit;
  // The sentence is assembled from the access data. With 60 requests a minute and the API not
  // live, it reads "A startup API key, 60 requests a minute, ready for when the Velmo API opens.";
  // once live, it ends after "minute". Both endings bring their own full stop, so none may be
  // added after the placeholder.
  const key = access
    ? `A startup API key, ${access.requestsPerMinute} requests a minute${access.apiLive ? "." : ", ready for when the Velmo API opens."}`
    : "A startup API key for building Velmo into your product.";
  return (
    <PageSection
      title="What you get"
      link={
        <OutsideLink href={STARTUP_PROGRAM_URL} className="startups-link">
          Program details ↗
        </OutsideLink>
      }
    >
      <div className="grid gap-3 @min-[700px]:grid-cols-2">
        <Benefit value={billing?.monthlyAiLimit ? formatTokenCount(billing.monthlyAiLimit) : "—"}>
          Velmo tokens every month, for building with Velmo.
          <UsedSquares rows={2} columns={15} every={30} />
        </Benefit>
        <Benefit tag="Plan" value={billing ? planName(billing.plan) : "—"}>
          The Velmo plan your account runs on.
        </Benefit>
        <Benefit tag="Limits" value={daily === undefined ? "—" : daily > 0 ? formatTokenCount(daily) : "No cap"}>
          {daily ? "Tokens a day." : "No daily limit. Use your credits when you need them."}
        </Benefit>
        <Benefit tag={access?.apiLive ? "Live" : "Soon"} value="API">
          {key}
        </Benefit>
      </div>
    </PageSection>
  );
}
/**
 * One card of the benefits grid. The tag is optional: without it the pill is left out and the
 * value stands alone in its row, as on the card for monthly tokens. The children go into a div
 * rather than a paragraph, so they may hold block elements as well as text.
 */
const Benefit = ({ tag, value, children }: { tag?: string; value: string; children: ReactNode }) => (
  <Sheet>
    <div className="flex items-start justify-between">
      <p className="startups-heading">{value}</p>
      {tag && <Pill>{tag}</Pill>}
    </div>
    <div className="mt-2 text-ink-soft">{children}</div>
  </Sheet>
);

/** Links only valid web addresses, so that no `javascript:` URL becomes a link. Other text is shown as it is. */
export function Website({ typed = "" }: { typed?: string }) {
  // Outer spaces are removed before the check, so an address pasted with a space around it can
  // still be recognised. The link target is the normalised address, while the visible text stays
  // exactly what the founder typed.
  const address = normalizeStartupWebsite(typed.trim());
  // A falsy result means that no usable address was found. React escapes a returned string, so
  // markup typed into this field appears as plain characters.
  if (!address) return typed;
  return (
    <OutsideLink href={address} className="startups-link">
      {typed}
    </OutsideLink>
  );
}

/**
 * Lists the submitted answers in a fixed order. Rows are written out by hand, so a field added to
 * the registration stays invisible here until it gets a row; the status, for example, is part of
 * the data but has none. A stage or team size without a label is shown by its stored value rather
 * than as a blank.
 */
function StartupApplicationDetails({ registration }: { registration: StartupRegistration }) {
  // The fields named here are joined, formatted, linked or looked up before display. Those left in
  // the rest object are shown as they are stored.
  const { founderName, founderRole, website, stage, teamSize, submittedAt, ...rest } = registration;
  return (
    <Rows
      rows={[
        { name: "Startup", value: rest.companyName },
        { name: "Founder", value: `${founderName} · ${founderRole}` },
        { name: "Email", value: rest.email },
        { name: "Contact", value: rest.contact },
        { name: "Website", value: website && <Website typed={website} /> },
        { name: "Industry", value: rest.industry },
        { name: "Stage", value: STARTUP_STAGE_LABELS[stage] ?? stage },
        { name: "Location", value: rest.country },
        { name: "Team size", value: STARTUP_TEAM_SIZE_LABELS[teamSize] ?? teamSize },
        { name: "Founded", value: rest.foundedYear },
        { name: "What the startup does", value: rest.description },
        { name: "Business model", value: rest.businessModel },
        { name: "Problem", value: rest.problem },
        { name: "Planned use of Velmo", value: rest.plannedUse },
        { name: "Anything else", value: rest.additionalInfo },
        { name: "Submitted", value: longDate(submittedAt) },
      ]}
    />
  );
}

/**
 * Chooses the note below the answers by what the founder can still do: edit while pending, ask for
 * a change once approved, or write to support after a rejection.
 */
function AfterSending({ registration: { status, companyName } }: { registration: StartupRegistration }) {
  // This is the one status that offers the link back to the form.
  if (status === "pending")
    return (
      <div className="mt-6 flex flex-wrap items-center justify-between gap-4">
        <p className="text-ink-soft">You can edit your application until the review is done.</p>
        <ActionLink>
          <Link to="/startups/apply">Edit application</Link>
        </ActionLink>
      </div>
    );
  if (status === "approved") {
    // Prefills the request so that the founder only has to complete it. The company name in the
    // subject tells which application is meant, and the blank lines in the message leave room
    // under both prompts.
    const changeRequestDraft = {
      topic: "Program",
      subject: `Change to the ${companyName} application`,
      message: "Please update my application.\n\nWhat to change:\n\nThe new details:\n",
    };
    // The draft is saved when the link is followed, not during rendering. Saving it while
    // rendering would store a request the founder never asked for each time this tab is displayed.
    return (
      <div className="mt-6 flex flex-wrap items-center justify-between gap-4">
        <p className="max-w-[560px] text-ink-soft">
          Your application was approved, so it's locked. Need to update something? The Velmo team will change it for you.
        </p>
        <ActionLink>
          <StartupsTabLink tab="support" onNavigate={() => saveSupportDraft(changeRequestDraft)}>
            Request a change
          </StartupsTabLink>
        </ActionLink>
      </div>
    );
  }
  // Reached after pending and approved have returned, so this covers a rejection. Its support link
  // saves no draft, unlike the one for approved applications.
  return (
    <p className="mt-6 max-w-[640px] text-ink-soft">
      The decision on an application is final, so it can't be edited now. If something important changed, write to the Velmo team
      from{" "}
      <StartupsTabLink tab="support" className="startups-link text-ink">
        Support
      </StartupsTabLink>
      .
    </p>
  );
}

/**
 * A summary of the form in the name and value pairs that the rows component takes. It is plain
 * text with no tie to the form's fields, so a change to the questions has to be repeated here.
 */
const APPLICATION_OUTLINE = [
  { name: "About you", value: "Your name, your role, and how to reach you." },
  { name: "Your startup", value: "Its name, website, industry, place, stage, team size and year." },
  { name: "What you do", value: "What the startup does, for whom, and how it earns money." },
  { name: "Your plans", value: "The problem you solve, and what you will build with Velmo." },
];

/**
 * Needs no props, because nothing is known about an application that doesn't exist. The steps are
 * therefore fixed: applying is the current one and the others come later. In the list of what
 * approved startups get, the name also serves as the React key, so the names must stay distinct.
 */
function StartupsProgramIntro() {
  return (
    <>
      <Eyebrow tag={<Pill>Not applied yet</Pill>}>Program</Eyebrow>
      <PageTitle>Velmo for Startups, step by step</PageTitle>
      <Lede>
        The startup program by Velmo. Apply with your startup's details, get a decision from the Velmo team by email, and build
        with the Velmo models from your startup dashboard.
      </Lede>
      <Actions>
        <ActionLink variant="primary">
          <Link to="/startups/apply">Start application</Link>
        </ActionLink>
      </Actions>
      <PageSection title="How the program works">
        <Steps
          label="How the program works"
          steps={[
            { title: "Apply", about: "A few minutes, free", state: "now" },
            { title: "Review", about: "By the Velmo team", state: "later" },
            { title: "Decision", about: "Sent by email", state: "later" },
            { title: "Build", about: "From this dashboard", state: "later" },
          ]}
        />
      </PageSection>
      <PageSection title="The application">
        <div className="startups-columns" data-columns="even">
          <Sheet title="What we'll ask">
            <div className="mt-4">
              <Rows rows={APPLICATION_OUTLINE} />
            </div>
            <p className="mt-4 text-ink-soft">
              You get an email when your application arrives and another when there's a decision. You can edit it until the review
              is done.
            </p>
          </Sheet>
          <div className="grid gap-6">
            <Sheet title="What approved startups get">
              <ul className="mt-3 grid gap-3">
                {[
                  ["A startup dashboard", "Your plan, tokens left, daily limit and workspace."],
                  ["A startup API key", "Created from the API tab, to build Velmo into your product."],
                  ["One Velmo account", "The same models and sign-in you use everywhere in Velmo."],
                ].map(([name, about]) => (
                  <li key={name}>
                    <strong className="block">{name}</strong>
                    <span className="text-ink-soft">{about}</span>
                  </li>
                ))}
              </ul>
            </Sheet>
            <Sheet title="Who can apply">
              <p className="text-ink-soft">{WHO_CAN_APPLY}</p>
            </Sheet>
          </div>
        </div>
      </PageSection>
      <PageSection title="Questions?">
        <StartupsHelpStrip />
      </PageSection>
    </>
  );
}
