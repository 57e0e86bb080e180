import { useNavigate, useRouter, useRouterState } from "@tanstack/react-router";
import { createContext, type ReactNode, useCallback, useContext, useEffect, useMemo, useRef, useState } from "react";
import type { BrimloMetadata, BrimloSummary } from "../../../server-api/index.ts";
import { isConnectionError } from "../foundation/errors.ts";
import { lazyComponent } from "../foundation/lazy-component.tsx";
import { defineList } from "../foundation/list.ts";
import { openWorkspace, type WorkspaceStub } from "../foundation/open-workspace.ts";
import { defineQuery, useQuery } from "../foundation/query-cache.ts";
import type { AccountStub } from "../foundation/session/rpc-session.ts";
import { useAuthenticatedApi } from "../foundation/session/session-context.tsx";
import { useRefetchOnFocus } from "../foundation/use-refetch-on-focus.ts";
import { addToast, ConfirmDialog } from "../ui/index.ts";
import { DeletionImpact } from "./deletion-impact.tsx";
import {
  announceWorkspaceDeleted,
  announceWorkspaceTitle,
  beginList,
  onWorkspaceDeleted,
  onWorkspaceTitle,
  withNews,
} from "./workspace-events.ts";

export type SidebarWorkspaces = {
  /** Pinned, the last active first. */
  favorites: BrimloSummary[];
  recent: BrimloSummary[];
  brimlosLoading: boolean;
  /** The newest attempt to list them failed; what was known stays. */
  brimlosFailed: boolean;
  onReload: () => void;
  /** `failure` is what the person is told when the server refuses. */
  onTogglePin: (workspace: BrimloSummary, failure?: string) => Promise<void>;
  onRename: (workspace: BrimloSummary, title: string) => Promise<void>;
  onShare: (workspace: BrimloSummary) => void;
  /** Deletes it, or takes another person's off the list. Asks first; `removed` tells of the latter. */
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

/** Does one thing on a workspace, and lets go of it. */
async function onWorkspace<Result>(api: AccountStub, id: string, work: (workspace: WorkspaceStub) => Result) {
  const workspace = openWorkspace(api, id);
  try {
    return await work(workspace);
  } finally {
    workspace[Symbol.dispose]();
  }
}

const workspaceList = defineQuery(
  async (api: AccountStub) => {
    const asked = beginList();
    return withNews(await api.listBrimlos(), asked);
  },
  { what: "workspaces" },
);
const LOOK_EVERY = 5_000;
const NO_WORKSPACES: BrimloSummary[] = [];
/** Wherever workspaces are searched by their names. */
export const workspacesByName = defineList({ words: ({ title }: BrimloSummary) => [title] });

/**
 * The person's cloud workspaces. Asked for again on each session, when another page of this window announces a new
 * title, a deletion or a start, when the window is looked at again, and now and then while an agent works.
 */
export function useWorkspaceList(api: AccountStub) {
  const path = useRouterState({ select: ({ location }) => location.pathname });
  const { value: brimlos = NO_WORKSPACES, loading, failed, reload, look } = useQuery(workspaceList, api);
  useRefetchOnFocus(look, brimlos.some(({ working }) => working) ? LOOK_EVERY : undefined);
  useEffect(() => {
    const ends = [
      onWorkspaceDeleted((id) => workspaceList.update([], (list) => list.filter((workspace) => workspace.id !== id))),
      onWorkspaceTitle(({ id, title }) => {
        // Somebody may have let the person in again.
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
  // An agent may go on where the person just was, and nobody else tells when it ends.
  const open = /^\/workspace\/([^/]+)/.exec(path)?.[1];
  const before = useRef(open);
  useEffect(() => {
    if (before.current && before.current !== open) reload();
    before.current = open;
  }, [open, reload]);
  // A workspace that was just started is opened before the list knows it.
  const unknown = open !== undefined && !loading && !brimlos.some(({ id }) => id === open) ? open : null;
  const askedFor = useRef<string | null>(null);
  useEffect(() => {
    // It may also be gone, or another person's.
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

/** The workspace whose sharing dialog is open. Its object is let go with the dialog, and with the session that it came from. */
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
        // The next session has another one.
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

/** Holds the list of workspaces for every row that shows one, and does what the rows ask. */
export function SidebarWorkspacesProvider({ children }: { children: ReactNode }) {
  const { authenticatedApi, currentUser } = useAuthenticatedApi();
  const { brimlos, loading, failed, reload } = useWorkspaceList(authenticatedApi);
  const [deleting, setDeleting] = useState<{ workspace: BrimloSummary; removed: string } | null>(null);
  const { shared, share, endSharing } = useSharedWorkspace(authenticatedApi);
  const navigate = useNavigate();
  const router = useRouter();

  /** Shows a change at once, and takes that one field back when the server refuses it. */
  const change = useCallback(
    async <Field extends "pinned" | "title">(
      workspace: BrimloSummary,
      field: Field,
      value: BrimloSummary[Field],
      send: (workspace: WorkspaceStub) => unknown,
      failure: { log: string; toast: string },
    ) => {
      const { id, [field]: before } = workspace;
      const put = (next: BrimloSummary[Field]) => (list: BrimloSummary[]) =>
        list.map((item) => (item.id === id ? { ...item, [field]: next } : item));
      try {
        await workspaceList.change([], {
          now: put(value),
          undo: put(before),
          send: () => onWorkspace(authenticatedApi, id, send),
        });
      } catch (error) {
        console.error(failure.log, error);
        addToast({ title: failure.toast, variant: "error" });
        // It may be gone, or no longer the person's.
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
      else await onWorkspace(authenticatedApi, id, (workspace) => workspace.deleteSelf());
    } catch (error) {
      console.error("Failed to delete workspace:", error);
      addToast({ title: "Failed to delete workspace", variant: "error" });
      // It may be gone already.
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
