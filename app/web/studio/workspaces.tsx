import { useNavigate, useRouter, useRouterState } from "@tanstack/react-router";
import { createContext, type ReactNode, useCallback, useContext, useEffect, useMemo, useRef, useState } from "react";
import type { BrimloMetadata, BrimloSummary } from "../../../server-api/index.ts";
import { isConnectionError } from "../foundation/errors.ts";
import { lazyComponent } from "../foundation/lazy-component.tsx";
import { defineList } from "../foundation/list.ts";
import { openWorkspace, type WorkspaceStub, withWorkspace } from "../foundation/open-workspace.ts";
import { defineQuery, useQuery } from "../foundation/query-cache.ts";
import type { AccountStub } from "../foundation/session/rpc-session.ts";
import { useAuthenticatedApi } from "../foundation/session/session-context.tsx";
import { useRefetchOnFocus } from "../foundation/use-refetch-on-focus.ts";
import { addToast, ConfirmDialog } from "../ui/index.ts";
import { DeletionImpact } from "./deletion-impact.tsx";
import {
  announceWorkspaceDeleted,
  announceWorkspaceTitle,
  applyWorkspaceEvents,
  beginList,
  onWorkspaceDeleted,
  onWorkspaceTitle,
} from "./workspace-events.ts";

export type SidebarWorkspaces = {
  /** Pinned workspaces, most recently active first. */
  favorites: BrimloSummary[];
  recent: BrimloSummary[];
  brimlosLoading: boolean;
  /** The last request failed. Earlier data is still shown. */
  brimlosFailed: boolean;
  onReload: () => void;
  /** `failure` replaces the default error message. */
  onTogglePin: (workspace: BrimloSummary, failure?: string) => Promise<void>;
  onRename: (workspace: BrimloSummary, title: string) => Promise<void>;
  onShare: (workspace: BrimloSummary) => void;
  /**
   * Deletes the workspace after a confirmation. A workspace of another owner is only removed from the list; `removed` is the message for
   * that case.
   */
  onDelete: (workspace: BrimloSummary, removed?: string) => void;
};
const WorkspacesContext = createContext<SidebarWorkspaces | null>(null);

export function useSidebarWorkspaces(): SidebarWorkspaces {
  const workspaces = useContext(WorkspacesContext);
  if (!workspaces) {
    throw new Error("Sidebar workspaces components must be rendered inside SidebarWorkspacesProvider");
  }
  return workspaces;
}

const workspaceList = defineQuery(
  async (api: AccountStub) => {
    const asked = beginList();
    return applyWorkspaceEvents(await api.listBrimlos(), asked);
  },
  { what: "workspaces" },
);
const LOOK_EVERY = 5_000;
const NO_WORKSPACES: BrimloSummary[] = [];
/** Searches workspaces by title. */
export const workspacesByName = defineList({ words: ({ title }: BrimloSummary) => [title] });

/**
 * Returns the person's cloud workspaces. Reloads with each session, after events from other pages, when the window gets the focus, and
 * every 5 seconds while an agent is working.
 */
export function useWorkspaceList(api: AccountStub) {
  const path = useRouterState({ select: ({ location }) => location.pathname });
  const { value: brimlos = NO_WORKSPACES, loading, failed, reload, look } = useQuery(workspaceList, api);
  useRefetchOnFocus(look, brimlos.some(({ working }) => working) ? LOOK_EVERY : undefined);
  useEffect(() => {
    const ends = [
      onWorkspaceDeleted((id) => workspaceList.update([], (list) => list.filter((workspace) => workspace.id !== id))),
      onWorkspaceTitle(({ id, title }) => {
        // The workspace isn't in the list, for example because the person has regained access.
        if (workspaceList.get([]).value?.every((workspace) => workspace.id !== id)) reload();
        workspaceList.update([], (list) =>
          list.map((workspace) => (workspace.id === id && workspace.title !== title ? { ...workspace, title } : workspace)),
        );
      }),
    ];
    return () => {
      for (const end of ends) end();
    };
  }, [reload]);
  // Reload after leaving a workspace: an agent may still be working there, and no event reports when it finishes.
  const open = /^\/workspace\/([^/]+)/.exec(path)?.[1];
  const before = useRef(open);
  useEffect(() => {
    if (before.current && before.current !== open) reload();
    before.current = open;
  }, [open, reload]);
  // A new workspace is opened before the list contains it.
  const unknown = open !== undefined && !loading && !brimlos.some(({ id }) => id === open) ? open : null;
  const askedFor = useRef<string | null>(null);
  useEffect(() => {
    // Reload only once per id: the workspace may be deleted or not accessible.
    if (!unknown || askedFor.current === unknown) return;
    askedFor.current = unknown;
    reload();
  }, [unknown, reload]);
  return { brimlos, loading: loading && brimlos === NO_WORKSPACES, failed, reload };
}

const ShareWorkspaceDialog = lazyComponent(() =>
  import("../sharing/share-workspace-dialog.tsx").then((module) => module.ShareWorkspaceDialog),
);
type Shared = { overseer: WorkspaceStub; metadata: BrimloMetadata };

