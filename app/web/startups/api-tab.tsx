/*
 * Renders the API tab in two forms: key, limits, quickstart and usage for startups with access,
 * and a page about how to get access for the others. The first form loads its data through a query
 * and hands it to the key card. The card creates or replaces the key and writes the server's
 * answer back to that query and to the dashboard data. If the connection drops during the request,
 * the key's creation time later tells whether a key was made.
 */
import { Link } from "@tanstack/react-router";
import { useState } from "react";
import type { StartupApiAccess } from "../../../server-api/index.ts";
import { formatTokenCount } from "../../common/amounts.ts";
import { STARTUP_KEY_PREFIX } from "../../common/startup-registration.ts";
import { CopyPill, NewKey, useNewKey } from "../account/new-api-key.tsx";
import { longDate } from "../foundation/dates.ts";
import { errorMessageOr, isConnectionError } from "../foundation/errors.ts";
import { defineQuery, useQuery } from "../foundation/query-cache.ts";
import type { AccountStub } from "../foundation/session/rpc-session.ts";
import { useAuthenticatedApi } from "../foundation/session/session-context.tsx";
import { Button, Clock, Dialog, Notice, Pill } from "../ui/index.ts";
import { STARTUP_API_DOCS_URL, STARTUP_API_PREVIEW_BASE_URL, STARTUP_MODELS_URL, startupsDocsUrl } from "./addresses.ts";
import { dashboardData, type StartupDashboardData } from "./dashboard-data.ts";
import { Waiting } from "./founders-only.tsx";
import { describeKey } from "./overview.tsx";
import {
  ActionLink,
  Actions,
  Eyebrow,
  Lede,
  NextLine,
  NumberedItem,
  OutsideLink,
  PageSection,
  PageTitle,
  Rows,
  Sheet,
  StartupsTabLink,
  Steps,
  UsageMeter,
} from "./parts.tsx";
import { QuickstartSample } from "./quickstart-sample.tsx";

/**
 * The query takes nothing besides the API stub, which is why the key card addresses its entry with
 * an empty argument list.
 */
const apiAccess = defineQuery((api: AccountStub): PromiseLike<StartupApiAccess> => api.getStartupApiAccess(), {
  what: "API access",
  freshFor: 0,
});

