import { useEffect, useRef, useState, useSyncExternalStore } from "react";
import type { Workpiece } from "../../../../server-api/index.ts";
import type { WorkspaceStub } from "../../foundation/open-workspace.ts";
import { useAuthenticatedApi } from "../../foundation/session/session-context.tsx";
import { SharedCode } from "./shared-code.ts";

const TYPING_PAUSE = 1_000;

type Given = {
  workspaceId: string;
  /** Another object after each reconnect. */
  overseer: WorkspaceStub;
  apps: readonly Workpiece[];
  /** The accepted code was changed, and rests. */
  onEdited: () => void;
};

/** The workspace's code, for as long as its page is open, and whether any of it is accepted: null until that is known. */
export function useSharedCode({ workspaceId, overseer, apps, onEdited }: Given) {
  const edited = useRef(onEdited);
  edited.current = onEdited;
  const timer = useRef<ReturnType<typeof setTimeout>>(undefined);
  const { currentUser } = useAuthenticatedApi();
  const [code] = useState(
    () =>
      // What a person wrote waits for that person's session.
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
