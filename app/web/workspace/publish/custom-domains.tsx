/*
 * Shows the domains of a published site and lets the user add, check and remove them. Each action
 * goes to the server stub, and the site state that comes back is passed to the parent through
 * `onStatus`, so the list is drawn from the parent's state and no copy is kept here. All actions
 * share one useAsyncAction, and the name of the running one both locks the controls and picks the
 * row or button that looks busy. A pending domain lists its two DNS records as steps, and the shop
 * for new domains is mounted below.
 */
import type { RpcStub } from "capnweb";
import { type FormEvent, type ReactNode, useState } from "react";
import type { Brimlo, SiteDomain, SiteState } from "../../../../server-api/index.ts";
import { copyWithToast } from "../../foundation/clipboard.ts";
import { addToast, Check, CircleCheck, Clock, Copy, IconButton, Pill, RefreshCw, Trash2 } from "../../ui/index.ts";
import { DomainLine } from "./domain-line.tsx";
import { DomainShop, type RegistrantForm } from "./domain-shop.tsx";
import { describeDomain, dnsRecordFor } from "./site-labels.ts";
import { useAsyncAction } from "./use-async-action.ts";

type Props = {
  brimlo: RpcStub<Brimlo>;
  status: SiteState;
  /**
   * Only handed on to the shop, which offers renewals just when it is null.
   */
  owner: string | null;
  /**
   * Receives the complete state after a change. The parent has to store it and pass it back as
   * `status`, or the list stays as it was.
   */
  onStatus: (status: SiteState) => void;
  disabled: boolean;
  /**
   * Handed to the shop unchanged, where it is an effect dependency, so it should be the same
   * function on each render.
   */
  onForm: (state: RegistrantForm) => void;
};

/** Custom domains of a published site, with the DNS records that each domain still needs. */
export function CustomDomains({ brimlo, status, owner, onStatus, disabled, onForm }: Props) {
  const [hostname, setHostname] = useState("");
  /** "add", or the domain that is being checked or removed. */
  const { running, error, run } = useAsyncAction();
  const { published, domainTarget } = status;
  // Stays below the hooks, because React needs the same hooks in the same order on each render.
  // Without `domainTarget` there would be no value to show for the DNS records.
  if (!published || !domainTarget) return null;
  const domains = published.domains ?? [];
  const locked = disabled || running !== null;

  // Runs one server call under `name`, which is "add" or a host name. The result of `run` is
  // returned, because `add` uses it to decide whether to clear the field.
  const change = (name: string, work: () => PromiseLike<SiteState>, done?: string) =>
    run(
      name,
      async () => {
        // If `work` rejects, neither the state nor the toast is reached, so a failed removal isn't
        // announced as done.
        onStatus(await work());
        if (done) addToast({ title: done, variant: "success" });
      },
      "Something went wrong.",
    );
  async function add(event: FormEvent) {
    event.preventDefault();
    const name = hostname.trim().toLowerCase();
    if (!name || locked) return;
    // Without a truthy result the typed name stays in the field for another try.
    if (await change("add", () => brimlo.addSiteDomain(name))) setHostname("");
  }

  // A purchase in the shop doesn't return a site state, so `onBought` asks for it separately. If
  // that request fails, the failure is only logged and the last known list stays on screen.
  return (
    <section aria-label="Custom domain" className="grid grid-cols-[minmax(0,1fr)] gap-3">
      <div>
        <h3 className="font-medium">Custom domain</h3>
        <p className="text-small text-ink-soft">
          Serve this site from a domain you own. Add it here, then create the DNS records shown at your domain registrar. Taking
          the site down releases its domains.
        </p>
      </div>
      {domains.length > 0 && (
        <ul className="divide-y divide-line rounded-control border border-line">
          {domains.map((domain) => (
            <DomainBlock
              key={domain.hostname}
              domain={domain}
              target={domainTarget}
              busy={running === domain.hostname}
              locked={locked}
              onCheck={() => change(domain.hostname, () => brimlo.checkSiteDomain(domain.hostname))}
              onRemove={() => change(domain.hostname, () => brimlo.removeSiteDomain(domain.hostname), "Domain removed")}
            />
          ))}
        </ul>
      )}
      <DomainLine
        label="Domain to add"
        placeholder="www.yourdomain.com"
        value={hostname}
        onChange={setHostname}
        onSend={add}
        busy={running === "add"}
        locked={locked}
      >
        Add domain
      </DomainLine>
      {error && (
        <p role="alert" className="text-small text-bad">
          {error}
        </p>
      )}
      <DomainShop
        siteSlug={published.slug}
        owner={owner}
        disabled={locked}
        onForm={onForm}
        onBought={() => brimlo.getSite().then(onStatus, (failure) => console.error("Failed to reload the site:", failure))}
      />
    </section>
  );
}

