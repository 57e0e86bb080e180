import { RpcStub, RpcTarget } from "capnweb";
import { useState } from "react";
import type {
  AccountDescription,
  ConnectedAccountsListener,
  ConnectorResource,
  VendorDescription,
} from "../../../server-api/index.ts";
import type { AccountStub } from "../foundation/session/rpc-session.ts";
import { useSubscription } from "../foundation/subscriptions.ts";

/** Account of the person at an external service. */
export type ConnectedAccount = {
  id: string;
  accountDescription: AccountDescription;
  /** Empty if the server doesn't return it. */
  vendorId: string;
  vendorDescription: VendorDescription;
  resources: readonly ConnectorResource[];
  credentialsValid: boolean;
};

/**
 * RPC target for account events. Keeps the order in which the accounts first arrived. Reports nothing until the initial list is complete.
 */
class Listener extends RpcTarget implements ConnectedAccountsListener {
  readonly #accounts = new Map<string, ConnectedAccount>();
  readonly #change: (accounts: readonly ConnectedAccount[]) => void;
  #whole = false;

  constructor(change: (accounts: readonly ConnectedAccount[]) => void) {
    super();
    this.#change = change;
  }
  #tell() {
    if (this.#whole) this.#change([...this.#accounts.values()]);
  }
  add(
    id: string,
    description: AccountDescription,
    vendor: VendorDescription,
    resources: ConnectorResource[] = [],
    credentialsValid = true,
    vendorId = "",
  ) {
    this.#accounts.set(id, {
      id,
      accountDescription: description,
      vendorId,
      vendorDescription: vendor,
      resources,
      credentialsValid,
    });
    this.#tell();
  }
  remove(id: string) {
    this.#accounts.delete(id);
    this.#tell();
  }
  ready() {
    this.#whole = true;
    this.#tell();
  }
}

type Known = {
  accounts: readonly ConnectedAccount[];
  /** The initial list is complete. */
  ready: boolean;
  failed: boolean;
};
/** Cache of the last list, shown immediately when a page opens again. */
const lastKnown = new WeakMap<AccountStub, readonly ConnectedAccount[]>();

/**
 * Subscribes to the person's accounts at external services. `withForced` includes accounts that the server creates automatically for every
 * person.
 */
export function useConnectedAccounts(api: AccountStub, { withForced = false } = {}): Known {
  const [known, setKnown] = useState<Omit<Known, "failed">>(() => {
    const accounts = lastKnown.get(api);
    return { accounts: accounts ?? [], ready: accounts !== undefined };
  });
  const { failed } = useSubscription(
    api,
    (source) => {
      let current = true;
      const target = new Listener((accounts) => {
        if (!current) return;
        lastKnown.set(source, accounts);
        setKnown({ accounts, ready: true });
      });
      const listener = new RpcStub(target);
      const options = withForced ? [{ includeForcedAutoProvisionedAccounts: true }] : [];
      const stop = () => {
        current = false;
      };
      return { listener, subscription: source.subscribeConnectedAccounts(listener as never, ...options), stop };
    },
    "connected accounts",
  );
  return { ...known, failed };
}

/** Returns the account's name for places that already show the service. */
export const accountLabel = ({ displayName, uniqueName }: AccountDescription) => displayName || uniqueName || "Connected";
