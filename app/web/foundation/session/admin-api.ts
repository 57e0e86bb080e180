import type { RpcStub } from "capnweb";
import { useEffect, useState } from "react";
import type { AdminApi } from "../../../../server-api/index.ts";
import { holdOpened } from "../subscriptions.ts";
import type { AccountStub } from "./rpc-session.ts";

export type AdminStub = RpcStub<AdminApi>;

/**
 * Returns the administration stub: undefined while loading, null if the person isn't an administrator. During a reconnect, the previous
 * stub and the page's content stay.
 */
export function useAdminApi(api: AccountStub | null) {
  // Wrapped in an object: a stub is callable, and React calls functions that are passed to a state setter.
  const [opened, setOpened] = useState<{ admin?: AdminStub | null; failed: boolean }>({ failed: false });
  useEffect(() => {
    if (!api) return;
    return holdOpened(
      api.getAdminApi() as PromiseLike<AdminStub | null>,
      (admin) => setOpened({ admin, failed: false }),
      (error) => {
        console.error("Failed to open the administration:", error);
        setOpened((before) => ({ ...before, failed: true }));
      },
    );
  }, [api]);
  return opened;
}
