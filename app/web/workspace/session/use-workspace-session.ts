import { useNavigate, useRouterState } from "@tanstack/react-router";
import { useEffect, useState, useSyncExternalStore } from "react";
import { useAuthenticatedApi } from "../../foundation/session/session-context.tsx";
import { addToast } from "../../ui/index.ts";
import { WorkspaceSession } from "./workspace-session.ts";

const SHARE_PREFIX = "share=";

/** Opens the workspace of this page. Set React's `key` to the workspace id, so that another workspace gets a new session. */
export function useWorkspaceSession(id: string) {
  const { authenticatedApi } = useAuthenticatedApi();
  const navigate = useNavigate({ from: "/workspace/$id" });
  const [session] = useState(
    () => new WorkspaceSession(id, () => addToast({ title: "Invalid or expired share link.", variant: "error" })),
  );
  // The person may open a share link while this page is open. A link to another workspace changes the location before this page closes.
  const hash = useRouterState({ select: ({ location }) => (location.pathname.split("/")[2] === id ? location.hash : "") });
  useEffect(() => {
    if (!hash.startsWith(SHARE_PREFIX)) return;
    session.openWithShareKey(hash.slice(SHARE_PREFIX.length));
    // Removes the share key from the address bar, so that a copied URL doesn't contain the key.
    void navigate({ search: (before) => before, replace: true });
  }, [session, hash, navigate]);
  useEffect(() => session.open(authenticatedApi), [session, authenticatedApi]);
  useEffect(() => () => session.close(), [session]);
  return { session, ...useSyncExternalStore(session.subscribe, session.get) };
}
