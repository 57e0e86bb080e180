/*
 * Renders the dashboard's landing tab in one of four forms, chosen by the status of the startup's
 * registration: apply, pending, approved or rejected. The dashboard data comes in as a prop and is
 * handed down to small sections that format billing, workspace and API key details; only the
 * greeting reads the session directly. Billing, access and the active workspace may each be
 * missing, and the sections then show a dash, a fallback text or nothing. The code here changes no
 * data: its actions are links to other tabs and pages.
 */
import { Link } from "@tanstack/react-router";
import type { ReactNode } from "react";
import type { StartupRegistration } from "../../../server-api/index.ts";
import { formatTokenCount } from "../../common/amounts.ts";
import { planName } from "../billing/plan.ts";
import { longDate } from "../foundation/dates.ts";
import { useAuthenticatedApi } from "../foundation/session/session-context.tsx";
import { LegalContact } from "../public-pages/legal-document.tsx";
import { Card, Pill } from "../ui/index.ts";
import { STARTUP_API_DOCS_URL, STARTUP_MODELS_URL, STARTUP_PROGRAM_URL, startupsDocsUrl } from "./addresses.ts";
import type { StartupDashboardData } from "./dashboard-data.ts";
import { formatStartupDay } from "./labels.ts";
import {
  ActionLink,
  Actions,
  Eyebrow,
  type Fact,
  Facts,
  Lede,
  NextLine,
  NumberedList,
  OutsideLink,
  PageSection,
  PageTitle,
  Rows,
  Sheet,
  StartupsCheckGlyph,
  StartupsHelpStrip,
  StartupsTabLink,
  StatusBadge,
  StepNumber,
  Steps,
  UsageMeter,
} from "./parts.tsx";
import { QuickstartSample } from "./quickstart-sample.tsx";

type Props = { data: StartupDashboardData };
/**
 * Props for the views that need an application. The registration is passed separately because it
 * may be absent in the dashboard data, and the status check in StartupsOverview has already proved
 * it present.
 */
type Applied = Props & { registration: StartupRegistration };

/** The dashboard's first tab: the application's status and the next steps. */
export function StartupsOverview({ data }: Props) {
  // The status decides the view, and each match also narrows registration to a defined value. No
  // registration, or a status other than these three, falls through to the invitation to apply.
  const { registration } = data;
  if (registration?.status === "approved") return <ApprovedOverview data={data} registration={registration} />;
  if (registration?.status === "pending") return <PendingOverview data={data} registration={registration} />;
  if (registration?.status === "rejected") return <RejectedOverview data={data} registration={registration} />;
  return <StartupsApplyHero />;
}

/**
 * Takes the first word of the name: "  Ada Lovelace" gives "Ada". A missing name, or one of only
 * spaces, gives null, because splitting an empty string yields one empty string and || turns that
 * into null.
 */
const firstNameOf = (name: string | undefined) => name?.trim().split(/\s+/)[0] || null;
/**
 * Adds the first name to the words, as in "Welcome, Ada", or returns the words alone if there is
 * no name. It reads the session through a hook, so call it at the top level of a component, below
 * the provider of the authenticated API.
 */
function useGreeting(words: string) {
  const name = firstNameOf(useAuthenticatedApi().currentUser?.name);
  return name ? `${words}, ${name}` : words;
}

/**
 * Two columns that open each view: the children, with title and actions, on one side and the card
 * given as beside on the other.
 */
const Hero = ({ children, beside }: { children: ReactNode; beside: ReactNode }) => (
  <div className="startups-columns gap-y-12!" data-columns="even">
    <div>{children}</div>
    {beside}
  </div>
);

/**
 * Credit card for founders who aren't approved. The meter gets no used value, so it falls back to
 * 0 of 1 and stays empty; the children explain what unlocks the credits.
 */
