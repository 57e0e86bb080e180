/*
 * Opens the workspace named in the route and chooses what to show: an error screen, a loading
 * state, the view for using apps or the full editing layout. The session supplies the connection
 * and the metadata, and the apps are loaded through that connection. Title changes and the loss of
 * the workspace are announced to the rest of the studio.
 */
import { useParams } from "@tanstack/react-router";
import { useEffect, useState } from "react";
import { useDocumentTitle } from "../foundation/document-title.ts";
import { useAuthenticatedApi } from "../foundation/session/session-context.tsx";
import { useApps } from "../foundation/use-apps.ts";
import { announceWorkspaceDeleted, announceWorkspaceTitle } from "../studio/workspace-events.ts";
import { Spinner } from "../ui/index.ts";
import { AppOnlyView } from "./app-only-view.tsx";
import { WorkspaceErrorScreen } from "./session/open-error-screen.tsx";
import { useWorkspaceSession } from "./session/use-workspace-session.ts";
import { VerifyAccessDialog } from "./session/verify-access-dialog.tsx";
import { WorkspaceHead } from "./workspace-header.tsx";
import { WorkspaceLayout } from "./workspace-layout.tsx";

/** Page of a cloud workspace: its chats and the apps that they created. */
export function WorkspacePage() {
  const { id } = useParams({ from: "/workspace/$id" });
  // The key remounts the component for another workspace, so that its state, such as `wasBuilder`,
  // starts afresh.
  return <OpenWorkspace key={id} id={id} />;
}

function OpenWorkspace({ id }: { id: string }) {
  const { authenticatedApi } = useAuthenticatedApi();
  const { session, overseer, metadata, error, connectionLost, observerConfig } = useWorkspaceSession(id);
  const apps = useApps(overseer);
  const [isWrittenIn, setWrittenIn] = useState(false);
  const [wasBuilder, setWasBuilder] = useState(false);
  // Setting state during rendering is allowed here because the condition is false on the next
  // pass. The flag stays true if the role changes later.
  if (metadata?.role === "build" && !wasBuilder) setWasBuilder(true);
  const title = metadata?.title;
  useDocumentTitle(title);
  useEffect(() => {
    if (title) announceWorkspaceTitle(id, title);
  }, [id, title]);

  // Must be computed, with its effect, above the early returns: hooks have to run in the same
  // order on each render, and the announcement is due just when the error screen is shown.
  const isGone = error?.kind === "open" && error.failure !== "unexpected";
  useEffect(() => {
    if (isGone) announceWorkspaceDeleted(id);
  }, [id, isGone]);

  if (error) return <WorkspaceErrorScreen error={error} workspaceId={id} onRetry={session.retry} />;
  const verification = observerConfig && (
    <VerifyAccessDialog api={authenticatedApi} request={observerConfig} onCancel={session.cancelObserverConfig} />
  );
  // An empty list of apps is truthy, so a workspace without apps still opens.
  if (!metadata || !overseer || !apps) {
    return (
      <div className="flex h-full flex-col">
        <WorkspaceHead />
        <div role="status" className="flex flex-1 items-center justify-center gap-2 text-ink-soft">
          <Spinner />
          Loading workspace…
        </div>
        {verification}
      </div>
    );
  }
  const open = { overseer, metadata, apps };
  return (
    <>
      {/* If the person gets the right to edit while they have unsaved input in an app, the view changes after the input is saved. */}
      {metadata.role === "use" || isWrittenIn ? (
        <AppOnlyView {...open} wasBuilder={wasBuilder} onWritten={setWrittenIn} />
      ) : (
        <WorkspaceLayout {...open} connectionLost={connectionLost} onRename={(next) => session.updateTitle(next)} />
      )}
      {verification}
    </>
  );
}
