/*
 * Lets an administrator pause publishing for the deployment and suspend, restore or re-address
 * single sites. The pause is a checkbox whose choice goes through `useChoices`; the list comes
 * from its own query. For a site, a dialog first collects a reason or the domains, then closes,
 * and the request runs while that site's row shows progress. The list is loaded again after each
 * request, and a text whose request failed is kept so that the dialog can reopen with it.
 */
import { useId, useRef, useState } from "react";
import type { PublishedSite } from "../../../server-api/index.ts";
import { mediumDate } from "../foundation/dates.ts";
import { errorMessageOr } from "../foundation/errors.ts";
import { defineQuery, useQuery } from "../foundation/query-cache.ts";
import type { AdminStub } from "../foundation/session/admin-api.ts";
import { ArrowUpRight, addToast, Button, Checkbox, Dialog, Pill, Skeleton, TextInput } from "../ui/index.ts";
import { type Admin, useChoices } from "./use-admin.ts";

const publishedSites = defineQuery((admin: AdminStub): PromiseLike<PublishedSite[]> => admin.listSites(), {
  what: "sites",
  freshFor: 0,
});
/** The open dialog: the reason for a suspension, or the site's domains. */
type Question = { site: PublishedSite; about: "reason" | "domains" };
/**
 * Identifies a dialog by site and question: "blog reason" and "blog domains" are separate, so a
 * rejected domain list can't turn up as the reason for a suspension.
 */
const keyOf = ({ site, about }: Question) => `${site.slug} ${about}`;

/** Published websites: whether publishing is allowed, and which sites are online. */
export function SitesPanel({ admin, settings, reload }: Admin) {
  // Without `sites` in the settings all three are undefined, which leads to the same explanation
  // as a deployment that can't publish.
  const { available, domain, disabled } = settings.sites ?? {};
  // Has to stay above the early return, because React needs the same hooks in the same order on
  // every render.
  const choices = useChoices(reload);
  if (!available)
    return (
      <section className="ui-card mx-auto grid max-w-[1080px] gap-2 p-5 text-ink-soft">
        <h2 className="font-semibold text-ink">Public sites</h2>
        <p>
          This deployment does not publish sites. Publishing needs a domain to serve them from, set with the{" "}
          <Code>SITES_BASE_DOMAIN</Code> environment variable, and that domain must be separate from this deployment’s own —
          published sites serve author-written JavaScript, which on a shared origin could read a signed-in user’s session token.
        </p>
      </section>
    );
  // The key "paused" ties together the shown value, the busy state and the choice that is sent. A
  // missing `disabled` counts as not paused.
  return (
    <div className="mx-auto grid max-w-[1080px] gap-4">
      <section className="ui-card divide-y divide-line">
        <div className="p-5">
          <h2 className="font-semibold">Public sites</h2>
          <p className="mt-1 text-ink-soft">
            Users can publish an app as a website at <Code>{`<name>.${domain}`}</Code>, readable by anyone without signing in. A
            published app runs with no access to its owner’s connected accounts.
          </p>
        </div>
        <div className="p-5">
          <Checkbox
            checked={choices.shown("paused", disabled ?? false)}
            disabled={choices.isBusy("paused")}
            label={<strong className="font-semibold">Pause publishing</strong>}
            description="Existing sites stop being served immediately and no new one can be published. Nothing is unpublished, so clearing this restores them all."
            onCheckedChange={(paused) =>
              void choices.choose("paused", paused, {
                // Checked means paused, and the server's flag means disabled, so the value is
                // passed on without negation.
                send: () => admin.setSitesDisabled(paused),
                // Both levels are spread: if `available` got lost from `sites`, the panel would
                // switch to its explanation that nothing can be published.
                keep: (now) => ({ ...now, sites: { ...now.sites, disabled: paused } }),
                failure: "Could not change publishing",
              })
            }
          />
        </div>
      </section>
      <PublishedSites admin={admin} />
    </div>
  );
}

const Code = ({ children }: { children: string }) => (
  <code className="rounded-sm bg-tint px-1.5 py-0.5 font-mono text-small text-ink">{children}</code>
);

/**
 * `question` is the dialog on screen and `changing` the request under way. They are separate
 * because the dialog closes before its request starts. Restoring a site needs no text and skips
 * the dialog.
 */
