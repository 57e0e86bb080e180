import type { RpcStub } from "capnweb";
import { useEffect, useState } from "react";
import type { AdminApi } from "../../../../server-api/index.ts";
import { holdOpened } from "../subscriptions.ts";
import type { AccountStub } from "./rpc-session.ts";

export type AdminStub = RpcStub<AdminApi>;

/**
 * The administration object of the present session: undefined until it is there, null for people who have none. A reconnect
 * brings another one; until then the last one stays, and with it what the page shows.
 */
export function useAdminApi(api: AccountStub | null) {
  // In a record, since a stub is callable and React would call it.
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
