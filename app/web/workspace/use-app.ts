import type { RpcStub } from "capnweb";
import { useEffect, useMemo } from "react";
import type { Brimlo } from "../../../server-api/index.ts";
import type { WorkspaceStub } from "../foundation/open-workspace.ts";

/** Returns the stub of an app. Created during render, so that no frame is rendered without it. */
export function useApp(overseer: WorkspaceStub, appId: number | undefined): RpcStub<Brimlo> | null {
  const held = useMemo(() => {
    if (appId === undefined) return null;
    const app = overseer.getBrimlo(appId) as unknown as RpcStub<Brimlo>;
    // Prevents an "unhandled rejection" warning. Calls on the stub report the error.
    (app as unknown as Promise<unknown>).then(
      () => {},
      () => {},
    );
    return { app };
  }, [overseer, appId]);
  useEffect(() => () => held?.app[Symbol.dispose](), [held]);
  return held?.app ?? null;
}