const LockedCredits = ({ children }: { children: ReactNode }) => (
  <Sheet>
    <h2 className="text-[15px]">Your startup credits</h2>
    <p className="startups-heading mt-3 mb-6">Unlock on approval</p>
    <UsageMeter label="Startup credits, not unlocked yet" />
    <p className="mt-5 text-ink-soft">{children}</p>
  </Sheet>
);

/**
 * Shown when there is no application to report on. It takes no data, since everything but the
 * greeting is fixed text, and leaves out the account figures that the pending and rejected views
 * show.
 */
function StartupsApplyHero() {
  const greeting = useGreeting("Welcome");
  return (
    <>
      <Hero beside={<LockedCredits>Apply in a few minutes. Creating a Velmo account and applying are both free.</LockedCredits>}>
        <Eyebrow>{greeting}</Eyebrow>
        <PageTitle>
          Build your startup
          <br />
          with Velmo
        </PageTitle>
        <Lede>
          Apply to Velmo for Startups. Tell us about your startup, and once you're approved your startup credits and API access
          appear here.
        </Lede>
        <Actions>
          <ActionLink variant="primary">
            <Link to="/startups/apply">Start application</Link>
          </ActionLink>
        </Actions>
        <p className="mt-5 text-ink-soft">
          Want the details first?{" "}
          <StartupsTabLink tab="program" className="startups-link text-ink">
            See how the program works
          </StartupsTabLink>
        </p>
      </Hero>
      <StartupsApiPreview showKey />
    </>
  );
}

/**
 * View for an application under review. It still links to the application form, as edits are
 * possible until the review is done. The middle step is "waiting" rather than "now": Steps marks
 * both as current, but passes the state on to the styles so that they can look different.
 */
