import { useEffect, useState, useSyncExternalStore } from "react";
import { useAuthenticatedApi } from "../../foundation/session/session-context.tsx";
import { addToast } from "../../ui/index.ts";
import { WorkspaceSession } from "./workspace-session.ts";

const SHARE_PREFIX = "#share=";

/** Returns the key of a share link from the URL. */
function shareKey(): string | null {
  const { hash } = window.location;
  return hash.startsWith(SHARE_PREFIX) ? hash.slice(SHARE_PREFIX.length) : null;
}

/** Opens the workspace of this page. Set React's `key` to the workspace id, so that another workspace gets a new session. */
export function useWorkspaceSession(id: string) {
  const { authenticatedApi } = useAuthenticatedApi();
  const [session] = useState(
    () => new WorkspaceSession(id, shareKey(), () => addToast({ title: "Invalid or expired share link.", variant: "error" })),
  );
  // Removes the share key from the address bar, so that a copied URL doesn't contain the key. Done in an effect, because React may render
  // several times before the first commit.
  useEffect(() => {
    if (shareKey() !== null) window.history.replaceState(window.history.state, "", window.location.pathname);
  }, []);
  useEffect(() => session.open(authenticatedApi), [session, authenticatedApi]);
  useEffect(() => () => session.close(), [session]);
  return { session, ...useSyncExternalStore(session.subscribe, session.get) };
}