function PublishedSites({ admin }: { admin: AdminStub }) {
  // The value and the failure are shown independently: if there is a list as well as an error, the
  // list stays visible below the message. The placeholder appears only while there is neither.
  const { value: sites, failed, reload } = useQuery(publishedSites, admin);
  // Rows compare their slug with this one, so the buttons of other sites stay usable.
  const [changing, setChanging] = useState<Question | null>(null);
  const [question, setQuestion] = useState<Question | null>(null);
  /** Texts that the server rejected, by site and question: the dialog opens again with them. */
  const rejectedTexts = useRef(new Map<string, string>());

  /** Reloads the list afterwards, also after a failure. */
  async function change(what: Question, work: () => Promise<void>, done: string, failure: string) {
    // Set before the first `await`, so that the row is locked from the click on.
    setChanging(what);
    try {
      await work();
      // Reached only if `work` succeeded. After an error the text stays in the map and fills the
      // next dialog for this site and question.
      rejectedTexts.current.delete(keyOf(what));
      addToast({ title: done });
    } catch (error) {
      console.error(`${failure}:`, error);
      addToast({ title: failure, description: errorMessageOr(error, ""), variant: "error" });
    } finally {
      // Awaited before the row is released, so its buttons don't become usable while the row still
      // shows the old state. It is needed after an error too, because a domain change may have
      // been carried out in part.
      await publishedSites.load(admin, []);
      setChanging(null);
    }
  }
  // Both directions use the question "reason", so the Suspend or Restore button is the one that
  // shows progress. Only a suspension passes a reason.
  const suspend = (site: PublishedSite, suspended: boolean, reason?: string) =>
    change(
      { site, about: "reason" },
      async () => void (await admin.setSiteSuspended(site.slug, suspended, reason)),
      suspended ? "Site suspended" : "Site restored",
      "Could not change this site",
    );
  // Turns the edited list into single requests for the differences. With a.example and b.example
  // present, the answer "b.example, c.example" adds c.example, then removes a.example and leaves
  // b.example untouched. An empty answer removes all domains.
  function setDomains(site: PublishedSite, answer: string) {
    // Empty pieces, as after a trailing comma, become an empty array, which `flatMap` drops. The
    // set removes duplicates after normalizing: "A.example, a.example:8080," leaves only
    // a.example.
    const wanted = new Set(answer.split(",").flatMap((piece) => domainIn(piece.trim()) || []));
    const present = site.domains ?? [];
    // The requests run one after another, so the first rejection skips all that follow. Domains
    // added before it stay added, and the reload in `change` shows them.
    async function send() {
      // Add all new domains before removing old ones: if the server rejects one, the site keeps its present domains.
      for (const domain of wanted) if (!present.includes(domain)) await admin.setSiteDomain(site.slug, domain, true);
      for (const domain of present) if (!wanted.has(domain)) await admin.setSiteDomain(site.slug, domain, false);
    }
    return change({ site, about: "domains" }, send, "Domains updated", "Could not update domains");
  }

  return (
    <section className="ui-card p-5">
      <h2 className="pb-3 font-semibold">
        Published sites{sites && <span className="font-normal text-ink-soft"> ({sites.length})</span>}
      </h2>
      {failed && (
        <div role="alert" className="flex items-center gap-3 border-t border-line py-3 text-bad">
          Could not load sites
          <Button size="small" onClick={reload}>
            Try again
          </Button>
        </div>
      )}
      {!sites && !failed && (
        <div role="status" aria-label="Loading…" className="grid gap-2">
          <Skeleton className="h-11" />
          <Skeleton className="h-11" />
        </div>
      )}
      {sites?.length === 0 && !failed && (
        <p className="border-t border-line pt-3 text-ink-soft">Nobody has published a site yet.</p>
      )}
      <ul>
        {sites?.map((site) => {
          // A `published` of 0 gives no date, and empty entries are filtered out of the line below
          // the name.
          const { slug, url, ownerId, published, suspended, reason, domains = [] } = site;
          const about = [
            `Published by ${ownerId || "unknown"}`,
            published > 0 && mediumDate(published),
            domains.join(", "),
            reason,
          ];
          // Hides the outer `change` function inside the row: here it is the kind of request
          // running for this site, or null.
          const change = changing?.site.slug === slug ? changing.about : null;
          // The matching button shows progress and the other one is disabled, so a row can't start
          // a second request meanwhile.
          const [suspends, moves] = [change === "reason", change === "domains"];
          return (
            <li key={slug} className="border-t border-line">
              <div className="-mx-3 flex min-h-[54px] items-center gap-2 rounded-control px-3 py-2 hover:bg-sunken">
                <div className="min-w-0 flex-1">
                  <p className="flex items-center gap-2">
                    <a href={url} target="_blank" rel="noreferrer" className="flex min-w-0 items-center gap-1.5 font-semibold">
                      <span className="truncate">{slug}</span>
                      <ArrowUpRight className="size-3.5 flex-none text-ink-soft" />
                    </a>
                    {suspended && <Pill tone="bad">Suspended</Pill>}
                  </p>
                  <p className="text-small text-ink-soft">{about.filter(Boolean).join(" · ")}</p>
                </div>
                <Button
                  variant="quiet"
                  size="small"
                  busy={moves}
                  disabled={suspends}
                  onClick={() => setQuestion({ site, about: "domains" })}
                >
                  Domains{domains.length > 0 && ` (${domains.length})`}
                </Button>
                {suspended ? (
                  <Button
                    size="small"
                    className="min-w-20"
                    busy={suspends}
                    disabled={moves}
                    onClick={() => void suspend(site, false)}
                  >
                    Restore
                  </Button>
                ) : (
                  <Button
                    variant="quiet"
                    size="small"
                    className="min-w-20 hover:bg-bad-tint hover:text-bad focus-visible:text-bad"
                    busy={suspends}
                    disabled={moves}
                    onClick={() => setQuestion({ site, about: "reason" })}
                  >
                    Suspend
                  </Button>
                )}
              </div>
            </li>
          );
        })}
      </ul>
      {question && (
        <SiteQuestion
          key={keyOf(question)}
          {...question}
          untaken={rejectedTexts.current.get(keyOf(question))}
          onClose={() => setQuestion(null)}
          onAnswer={(answer) => {
            const { site, about } = question;
            // Kept before the dialog closes, since its own state is gone once it unmounts.
            // `change` deletes the entry again on success.
            rejectedTexts.current.set(keyOf(question), answer);
            setQuestion(null);
            void (about === "reason" ? suspend(site, true, answer) : setDomains(site, answer));
          }}
        />
      )}
    </section>
  );
}

