/*
 * Publishes an app under a chosen address, changes that address, takes the site down and gives
 * access to its custom domains. `useSite` loads the state and returns it with a setter, and the
 * dialog takes the state as `site` and reports each newer one through `onSite`. Publishing and
 * taking down both run through `change`, so `busy` covers either. The state of the registrant
 * form, reported from the domain section, decides whether the dialog stays open after a change and
 * whether it counts as having unsaved input.
 */
import type { RpcStub } from "capnweb";
import { type FormEvent, useEffect, useId, useState } from "react";
import type { Brimlo, SiteState, Workpiece } from "../../../../server-api/index.ts";
import { SITE_SLUG_PATTERN, SITE_SLUG_RULE } from "../../../common/site-address.ts";
import { copyWithToast, notifyPublished } from "../../foundation/clipboard.ts";
import { errorMessageOr, isConnectionError } from "../../foundation/errors.ts";
import {
  addToast,
  Button,
  ConfirmDialog,
  Copy,
  Dialog,
  ExternalLink,
  Field,
  Globe,
  IconButton,
  Notice,
  ShieldCheck,
  TextInput,
  Tooltip,
} from "../../ui/index.ts";
import { CustomDomains } from "./custom-domains.tsx";
import type { RegistrantForm } from "./domain-shop.tsx";
import { suggestSiteSlug } from "./site-labels.ts";
import { useAsyncAction } from "./use-async-action.ts";

type Props = {
  brimlo: RpcStub<Brimlo>;
  brimloTitle: string;
  /** Owner of a shared workspace. Null for the person's own workspace. */
  owner: string | null;
  site: SiteState;
  /**
   * Receives each state that the server returns. The parent has to pass it back as `site`, since
   * the dialog keeps no copy.
   */
  onSite: (site: SiteState) => void;
  /** Output id of the app, such as "spreadsheet". */
  kind: string | undefined;
  /** The app exists only in the proposed changes of a chat. */
  isDraft: boolean;
  /** The shown version has changes that aren't accepted yet, so visitors won't see them. */
  isPreview: boolean;
};

/** Notes for app types that visitors can't edit. */
const ONLY_READ: Partial<Record<string, string>> = {
  site: "Visitors read the files of your folder and change nothing.",
  spreadsheet: "Visitors read this sheet and change nothing.",
  presentation: "Visitors read these slides and change nothing.",
};

/**
 * Website state of an app. Null until loaded, and for apps that can't be published. Reloaded when the app changes, because collaborators
 * can publish it, too.
 */
export function useSite(brimlo: RpcStub<Brimlo>, app: Workpiece) {
  const { id } = app;
  // Stored by app id: a response may arrive after another app was opened.
  const [told, setTold] = useState<Record<number, SiteState | null>>({});
  // Builds on the latest map, so that answers for two apps that arrive close together don't erase
  // each other.
  const setSite = (site: SiteState | null) => setTold((before) => ({ ...before, [id]: site }));
  useEffect(() => {
    // Turned off by the cleanup, so that a late answer to an earlier request can't replace the
    // state from a newer one.
    let current = true;
    brimlo.getSite().then(
      (site) => current && setSite(site),
      // After a lost session, a new stub repeats the request. The state stays, so that the open dialog keeps its input.
      (failure) => current && !isConnectionError(failure) && setSite(null),
    );
    return () => {
      current = false;
    };
  }, [brimlo, app]);
  // Undefined before the first answer and null after a failure. Both come out as null below, as
  // does a state that isn't `available`.
  const site = told[id];
  return [site?.available ? site : null, setSite] as const;
}