/** The startup's API key, and how to call the API. */
export function StartupApiAccessTab() {
  const { authenticatedApi: api } = useAuthenticatedApi();
  // `loading` matters even when there is a value: the key card receives it as `checking`, so that
  // it doesn't judge a lost request by data that is still being reloaded.
  const { value: access, loading, failed, error } = useQuery(apiAccess, api);
  // The error page appears only if nothing has been loaded. When a reload fails, the page stays
  // with the last known access data, including any message in the key card.
  if (!access)
    return failed ? (
      <>
        <Eyebrow>Velmo API</Eyebrow>
        <PageTitle>API access</PageTitle>
        <Lede>{errorMessageOr(error, "Could not load API access.")}</Lede>
      </>
    ) : (
      <Waiting label="Loading API access" />
    );
  // `apiLive` changes only the pill and the explanations. The key card doesn't depend on it, so a
  // key can be made before the API opens.
  const { apiLive, baseUrl, planName, requestsPerMinute, monthlyTokens, key } = access;
  // Without a `docsUrl` from the server this becomes "/startups/api-docs" on the public website.
  // An absolute URL is kept, and a path is resolved against the website's origin.
  const docs = startupsDocsUrl(access.docsUrl);
  const tokens = formatTokenCount(monthlyTokens);
  return (
    <>
      <Eyebrow tag={<Pill tone={apiLive ? "good" : "warn"}>{apiLive ? "Live" : "Launching soon"}</Pill>}>Velmo API</Eyebrow>
      <PageTitle>Build Velmo into your product</PageTitle>
      <Lede>
        {apiLive
          ? "Use your startup key to call the Velmo models from your own code."
          : "Your startup key can be made now. It starts working the day the Velmo API opens, so you can set everything up today."}
      </Lede>
      {!apiLive && (
        <div className="ui-notice mt-6 w-fit text-base" data-tone="warn">
          <Clock />
          <p>
            <strong>Not open yet.</strong> The Velmo API isn't open to startup keys yet. You can create your key now. It starts
            working when the API launches.
          </p>
        </div>
      )}
      <PageSection title="Your key">
        <div className="startups-columns items-stretch!" data-columns="wide-first">
          <Sheet>
            <KeyCard access={access} checking={loading} />
            <div className="mt-7">
              <Rows
                rows={[
                  { name: "Base URL", value: <code>{baseUrl}</code>, action: <CopyPill text={baseUrl} label="Copy base URL" /> },
                  { name: "Plan", value: planName },
                  { name: "Limits", value: `${requestsPerMinute} requests/minute · ${tokens} tokens/month` },
                  { name: "Auth header", value: <code>{"Authorization: Bearer <key>"}</code> },
                ]}
              />
            </div>
          </Sheet>
          <Sheet title="Rate limit">
            <p className="mt-4 flex flex-wrap items-baseline gap-x-2.5 text-ink-soft">
              <span className="startups-figure text-ink">{requestsPerMinute}</span> requests / min
            </p>
            <p className="mt-2 mb-4 text-base text-ink-soft">{planName} plan</p>
            <div className="flex justify-between border-y border-line py-3 text-base">
              <span className="text-ink-soft">Monthly tokens</span>
              {tokens}
            </div>
            <p className="mt-4 text-base text-ink-soft">
              <strong className="block text-ink">Keep your key safe</strong>
              Store it in an environment variable, never in your app's code. If it leaks, press Regenerate and the old key stops
              working.
            </p>
          </Sheet>
        </div>
      </PageSection>
      <PageSection
        title="Quickstart"
        link={
          <OutsideLink href={docs} className="startups-link">
            API docs ↗
          </OutsideLink>
        }
      >
        <ol className="mb-6 grid gap-4 @min-[700px]:grid-cols-3">
          {[
            ["Copy your key", "Shown once, when you create it."],
            ["Set VELMO_API_KEY", "In your environment or secrets manager."],
            ["Send a request", "Run the example below."],
          ].map(([title, about], index) => (
            <li key={title} className="flex items-center gap-3">
              <NumberedItem number={index + 1} title={title} about={about} />
            </li>
          ))}
        </ol>
        <QuickstartSample baseUrl={baseUrl} />
        <p className="mt-3 text-base text-ink-soft">
          Set <code className="text-ink">VELMO_API_KEY</code> in your environment. Check the docs for the current models and
          endpoints.
        </p>
      </PageSection>
      <PageSection title="Usage">
        <Sheet>
          <UsageMeter label="No API usage yet" />
          <p className="mt-6">
            <strong className="block">{key?.lastUsedAt ? `Last used ${longDate(key.lastUsedAt)}` : "No API calls yet"}</strong>
            <span className="text-ink-soft">Request and token charts arrive with per-day usage reporting.</span>
          </p>
        </Sheet>
        <Sheet title="Learn more" className="mt-3">
          <div className="mt-4 grid gap-x-8 @min-[700px]:grid-cols-3">
            <ApiLinks docs={docs} />
          </div>
          <p className="mt-4 text-base text-ink-soft">
            Usage here counts calls made with your startup key, not your use of Velmo itself.
          </p>
        </Sheet>
      </PageSection>
    </>
  );
}

const LINE = "flex items-start gap-3 border-t border-line py-4";
/**
 * Used by both tabs. The address of the docs is a parameter because the open tab takes it from the
 * access data, while the locked tab has none and uses the default.
 */
const ApiLinks = ({ docs }: { docs: string }) => (
  <>
    <OutsideLink href={docs} className={LINE}>
      <NextLine title="API docs" about="Keys, requests, models and limits." outside />
    </OutsideLink>
    <OutsideLink href={STARTUP_MODELS_URL} className={LINE}>
      <NextLine title="The Velmo models" about="Velmo for general work, Velmo Tulm for security." outside />
    </OutsideLink>
    <StartupsTabLink tab="support" className={LINE}>
      <NextLine title="Ask about the API" about="Write to the Velmo team from Support." />
    </StartupsTabLink>
  </>
);

/**
 * These three messages follow a request whose answer was lost. This one stands until a new session
 * has loaded the key; then one of the other two takes its place, depending on whether the key's
 * creation time has changed.
 */
const CHECKING = "The connection to Velmo dropped. Checking what became of your key…";
const AS_IT_WAS = "The connection to Velmo dropped, and nothing has changed. Try again.";
const UNSEEN = "A new key was made, but the connection dropped before it could be shown. Regenerate to get one that you can see.";

