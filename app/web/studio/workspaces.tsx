import { useNavigate, useRouter, useRouterState } from "@tanstack/react-router";
import { createContext, type ReactNode, useCallback, useContext, useEffect, useMemo, useState } from "react";
import type { BrimloSummary } from "../../../server-api/index.ts";
import { defineAnswer, useAnswer } from "../foundation/answers.ts";
import { openWorkspace, type WorkspaceStub } from "../foundation/open-workspace.ts";
import type { AccountStub } from "../foundation/rpc-session.ts";
import { useAuthenticatedApi } from "../foundation/session-context.tsx";
import { addToast, ConfirmDialog } from "../ui/index.ts";
import {
  announceWorkspaceDeleted,
  announceWorkspaceTitle,
  applyAnnouncedTitles,
  isWorkspaceDeleted,
  onWorkspaceDeleted,
  onWorkspaceTitle,
} from "./workspace-news.ts";

export type SidebarWorkspaces = {
  /** Pinned, the last active first. */
  favorites: BrimloSummary[];
  recent: BrimloSummary[];
  brimlosLoading: boolean;
  /** The newest attempt to list them failed; what was known stays. */
  brimlosFailed: boolean;
  onReload: () => void;
  onTogglePin: (workspace: BrimloSummary) => Promise<void>;
  onRename: (workspace: BrimloSummary, title: string) => Promise<void>;
  /** Asks first. */
  onDelete: (workspace: BrimloSummary) => void;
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

const workspaceList = defineAnswer(
  async (api: AccountStub) => applyAnnouncedTitles((await api.listBrimlos()).filter(({ id }) => !isWorkspaceDeleted(id))),
  { what: "workspaces" },
);
const NO_WORKSPACES: BrimloSummary[] = [];

/**
 * The person's cloud workspaces. Asked for again on each session, when another page of this window announces a new
 * title, a deletion or a start, and when the window is looked at again.
 */
export function useWorkspaceList(api: AccountStub) {
  const path = useRouterState({ select: ({ location }) => location.pathname });
  const { value: brimlos = NO_WORKSPACES, loading, failed, reload } = useAnswer(workspaceList, api);
  useEffect(() => {
    window.addEventListener("focus", reload);
    const ends = [
      onWorkspaceDeleted((id) => workspaceList.update([], (list) => list.filter((workspace) => workspace.id !== id))),
      onWorkspaceTitle(() => workspaceList.update([], applyAnnouncedTitles)),
    ];
    return () => {
      window.removeEventListener("focus", reload);
      for (const end of ends) end();
    };
  }, [reload]);
  // A workspace that was just started is opened before the list knows it.
  const open = /^\/workspace\/([^/]+)/.exec(path)?.[1];
  const unknown = open !== undefined && !loading && !brimlos.some(({ id }) => id === open) ? open : null;
  useEffect(() => {
    if (unknown) reload();
  }, [unknown, reload]);
  return { brimlos, loading: loading && brimlos === NO_WORKSPACES, failed, reload };
}

const byActivity = (a: BrimloSummary, b: BrimloSummary) => Number(b.lastActive) - Number(a.lastActive);

/** Holds the list of workspaces for every row that shows one, and does what the rows ask. */
export function SidebarWorkspacesProvider({ children }: { children: ReactNode }) {
  const { authenticatedApi } = useAuthenticatedApi();
  const { brimlos, loading, failed, reload } = useWorkspaceList(authenticatedApi);
  const [deleting, setDeleting] = useState<BrimloSummary | null>(null);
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
      }
    },
    [authenticatedApi],
  );

  const value = useMemo<SidebarWorkspaces>(() => {
    const sorted = brimlos.toSorted(byActivity);
    return {
      favorites: sorted.filter(({ pinned }) => pinned),
      recent: sorted.filter(({ pinned }) => !pinned),
      brimlosLoading: loading,
      brimlosFailed: failed,
      onReload: reload,
      onTogglePin: (workspace) =>
        change(workspace, "pinned", !workspace.pinned, (opened) => opened.setPinned(!workspace.pinned), {
          log: "Failed to toggle pin:",
          toast: "Failed to update favorite",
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
      onDelete: setDeleting,
    };
  }, [brimlos, loading, failed, reload, change]);

  async function remove({ id }: BrimloSummary) {
    try {
      await onWorkspace(authenticatedApi, id, (workspace) => workspace.deleteSelf());
    } catch (error) {
      addToast({ title: "Failed to delete workspace", variant: "error" });
      throw error;
    }
    announceWorkspaceDeleted(id);
    if (router.state.location.pathname === `/workspace/${id}`) void navigate({ to: "/" });
    addToast({ title: "Workspace deleted", variant: "success" });
  }

  return (
    <WorkspacesContext value={value}>
      {children}
      <ConfirmDialog
        open={deleting !== null}
        onOpenChange={(open) => !open && setDeleting(null)}
        title="Delete workspace"
        description={`Delete "${deleting?.title || "Untitled workspace"}"? This cannot be undone.`}
        confirmLabel="Delete"
        danger
        onConfirm={() => deleting && remove(deleting)}
      />
    </WorkspacesContext>
  );
}