/** State of the sharing dialog. Disposes of the workspace stub when the dialog closes or the session changes. */
function useSharedWorkspace(api: AccountStub) {
  const [workspace, share] = useState<BrimloSummary | null>(null);
  const [shared, show] = useState<Shared | null>(null);
  const endSharing = useCallback(() => {
    share(null);
    show(null);
  }, []);
  useEffect(() => {
    if (!workspace) return;
    const overseer = openWorkspace(api, workspace.id);
    let current = true;
    overseer.getMetadata().then(
      (metadata) => current && show({ overseer, metadata: { ...workspace, ...metadata } }),
      (error: unknown) => {
        // After a connection error, the next session opens the workspace again.
        if (!current || isConnectionError(error)) return;
        console.error("Failed to open workspace for sharing:", error);
        addToast({ title: "Failed to open share settings", variant: "error" });
        endSharing();
      },
    );
    return () => {
      current = false;
      overseer[Symbol.dispose]();
    };
  }, [api, workspace, endSharing]);
  return { shared, share, endSharing };
}

const byActivity = (a: BrimloSummary, b: BrimloSummary) => Number(b.lastActive) - Number(a.lastActive);

/** Provides the list of workspaces and their actions to all components that show workspaces. */
export function SidebarWorkspacesProvider({ children }: { children: ReactNode }) {
  const { authenticatedApi, currentUser } = useAuthenticatedApi();
  const { brimlos, loading, failed, reload } = useWorkspaceList(authenticatedApi);
  const [deleting, setDeleting] = useState<{ workspace: BrimloSummary; removed: string } | null>(null);
  const { shared, share, endSharing } = useSharedWorkspace(authenticatedApi);
  const navigate = useNavigate();
  const router = useRouter();

  /** Optimistic update of one field. Restores the previous value if the server rejects the change. */
  const change = useCallback(
    async <Field extends "pinned" | "title">(
      workspace: BrimloSummary,
      field: Field,
      value: BrimloSummary[Field],
      send: (workspace: WorkspaceStub) => PromiseLike<unknown>,
      failure: { log: string; toast: string },
    ) => {
      const { id, [field]: before } = workspace;
      const put = (next: BrimloSummary[Field]) => (list: BrimloSummary[]) =>
        list.map((item) => (item.id === id ? { ...item, [field]: next } : item));
      try {
        await workspaceList.change([], {
          now: put(value),
          undo: put(before),
          send: () => withWorkspace(authenticatedApi, id, send),
        });
      } catch (error) {
        console.error(failure.log, error);
        addToast({ title: failure.toast, variant: "error" });
        // The workspace may be deleted or no longer accessible, so reload the list.
        reload();
      }
    },
    [authenticatedApi, reload],
  );

  const value = useMemo<SidebarWorkspaces>(() => {
    const sorted = brimlos.toSorted(byActivity);
    return {
      favorites: sorted.filter(({ pinned }) => pinned),
      recent: sorted.filter(({ pinned }) => !pinned),
      brimlosLoading: loading,
      brimlosFailed: failed,
      onReload: reload,
      onTogglePin: (workspace, failure = "Failed to update favorite") =>
        change(workspace, "pinned", !workspace.pinned, (opened) => opened.setPinned(!workspace.pinned), {
          log: "Failed to toggle pin:",
          toast: failure,
        }),
      onRename: (workspace, title) =>
        change(
          workspace,
          "title",
          title,
          async (opened) => {
            await opened.setTitle(title);
            announceWorkspaceTitle(workspace.id, title);
          },
          { log: "Failed to rename:", toast: "Failed to rename workspace" },
        ),
      onShare: share,
      onDelete: (workspace, removed = "Workspace removed") => setDeleting({ workspace, removed }),
    };
  }, [brimlos, loading, failed, reload, change, share]);

  async function remove({ workspace: { id, owner }, removed }: { workspace: BrimloSummary; removed: string }) {
    try {
      if (owner) await authenticatedApi.dismissSharedBrimlo(id);
      else await withWorkspace(authenticatedApi, id, (workspace) => workspace.deleteSelf());
    } catch (error) {
      console.error("Failed to delete workspace:", error);
      addToast({ title: "Failed to delete workspace", variant: "error" });
      // The workspace may already be deleted.
      return reload();
    }
    announceWorkspaceDeleted(id);
    if (router.state.location.pathname === `/workspace/${id}`) void navigate({ to: "/" });
    addToast({ title: owner ? removed : "Workspace deleted", variant: "success" });
  }
  const title = `"${deleting?.workspace.title || "Untitled workspace"}"`;
  const isShared = deleting?.workspace.owner !== undefined;

  return (
    <WorkspacesContext value={value}>
      {children}
      <ConfirmDialog
        open={deleting !== null}
        onOpenChange={(open) => !open && setDeleting(null)}
        title={isShared ? "Remove workspace" : "Delete workspace"}
        description={
          isShared
            ? `Remove ${title} from your list? You can still access it via its link.`
            : deleting && (
                <>
                  Delete {title}? This cannot be undone.
                  <DeletionImpact workspaceId={deleting.workspace.id} />
                </>
              )
        }
        confirmLabel={isShared ? "Remove" : "Delete"}
        busyLabel={isShared ? "Removing..." : "Deleting..."}
        danger
        onConfirm={() => deleting && remove(deleting)}
      />
      {shared && (
        <ShareWorkspaceDialog
          open
          onClose={endSharing}
          overseer={shared.overseer}
          metadata={shared.metadata}
          currentUser={currentUser}
          authenticatedApi={authenticatedApi}
        />
      )}
    </WorkspacesContext>
  );
}