/** Creates and replaces the API key. The full key is shown once. */
function KeyCard({ access: { key }, checking }: { access: StartupApiAccess; checking: boolean }) {
  // The stub also stands for the session: a lost request remembers the one it used, and a
  // different stub here means that a new session has taken over.
  const { authenticatedApi: api } = useAuthenticatedApi();
  const [secret, setSecret] = useNewKey("startup");
  const [busy, setBusy] = useState(false);
  // An empty string means no error, so the check for a lost connection gets its turn in `said`.
  const [error, setError] = useState("");
  // Whether the confirmation for regenerating is open. It also decides where a problem is shown:
  // inside the dialog while that is open, otherwise in the card.
  const [asks, setAsks] = useState(false);
  /** Set if the connection was lost during the request. The next session shows whether a key was created that the founder hasn't seen. */
  const [lost, setLost] = useState<{ over: AccountStub; before: number | undefined } | null>(null);

  // Serves both the first key and a replacement; the request is the same. Only a replacement goes
  // through the dialog, because it ends the current key. Messages from an earlier attempt are
  // cleared first, so they don't stand next to a running request.
  async function generate() {
    setBusy(true);
    setError("");
    setLost(null);
    try {
      // The answer holds the full secret and the new access data, so the page needs no reload to
      // show the new key.
      const made = await api.generateStartupApiKey();
      // Puts the new access data in place of the old, so the card shows the new masked key as soon
      // as the founder has dismissed the full one.
      apiAccess.update([], () => made.access);
      // The overview shows the key, too.
      dashboardData.update([], (data) => ({ ...data, access: made.access }));
      setSecret(made.secret);
      // Closes the confirmation after a replacement. For a first key it was never open, and this
      // changes nothing.
      setAsks(false);
    } catch (failure) {
      // After a connection error it is unknown whether the server made the key, so the attempt
      // isn't reported as failed. Any other error is shown as such, and an open dialog stays open,
      // so the founder can try again there.
      if (isConnectionError(failure)) {
        // `key` is the one from the render in which the button was pressed, so this is the
        // creation time before the request, or undefined if there was no key. The comparison in
        // `said` relies on that.
        setLost({ over: api, before: key?.createdAt });
        // Closing the dialog moves the message to the card, where it can change once the new
        // session knows more.
        setAsks(false);
      } else setError(errorMessageOr(failure, "Could not create a key."));
    } finally {
      // Also runs after a failure. Otherwise the buttons would stay disabled and the dialog
      // couldn't be dismissed.
      setBusy(false);
    }
  }
  // An ordinary error comes first. After a lost connection, the same stub or a running load means
  // that the answer isn't known yet. Then the creation times decide: if the old key was from 100
  // and the key is still from 100, nothing has changed; if it is now from 250, a new key exists
  // that nobody has seen. For a first key, undefined before and after means no change, while any
  // creation time means that a key was made.
  const said =
    error || (lost && (checking || api === lost.over ? CHECKING : key?.createdAt === lost.before ? AS_IT_WAS : UNSEEN));
  // Built once and placed either in the card or in the dialog, depending on `asks`. If `said` is
  // empty or null, nothing is shown.
  const problem = said && <Notice tone="bad">{said}</Notice>;

  // While the secret is held, it replaces the whole card, including the button to regenerate.
  // `onDone` drops it, and from then on only the masked key can be shown.
  if (secret) return <NewKey secret={secret} onDone={() => setSecret(null)} />;
  return (
    <div className="grid gap-4">
      {key ? (
        <div className="flex flex-wrap items-center gap-2">
          <div className="mr-auto">
            <p className="font-mono">{key.maskedKey}</p>
            <p className="text-base text-ink-soft">{describeKey(key)}</p>
          </div>
          <CopyPill text={key.maskedKey} label="Copy key ID" />
          <Button onClick={() => setAsks(true)}>Regenerate</Button>
        </div>
      ) : (
        <div className="flex flex-wrap items-center justify-between gap-3">
          <p>You don't have an API key yet.</p>
          <Button variant="primary" size="large" disabled={busy} onClick={generate}>
            {busy ? "Creating…" : "Generate API key"}
          </Button>
        </div>
      )}
      {!asks && problem}
      {key && (
        <Dialog
          open={asks}
          onOpenChange={setAsks}
          dismissable={!busy}
          size="small"
          title="Regenerate API key?"
          description={
            <>
              Your current key <code className="text-ink">{key.maskedKey}</code> stops working immediately. Anything still using
              it will fail until you switch it to the new key.
            </>
          }
          footer={
            <>
              <Button disabled={busy} onClick={() => setAsks(false)}>
                Cancel
              </Button>
              <Button variant="danger" busy={busy} onClick={generate}>
                Yes, regenerate
              </Button>
            </>
          }
        >
          {problem}
        </Dialog>
      )}
    </div>
  );
}

