import { RpcTarget } from "capnweb";
import { useEffect, useState } from "react";
import type {
  AccountDescription,
  ConnectedAccountsListener,
  ConnectorResource,
  GatekeeperVendor,
  VendorDescription,
} from "../../../server-api/index.ts";
import type { AccountStub } from "../foundation/rpc-session.ts";
import { addToast } from "../ui/index.ts";
import type { ConnectedAccount } from "./connection-rows.ts";

type Known = { vendors: readonly GatekeeperVendor[]; accounts: readonly ConnectedAccount[] };
/** What was known last, so that a picker opened again shows it at once. */
const lastKnown = new WeakMap<AccountStub, Known>();

class Listener extends RpcTarget implements ConnectedAccountsListener {
  readonly #accounts: Map<string, ConnectedAccount>;
  readonly #change: (accounts: readonly ConnectedAccount[], ready: boolean) => void;
  #told = new Set<string>();

  constructor(known: readonly ConnectedAccount[], change: (accounts: readonly ConnectedAccount[], ready: boolean) => void) {
    super();
    this.#accounts = new Map(known.map((account) => [account.id, account]));
    this.#change = change;
  }
  #tell(ready = false) {
    this.#change([...this.#accounts.values()], ready);
  }
  add(
    id: string,
    description: AccountDescription,
    vendor: VendorDescription,
    _resources?: ConnectorResource[],
    credentialsValid = true,
  ) {
    this.#told.add(id);
    this.#accounts.set(id, { id, description, vendorName: vendor.displayName, credentialsValid });
    this.#tell();
  }
  remove(id: string) {
    this.#accounts.delete(id);
    this.#tell();
  }
  /** Whatever was known before and not told again is gone. */
  ready() {
    for (const id of this.#accounts.keys()) if (!this.#told.has(id)) this.#accounts.delete(id);
    this.#told = new Set();
    this.#tell(true);
  }
}

/** The services that can be connected and the person's accounts there, followed for as long as this is shown. */
export function useConnections(api: AccountStub): Known & { ready: boolean } {
  const [vendors, setVendors] = useState(lastKnown.get(api)?.vendors ?? null);
  const [accounts, setAccounts] = useState(lastKnown.get(api)?.accounts ?? null);

  useEffect(() => {
    let current = true;
    const known = lastKnown.get(api);
    let complete = known !== undefined;
    const listener = new Listener(known?.accounts ?? [], (list, ready) => {
      complete ||= ready;
      if (current && complete) setAccounts(list);
    });
    let release = () => {};
    api.subscribeConnectedAccounts(listener as never).then(
      (subscription) => {
        release = () => subscription[Symbol.dispose]();
        if (!current) release();
      },
      (error) => {
        if (!current) return;
        console.error("Failed to subscribe to connected accounts:", error);
        setAccounts((before) => before ?? []);
      },
    );
    api.listGatekeeperVendors().then(
      (list) => {
        if (!current) return;
        const away = list.filter(({ unavailable }) => unavailable).map(({ id }) => id);
        if (away.length) {
          addToast({ title: `Some services are temporarily unavailable: ${away.join(", ")}`, variant: "warning" });
        }
        setVendors(list.filter(({ unavailable }) => !unavailable));
      },
      (error) => {
        if (!current) return;
        console.error("Failed to load vendors:", error);
        addToast({ title: "Failed to load available services", variant: "error" });
        setVendors((before) => before ?? []);
      },
    );
    return () => {
      current = false;
      release();
    };
  }, [api]);

  useEffect(() => {
    if (vendors && accounts) lastKnown.set(api, { vendors, accounts });
  }, [api, vendors, accounts]);
  return { vendors: vendors ?? [], accounts: accounts ?? [], ready: vendors !== null && accounts !== null };
}
