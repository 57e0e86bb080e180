/*
 * Makes a person with several Cloudflare accounts pick the one that pays for usage beyond the free
 * tier. The outer component decides from the shared token usage whether to ask, and the inner one
 * loads the accounts and sends the choice. A successful choice is written into that same usage
 * cache, which closes the dialog. Dismissing only hides it until the window regains focus.
 */
import { useCallback, useState } from "react";
import { errorMessageOr } from "../foundation/errors.ts";
import { defineQuery, useQuery } from "../foundation/query-cache.ts";
import type { AccountStub } from "../foundation/session/rpc-session.ts";
import { useAuthenticatedApi } from "../foundation/session/session-context.tsx";
import { useRefetchOnFocus } from "../foundation/use-refetch-on-focus.ts";
import { addToast, Button, Dialog, RadioGroup, Spinner, TriangleAlert } from "../ui/index.ts";
import { tokenUsage } from "./billing-data.ts";

const cloudflareAccounts = defineQuery((api: AccountStub) => api.listCloudflareAccounts(), {
  what: "the accounts that can pay",
  freshFor: 0,
});

/** Asks which account pays after the free tokens are used up. Shown over any page when the server requests it. */
export function BillingAccountDialog() {
  const { authenticatedApi: api } = useAuthenticatedApi();
  const { value: usage, reload } = useQuery(tokenUsage, api);
  const [dismissed, setDismissed] = useState(false);
  // On focus a dismissal is forgotten and the usage read again, so the question returns if it is
  // still open, and disappears if it was answered elsewhere.
  useRefetchOnFocus(
    useCallback(() => {
      setDismissed(false);
      reload();
    }, [reload]),
  );
  // Both comparisons with `true` keep the dialog hidden while usage is loading or a field is
  // missing.
  const isNeeded = usage?.connected === true && usage.needsAccountSelection === true;
  return isNeeded && !dismissed && <ChooseAccount api={api} onDismiss={() => setDismissed(true)} />;
}

function ChooseAccount({ api, onDismiss }: { api: AccountStub; onDismiss: () => void }) {
  const { value, loading, failed, reload } = useQuery(cloudflareAccounts, api);
  // A failed load is treated as an empty list, so the dialog offers "Try again" and "Dismiss".
  // Left undefined, it would show the spinner instead.
  const accounts = failed ? [] : value;
  /** No default: a hasty click would charge the wrong account. */
  const [chosen, choose] = useState<string | null>(null);
  const [busy, setBusy] = useState(false);
  const [refused, setRefused] = useState(false);

  async function select() {
    if (!chosen) return;
    setBusy(true);
    try {
      await api.selectCloudflareAccount(chosen);
      addToast({ title: "Account selected", variant: "success" });
      // Clears the flag in the cache without waiting for another request. The parent then stops
      // rendering this component, which is why `busy` is not reset on success.
      tokenUsage.update([], (usage) => ({ ...usage, needsAccountSelection: false }));
    } catch (error) {
      addToast({ title: errorMessageOr(error, "Failed to select account"), variant: "error" });
      setBusy(false);
      // Brings up the Dismiss button, since the dialog cannot otherwise be closed and a person
      // whose accounts are refused would be stuck in it. It stays set during later attempts.
      setRefused(true);
    }
  }
  // False while `accounts` is undefined, so loading is not mistaken for an empty list.
  const isEmpty = accounts?.length === 0;
  return (
    <Dialog
      open
      role="alertdialog"
      dismissable={false}
      interrupts
      onOpenChange={() => {}}
      size="small"
      icon={<TriangleAlert className="text-warn" />}
      title="Choose a billing account"
      description="Your connection has access to multiple accounts. Select the one whose credits should be used for usage beyond the free tier."
      footer={
        <>
          {(isEmpty || refused) && (
            <Button disabled={busy} onClick={onDismiss}>
              Dismiss
            </Button>
          )}
          {isEmpty ? (
            <Button variant="primary" busy={loading} onClick={reload}>
              Try again
            </Button>
          ) : (
            <Button variant="primary" busy={busy} disabled={!chosen} onClick={select}>
              Continue
            </Button>
          )}
        </>
      }
    >
      {!accounts ? (
        <Spinner label="Loading accounts" />
      ) : isEmpty ? (
        <p>No accounts available on this connection.</p>
      ) : (
        <RadioGroup
          label="Billing account"
          value={chosen}
          disabled={busy}
          options={accounts.map(({ accountId, accountName }) => ({ value: accountId, label: accountName }))}
          onChange={choose}
        />
      )}
    </Dialog>
  );
}