/** Describes the API to founders who haven't been accepted. */
export function StartupApiLockedTab({ data: { registration } }: { data: StartupDashboardData }) {
  // Undefined if the founder hasn't applied. Both flags below are then false, which selects the
  // invitation to apply. Any status other than "rejected" and "pending" ends there as well, so
  // this tab must not be rendered for approved startups.
  const status = registration?.status;
  // Rejected founders are pointed to support instead of the application form, and the steps
  // towards a key are left out for them.
  const isRejected = status === "rejected";
  // A pending application changes the first step from "now" to "waiting", because the founder has
  // nothing left to do there. The flag can't be true together with `isRejected`, so the order in
  // which the two are tested below doesn't matter.
  const isPending = status === "pending";
  return (
    <>
      <Eyebrow tag={<Pill>{isRejected ? "For approved startups" : "On approval"}</Pill>}>Velmo API</Eyebrow>
      <PageTitle>{isRejected ? "API access is for approved startups" : "API access opens on approval"}</PageTitle>
      <Lede>
        {isPending
          ? "Your application is with our team. Once it’s approved, you create your startup’s API key right here. Get ready meanwhile with the docs and the sample below."
          : isRejected
            ? "Startup API keys come with an approved application. You can still read the docs, and the Velmo team can answer questions about the decision."
            : "Apply to Velmo for Startups. Once you’re approved, your startup’s API key and its quickstart appear here."}
      </Lede>
      <Actions>
        {isPending ? (
          <ActionLink>
            <StartupsTabLink tab="program">View your application</StartupsTabLink>
          </ActionLink>
        ) : isRejected ? (
          <ActionLink>
            <StartupsTabLink tab="support">Contact support</StartupsTabLink>
          </ActionLink>
        ) : (
          <ActionLink variant="primary">
            <Link to="/startups/apply">Start application</Link>
          </ActionLink>
        )}
        <ActionLink variant="quiet">
          <OutsideLink href={STARTUP_API_DOCS_URL}>Read the API docs ↗</OutsideLink>
        </ActionLink>
      </Actions>
      {!isRejected && (
        <PageSection title="How it works">
          <Steps
            label="How it works"
            steps={[
              isPending
                ? { title: "Get approved", about: "Your application is in review now.", state: "waiting" }
                : { title: "Get approved", about: "Apply in a few minutes. It’s free.", state: "now" },
              { title: "Create your key here", about: "Shown once. Store it as VELMO_API_KEY.", state: "later" },
              { title: "Send requests", about: "Call the Velmo models from your product.", state: "later" },
            ]}
          />
        </PageSection>
      )}
      <PageSection title="A first look">
        <div className="startups-columns" data-columns="wide-first">
          <Sheet title="Your API key" tag={<Pill>Locked</Pill>}>
            <p className="mt-3 font-mono text-ink-faint">{STARTUP_KEY_PREFIX + "•".repeat(12)}</p>
            <p className="mt-1 mb-6 text-base text-ink-soft">
              {isRejected ? "Available to approved startups" : "Available after approval"}
            </p>
            <Rows
              rows={[
                { name: "Base URL", value: <code>{STARTUP_API_PREVIEW_BASE_URL}</code> },
                { name: "Auth header", value: <code>{"Authorization: Bearer <key>"}</code> },
                { name: "Endpoint", value: <code>POST /chat/completions</code> },
              ]}
            />
            <div className="mt-3">
              <QuickstartSample baseUrl={STARTUP_API_PREVIEW_BASE_URL} compact />
            </div>
          </Sheet>
          <Sheet title="Read before you start">
            <div className="mt-3 grid">
              <ApiLinks docs={STARTUP_API_DOCS_URL} />
            </div>
            <p className="border-t border-line pt-4 text-base text-ink-soft">
              <strong className="text-ink">Good to know:</strong> your key is shown only once. Keep it in an environment variable,
              never in your app's code.
            </p>
            <p className="mt-5 text-base text-ink-soft">
              <strong className="block text-ink">Build with Velmo today</strong>
              Your Velmo account works now, with no API key needed.
            </p>
            <Link to="/" className="startups-link mt-2 inline-block">
              Open Velmo
            </Link>
          </Sheet>
        </div>
      </PageSection>
    </>
  );
}
