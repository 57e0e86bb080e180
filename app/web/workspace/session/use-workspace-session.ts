import { useEffect, useState, useSyncExternalStore } from "react";
import { useAuthenticatedApi } from "../../foundation/session/session-context.tsx";
import { addToast } from "../../ui/index.ts";
import { WorkspaceSession } from "./workspace-session.ts";

const SHARE_PREFIX = "#share=";

/** Takes the key of a shared link out of the address, where it would be copied along. */
function takeShareKey(): string | null {
  const { hash, pathname } = window.location;
  if (!hash.startsWith(SHARE_PREFIX)) return null;
  window.history.replaceState(window.history.state, "", pathname);
  return hash.slice(SHARE_PREFIX.length);
}

/** The workspace of this page. Give the component that uses it a key for each workspace. */
export function useWorkspaceSession(id: string) {
  const { authenticatedApi } = useAuthenticatedApi();
  const [session] = useState(
    () => new WorkspaceSession(id, takeShareKey(), () => addToast({ title: "Invalid or expired share link.", variant: "error" })),
  );
  useEffect(() => session.open(authenticatedApi), [session, authenticatedApi]);
  useEffect(() => () => session.close(), [session]);
  return { session, ...useSyncExternalStore(session.subscribe, session.get) };
}
