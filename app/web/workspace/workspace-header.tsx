/*
 * Renders the bar at the top of workspace pages and, for people who may edit, the controls in it.
 * The basic head lays out logo, title, owner, a middle area and the children it is given, and also
 * works before any metadata has arrived. The editing header fills it with a title that can be
 * renamed and with buttons that open the dialogs for templates, sharing and deletion. Renaming and
 * deleting call the overseer first and tell the rest of the app only after that succeeded.
 */
import { Link, useNavigate } from "@tanstack/react-router";
import type { RpcStub } from "capnweb";
import { type ReactNode, useState } from "react";
import type { Brimlo, BrimloMetadata } from "../../../server-api/index.ts";
import { AnnouncementBanner } from "../foundation/announcement-banner.tsx";
import { SiteLogo } from "../foundation/look/site-logo.tsx";
import type { WorkspaceStub } from "../foundation/open-workspace.ts";
import { useSiteName } from "../foundation/server-config.tsx";
import { useAuthenticatedApi } from "../foundation/session/session-context.tsx";
import { ShareWorkspaceDialog } from "../sharing/share-workspace-dialog.tsx";
import { DeletionImpact } from "../studio/deletion-impact.tsx";
import { OpenSidePanelButton } from "../studio/workbench/open-side-panel-button.tsx";
import { announceWorkspaceDeleted } from "../studio/workspace-events.ts";
import {
  Activity,
  addToast,
  Button,
  Check,
  ConfirmDialog,
  IconButton,
  LayoutTemplate,
  Pencil,
  Pill,
  TextInput,
  Tooltip,
  Trash2,
  UserPlus,
  X,
} from "../ui/index.ts";
import { PresenceStack } from "./presence.tsx";
import { TemplatesDialog } from "./templates/templates-dialog.tsx";

type HeadProps = {
  /** Undefined while loading, and if the workspace can't be opened. */
  metadata?: BrimloMetadata;
  overseer?: WorkspaceStub;
  title?: ReactNode;
  /** Replaces the server's announcement. */
  middle?: ReactNode;
  children?: ReactNode;
};

/** Header of all workspace pages. */
export function WorkspaceHead({ metadata, overseer, title, middle, children }: HeadProps) {
  const siteName = useSiteName();
  // `title` falls back only if it is null or undefined, but `middle` also if it is false or empty.
  // So a caller can pass `condition && element` as `middle` and still get the announcement when
  // the condition is false.
  return (
    <header
      className="window-drag flex h-14 flex-none items-center gap-2 pr-3 pb-2"
      style={{ paddingLeft: "calc(20px + var(--studio-header-inset, 0px))" }}
    >
      <Link to="/" aria-label={`Home: ${siteName}`} className="flex flex-none items-center gap-2 rounded-control text-ink-soft">
        <SiteLogo size={20} />
        <span className="max-sm:hidden">{siteName}</span>
      </Link>
      {metadata && (
        <span aria-hidden="true" className="text-ink-faint">
          /
        </span>
      )}
      {title ?? (metadata && <h1 className="truncate font-semibold">{metadata.title}</h1>)}
      {metadata?.owner && <span className="flex-none text-ink-soft max-sm:hidden">by {metadata.owner.name}</span>}
      <div className="flex min-w-0 flex-1 justify-center">{middle || <AnnouncementBanner className="min-w-0 px-2" />}</div>
      {overseer && <PresenceStack overseer={overseer} />}
      {children}
      <OpenSidePanelButton />
    </header>
  );
}

type Props = {
  metadata: BrimloMetadata;
  overseer: WorkspaceStub;
  /**
   * Only shows "Reconnecting…" and doesn't disable the buttons.
   */
  connectionLost: boolean;
  /** Number of agent actions that wait for approval. */
  waiting: number;
  /** The shown app. */
  app: RpcStub<Brimlo> | null;
  /** Id of its output format. */
  outputId: string | undefined;
  /** The workspace contains a website that was published from a folder. */
  isFolderSite: boolean;
  onOpenActivity: () => void;
  /**
   * Called with the trimmed title after the server accepted it. The header shows `metadata.title`,
   * so the caller must update the metadata for the new title to appear.
   */
  onRename: (title: string) => void;
};

