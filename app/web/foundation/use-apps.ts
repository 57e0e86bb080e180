/*
 * Keeps a component's list of apps up to date through a subscription to the workspace's
 * workpieces. The listener passes on the items, and those of other types are dropped before they
 * reach the state.
 */
import { RpcStub } from "capnweb";
import { useState } from "react";
import type { Workpiece } from "../../../server-api/index.ts";
import { ItemsListener } from "./items-listener.ts";
import type { WorkspaceStub } from "./open-workspace.ts";
import { useSubscription } from "./subscriptions.ts";

/** Returns the workspace's apps, including drafts of all chats, oldest first. Null while loading. */
export function useApps(overseer: WorkspaceStub | null): Workpiece[] | null {
  const [apps, setApps] = useState<Workpiece[] | null>(null);
  useSubscription(
    overseer,
    (workspace) => {
      const target = new ItemsListener<Workpiece>((items) => setApps(items.filter(({ type }) => type === "brimlo")));
      const listener = new RpcStub(target);
      // On cleanup, `holdSubscription` calls `stop` first, then disposes of the subscription and
      // the listener.
      return { listener, subscription: workspace.subscribeToWorkpieces(listener as never), stop: () => target.cancel() };
    },
    "workpieces",
  );
  return apps;
}
