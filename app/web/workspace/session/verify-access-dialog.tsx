/*
 * Asks the person which connected account to use for each need that the server reported, and hands
 * the choices to the waiting request through `resolve`. The dialog pairs each need with one
 * account and renders a card for it. The cards can also start connecting or renewing an account on
 * a page in another window. Such a page returns nothing here: its effect is noticed when the
 * account list changes, which then updates the cards and the confirm button.
 */
import { useEffect, useState } from "react";
import type { ObserverNeed, VendorDescription } from "../../../../server-api/index.ts";
import { type ConnectedAccount, useConnectedAccounts } from "../../connections/connected-accounts.ts";
import { VendorLogoTile } from "../../connections/logo-tile.tsx";
import { openVendorPage } from "../../connections/vendor-pages.ts";
import { useQuery } from "../../foundation/query-cache.ts";
import type { AccountStub } from "../../foundation/session/rpc-session.ts";
import { addableGatekeepers, useGatekeeperVendors } from "../../foundation/vendors.ts";
import { addToast, Button, Dialog, Pill, Plug, RefreshCw, Select, Spinner } from "../../ui/index.ts";
import type { ObserverChoice, ObserverConfigRequest } from "./workspace-session.ts";

/**
 * Uses || so that empty names are skipped too, down to the account id.
 */
const labelOf = ({ id, accountDescription: description }: ConnectedAccount) =>
  description.uniqueName || description.displayName || `Account ${id}`;

/** Prompts for the accounts with which the person accesses the workspace's connected services. Shown before the workspace opens. */
export function VerifyAccessDialog({
  api,
  request: { needs, resolve },
  onCancel,
}: {
  api: AccountStub;
  request: ObserverConfigRequest;
  /**
   * Called by the cancel button and by the dialog's own closing. The dialog is rendered with
   * `open` fixed, so it disappears only when the parent stops rendering it.
   */
  onCancel: () => void;
}) {
  const { accounts, ready, failed } = useConnectedAccounts(api, { withForced: true });
  const vendors = useGatekeeperVendors(api);
  const addable = useQuery(addableGatekeepers, api);
  useEffect(() => {
    if (failed) addToast({ title: "Failed to load your connected accounts", variant: "error" });
  }, [failed]);
  // A failed query counts as finished. Otherwise one failure would leave the dialog at its loading
  // message for good, although the accounts may be enough to go on.
  const known = (vendors.value || vendors.failed) && (addable.value || addable.failed);
  // Both lists are merged by vendor id. If an id is in both, the entry from `addable` wins because
  // it comes later.
  const services = new Map([...(vendors.value ?? []), ...(addable.value ?? [])].map(({ id, description }) => [id, description]));

  // Maps gatekeeper ids to account ids and holds explicit choices only. Defaults are derived on
  // each render, so they follow changes in the account list.
  const [chosen, setChosen] = useState<ReadonlyMap<string, string>>(new Map());
  const cards = needs.map((need) => {
    const own = accounts.filter(({ vendorId }) => vendorId === need.vendorId);
    const find = (id?: string) => own.find((account) => account.id === id);
    // The order is the person's choice, then the account that failed last time, then the first
    // one. An id that is no longer in the list finds nothing and falls through. With accounts A
    // and B, a failure on B and no choice yet, B is preselected, so that its problem is visible.
    const account = find(chosen.get(need.gatekeeperId)) ?? find(need.failure?.accountId) ?? own[0];
    return { need, own, account };
  });
  // Needs without an account, or with an expired one, add no entry. With three needs and one
  // expired account there are two choices, and 2 < 3 keeps the confirm button disabled.
  const choices: ObserverChoice = cards.flatMap(({ need: { gatekeeperId }, account }) =>
    account?.credentialsValid ? [{ gatekeeperId, accountId: account.id }] : [],
  );
  // One failed need is enough to switch the whole dialog to the wording for a repeated check,
  // which takes precedence over the `toBuild` description.
  const again = needs.some(({ failure }) => failure);
  const toBuild = needs.some((need) => need.toBuild);
  // Called once here and shared by the cards, so there is one waiting state for the whole dialog.
  const opening = useVendorPages(api, accounts, services);
  return (
    <Dialog
      open
      onOpenChange={onCancel}
      closesOutside={false}
      interrupts
      scrolls
      title={again ? "Verify your access again" : "Verify your access"}
      description={
        again
          ? "We couldn’t confirm your access to everything this workspace has read. Re-authenticate the account below, or choose a different one, then try again."
          : toBuild
            ? "A chat here has read connected data. To go on building, confirm that your own accounts can access it, too."
            : "Before opening this workspace, confirm that your own accounts can access the connected data it uses."
      }
      footer={
        <>
          <Button onClick={onCancel}>{toBuild ? "Only use the apps" : "Cancel"}</Button>
          <Button variant="primary" disabled={!ready || !known || choices.length < needs.length} onClick={() => resolve(choices)}>
            {again ? "Verify again" : "Verify and open"}
          </Button>
        </>
      }
    >
      {ready && known ? (
        <ul className="grid grid-cols-1 gap-3">
          {cards.map(({ need, own, account }) => (
            <NeedCard
              key={need.gatekeeperId}
              need={need}
              accounts={own}
              account={account}
              service={own[0]?.vendorDescription ?? services.get(need.vendorId)}
              opening={opening}
              onChoose={(id) => setChosen((before) => new Map(before).set(need.gatekeeperId, id))}
            />
          ))}
        </ul>
      ) : (
        <p role="status" className="flex items-center gap-2 text-ink-soft">
          <Spinner />
          Loading your accounts…
        </p>
      )}
    </Dialog>
  );
}