/** Header for people who may edit the workspace. */
export function WorkspaceHeader(props: Props) {
  const { metadata, overseer, connectionLost, waiting, app, outputId, isFolderSite, onOpenActivity, onRename } = props;
  // Each dialog has its own flag. Those for sharing and deleting stay mounted and get theirs as
  // `open`.
  const [deleting, setDeleting] = useState(false);
  const [sharing, setSharing] = useState(false);
  // Mounts the dialog anew for each opening, which resets its form and its delete question. The
  // dialog also needs an app, so it disappears if `app` becomes null.
  const [templates, setTemplates] = useState(false);
  const { authenticatedApi, currentUser } = useAuthenticatedApi();
  const navigate = useNavigate();
  // Runs once the deletion is confirmed. A failed call is handled here, so the dialog's
  // `onConfirm` doesn't see it as a rejection.
  async function remove() {
    try {
      await overseer.deleteSelf();
    } catch (error) {
      console.error("Failed to delete workspace:", error);
      addToast({ title: "Failed to delete workspace", variant: "error" });
      // The deletion isn't confirmed by the server, so neither the announcement nor the navigation
      // may run.
      return;
    }
    announceWorkspaceDeleted(metadata.id);
    void navigate({ to: "/" });
  }
  // Deleting is offered only if `metadata.owner` is missing; with an owner, the head shows "by"
  // and the name. If `waiting` is 3, the activity button adds "3 to review". At 0 it gets
  // `data-square` and shows just the icon.
  return (
    <>
      <WorkspaceHead
        metadata={metadata}
        overseer={overseer}
        title={<WorkspaceTitle title={metadata.title} overseer={overseer} onRename={onRename} />}
      >
        {connectionLost && (
          <Pill tone="warn" role="status">
            Reconnecting…
          </Pill>
        )}
        <Tooltip label="Activity">
          <Button
            variant="quiet"
            data-square={waiting ? undefined : ""}
            aria-label={waiting ? `Activity, ${waiting} to review` : "Activity"}
            onClick={onOpenActivity}
          >
            <Activity />
            {waiting > 0 && <Pill tone="warn">{waiting} to review</Pill>}
          </Button>
        </Tooltip>
        <IconButton label="Templates" disabled={!app} onClick={() => setTemplates(true)}>
          <LayoutTemplate />
        </IconButton>
        <Button onClick={() => setSharing(true)} aria-label="Share workspace">
          <UserPlus />
          <span className="max-sm:hidden">Share</span>
        </Button>
        {!metadata.owner && (
          <IconButton label="Delete workspace" onClick={() => setDeleting(true)}>
            <Trash2 />
          </IconButton>
        )}
      </WorkspaceHead>
      {templates && app && (
        <TemplatesDialog
          overseer={overseer}
          brimlo={app}
          outputId={outputId}
          workspace={metadata}
          onClose={() => setTemplates(false)}
        />
      )}
      <ShareWorkspaceDialog
        open={sharing}
        onClose={() => setSharing(false)}
        {...(isFolderSite && { note: "The website itself is changed only on the computer that it was published from." })}
        overseer={overseer}
        metadata={metadata}
        currentUser={currentUser}
        authenticatedApi={authenticatedApi}
      />
      <ConfirmDialog
        open={deleting}
        onOpenChange={setDeleting}
        title="Delete workspace?"
        description={
          <>
            This removes <strong className="font-medium">{metadata.title}</strong>. You can't undo this.
            <DeletionImpact workspaceId={metadata.id} />
          </>
        }
        confirmLabel="Delete"
        danger
        onConfirm={remove}
      />
    </>
  );
}

function WorkspaceTitle({
  title,
  overseer,
  onRename,
}: {
  title: string;
  overseer: WorkspaceStub;
  onRename: (title: string) => void;
}) {
  // Null shows the heading, a string shows the form. The check must be against null, because an
  // emptied field is "" and is still being edited.
  const [draft, setDraft] = useState<string | null>(null);
  if (draft === null) {
    return (
      <span className="group flex min-w-0 items-center gap-1">
        <h1 className="truncate font-semibold">{title}</h1>
        <IconButton
          label="Rename workspace"
          size="small"
          className="opacity-0 group-hover:opacity-100 focus-visible:opacity-100"
          onClick={() => setDraft(title)}
        >
          <Pencil />
        </IconButton>
      </span>
    );
  }
  // A draft of " Budget " becomes "Budget". Only spaces give "", which disables the save button
  // and makes `save` return without a call.
  const next = draft.trim();
  async function save() {
    if (!next) return;
    try {
      await overseer.setTitle(next);
      // Comes before the form closes, so that the heading that returns can show the new title.
      onRename(next);
      setDraft(null);
    } catch {
      // The draft is kept, so the person can try again without typing it anew.
      addToast({ title: "Failed to update title", variant: "error" });
    }
  }
  // Escape pressed anywhere in the form drops the draft, as the cancel button does. The next edit
  // starts from `title` again.
  return (
    <form
      className="flex min-w-0 items-center gap-1"
      onSubmit={(event) => {
        event.preventDefault();
        void save();
      }}
      onKeyDown={(event) => event.key === "Escape" && setDraft(null)}
    >
      <TextInput aria-label="Workspace title" autoFocus value={draft} onChange={(event) => setDraft(event.target.value)} />
      <IconButton label="Save workspace title" size="small" type="submit" disabled={!next}>
        <Check />
      </IconButton>
      <IconButton label="Cancel title edit" size="small" onClick={() => setDraft(null)}>
        <X />
      </IconButton>
    </form>
  );
}
