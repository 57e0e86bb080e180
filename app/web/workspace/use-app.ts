import type { RpcStub } from "capnweb";
import { useEffect, useMemo } from "react";
import type { Brimlo } from "../../../server-api/index.ts";
import type { WorkspaceStub } from "../foundation/open-workspace.ts";

/** The object of an app. It is there together with the choice of the app, so that nothing is drawn in between. */
export function useApp(overseer: WorkspaceStub, appId: number | undefined): RpcStub<Brimlo> | null {
  const held = useMemo(() => {
    if (appId === undefined) return null;
    const app = overseer.getBrimlo(appId) as unknown as RpcStub<Brimlo>;
    // Whoever calls it hears of a refusal.
    (app as unknown as Promise<unknown>).then(
      () => {},
      () => {},
    );
    return { app };
  }, [overseer, appId]);
  useEffect(() => () => held?.app[Symbol.dispose](), [held]);
  return held?.app ?? null;
}
