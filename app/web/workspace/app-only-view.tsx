import { useNavigate, useSearch } from "@tanstack/react-router";
import type { BrimloMetadata, Workpiece } from "../../../server-api/index.ts";
import { ExportMenu } from "../exports/export-menu.tsx";
import type { WorkspaceStub } from "../foundation/open-workspace.ts";
import { useServerConfig } from "../foundation/server-config.tsx";
import { useIsNarrow, useWindowWidth } from "../studio/panel-layout.ts";
import { ProfileMenu } from "../studio/sidebar/profile-menu.tsx";
import { Button, EmptyState, Notice } from "../ui/index.ts";
import { AppFrame } from "./app-frame/app-frame.tsx";
import { useDeletedAppNotice } from "./app-notices.ts";
import { AppTabs } from "./pane/app-tabs.tsx";
import { FolderSiteLine } from "./pane/folder-site-line.tsx";
import { firstOf } from "./pane/view-mode.ts";
import { CopyUnsent } from "./session/copy-unsent.tsx";
import { sendLater } from "./unsent-app-edits.ts";
import { useApp } from "./use-app.ts";
import { WorkspaceHead } from "./workspace-header.tsx";

/** Workspace page for people who may only use its apps. */
export function AppOnlyView({
  overseer,
  metadata,
  apps: all,
  wasBuilder,
  onWritten,
}: {
  overseer: WorkspaceStub;
  metadata: BrimloMetadata;
  apps: readonly Workpiece[];
  /** The person lost the right to edit the workspace while this page was open. */
  wasBuilder: boolean;
  onWritten: (isWrittenIn: boolean) => void;
}) {
  const apps = all.filter((app) => app.chatId === undefined);
  const { w } = useSearch({ from: "/workspace/$id" });
  const navigate = useNavigate({ from: "/workspace/$id" });
  const selected = firstOf(apps, w, metadata.defaultBrimloId);
  const app = useApp(overseer, selected?.id);
  useDeletedAppNotice(apps, selected);
  const isFolderSite = selected?.output?.id === "site";
  const several = apps.length > 1;
  const choose = (w: number) => void navigate({ search: (before) => ({ ...before, w }) });
  const tabs = several && selected && <AppTabs apps={apps} activeId={selected.id} onSelect={choose} />;
  // The tabs are placed below the header if it is narrow or shows an announcement, as `AnnouncementBanner` does from 1024 px on.
  const hasAnnouncement = Boolean(useServerConfig()?.announcement?.trim());
  const isHeaderFull = useWindowWidth() >= 1024 && hasAnnouncement;
  const tabsBelow = useIsNarrow() || isHeaderFull;
  return (
    <div className="flex h-full flex-col">
      <WorkspaceHead metadata={metadata} overseer={overseer} middle={!tabsBelow && tabs}>
        <ExportMenu brimlo={app} brimloTitle={selected?.title || "App"} output={selected?.output} />
        {/* In a narrow window, the sidebar with the profile menu is hidden. */}
        <span className="flex md:hidden">
          <ProfileMenu />
        </span>
      </WorkspaceHead>
      {tabsBelow && tabs && <div className="flex flex-none px-3 pb-2">{tabs}</div>}
      {metadata.role === "build" && (
        <Notice
          className="mx-3 mb-2 flex-none"
          action={
            <Button size="small" onClick={() => onWritten(false)}>
              Open workspace
            </Button>
          }
        >
          You can work on this workspace now. Opening it drops what isn't saved yet.
        </Notice>
      )}
      {metadata.role === "use" && wasBuilder && (
        <Notice
          tone="warn"
          className="mx-3 mb-2 flex-none"
          title="Your access was changed to “App only”"
          action={<CopyUnsent workspaceId={metadata.id} />}
        >
          You can still use the apps, but not edit or chat here. If you need to, ask {metadata.owner?.name ?? "the owner"}.
        </Notice>
      )}
      {isFolderSite && <FolderSiteLine workspaceId={metadata.id} address={null} owner={metadata.owner?.name ?? null} />}
      {metadata.role === "use" && !wasBuilder && selected && !isFolderSite && (
        <p className="flex-none border-b border-line px-5 pb-2 text-small text-ink-soft">
          What you enter is there for everyone. Ask {metadata.owner?.name ?? "the owner"} to change how{" "}
          {several ? "these apps work" : "this app works"}.
        </p>
      )}
      <div className="min-h-0 flex-1">
        {app && selected ? (
          <AppFrame
            key={selected.id}
            brimlo={app}
            reloadTrigger={selected.codeVersion}
            onWritten={onWritten}
            {...sendLater(metadata.id, selected)}
          />
        ) : (
          <EmptyState
            className="h-full"
            title="This workspace has no apps yet."
            description="An app appears as soon as somebody who works on it accepts its changes."
          />
        )}
      </div>
    </div>
  );
}
