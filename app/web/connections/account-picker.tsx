/*
 * Shows one row per account and a last row that connects another. The component keeps no selection
 * of its own: the parent passes the accounts, the selected id and the sign-in that is opening, and
 * learns of clicks through the callbacks. Each account is in one of three states, expired, lacking
 * a permission or usable, which sets its text, its color and the button at its end.
 */
import { Button, Check, Plus, Spinner, User, useImageSource } from "../ui/index.ts";
import type { ConnectedAccount } from "./connected-accounts.ts";
import { VendorLogoTile } from "./logo-tile.tsx";

/** This service has no accounts to sign in to: it only receives e-mails. */
const MAILBOX = { vendorId: "email", resource: "Email Mailbox" };

/** Selects the account that a connection uses. Also connects new accounts, renews expired sign-ins, and requests missing permissions. */
export function AccountPicker({
  accounts,
  selectedAccountId: selectedId,
  vendorId,
  vendorName,
  resourceTitle,
  missing,
  opening,
  onSelect,
  onConnect,
  onReconnect,
  onGrantAccess: onGrant,
}: {
  accounts: readonly ConnectedAccount[];
  /**
   * Null if no account is chosen. Then no row is highlighted.
   */
  selectedAccountId: string | null;
  vendorId: string;
  vendorName: string;
  /**
   * May be empty. The introduction then says "connection" instead.
   */
  resourceTitle: string;
  /** Returns whether the account lacks the permission for the resource. */
  missing: (account: ConnectedAccount) => boolean;
  /** Id of the account or service whose sign-in page is opening. */
  opening: string | null;
  onSelect: (accountId: string) => void;
  onConnect: () => void;
  onReconnect: (accountId: string) => void;
  onGrantAccess: (accountId: string) => void;
}) {
  // Both values must match. Another resource of the same service gets the usual texts and can
  // connect further accounts.
  const mailbox = vendorId === MAILBOX.vendorId && resourceTitle === MAILBOX.resource;
  const connect = mailbox
    ? "Enable Email mailboxes"
    : accounts.length
      ? `Use another ${vendorName} account`
      : `Connect ${vendorName}`;
  // `opening` is compared with account ids in the rows and with `vendorId` in the last row, so
  // only the button whose page is opening is disabled. For the mailbox, the last row disappears
  // once there is an account.
  return (
    <section aria-label="Account">
      <h3 className="font-medium">Account</h3>
      <p className="pb-2 text-small text-ink-soft">
        {mailbox
          ? "Enable the Email receiver account, then choose the mailbox name below."
          : `Pick which ${vendorName} identity this ${resourceTitle || "connection"} should use.`}
      </p>
      <div className="ui-card divide-y divide-line overflow-hidden">
        {accounts.map((account) => {
          const { id, credentialsValid } = account;
          const chosen = id === selectedId;
          // Expired credentials come first: `missing` isn't asked about such an account, and its
          // row offers "Reconnect" rather than "Grant access".
          const needsGrant = credentialsValid && missing(account);
          const state = !credentialsValid
            ? "Expired credentials"
            : needsGrant
              ? "Additional permission needed"
              : `Connected ${vendorName} account`;
          // The selecting button is stretched over the whole row, because HTML doesn't allow a
          // button inside a button. The action button is `relative` and comes later, so it lies on
          // top and receives its own clicks. An account that lacks a permission can still be
          // selected, an expired one can't.
          return (
            <div key={id} className={`relative flex min-h-13 items-center gap-3 px-4 ${chosen ? "bg-tint" : ""}`}>
              <button
                type="button"
                aria-label={`Use ${nameOf(account)}`}
                aria-pressed={chosen}
                disabled={!credentialsValid}
                className="absolute inset-0 focus-visible:-outline-offset-2"
                onClick={() => onSelect(id)}
              />
              <ConnectionAvatar account={account} />
              <span className="min-w-0 flex-1">
                <span className="block truncate font-medium">{nameOf(account)}</span>
                <span
                  className={`block text-small ${!credentialsValid ? "text-bad" : needsGrant ? "text-warn" : "text-ink-soft"}`}
                >
                  {state}
                </span>
              </span>
              {!credentialsValid || needsGrant ? (
                <Button
                  size="small"
                  className="relative"
                  disabled={opening === id}
                  onClick={() => (credentialsValid ? onGrant(id) : onReconnect(id))}
                >
                  {opening === id ? "Opening..." : credentialsValid ? "Grant access" : "Reconnect"}
                </Button>
              ) : (
                chosen && <Check />
              )}
            </div>
          );
        })}
        {!(mailbox && accounts.length > 0) && (
          <button
            type="button"
            className="flex min-h-11 w-full items-center gap-3 px-4 text-left font-medium hover:bg-tint focus-visible:-outline-offset-2 disabled:opacity-60"
            disabled={opening === vendorId}
            onClick={onConnect}
          >
            <span className="grid size-8 place-content-center text-ink-soft">
              {opening === vendorId ? <Spinner /> : <Plus />}
            </span>
            {connect}
          </button>
        )}
      </div>
    </section>
  );
}

/**
 * Uses `||` so that empty names are skipped too: an empty `uniqueName` with the `displayName`
 * "Work" gives "Work".
 */
const nameOf = ({ accountDescription: { uniqueName, displayName } }: ConnectedAccount) =>
  uniqueName || displayName || "Connected account";

/**
 * Shows the account's picture, or the logo of its service if `useImageSource` returns nothing. It
 * is a separate component because it calls a hook, which mustn't run inside a loop over a changing
 * number of accounts.
 */
function ConnectionAvatar({
  account: { accountDescription: description, vendorDescription: vendor },
}: {
  account: ConnectedAccount;
}) {
  const avatar = useImageSource(description.avatar?.url);
  if (avatar) return <img {...avatar} alt="" className="size-8 flex-none rounded-full object-cover" />;
  return <VendorLogoTile url={vendor.logo?.url} color={vendor.color} sign={<User />} size={32} />;
}