type Opening = ReturnType<typeof useVendorPages>;

function NeedCard({
  need: { vendorId, resourceTitle, resourceUrl, failure },
  accounts,
  account,
  service,
  opening,
  onChoose,
}: {
  need: ObserverNeed;
  /** The person's accounts for this service. */
  accounts: readonly ConnectedAccount[];
  /**
   * Undefined only if the person has no account for this service. The card then shows no account
   * row, just a Connect button if the service is known.
   */
  account: ConnectedAccount | undefined;
  service: VendorDescription | undefined;
  opening: Opening;
  onChoose: (accountId: string) => void;
}) {
  const name = service?.displayName || vendorId || "service";
  // The account that the server refused, if the person still has it. It isn't marked as ready even
  // when its credentials are valid, and it keeps the button to re-authenticate.
  const failed = accounts.find(({ id }) => id === failure?.accountId);
  // Waiting is tracked by vendor, so two cards for the same service are both disabled while one
  // page is open.
  const connecting = opening.isConnecting(vendorId);
  // Used in two places: as the primary action when there is no account, and as a quiet one beside
  // an existing account. The second is left out for services that provision their account
  // automatically.
  const connect = (label: string, primary: boolean) => (
    <Button
      size="small"
      variant={primary ? "primary" : "quiet"}
      disabled={connecting}
      onClick={() => void opening.connect(vendorId)}
    >
      {connecting ? "Waiting for connection…" : label}
    </Button>
  );
  return (
    <li className="ui-card grid min-w-0 grid-cols-1 gap-3 p-4">
      <div className="flex items-center gap-3">
        <VendorLogoTile url={service?.logo?.url} color={service?.color} sign={<Plug />} size={32} />
        <span className="min-w-0 flex-1">
          <span className="block truncate font-medium">{resourceTitle}</span>
          {resourceUrl && (
            <span className="block truncate font-mono text-small text-ink-soft">{resourceUrl.replace(/^https?:\/\//, "")}</span>
          )}
        </span>
        {!accounts.length && service && connect("Connect", true)}
      </div>
      {failure && failed && (
        <p className="text-small text-warn">
          {labelOf(failed)} — {failure.reason}
        </p>
      )}
      {account && (
        <div className="flex flex-wrap items-center gap-2">
          {accounts.length === 1 ? (
            <>
              <span className="min-w-0 truncate">
                Using your account <strong className="font-medium">{labelOf(account)}</strong>
              </span>
              {account.credentialsValid && account !== failed && <Pill tone="good">Ready</Pill>}
            </>
          ) : (
            <Select
              aria-label={`Choose a ${name} account`}
              placeholder={`Choose a ${name} account…`}
              value={account.id}
              options={accounts.map((each) => ({
                value: each.id,
                label: `${labelOf(each)}${each.credentialsValid ? "" : " (expired)"}`,
              }))}
              onChange={onChoose}
            />
          )}
          {(!account.credentialsValid || account === failed) && (
            <Button
              size="small"
              className="text-warn"
              busy={opening.isRenewing(account)}
              onClick={() => void opening.renew(account)}
            >
              <RefreshCw />
              {opening.isRenewing(account)
                ? "Re-authenticating…"
                : account.credentialsValid
                  ? "Click to re-authenticate this account"
                  : "This account has expired — click to re-authenticate"}
            </Button>
          )}
          {!service?.autoProvisionsAccount && connect("Connect a different account", false)}
        </div>
      )}
    </li>
  );
}

/**
 * Tracks sign-in pages of services that are open in other windows. A page counts as open until an account was added or renewed, or until
 * this window gets the focus again, because the person may have closed the page.
 */
function useVendorPages(
  api: AccountStub,
  accounts: readonly ConnectedAccount[],
  services: ReadonlyMap<string, VendorDescription>,
) {
  // `for` holds a vendor id while connecting and an account id while renewing. `before` is the
  // account list at the start, and its objects are compared by identity. There is a single slot,
  // so opening another page replaces the previous wait.
  const [waiting, setWaiting] = useState<{ for: string; before: readonly ConnectedAccount[] } | null>(null);
  useEffect(() => {
    const back = () => setWaiting(null);
    window.addEventListener("focus", back);
    return () => window.removeEventListener("focus", back);
  }, []);
  // A renewed account is a new object.
  const isWaiting = (id: string, comes: (account: ConnectedAccount) => boolean) =>
    waiting?.for === id &&
    !accounts.some((account) => comes(account) && account.credentialsValid && !waiting.before.includes(account));
  // Shared by connecting and renewing. They differ in the id waited for, the call that supplies
  // the page's URL and the failure texts.
  async function open(id: string, page: () => PromiseLike<{ url: string }>, failure: { title: string; log: string }) {
    // Set before the page is requested, so that the button reacts at once and an account that
    // arrives in the meantime counts as new.
    setWaiting({ for: id, before: accounts });
    // Without a page there is nothing to wait for, so the button is released right away.
    if ((await openVendorPage(page, failure)) !== "opened") setWaiting(null);
  }
  return {
    // Any new valid account of the vendor ends the wait. If `before` was [A] and the list becomes
    // [A, B], B is not in `before`, so this returns false even before the window gets the focus.
    isConnecting: (vendor: string) => isWaiting(vendor, ({ vendorId }) => vendorId === vendor),
    // Looks for the same account id in a new object with valid credentials. A new object whose
    // credentials are still expired doesn't end the wait.
    isRenewing: (account: ConnectedAccount) => isWaiting(account.id, ({ id }) => id === account.id),
    async connect(vendorId: string) {
      const failure = { title: "Failed to start connection flow", log: "Failed to initiate connection:" };
      // Services that provision their own account need no sign-in page. A service missing from the
      // map takes the path with a page.
      if (!services.get(vendorId)?.autoProvisionsAccount) return open(vendorId, () => api.connectAccount(vendorId), failure);
      try {
        await api.provisionAmbientAccount(vendorId);
      } catch (error) {
        // Handled here because the buttons discard the returned promise, so a rejection would
        // otherwise go unhandled.
        console.error(failure.log, error);
        addToast({ title: failure.title, variant: "error" });
      }
    },
    renew: ({ id }: ConnectedAccount) =>
      open(id, () => api.reconnectAccount(id), {
        title: "Failed to start re-authentication flow",
        log: "Failed to initiate reconnection:",
      }),
  };
}
