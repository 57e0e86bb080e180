import { useEffect, useState, useSyncExternalStore } from "react";
import { useAuthenticatedApi } from "../../foundation/session/session-context.tsx";
import { addToast } from "../../ui/index.ts";
import { WorkspaceSession } from "./workspace-session.ts";

const SHARE_PREFIX = "#share=";

/** The key of a shared link. */
function shareKey(): string | null {
  const { hash } = window.location;
  return hash.startsWith(SHARE_PREFIX) ? hash.slice(SHARE_PREFIX.length) : null;
}

/** The workspace of this page. Give the component that uses it a key for each workspace. */
export function useWorkspaceSession(id: string) {
  const { authenticatedApi } = useAuthenticatedApi();
  const [session] = useState(
    () => new WorkspaceSession(id, shareKey(), () => addToast({ title: "Invalid or expired share link.", variant: "error" })),
  );
  // In the address it would be copied along. Only now: a page may be drawn anew before it is first shown.
  useEffect(() => {
    if (shareKey() !== null) window.history.replaceState(window.history.state, "", window.location.pathname);
  }, []);
  useEffect(() => session.open(authenticatedApi), [session, authenticatedApi]);
  useEffect(() => () => session.close(), [session]);
  return { session, ...useSyncExternalStore(session.subscribe, session.get) };
}
