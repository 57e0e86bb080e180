/*
 * Supplies the connectors page with its data and with the operations on accounts. One hook merges
 * the account and vendor queries into a single result. The other wraps the account calls of the
 * API and records which dialog is open and what is in progress, so that the controls can show it.
 * Provisioning or disconnecting an account also updates the cached list of addable gatekeepers and
 * invalidates the gatekeeper apps, since both calls complete here and not on a vendor page.
 */
import { useEffect, useMemo, useState } from "react";
import { useConnectedAccounts } from "../connections/connected-accounts.ts";
import { openVendorPage } from "../connections/vendor-pages.ts";
import { invalidateGatekeeperApps } from "../foundation/frames/gatekeeper-apps.ts";
import { useQuery } from "../foundation/query-cache.ts";
import type { AccountStub } from "../foundation/session/rpc-session.ts";
import { addableGatekeepers, useGatekeeperVendors } from "../foundation/vendors.ts";
import { addToast } from "../ui/index.ts";
import { type Connector, type DirectoryItem, directoryKey } from "./directory.ts";

/**
 * One shared array, so that a query without a value yields the same reference on every render. A
 * new `[]` each time would make the `connectors` memo recompute.
 */
const NONE: never[] = [];

/** Data of the connectors page, refreshed while it is open. */
export function useConnectors(api: AccountStub) {
  const { accounts, ready, failed } = useConnectedAccounts(api);
  const { value, failed: vendorsFailed } = useGatekeeperVendors(api);
  const addable = useQuery(addableGatekeepers, api).value ?? NONE;
  const vendors = useMemo(() => (value ?? NONE).filter(({ unavailable }) => !unavailable), [value]);
  // Number of vendors marked as unavailable: with five vendors of which two are unavailable, 5 - 3
  // = 2. It is 0 while the list is still loading.
  const away = (value?.length ?? 0) - vendors.length;
  // Depends on the count alone, so a refresh that finds the same number unavailable shows no
  // second toast. A change from 2 to 1 does show one.
  useEffect(() => {
    if (!away) return;
    const who = away === 1 ? "One connector" : `${away} connectors`;
    addToast({ title: `${who} can’t be reached right now. Try again in a few minutes.`, variant: "warning" });
  }, [away]);
  const connectors = useMemo<Connector[]>(() => [...vendors, ...addable], [vendors, addable]);
  return {
    accounts,
    vendors,
    connectors,
    /** Vendors and accounts have loaded. */
    complete: ready && value !== undefined,
    failed: failed || vendorsFailed,
  };
}

/** The open dialog: a service to connect, or an account to manage. */
export type Target = { kind: "connect"; connectorId: string } | { kind: "manage"; accountId: string };

export type ConnectorControls = ReturnType<typeof useConnectorControls>;

/** Connects, reconnects and disconnects accounts, and holds what is in progress. */
export function useConnectorControls(api: AccountStub) {
  const [target, setTarget] = useState<Target | null>(null);
  const [busy, setBusy] = useState<"connecting" | "disconnecting" | null>(null);
  const [reconnecting, setReconnecting] = useState<string | null>(null);
  const [directory, setDirectory] = useState<string | null>(null);
  const [widening, setWidening] = useState<readonly string[]>([]);
  const close = () => {
    setTarget(null);
    setWidening([]);
  };
  const notStarted = { title: "Failed to start connection", log: "Failed to connect account:" };

  return {
    target,
    open: setTarget,
    // Does nothing while an account is being connected or disconnected, so the dialog stays until
    // the call has settled. The operations below use the inner `close` instead, because `busy` is
    // still set when they finish.
    close: () => !busy && close(),
    busy,
    reconnecting,
    directory,
    widening,

    async connect({ id, description }: Connector, patterns?: string[]) {
      setBusy("connecting");
      try {
        if (!description.autoProvisionsAccount) {
          const answer = await openVendorPage(() => api.connectAccount(id, patterns), notStarted);
          // Any other answer leaves the dialog open. The early return still passes through
          // `finally`, which clears `busy`.
          if (answer === "opened" || answer === "noop") close();
          return;
        }
        await api.provisionAmbientAccount(id);
        addableGatekeepers.update([], (list) => list.filter((connector) => connector.id !== id));
        invalidateGatekeeperApps(api);
        close();
      } catch (error) {
        console.error(notStarted.log, error);
        addToast({ title: notStarted.title, variant: "error" });
      } finally {
        setBusy(null);
      }
    },
    async connectItem(item: DirectoryItem) {
      const key = directoryKey(item);
      setDirectory(key);
      await openVendorPage(() => api.connectAccount(item.vendorId, [item.resource.urlPattern]), {
        title: notStarted.title,
        log: "Failed to connect directory entry:",
      });
      // Clears the mark only if it still belongs to this entry. If entry B was started while A was
      // waiting, the end of A leaves B marked.
      setDirectory((now) => (now === key ? null : now));
    },
    async reconnect(accountId: string) {
      setReconnecting(accountId);
      await openVendorPage(() => api.reconnectAccount(accountId), {
        title: "Failed to reconnect account",
        log: "Failed to reconnect account:",
      });
      setReconnecting((now) => (now === accountId ? null : now));
    },
    async widen(accountId: string, patterns: string[]) {
      // The set avoids duplicates: `["a"]` widened by `["a", "b"]` becomes `["a", "b"]`.
      setWidening((now) => [...new Set([...now, ...patterns])]);
      await openVendorPage(() => api.ensureAccountResources(accountId, patterns), {
        title: "Failed to request additional access",
        log: "Failed to expand account access:",
      });
      // Removes the patterns of this call and keeps the rest, so a second request for different
      // patterns stays marked.
      setWidening((now) => now.filter((pattern) => !patterns.includes(pattern)));
    },
    async disconnect(accountId: string) {
      setBusy("disconnecting");
      try {
        await api.disconnectAccount(accountId);
        // The reload isn't awaited, so the dialog closes as soon as the disconnection itself has
        // succeeded.
        void addableGatekeepers.load(api, []);
        invalidateGatekeeperApps(api);
        close();
      } catch (error) {
        console.error("Failed to disconnect account:", error);
        addToast({ title: "Failed to disconnect account", variant: "error" });
      } finally {
        setBusy(null);
      }
    },
  };
}
