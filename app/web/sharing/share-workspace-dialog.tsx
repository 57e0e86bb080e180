/*
 * Renders the sharing dialog of one workspace, or just a notice when its metadata prohibits
 * sharing. The outer component keeps the chosen roles, while the inner one loads the people and
 * links and hands them, with shared callbacks, to the invite row, the link composer and the lists.
 * A role change goes to the server first; then the lists are refreshed and the affected row is
 * highlighted.
 */
import { useEffect, useRef, useState } from "react";
import type { BrimloMetadata, CurrentUser, Profile, WorkspaceRole } from "../../../server-api/index.ts";
import { formatList } from "../../common/format-list.ts";
import { friendlyErrorMessage } from "../foundation/errors.ts";
import type { WorkspaceStub } from "../foundation/open-workspace.ts";
import type { AccountStub } from "../foundation/session/rpc-session.ts";
import { useApps } from "../foundation/use-apps.ts";
import { addToast, Button, Dialog, Notice, Skeleton } from "../ui/index.ts";
import { shareRoleLabel } from "./access-roles.ts";
import { InviteRow } from "./invite-row.tsx";
import { LinkComposer, type NewLink } from "./link-composer.tsx";
import { LinkList } from "./link-list.tsx";
import { PeopleList } from "./people-list.tsx";
import { RecipientVerification } from "./recipient-verification.tsx";
import { useShareLists, useShareUrls } from "./share-lists.ts";
import "./sharing.css";
import { useRemoval } from "./use-removal.ts";

type Props = {
  overseer: WorkspaceStub;
  metadata: BrimloMetadata;
  currentUser: CurrentUser | null;
  authenticatedApi: AccountStub;
};

/**
 * The outer dialog uses these itself and passes only the rest of its props on to `Sharing`.
 */
type Opened = {
  open: boolean;
  onClose: () => void;
  /** What invited people can't do in this workspace although their role allows it. */
  note?: string;
};

/** Shares a cloud workspace: people, links, and their roles. */
export function ShareWorkspaceDialog({ open, onClose, note, ...props }: Opened & Props) {
  // Both roles are kept above the part that is remounted, so a choice outlasts closing and
  // reopening the dialog as long as this component stays mounted.
  const [inviteRole, setInviteRole] = useState<WorkspaceRole>("use");
  const [linkRole, setLinkRole] = useState<WorkspaceRole>("use");
  return (
    <Dialog
      open={open}
      onOpenChange={(next) => !next && onClose()}
      title={`Share “${props.metadata.title || "Untitled workspace"}”`}
      description={["Invite people or share a link.", note].filter(Boolean).join(" ")}
      className="max-w-160"
      scrolls
    >
      {props.metadata.sharingProhibited ? (
        <Notice tone="warn" title="This workspace can’t be shared">
          <p>It has observed sensitive data that can only be accessed by you, the owner.</p>
          <p className="mt-1">
            To share something similar, create a blueprint from an app in this workspace, then use it to create a new workspace.
          </p>
        </Notice>
      ) : (
        <Sharing {...props} roles={{ inviteRole, setInviteRole, linkRole, setLinkRole }} />
      )}
    </Dialog>
  );
}

type Roles = {
  inviteRole: WorkspaceRole;
  setInviteRole: (role: WorkspaceRole) => void;
  linkRole: WorkspaceRole;
  setLinkRole: (role: WorkspaceRole) => void;
};