type BlockProps = {
  domain: SiteDomain;
  /**
   * Can't be missing here, because the parent component returns early without a target.
   */
  target: NonNullable<SiteState["domainTarget"]>;
  /**
   * A check or a removal of this domain is running. Both use its host name as action name, so the
   * check button looks busy for either.
   */
  busy: boolean;
  /**
   * Also true while another domain is being worked on.
   */
  locked: boolean;
  onCheck: () => void;
  onRemove: () => void;
};

/**
 * Puts the status text where it fits: an attached domain has it beside the name, a waiting one has
 * a pill there and the text below. If the last check of an attached domain had an error, the short
 * "Connected" takes the place beside the name and the full text moves below, where it isn't
 * truncated.
 */
function DomainBlock({ domain, target, busy, locked, onCheck, onRemove }: BlockProps) {
  const { hostname, state, verification, checked } = domain;
  const attached = state === "attached";
  const record = dnsRecordFor(hostname, target);
  const words = describeDomain(domain);
  return (
    <li className="grid grid-cols-[minmax(0,1fr)] gap-2 px-3.5 py-2">
      <div className="flex items-center gap-2">
        {attached ? <CircleCheck className="flex-none text-good" /> : <Clock className="flex-none text-warn" />}
        <span className="truncate font-medium" title={hostname}>
          {hostname}
        </span>
        {attached ? (
          <span className="min-w-0 flex-1 truncate text-small text-good" title={words}>
            {checked?.error ? "Connected" : words}
          </span>
        ) : (
          <span className="flex-1">
            <Pill tone="warn">Waiting for DNS</Pill>
          </span>
        )}
        <IconButton label={`Check ${hostname} again`} busy={busy} disabled={locked && !busy} onClick={onCheck}>
          <RefreshCw />
        </IconButton>
        <IconButton label={`Remove ${hostname}`} danger disabled={locked} onClick={onRemove}>
          <Trash2 />
        </IconButton>
      </div>
      {state === "pending" && verification && (
        <ol className="grid grid-cols-[minmax(0,1fr)] gap-3">
          <Step number={1} found={checked?.txt === "found"} value={verification.value} copyLabel="Copy verification value">
            Add a <strong className="font-semibold">TXT</strong> record named <code>{verification.name}</code> with the value
          </Step>
          <Step number={2} found={checked?.dns === "ok"} value={record.value} copyLabel={`Copy ${record.type} record value`}>
            Point <code>{hostname}</code> here with {record.type === "A" ? "an" : "a"}{" "}
            <strong className="font-semibold">{record.type}</strong> record to
          </Step>
        </ol>
      )}
      {(!attached || checked?.error) && (
        <p className={`pl-6 text-small ${checked?.error ? "text-warn" : "text-ink-soft"}`}>{words}</p>
      )}
    </li>
  );
}

/**
 * `number` gives way to a check mark once `found` is true. The value can be copied in both cases.
 */
type StepProps = { number: number; found: boolean; value: string; copyLabel: string; children: ReactNode };

/** A DNS record with a copy button. */
function Step({ number, found, value, copyLabel, children }: StepProps) {
  return (
    <li className={`flex gap-2.5 ${found ? "text-ink-soft" : ""}`}>
      <span
        className={`grid size-4.5 flex-none place-items-center rounded-pill text-small font-medium ${found ? "bg-good-tint text-good" : "bg-warn-tint text-warn"}`}
      >
        {found ? <Check className="size-3" aria-label="Found" /> : number}
      </span>
      <div className="min-w-0 flex-1 [overflow-wrap:anywhere]">
        {children}{" "}
        <span className="mt-1.5 flex items-center gap-1 rounded-control bg-sunken py-0.5 pr-1 pl-2.5">
          <code className="min-w-0 flex-1">{value}</code>
          <IconButton label={copyLabel} size="small" onClick={() => copyWithToast(value, "Copied")}>
            <Copy />
          </IconButton>
        </span>
      </div>
    </li>
  );
}
