import { RpcStub, RpcTarget } from "capnweb";
import { useEffect, useRef } from "react";
import type { ConsoleLogEntry, Workpiece } from "../../../server-api/index.ts";
import type { WorkspaceStub } from "../foundation/open-workspace.ts";
import { useSubscription } from "../foundation/subscriptions.ts";
import { addToast } from "../ui/index.ts";

/** Shows a toast if the app on screen was deleted. Apps that only exist in a chat are skipped: the chat reports their removal. */
export function useDeletedAppNotice(apps: readonly Workpiece[], selected: Workpiece | null) {
  const shown = useRef(selected);
  useEffect(() => {
    const before = shown.current;
    shown.current = selected;
    if (before && before.chatId === undefined && !apps.some(({ id }) => id === before.id))
      addToast({ title: `“${before.title}” is no longer there`, variant: "info" });
  }, [apps, selected]);
}

class LogListener extends RpcTarget {
  #tell: (chatId: number | null, entries: ConsoleLogEntry[]) => void;
  constructor(tell: (chatId: number | null, entries: ConsoleLogEntry[]) => void) {
    super();
    this.#tell = tell;
  }
  event(chatId: number | null, entries: ConsoleLogEntry[]) {
    this.#tell(chatId, entries);
  }
}

/** Receives the log output of the apps' server objects. */
export function useServerLogs(overseer: WorkspaceStub | null, tell: (chatId: number | null, entries: ConsoleLogEntry[]) => void) {
  useSubscription(
    overseer,
    (workspace) => {
      const listener = new RpcStub(new LogListener(tell));
      return { listener, subscription: workspace.subscribeToConsoleLogs(listener as never) };
    },
    "console logs",
  );
}