/** Remounted each time the dialog opens. */
function Sharing({ overseer, metadata, currentUser, authenticatedApi, roles }: Props & { roles: Roles }) {
  // `failed` is true only while there are no lists at all. After a failed reload the old lists
  // stay on screen, so the error notice and the lists don't appear together.
  const { lists, failed, reload, refresh, touched, highlight } = useShareLists(overseer, metadata.id);
  // Another member may have changed the access: reload.
  const known = useRef(metadata);
  // The ref starts with the metadata of the first render, so mounting doesn't cause a second load.
  // The comparison is by identity: a new metadata object triggers a reload even if its fields are
  // equal.
  useEffect(() => {
    if (known.current !== metadata) reload();
    known.current = metadata;
  }, [metadata, reload]);
  // The link composer fills this cache through `remember` and the link list reads it through
  // `find`. It lives in the remounted part, so it starts empty at each opening.
  const urls = useShareUrls(overseer, metadata.id);
  const [link, setLink] = useState<NewLink>("closed");
  const removing = useRemoval(overseer, {
    refresh,
    // Closes the composer only if it shows the link that was just revoked. With link "a" on
    // display, revoking "b" leaves it alone. The updater form looks at the state of that moment,
    // not at the one from when the removal began.
    onRevoked: (linkId) => setLink((shown) => (typeof shown === "object" && shown.linkId === linkId ? "closed" : shown)),
  });
  // The highlight lasts only briefly, so the row has to be in the list before it starts. If the
  // refresh rejects, nothing is highlighted and the caller gets the error.
  async function show(id: string) {
    await refresh();
    highlight(id);
  }
  // Shared by the invite row and the people list, so a role change is reported and highlighted the
  // same way from both.
  async function changeAccess({ id, name }: Profile, role: WorkspaceRole) {
    try {
      await overseer.setCollaboratorRole(id, role);
      addToast({ title: `${name} has “${shareRoleLabel(role)}” access now`, variant: "success" });
      await show(id);
    } catch (error) {
      addToast({ title: friendlyErrorMessage(error, `Couldn’t change what ${name} may do.`), variant: "error" });
    }
  }
  return (
    <>
      <div className="share-strip">
        <InviteRow
          overseer={overseer}
          workspaceId={metadata.id}
          role={roles.inviteRole}
          onRoleChange={roles.setInviteRole}
          onAdded={show}
          onAccessChange={changeAccess}
        />
        <LinkComposer
          overseer={overseer}
          link={link}
          onLinkChange={setLink}
          role={roles.linkRole}
          onRoleChange={roles.setLinkRole}
          rememberUrl={urls.remember}
          onCreated={show}
        />
      </div>
      {(roles.inviteRole === "use" || (link !== "closed" && roles.linkRole === "use")) && (
        <OpenApps
          overseer={overseer}
          onShareWorkspace={() => {
            // Both roles must change, because the hint appears if either one is "use". With
            // "build" for invitations and "use" for an open link, changing the first alone would
            // leave the hint in place.
            roles.setInviteRole("build");
            roles.setLinkRole("build");
          }}
        />
      )}
      <RecipientVerification
        overseer={overseer}
        workspaceId={metadata.id}
        isOwner={!metadata.owner}
        inviteRole={roles.inviteRole}
        linkRole={link === "closed" ? null : roles.linkRole}
      />
      {failed && (
        <Notice tone="bad" action={<Button onClick={reload}>Try again</Button>}>
          Who has access couldn’t be loaded.
        </Notice>
      )}
      {lists ? (
        <>
          <PeopleList
            people={lists.people}
            links={lists.links}
            metadata={metadata}
            currentUser={currentUser}
            api={authenticatedApi}
            touched={touched}
            removing={removing}
            onAccessChange={changeAccess}
          />
          <LinkList
            links={lists.links}
            overseer={overseer}
            findUrl={urls.find}
            touched={touched}
            highlight={highlight}
            refresh={refresh}
            removing={removing}
          />
        </>
      ) : (
        !failed && (
          <div role="status" aria-label="Loading who has access" className="grid gap-3">
            <Skeleton className="h-8" />
            <Skeleton className="h-8" />
          </div>
        )
      )}
    </>
  );
}

/** Lists the apps that people with the role "App only" can open: all apps of the workspace, also those that weren't meant to be shared. */
function OpenApps({ overseer, onShareWorkspace }: Pick<Props, "overseer"> & { onShareWorkspace: () => void }) {
  // Stays undefined until the apps are known, and then nothing is rendered. An entry with a
  // `chatId` counts as a draft, one without as an app: of two entries with one draft, `all` has 2
  // and `apps` has 1.
  const all = useApps(overseer)?.filter(({ output }) => output?.id !== "site");
  if (!all) return null;
  const apps = all.filter(({ chatId }) => chatId === undefined);
  const [draft] = all;
  // With `apps` empty, each entry left in `all` has a `chatId`, so the first one is sure to be a
  // draft. Further drafts aren't named.
  if (!apps.length && draft) {
    return (
      <Notice tone="warn">
        With “{shareRoleLabel("use")}” access, people see nothing here yet: “{draft.title}” is still a draft. Accept its changes
        first.
      </Notice>
    );
  }
  // Reached only when `all` is empty too, since a draft would have returned above.
  if (!apps.length) {
    return (
      <Notice tone="warn" action={<Button onClick={onShareWorkspace}>Choose “{shareRoleLabel("build")}”</Button>}>
        With “{shareRoleLabel("use")}” access, people see nothing here yet, because this workspace has no app. With “
        {shareRoleLabel("build")}” access, they can read and write in its chats.
      </Notice>
    );
  }
  return (
    <p className="text-small text-ink-soft">
      With “{shareRoleLabel("use")}” access, people see {formatList(apps.map(({ title }) => `“${title}”`))}, and can enter things
      there.
    </p>
  );
}
