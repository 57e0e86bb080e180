/*
 * Provides the account picker and the service's page as one form, together with `isReady` and
 * `collect` for the dialog's button. The account and the type's URL pattern decide which page
 * `usePickerPage` opens, and the page is only requested if the account has the needed grants. The
 * page reports through `selected` that something is picked, and `collect` then asks it for the URL
 * and checks that against the pattern.
 */
import { useEffect, useRef, useState } from "react";
import { errorMessageOr } from "../foundation/errors.ts";
import type { AccountStub } from "../foundation/session/rpc-session.ts";
import { holdOpened } from "../foundation/subscriptions.ts";
import { addToast } from "../ui/index.ts";
import { AccountPicker } from "./account-picker.tsx";
import type { ConfiguratorFrame } from "./configurator-session.ts";
import type { ConnectedAccount } from "./connected-accounts.ts";
import { accountsFor, isAddressOf, type ResourceType, type Wanted } from "./connection-types.ts";
import { ConfiguratorNote, type PickedResource, SandboxedResourceConfigurator } from "./resource-configurator.tsx";
import { missingGrants, urlPatternAccepts } from "./resource-patterns.ts";
import { openVendorPage } from "./vendor-pages.ts";

/** Form for a resource connection: selects the account, and the resource on the service's own page. */
export function useResourceForm(
  api: AccountStub,
  type: ResourceType | null,
  accounts: readonly ConnectedAccount[],
  wanted: (Wanted & { accountId?: string }) | undefined,
) {
  const fitting = type ? accountsFor(type, accounts) : [];
  // Accounts with invalid credentials stay in `fitting`, so the picker can list them, but they
  // can't be the selected account.
  const working = fitting.filter(({ credentialsValid }) => credentialsValid);
  const [chosen, setChosen] = useState(wanted?.accountId);
  // Falls back to the first working account if the chosen one is absent or no longer valid. If A
  // was chosen but has expired and B works, B is used.
  const account = working.find(({ id }) => id === chosen) ?? working[0];
  const missing = (of: ConnectedAccount) => (type ? missingGrants(of.accountDescription, type.resource) : []);
  // An account with missing grants remains selected, but no page is opened for it and the form
  // isn't ready.
  const reaches = account !== undefined && missing(account).length === 0;
  const urlPattern = type?.resource.urlPattern ?? "";
  // Raising this number after a page has closed makes `usePickerPage` open a new one for the same
  // account and pattern.
  const [attempt, setAttempt] = useState(0);
  const picker = usePickerPage(api, reaches ? account.id : null, urlPattern, attempt);
  const [selected, setSelected] = useState(false);
  const picked = useRef<PickedResource>(null);
  // A selection belongs to one page. Without the reset, the button could stay enabled for a new
  // page on which nothing is selected yet.
  useEffect(() => setSelected(false), [picker.page]);

  // Key of the visit in progress: the service's id when connecting a new account, or the account's
  // id when reconnecting or granting access.
  const [opening, setOpening] = useState<string | null>(null);
  // Shared by the three account actions. The success toast appears only if the page was opened,
  // and the key is cleared after either outcome.
  async function visit(
    key: string,
    page: () => PromiseLike<{ url: string }>,
    done: string,
    failure: { title: string; log: string },
  ) {
    setOpening(key);
    if ((await openVendorPage(page, failure)) === "opened") addToast({ title: done, variant: "success" });
    setOpening(null);
  }

  // A wanted URL that doesn't fit this type's pattern is dropped, so the page starts without a
  // selection.
  const initialUrl = wanted?.resourceUrl && isAddressOf(urlPattern, wanted.resourceUrl) ? wanted.resourceUrl : undefined;
  return {
    isReady: reaches && picker.page !== null && selected,
    // Repeats the readiness checks, since the page may be gone by the time it is asked. The ref is
    // empty whenever the configurator isn't mounted.
    async collect() {
      if (!type || !account || !picker.page || !picked.current) throw new Error("Configurator is not ready.");
      const url = await picked.current.collect();
      // An empty answer gets its own message instead of failing the pattern check below.
      if (!url) throw new Error("Configurator did not provide a resource URL.");
      // Security check: the page belongs to the service and could return the URL of another kind of resource.
      if (!urlPatternAccepts(urlPattern, String(url))) throw new Error(`What was picked is not a ${type.title}. Choose again.`);
      // Returns the account along with the URL, since the dialog needs both to create the
      // connection.
      return { accountId: account.id, url: String(url) };
    },
    form: type && (
      <>
        <AccountPicker
          accounts={fitting}
          selectedAccountId={account?.id ?? null}
          vendorId={type.service.id}
          vendorName={type.vendor}
          resourceTitle={type.title}
          missing={(of) => missing(of).length > 0}
          opening={opening}
          onSelect={setChosen}
          onConnect={() => {
            // Only grantable resources ask for access to the pattern when connecting. For others
            // the service is connected without patterns.
            const patterns = type.resource.grantable ? [urlPattern] : undefined;
            void visit(
              type.service.id,
              () => api.connectAccount(type.service.id, patterns),
              "Complete the account connection in the new tab.",
              { title: "Failed to start connection flow", log: "Failed to initiate connection:" },
            );
          }}
          onReconnect={(id) =>
            void visit(id, () => api.reconnectAccount(id), "Complete the account reconnect in the new tab.", {
              title: "Failed to start reconnect flow",
              log: "Failed to initiate reconnect:",
            })
          }
          onGrantAccess={(id) =>
            void visit(id, () => api.ensureAccountResources(id, [urlPattern]), "Grant the additional access in the new tab.", {
              title: "Failed to request additional access",
              log: "Failed to request additional access:",
            })
          }
        />
        {!account ? (
          <ConfiguratorNote>Choose an account before selecting a resource.</ConfiguratorNote>
        ) : !reaches ? null : picker.error ? (
          <ConfiguratorNote role="alert">{picker.error}</ConfiguratorNote>
        ) : picker.page ? (
          <SandboxedResourceConfigurator
            key={picker.number}
            ref={picked}
            page={picker.page}
            initialResourceUrl={initialUrl}
            urlPattern={urlPattern}
            onSelectionReadyChange={setSelected}
            onRestart={() => setAttempt(attempt + 1)}
          />
        ) : (
          <ConfiguratorNote role="status">Loading configurator...</ConfiguratorNote>
        )}
      </>
    ),
  };
}