function PendingOverview({ data, registration }: Applied) {
  // The e-mail address shown is the one in the application, which may differ from the one of the
  // signed-in account.
  const { email, submittedAt, status } = registration;
  return (
    <>
      <Hero
        beside={<LockedCredits>Once you're approved, your Velmo for Startups credits and API access appear here.</LockedCredits>}
      >
        <StatusBadge status={status} />
        <div className="mt-5">
          <Eyebrow>Your application was submitted</Eyebrow>
        </div>
        <PageTitle>
          Your application
          <br />
          is with our team
        </PageTitle>
        <Lede>
          We're reviewing it now. We'll email you at <strong className="text-ink">{email}</strong> as soon as there's a decision.
        </Lede>
        <Actions>
          <ActionLink>
            <Link to="/startups/apply">Edit application</Link>
          </ActionLink>
          <ActionLink variant="quiet">
            <StartupsTabLink tab="program">View what you sent</StartupsTabLink>
          </ActionLink>
        </Actions>
      </Hero>
      <div className="mt-16">
        <Steps
          label="Your progress"
          steps={[
            { title: "Applied", about: formatStartupDay(submittedAt), state: "done" },
            { title: "In review", about: "now", state: "waiting" },
            { title: "Decision", state: "later" },
          ]}
        />
      </div>
      <StartupsAccountFacts data={data} />
      <StartupsApiPreview showKey />
      <PageSection title="While you wait">
        <div className="startups-columns" data-columns="wide-first">
          <NumberedList
            items={[
              ["Keep your application up to date", "You can edit it until the review is done."],
              ["Start building with Velmo", "Your Velmo account works today. One sign-in for both."],
              ["Watch your inbox", "The decision comes by email, and shows here too."],
            ]}
          />
          <Facts
            facts={[
              { name: "Submitted", value: longDate(submittedAt) },
              { name: "Status", value: "Under review" },
            ]}
          />
        </div>
      </PageSection>
    </>
  );
}

/**
 * Builds the workspace figure shared by the account section and the approved view. Without an
 * active organisation the founder works in a personal account; otherwise it shows the
 * organisation's name and its seats, for example "3 of 5 seats".
 */
function workspaceFact({ activeOrg }: StartupDashboardData): Fact {
  if (!activeOrg) return { name: "Workspace", value: "Personal", about: "Personal account" };
  return { name: "Workspace", value: activeOrg.name, about: `${activeOrg.memberCount} of ${activeOrg.seatLimit} seats` };
}

/**
 * Plan and token figures for founders whose application is pending or rejected. The approved view
 * shows its own set of figures beside the title instead.
 */
function StartupsAccountFacts({ data }: Props) {
  const { billing } = data;
  // Without billing data the whole section disappears, heading included, so that no empty figures
  // are shown.
  if (!billing) return null;
  // creditsRemaining already contains the top-up, so the text says "Includes" and the two must not
  // be added up. A dailyAiLimit of 0 means that there is no daily cap, not that no tokens may be
  // used; it appears as "Off".
  const { plan, creditsRemaining, topupCredits, dailyAiLimit } = billing;
  return (
    <PageSection title="Your Velmo account">
      <Facts
        columns={4}
        facts={[
          { name: "Plan", value: planName(plan), about: "Your Velmo plan" },
          {
            name: "Tokens left",
            value: formatTokenCount(creditsRemaining),
            about: topupCredits > 0 ? `Includes ${formatTokenCount(topupCredits)} top-up` : "This month",
          },
          {
            name: "Daily limit",
            value: dailyAiLimit > 0 ? formatTokenCount(dailyAiLimit) : "Off",
            about: dailyAiLimit > 0 ? "Tokens a day" : "No daily cap",
          },
          workspaceFact(data),
        ]}
      />
    </PageSection>
  );
}

/**
 * Bar heights in percent for the preview of the usage chart. They are decoration, not measured
 * use, which is why the chart is hidden from screen readers.
 */
const COMING_BARS = [30, 55, 40, 70, 48, 85, 60, 35, 66, 90, 52, 75];

/**
 * Previews what the API section will offer. With showKey, a card about the API key stands beside
 * the chart, as for founders who can still be approved. The rejected view leaves it out, so no key
 * is promised there, and the missing data-columns value drops the even split.
 */
function StartupsApiPreview({ showKey = false }: { showKey?: boolean }) {
  return (
    <PageSection title="API and usage">
      <div className="startups-columns items-stretch!" data-columns={showKey ? "even" : undefined}>
        {showKey && (
          <Sheet title="API key" tag={<Pill>On approval</Pill>}>
            <p className="text-ink-soft">
              Once you're approved, you create your startup's API key here and call the Velmo models from your own product.
            </p>
            <OutsideLink href={STARTUP_API_DOCS_URL} className="startups-link mt-5 inline-block">
              Read the API docs ↗
            </OutsideLink>
          </Sheet>
        )}
        <Sheet title="Usage history" tag={<Pill>Coming soon</Pill>}>
          <p className="text-ink-soft">Daily charts of your token use arrive with per-day usage reporting.</p>
          <div aria-hidden="true" className="mt-6 flex h-14 items-end gap-1.5">
            {COMING_BARS.map((height, index) => (
              <span key={index} className="flex-1 rounded-t-[3px] bg-tint" style={{ height: `${height}%` }} />
            ))}
          </div>
        </Sheet>
      </div>
    </PageSection>
  );
}

/**
 * View for accepted startups. Billing and access can each be missing here even though the
 * application is approved, so their figures fall back to a dash while the rest of the page stays.
 * The access data is passed on to both the key card and the list of first steps, so the two agree
 * on whether a key exists.
 */
function ApprovedOverview({ data, registration }: Applied) {
  const greeting = useGreeting("Welcome back");
  const { billing, access } = data;
  // approvedAt may be absent. The badge then stands without a date, and the "Approved" step still
  // counts as done but has no line below its title.
  const { submittedAt, approvedAt, status } = registration;
  // Stays undefined without billing data, which keeps "unknown" apart from "no cap": undefined
  // shows a dash, 0 shows "Off" with "No daily cap", and a positive limit shows the formatted
  // count. A plain truthiness test would merge the first two cases.
  const dailyLimit = billing?.dailyAiLimit;
  return (
    <>
      <Hero
        beside={
          <Sheet>
            <Credits billing={billing} />
            <div className="mt-7 -mb-4">
              <Facts
                facts={[
                  { name: "Plan", value: billing ? planName(billing.plan) : "—", about: "Velmo for Startups member" },
                  {
                    name: "Daily limit",
                    value: dailyLimit === undefined ? "—" : dailyLimit > 0 ? formatTokenCount(dailyLimit) : "Off",
                    about: dailyLimit === 0 ? "No daily cap" : "Tokens a day",
                  },
                  workspaceFact(data),
                  {
                    name: "API",
                    value: access ? (access.apiLive ? "Live" : "Soon") : "—",
                    about: access ? `${access.requestsPerMinute} requests / min` : "Startup API key",
                  },
                ]}
              />
            </div>
          </Sheet>
        }
      >
        <p className="flex items-center gap-2.5 text-base text-ink-soft">
          <StatusBadge status={status} />
          {approvedAt && `on ${longDate(approvedAt)}`}
        </p>
        <div className="mt-7">
          <Eyebrow>{greeting}</Eyebrow>
        </div>
        <PageTitle>
          You're in
          <br />
          Now let's build
        </PageTitle>
        <Lede>
          Welcome to Velmo for Startups. You can now create your startup API key. Open Velmo and turn your next idea into a
          working product.
        </Lede>
        <Actions>
          <ActionLink variant="primary">
            <Link to="/">Start building</Link>
          </ActionLink>
          <ActionLink>
            <StartupsTabLink tab="program">View your application</StartupsTabLink>
          </ActionLink>
        </Actions>
      </Hero>
      <div className="mt-14">
        <Steps
          label="Your progress"
          steps={[
            { title: "Applied", about: formatStartupDay(submittedAt), state: "done" },
            { title: "Approved", about: approvedAt ? formatStartupDay(approvedAt) : undefined, state: "done" },
            { title: "Build", about: "now", state: "now" },
          ]}
        />
      </div>
      <PageSection
        title="Your tools"
        link={
          <OutsideLink href={STARTUP_PROGRAM_URL} className="startups-link">
            Program details ↗
          </OutsideLink>
        }
      >
        <div className="startups-columns" data-columns="wide-first">
          <ApiAccess access={access} />
          <div className="grid gap-6">
            <GetStarted access={access} />
            <div className="px-8">
              <StartupsHelpStrip />
            </div>
          </div>
        </div>
      </PageSection>
    </>
  );
}

/**
 * Head of the approved view's card: the tokens left and, below them, the use of the monthly
 * allowance. The meter needs an allowance above zero, because it divides by it; otherwise a
 * sentence takes its place.
 */
function Credits({ billing }: Pick<StartupDashboardData, "billing">) {
  // billing is tested, not the number, so a balance of 0 is still formatted and shown. Only
  // missing billing data leads to the dash.
  const remaining = billing && formatTokenCount(billing.creditsRemaining);
  return (
    <>
      <h2 className="text-[15px]">Credits this month</h2>
      <p className="mt-5 mb-7 flex flex-wrap items-baseline gap-x-2.5 text-ink-soft">
        <span className="startups-figure text-ink">{remaining ?? "—"}</span> tokens left
      </p>
      {billing && billing.monthlyAiLimit > 0 ? (
        <MonthlyUse billing={billing} />
      ) : (
        <p className="text-ink-soft">Your monthly allowance shows here.</p>
      )}
    </>
  );
}

/**
 * Shows how much of the monthly allowance is gone. Expects monthlyAiLimit to be above zero, which
 * Credits checks before rendering it. The top-up is listed separately and only if there is one.
 */
function MonthlyUse({ billing }: { billing: NonNullable<StartupDashboardData["billing"]> }) {
  const { creditsRemaining, topupCredits, monthlyAiLimit } = billing;
  // Use isn't given, so it is derived from what is left. The top-up is taken off first, since it
  // isn't part of the allowance: with a limit of 1000, 700 left and a top-up of 200, 500 of the
  // allowance remain and 500 are used. If only 100 are left with that top-up, the inner maximum
  // makes the remainder 0 and the use 1000. If more than the limit remains, the outer maximum
  // gives 0. The meter's ratio thus stays between 0 and 1.
  const used = Math.max(0, monthlyAiLimit - Math.max(0, creditsRemaining - topupCredits));
  const [usedText, limitText] = [formatTokenCount(used), formatTokenCount(monthlyAiLimit)];
  return (
    <>
      <UsageMeter used={used} total={monthlyAiLimit} label={`${usedText} used of ${limitText} this month`} />
      <p className="mt-4 flex flex-wrap gap-x-5 text-base text-ink-soft [&_b]:text-ink">
        <span>
          <b>{usedText}</b> used
        </span>
        <span>
          <b>{limitText}</b> monthly
        </span>
        {topupCredits > 0 && (
          <span>
            <b>{formatTokenCount(topupCredits)}</b> top-up
          </span>
        )}
      </p>
    </>
  );
}

type AccessProps = Pick<StartupDashboardData, "access">;

/**
 * Card with the startup's key and the details for calling the API. The key row is there in every
 * case, with a link to the API tab for creating or managing the key. Base URL, models and sample
 * request need the access data and are left out without it. The "Launching soon" tag also waits
 * for that data, so a missing answer isn't presented as a launch state.
 */
function ApiAccess({ access }: AccessProps) {
  // Undefined both without access data and without a key; either way the card offers to create
  // one. Only the masked form of the key is shown.
  const key = access?.key;
  return (
    <Sheet title="API access" tag={access && !access.apiLive && <Pill tone="warn">Launching soon</Pill>}>
      <p className="max-w-[460px] text-ink-soft">
        {access?.apiLive
          ? "Use your startup key to build Velmo into your own product."
          : "Your key can be made now and starts working the day the Velmo API opens."}
      </p>
      <div className="mt-5 flex flex-wrap items-center justify-between gap-3 border-t border-line py-4">
        {key ? (
          <div>
            <p className="font-mono">{key.maskedKey}</p>
            <p className="text-base text-ink-soft">{describeKey(key)}</p>
          </div>
        ) : (
          <p>You don't have an API key yet.</p>
        )}
        <ActionLink size="medium">
          <StartupsTabLink tab="api">{key ? "Manage key" : "Create your key"}</StartupsTabLink>
        </ActionLink>
      </div>
      {access && (
        <>
          <Rows
            rows={[
              { name: "Base URL", value: <code>{access.baseUrl}</code> },
              {
                name: "Models",
                value: (
                  <OutsideLink href={STARTUP_MODELS_URL} className="startups-link">
                    See the Velmo models ↗
                  </OutsideLink>
                ),
              },
            ]}
          />
          <div className="mt-3">
            <QuickstartSample baseUrl={access.baseUrl} compact />
          </div>
        </>
      )}
    </Sheet>
  );
}

/**
 * Sums up a key's history in one line, with both dates in the long format. It takes just the two
 * times, so any object that has them will do.
 */
export function describeKey({ createdAt, lastUsedAt }: { createdAt: number; lastUsedAt?: number }): string {
  // A key without a lastUsedAt time counts as never used.
  const used = lastUsedAt ? `last used ${longDate(lastUsedAt)}` : "not used yet";
  return `Created ${longDate(createdAt)} · ${used}`;
}

/**
 * Look of a row in a list of next steps, shared by links and plain blocks. Rows must be direct
 * children of the list's container, because first:border-0 removes the top border from the first
 * child only.
 */
const LINE = "flex items-center gap-4 border-t border-line py-4 first:border-0";

/**
 * Checklist for approved founders. Once a key exists, the first row turns from a link into a
 * ticked entry with the date but keeps its place, so the fixed numbers 2 and 3 below remain right.
 * The docs row comes last and needs access.docsUrl, so leaving it out makes no gap in the
 * numbering.
 */
function GetStarted({ access }: AccessProps) {
  // The creation time serves both as the sign that a key exists and as the date shown in the
  // finished row.
  const created = access?.key?.createdAt;
  return (
    <Card className="startups-card pb-3!">
      <h3 className="mb-2 text-[20px] leading-7">Get started</h3>
      <div className="grid">
        {created ? (
          <div className={LINE}>
            <span className="startups-step" data-size="small" data-state="done">
              <StartupsCheckGlyph />
            </span>
            <span>
              <strong className="block">Create your API key</strong>
              <span className="text-base text-ink-soft">Done on {formatStartupDay(created)}</span>
            </span>
          </div>
        ) : (
          <StartupsTabLink tab="api" className={LINE}>
            <StepNumber number={1} />
            <NextLine title="Create your API key" about="Ready for the day the API opens" />
          </StartupsTabLink>
        )}
        <Link to="/" className={LINE}>
          <StepNumber number={2} />
          <NextLine title="Build your first app in Velmo" about="Describe it, and Velmo builds it" />
        </Link>
        {access && (
          <OutsideLink href={startupsDocsUrl(access.docsUrl)} className={LINE}>
            <StepNumber number={3} />
            <NextLine title="Read the API docs" about="Models, endpoints and limits" outside />
          </OutsideLink>
        )}
      </div>
    </Card>
  );
}
/**
 * View for a declined application. It gives the decision and, if there is one, the team's reason,
 * then points to support and to what the account can still do. It offers no link to the
 * application form, in line with the decision being shown as final.
 */
function RejectedOverview({ data, registration }: Applied) {
  // reviewedAt may be missing; Rows then drops the "Reviewed" line. The reason is shown as text
  // with its line breaks kept, and long words wrap so that they can't widen the column.
  const { companyName, rejectionReason, submittedAt, reviewedAt, status } = registration;
  return (
    <>
      <Hero
        beside={
          <Sheet title="Your application">
            <div className="mt-4">
              <Rows
                rows={[
                  { name: "Submitted", value: longDate(submittedAt) },
                  { name: "Reviewed", value: reviewedAt && longDate(reviewedAt) },
                  { name: "Decision", value: "Final" },
                ]}
              />
            </div>
          </Sheet>
        }
      >
        <StatusBadge status={status} />
        <div className="mt-5">
          <Eyebrow>Update on your application</Eyebrow>
        </div>
        <PageTitle>Not this time</PageTitle>
        <Lede>We're unable to accept {companyName} into the program at this time. Thank you for applying.</Lede>
        {rejectionReason && (
          <div className="mt-7 max-w-[500px] border-l-2 border-line-strong pl-5">
            <h2 className="text-base text-ink-soft">Reason from the Velmo team</h2>
            <p className="mt-1 whitespace-pre-line wrap-anywhere">{rejectionReason}</p>
          </div>
        )}
        <Actions>
          <ActionLink>
            <StartupsTabLink tab="support">Contact support</StartupsTabLink>
          </ActionLink>
          <ActionLink variant="quiet">
            <StartupsTabLink tab="program">View what you sent</StartupsTabLink>
          </ActionLink>
        </Actions>
      </Hero>
      <StartupsAccountFacts data={data} />
      <StartupsApiPreview />
      <PageSection title="You can still build with Velmo">
        <div className="grid max-w-[720px]">
          <Link to="/" className={LINE}>
            <StepNumber number={1} />
            <NextLine title="Your Velmo account still works" about="Everything outside the startup program stays the same." />
          </Link>
          <div className={LINE}>
            <StepNumber number={2} />
            <span>
              <StartupsTabLink tab="support" className="block font-semibold hover:underline">
                Questions about the decision?
              </StartupsTabLink>
              <span className="text-base text-ink-soft">
                Write to the Velmo team from Support or at <LegalContact />.
              </span>
            </span>
          </div>
        </div>
      </PageSection>
    </>
  );
}
