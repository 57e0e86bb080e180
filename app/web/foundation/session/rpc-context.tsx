import { createContext, useContext, useEffect } from "react";
import type { Connection, RootStub } from "./rpc-session.ts";

export const RpcContext = createContext<Connection | null>(null);

function useRpc(): Connection {
  const connection = useContext(RpcContext);
  if (!connection) throw new Error("useRpcStub must be used within RpcContext.Provider");
  return connection;
}

/** Returns the root stub of the current session. A reconnect replaces it, and all stubs obtained from the old one become invalid. */
export const useRpcStub = (): RootStub => useRpc().stub;
export const useConnectionLost = (): boolean => useRpc().connectionLost;

/**
 * Notice while the connection is lost. Appears after 300 ms, so that short interruptions don't show it. Clicks pass through to the page.
 */
export function ConnectionLostPill() {
  useEffect(() => {
    // In a small window, the page then leaves room for the notice.
    const { dataset } = document.documentElement;
    dataset.connectionLost = "";
    return () => void delete dataset.connectionLost;
  }, []);
  return (
    <div className="pointer-events-none fixed inset-x-0 top-3 z-1400 flex justify-center px-4">
      <p
        role="status"
        className="flex animate-[ui-late_0s_300ms_backwards] items-center gap-2.5 rounded-pill border border-line bg-raised px-3.5 py-1.5 text-small text-ink-soft shadow-float"
      >
        <span className="size-1.5 flex-none animate-pulse rounded-full bg-warn" aria-hidden="true" />
        Connection lost — reconnecting… You can keep reading; messages you send will go once it’s back.
      </p>
    </div>
  );
}