/**
 * `page` and `error` are never both set. Both are null while loading or when there is nothing to
 * open.
 */
type PickerPage = { page: ConfiguratorFrame | null; error: string | null; number: number };
/**
 * Counts over all forms, so each opened page gets a new number. As the configurator's key, it
 * forces a fresh mount and with it a new session.
 */
let pages = 0;

/** Opens the service's page for an account and resource type. The previous page is disposed of. */
function usePickerPage(api: AccountStub, accountId: string | null, urlPattern: string, attempt: number): PickerPage {
  const [shown, setShown] = useState<PickerPage>({ page: null, error: null, number: 0 });
  useEffect(() => {
    // Clears the old page at once, so the form doesn't offer the previous account's page while the
    // next one loads.
    setShown({ page: null, error: null, number: 0 });
    if (!accountId || !urlPattern) return;
    // The returned function becomes the effect's cleanup. It runs on unmount and before another
    // account, pattern or attempt opens its page.
    return holdOpened(
      api.startResourceConfigurator(accountId, urlPattern),
      (page) => setShown({ page, error: null, number: ++pages }),
      (error) => {
        console.error("Failed to start resource configurator:", error);
        setShown({ page: null, error: errorMessageOr(error, "Could not start configurator."), number: 0 });
      },
    );
  }, [api, accountId, urlPattern, attempt]);
  return shown;
}
