import type { RpcStub } from "capnweb";
import { type FormEvent, useEffect, useId, useState } from "react";
import type { Brimlo, SiteState } from "../../../../server-api/index.ts";
import { SITE_SLUG_PATTERN, SITE_SLUG_RULE } from "../../../common/site-address.ts";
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
} from "../../ui/index.ts";
import { CustomDomains, copyAndTell } from "./custom-domains.tsx";
import type { RegistrantForm } from "./domain-shop.tsx";
import { suggestSiteSlug } from "./site-words.ts";
import { useWork } from "./use-work.ts";

type Props = {
  brimlo: RpcStub<Brimlo>;
  brimloTitle: string;
  /** The app holds the files of a folder that was published, which visitors only read. */
  isFolder: boolean;
  disabled?: boolean;
};

/** The button by which an app becomes a public website, and the dialog behind it. Give it a key for each app. */
export function SitePublishDialog({ brimlo, brimloTitle, isFolder, disabled }: Props) {
  /** As the server told it last. */
  const [site, setSite] = useState<SiteState | null>(null);
  const [open, setOpen] = useState(false);
  const [address, setAddress] = useState("");
  const { running, error, setError, run } = useWork();
  const busy = running !== null;
  const [leaving, setLeaving] = useState(false);
  const [registrant, setRegistrant] = useState<RegistrantForm>("away");
  const form = useId();

  useEffect(() => {
    let current = true;
    brimlo.getSite().then(
      (state) => current && setSite(state),
      // A lost session brings another object, and what was typed stays.
      (failure) => current && !isConnectionError(failure) && setSite(null),
    );
    return () => {
      current = false;
    };
  }, [brimlo]);
  if (!site?.available) return null;

  const published = site.published ?? null;
  const served = published && !published.suspended;
  const domains = published?.domains?.map(({ hostname }) => hostname) ?? [];

  function show() {
    const addressOf = ({ published, lastSlug }: SiteState) => published?.slug ?? lastSlug ?? suggestSiteSlug(brimloTitle);
    const first = addressOf(site!);
    setAddress(first);
    setError("");
    setOpen(true);
    // Somebody may have published the app elsewhere meanwhile.
    brimlo.getSite().then(
      (now) => {
        setSite(now);
        setAddress((typed) => (typed === first ? addressOf(now) : typed));
      },
      (failure) => setError(errorMessageOr(failure, "Could not check whether this app is published.")),
    );
  }
  const change = (work: () => PromiseLike<SiteState>, done: string, fallback: string) =>
    run(
      "change",
      async () => {
        const next = await work();
        setSite(next);
        // Another address leaves a purchase in hand as it is.
        if (registrant === "away" || !next.published) setOpen(false);
        addToast({ title: done, variant: "success" });
      },
      fallback,
    );
  function publish(event: FormEvent) {
    event.preventDefault();
    if (busy) return;
    const slug = address.trim().toLowerCase();
    if (!SITE_SLUG_PATTERN.test(slug)) return setError(SITE_SLUG_RULE);
    void change(() => brimlo.publishSite(slug), "Site published", "Could not publish this app.");
  }
  const tooltip = published?.suspended
    ? "This site is suspended"
    : published
      ? `Published at ${published.slug}`
      : "Publish as a website";

  return (
    <>
      <IconButton
        label={tooltip}
        aria-label={published ? "Manage published site" : "Publish as a website"}
        disabled={disabled}
        onClick={show}
      >
        <Globe className={published ? `fill-current/25 ${served ? "text-accent-text" : ""}` : ""} />
      </IconButton>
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
        }
      >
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
            A published app runs with <strong className="font-medium text-ink">no access to your connected accounts</strong>. It
            can only serve what it already holds in its own storage.{" "}
            {isFolder ? (
              "Visitors read the files of your folder and change nothing."
            ) : (
              <>
                Visitors can do all that the app offers, also{" "}
                <strong className="font-medium text-ink">change and delete what it holds</strong>.
              </>
            )}
          </span>
        </p>
        <form id={form} onSubmit={publish}>
          <Field label="Address" error={error}>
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
            <IconButton label="Copy site link" onClick={() => copyAndTell(published.url, "Link copied")}>
              <Copy />
            </IconButton>
            <IconButton label="Open site" onClick={() => window.open(published.url, "_blank", "noopener,noreferrer")}>
              <ExternalLink />
            </IconButton>
          </div>
        )}
        {served && <CustomDomains brimlo={brimlo} status={site} onStatus={setSite} disabled={busy} onForm={setRegistrant} />}
      </Dialog>
      <ConfirmDialog
        open={leaving}
        onOpenChange={setLeaving}
        role="alertdialog"
        danger
        title="Take this site down?"
        description={`Nobody can open it any more.${domains.length ? ` It also lets go of ${domains.join(", ")}.` : ""} The address “${published?.slug}” stays yours.`}
        confirmLabel="Take down"
        onConfirm={() => change(() => brimlo.unpublishSite(), "Site taken down", "Could not take this site down.")}
      />
    </>
  );
}