/** Button and dialog to publish an app as a website. Use a `key` per app. */
export function SitePublishDialog({ brimlo, brimloTitle, owner, site, onSite, kind = "", isDraft, isPreview }: Props) {
  const [open, setOpen] = useState(false);
  // Filled by `show` on each opening, so an address that was typed but not sent is gone the next
  // time.
  const [address, setAddress] = useState("");
  const { running, error, setError, run } = useAsyncAction();
  const busy = running !== null;
  // The confirmation for taking the site down is open.
  const [leaving, setLeaving] = useState(false);
  const [registrant, setRegistrant] = useState<RegistrantForm>("away");
  // Ties the submit button to the form by id, because the button stands in the dialog's footer,
  // outside the form element.
  const form = useId();

  const published = site.published ?? null;
  // Falsy for a suspended site, which hides its link and domains. Its address can still be
  // changed, and it can be taken down.
  const served = published && !published.suspended;
  const domains = published?.domains?.map(({ hostname }) => hostname) ?? [];
  // Only the first publication waits for accepted changes. A draft that is already published can
  // still be managed.
  const mustWait = isDraft && !published;

  // Opens the dialog at once with what is known and asks the server afterwards, so a slow answer
  // doesn't delay it.
  function show() {
    // Prefers the current address, then the last one used, then the title: "My Cool App!" without
    // either gives "my-cool-app".
    const addressOf = ({ published, lastSlug }: SiteState) => published?.slug ?? lastSlug ?? suggestSiteSlug(brimloTitle);
    const first = addressOf(site);
    setAddress(first);
    setError("");
    setOpen(true);
    // The app may have been published by a collaborator since.
    brimlo.getSite().then(
      (now) => {
        onSite(now);
        // Takes the newer address only if the field still has the prefilled one, so that input
        // typed during the request isn't overwritten.
        setAddress((typed) => (typed === first ? addressOf(now) : typed));
      },
      (failure) => setError(errorMessageOr(failure, "Could not check whether this app is published.")),
    );
  }
  // Common path for publishing and taking down. `tell` gets the new state, because the `site` of
  // this render is still the old one.
  const change = (work: () => PromiseLike<SiteState>, tell: (next: SiteState) => void, fallback: string) =>
    run(
      "change",
      async () => {
        // A rejected call skips everything below, so the dialog stays open and no success is
        // announced.
        const next = await work();
        onSite(next);
        // The dialog stays open while the registrant form is open.
        if (registrant === "away" || !next.published) setOpen(false);
        tell(next);
      },
      fallback,
    );
  function publish(event: FormEvent) {
    event.preventDefault();
    if (busy) return;
    // Normalized as in the note below the field, so " My-App " counts as "my-app" in both places.
    const slug = address.trim().toLowerCase();
    // The error must be this very constant: the render compares against it to show the rule at the
    // field, while other errors appear as a notice.
    if (!SITE_SLUG_PATTERN.test(slug)) return setError(SITE_SLUG_RULE);
    // Relies on the answer to a publish call containing `published`. A suspended site is announced
    // without a link.
    const tell = ({ published }: SiteState) => notifyPublished("Site published", published?.suspended ? null : published!.url);
    void change(() => brimlo.publishSite(slug), tell, "Could not publish this app.");
  }
  // Once the answer has no `published`, `change` closes the dialog even if the registrant form is
  // open, since that form belongs to the site just taken down.
  const takeDown = () =>
    change(
      () => brimlo.unpublishSite(),
      () => addToast({ title: "Site taken down", variant: "success" }),
      "Could not take this site down.",
    );
  // Suspension is tested first, because a suspended site still has `published` and would otherwise
  // be called published.
  const tooltip = published?.suspended
    ? "This site is suspended"
    : published
      ? `Published at ${published.slug}`
      : "Publish as a website";

  // The footer is left out for an unpublished draft, which has no form to submit. While the
  // registrant form is open, the address button turns secondary, as that form has a primary button
  // of its own. The padding of the address field leaves room for the domain shown inside it:
  // "example.com" has 11 characters, which gives 15ch.
  return (
    <>
      <Tooltip label={tooltip}>
        <Button
          variant="quiet"
          className="px-2"
          aria-label={published ? "Manage published site" : "Publish as a website"}
          onClick={show}
        >
          <Globe className={published ? `fill-current/25 ${served ? "text-accent-text" : ""}` : ""} />
          {!published && !isDraft && <span className="hidden @min-[480px]:inline">Publish</span>}
        </Button>
      </Tooltip>
      <Dialog
        open={open}
        onOpenChange={setOpen}
        size="large"
        scrolls
        dismissable={!busy}
        unsaved={registrant === "typed"}
        title={published ? "Published site" : "Publish as a website"}
        description="Anyone with the link can open this as a website — no sign-in."
        footer={
          !mustWait && (
            <>
              {published && (
                <Button variant="quiet" className="mr-auto text-bad" disabled={busy} onClick={() => setLeaving(true)}>
                  Take down
                </Button>
              )}
              <Button variant={registrant === "away" ? "primary" : "secondary"} type="submit" form={form} busy={busy}>
                {published ? "Update address" : "Publish"}
              </Button>
            </>
          )
        }
      >
        {mustWait ? (
          <Notice tone="warn">This app is still a draft. Accept its changes in the chat, then publish it.</Notice>
        ) : (
          <>
            {isPreview && <Notice>Visitors see the current version. Accept the changes of this chat to show them, too.</Notice>}
            {published?.suspended && (
              <Notice tone="warn">
                {published.byConnection
                  ? `${published.reason} This site is not being served.`
                  : `An administrator has suspended this site${published.reason ? `: ${published.reason}` : "."} It is not being served. Re-publishing will not lift the suspension.`}
              </Notice>
            )}
            <p className="flex gap-2.5 text-small text-ink-soft">
              <ShieldCheck className="flex-none" />
              <span>
                A published app runs with <strong className="font-medium text-ink">no access to your connected accounts</strong>.
                It can only serve what it already holds in its own storage.{" "}
                {ONLY_READ[kind] ?? (
                  <>
                    Visitors can do all that the app offers, also{" "}
                    <strong className="font-medium text-ink">read, change and delete what it holds</strong>, except what it keeps
                    for the people in this workspace. Ask Velmo in the chat what that is.
                  </>
                )}
              </span>
            </p>
            <form id={form} onSubmit={publish}>
              <Field label="Address" error={error === SITE_SLUG_RULE && error}>
                <div className="relative">
                  <TextInput
                    value={address}
                    autoCapitalize="none"
                    autoComplete="off"
                    style={{ paddingInlineEnd: `${site.domain.length + 4}ch` }}
                    onChange={(event) => setAddress(event.target.value)}
                  />
                  <span className="pointer-events-none absolute inset-y-0 right-3 flex items-center text-ink-soft">
                    .{site.domain}
                  </span>
                </div>
              </Field>
            </form>
            {error && error !== SITE_SLUG_RULE && <Notice tone="bad">{error}</Notice>}
            {published && address.trim().toLowerCase() !== published.slug && (
              <p className="-mt-2 text-small text-ink-soft">{published.slug} will no longer lead here.</p>
            )}
            {served && (
              <div className="-mt-2 flex items-center gap-1">
                <span className="mr-1 size-1.5 flex-none rounded-pill bg-good" />
                <a
                  href={published.url}
                  target="_blank"
                  rel="noopener noreferrer"
                  className="min-w-0 truncate text-link hover:underline"
                >
                  {published.url}
                </a>
                <span className="flex-1" />
                <IconButton label="Copy site link" onClick={() => copyWithToast(published.url, "Link copied")}>
                  <Copy />
                </IconButton>
                <IconButton label="Open site" onClick={() => window.open(published.url, "_blank", "noopener,noreferrer")}>
                  <ExternalLink />
                </IconButton>
              </div>
            )}
            {served && (
              <CustomDomains
                brimlo={brimlo}
                status={site}
                owner={owner}
                onStatus={onSite}
                disabled={busy}
                onForm={setRegistrant}
              />
            )}
          </>
        )}
      </Dialog>
      <ConfirmDialog
        open={leaving}
        onOpenChange={setLeaving}
        role="alertdialog"
        danger
        title="Take this site down?"
        description={`Nobody can open it any more.${domains.length ? ` It also lets go of ${domains.join(", ")}.` : ""} The address “${published?.slug}” stays yours.`}
        confirmLabel="Take down"
        onConfirm={takeDown}
      />
    </>
  );
}
