import { useEffect, useRef, useState, useSyncExternalStore } from "react";
import type { Workpiece } from "../../../../server-api/index.ts";
import type { WorkspaceStub } from "../../foundation/open-workspace.ts";
import { useAuthenticatedApi } from "../../foundation/session/session-context.tsx";
import { SharedCode } from "./shared-code.ts";

const TYPING_PAUSE = 1_000;

type Given = {
  workspaceId: string;
  /** A new stub after each reconnect. */
  overseer: WorkspaceStub;
  apps: readonly Workpiece[];
  /** Debounced: called after the accepted code has changed and no further change follows. */
  onCodeChange: () => void;
};

/** Opens the workspace's code while its page is open. `accepted`: whether there is any accepted code; null until known. */
export function useSharedCode({ workspaceId, overseer, apps, onCodeChange: onEdited }: Given) {
  const edited = useRef(onEdited);
  edited.current = onEdited;
  const timer = useRef<ReturnType<typeof setTimeout>>(undefined);
  const { currentUser } = useAuthenticatedApi();
  const [code] = useState(
    () =>
      // The key contains the user id, so that unsent edits are only sent in the session of their author.
      new SharedCode(`${currentUser?.id}/${workspaceId}`, () => {
        clearTimeout(timer.current);
        timer.current = setTimeout(() => edited.current(), TYPING_PAUSE);
      }),
  );
  useEffect(() => code.follow(overseer), [code, overseer]);
  useEffect(
    () => () => {
      clearTimeout(timer.current);
      code.close();
    },
    [code],
  );
  const { phase, roots } = useSyncExternalStore(code.subscribe, code.get);
  const lasting = apps.filter((app) => app.chatId === undefined);
  const accepted = phase === "failed" ? lasting.length > 0 : roots && lasting.some((app) => roots.includes(app.filesRoot));
  return { code, accepted };
}
