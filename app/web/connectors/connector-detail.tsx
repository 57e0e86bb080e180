/*
 * Shows a single service with its status, its accounts and the resources it supports. It keeps no
 * state: the props decide what appears, and clicks go back to the parent, which leaves the view,
 * connects the service or manages an account by its id. Sections without content are left out, so
 * a service without accounts or resources shows little more than its header.
 */
import { pluralize } from "../../common/pluralize.ts";
import { accountLabel, type ConnectedAccount } from "../connections/connected-accounts.ts";
import { ResourceTile, VendorLogoTile } from "../connections/logo-tile.tsx";
import { ArrowLeft, Button, ChevronRight, ShieldCheck } from "../ui/index.ts";
import type { Connector } from "./directory.ts";

/** One service: its resources, and the person's accounts. */
export function ConnectorDetail({
  connector,
  offered,
  accounts,
  onBack,
  onConnect,
  onManage,
}: {
  /**
   * Its `supportedResources` use `urlPattern` as their React key, so a pattern may occur only once
   * per service.
   */
  connector: Connector;
  /** False for a service that is known only through an existing account: it can't be connected again. */
  offered: boolean;
  /**
   * Has to contain the accounts of this service only, since nothing is filtered here and the count
   * and the status are taken from the full list.
   */
  accounts: readonly ConnectedAccount[];
  onBack: () => void;
  /**
   * Reachable only while `offered` is true, because the button isn't rendered otherwise.
   */
  onConnect: () => void;
  /**
   * Also called for an account with expired credentials: its row differs only in text and color.
   */
  onManage: (accountId: string) => void;
}) {
  const { displayName: name, tagline, description, logo, color, autoProvisionsAccount } = connector.description;
  const count = accounts.length;
  // One working account is enough. With one valid and one expired account, the dot is green, and
  // the expired one is marked in its row below.
  const works = accounts.some(({ credentialsValid }) => credentialsValid);
  // Automatic provisioning is checked first, so such a service says "Add" even if an account
  // exists. For the others, no account gives "Connect" and one or more give "Connect another".
  const connect = autoProvisionsAccount ? `Add ${name}` : count ? `Connect another ${name} account` : `Connect ${name}`;
  // The header says "Connected" as soon as there is an account, even if all credentials have
  // expired; the color of the dot tells the difference. The sentence about choosing resources
  // appears if at least one of them is `grantable`. The closing note is left out for services that
  // provision their account automatically.
  return (
    <div className="mx-auto grid max-w-160 grid-cols-[minmax(0,1fr)] gap-8 pt-2 pb-12">
      <Button variant="quiet" size="small" className="-ml-2.5 justify-self-start" onClick={onBack}>
        <ArrowLeft /> All connectors
      </Button>
      <header className="flex flex-wrap items-center gap-4">
        <VendorLogoTile url={logo?.url} color={color} name={name} size={56} />
        <div className="min-w-0 flex-1">
          <h2 className="text-title">{name}</h2>
          {tagline && <p className="text-ink-soft">{tagline}</p>}
          <p className="mt-1 flex items-center gap-2 text-small text-ink-soft">
            {count > 0 && <span className={`size-2 rounded-full ${works ? "bg-good" : "bg-bad"}`} />}
            {count ? `Connected (${pluralize(count, "account")})` : "Not connected"}
          </p>
        </div>
        {offered && (
          <Button variant="primary" onClick={onConnect}>
            {connect}
          </Button>
        )}
      </header>
      {description && <p className="text-ink-soft">{description}</p>}
      {count > 0 && (
        <section>
          <h3 className="pb-2 font-medium">Connected accounts</h3>
          <div className="ui-card divide-y divide-line overflow-hidden">
            {accounts.map(({ id, accountDescription: description, credentialsValid }) => (
              <button
                key={id}
                type="button"
                className="flex min-h-11 w-full items-center gap-3 px-4 text-left hover:bg-tint focus-visible:-outline-offset-2"
                onClick={() => onManage(id)}
              >
                <span className="min-w-0 flex-1 truncate">{accountLabel(description)}</span>
                <span className={`text-small ${credentialsValid ? "text-ink-soft" : "text-bad"}`}>
                  {credentialsValid ? "Manage" : "Credentials expired"}
                </span>
                <ChevronRight className="text-ink-faint" />
              </button>
            ))}
          </div>
        </section>
      )}
      {connector.supportedResources.length > 0 && (
        <section>
          <h3 className="font-medium">What it can reach</h3>
          <ul className="divide-y divide-line">
            {connector.supportedResources.map((resource) => (
              <li key={resource.urlPattern} className="flex items-center gap-3 py-3">
                <ResourceTile url={resource.icon?.url} name={resource.title} />
                <span className="min-w-0">
                  <span className="block font-medium">{resource.title}</span>
                  <span className="block text-small text-ink-soft">{resource.description}</span>
                </span>
              </li>
            ))}
          </ul>
          {connector.supportedResources.some(({ grantable }) => grantable) && (
            <p className="pt-1 text-small text-ink-soft">You choose which of these to enable when you connect.</p>
          )}
        </section>
      )}
      {!autoProvisionsAccount && (
        <p className="flex gap-2 text-small text-ink-soft">
          <ShieldCheck className="mt-px flex-none" />
          Gatekeeper sits between {name} and your apps. Apps read only the resources you connect.
        </p>
      )}
    </div>
  );
}