/** Normalizes a domain as the server stores it: without port or trailing dot, and with umlauts in Punycode. */
function domainIn(text: string): string {
  // The URL parser does the work: "Bücher.example:8080" becomes "xn--bcher-kva.example".
  // `URL.parse` returns null for invalid input where the constructor would throw; such a text is
  // returned as typed, so it still goes to the server and isn't dropped silently.
  const address = text && URL.parse(`http://${text}`);
  return address ? address.hostname.replace(/\.$/, "") : text;
}

/**
 * Only edits a text and hands it to `onAnswer`; sending and closing are up to the parent.
 */
function SiteQuestion({
  site: { slug, domains = [] },
  about,
  untaken: rejectedTexts,
  onClose,
  onAnswer,
}: Question & { untaken: string | undefined; onClose: () => void; onAnswer: (answer: string) => void }) {
  const suspends = about === "reason";
  // What the answer is compared with to find unsaved input. A text kept from a rejected attempt
  // usually differs from it, so it counts as unsaved right after opening.
  const present = suspends ? "" : domains.join(", ");
  // `??` and not `||`: an administrator may have cleared all domains, and after a rejection that
  // empty answer must come back instead of the old list. The initial value is read only on
  // mounting, so the parent's `key` is what gives each question fresh text.
  const [answer, setAnswer] = useState(rejectedTexts ?? present);
  // Connects the submit button to the form, as the button stands in the dialog's footer outside
  // the form element. Pressing Enter in the field submits the same way.
  const form = useId();
  const label = suspends ? `Suspend ${slug}. Reason (shown to the owner):` : `Custom domains for "${slug}", comma-separated.`;
  return (
    <Dialog
      open
      onOpenChange={onClose}
      unsaved={answer !== present}
      title={suspends ? "Suspend site" : "Domains"}
      footer={
        <>
          <Button onClick={onClose}>Cancel</Button>
          <Button variant={suspends ? "danger" : "primary"} type="submit" form={form}>
            {suspends ? "Suspend" : "Save"}
          </Button>
        </>
      }
    >
      <form
        id={form}
        className="grid gap-1.5"
        onSubmit={(event) => {
          // Without this the browser would submit the form itself and load the page anew.
          event.preventDefault();
          onAnswer(answer);
        }}
      >
        <label htmlFor={`${form}-answer`}>{label}</label>
        <TextInput id={`${form}-answer`} value={answer} autoComplete="off" onChange={(event) => setAnswer(event.target.value)} />
        {!suspends && (
          <p className="text-small text-ink-soft">
            Each must resolve to this deployment. Owners can also connect domains themselves from the publish dialog, with a
            verification record.
          </p>
        )}
      </form>
    </Dialog>
  );
}
