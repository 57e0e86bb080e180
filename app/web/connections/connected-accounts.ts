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

/** One of the person's accounts at an outside service. */
export type ConnectedAccount = {
  id: string;
  description: AccountDescription;
  /** Empty when the server names none. */
  vendorId: string;
  vendor: VendorDescription;
  resources: readonly ConnectorResource[];
  credentialsValid: boolean;
};

/** Hears of every account, in the order in which they first came. Nothing is told on before the list is whole. */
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
    this.#accounts.set(id, { id, description, vendorId, vendor, resources, credentialsValid });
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
  /** Whether the list was whole once. */
  ready: boolean;
  failed: boolean;
};
/** What was known last, so that a page opened again shows it at once. */
const lastKnown = new WeakMap<AccountStub, readonly ConnectedAccount[]>();

/**
 * The person's accounts at outside services, followed for as long as this is shown. `withForced` brings those too that the server
 * makes by itself for everybody.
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

/** How an account is called where its service is named already. */
export const accountLabel = ({ displayName, uniqueName }: AccountDescription) => displayName || uniqueName || "Connected";
