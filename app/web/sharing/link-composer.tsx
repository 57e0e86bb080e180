/*
 * Creates a share link in three views chosen by the link prop: a button, a form, and a banner with
 * the finished URL. The parent owns that value and the role, so each step is requested through
 * onLinkChange and shows once the parent passes the new value back. Creation gets a key and id
 * from the server, has rememberUrl turn them into a URL, and then lets the parent react through
 * onCreated.
 */
import { useState } from "react";
import type { WorkspaceRole } from "../../../server-api/index.ts";
import { errorMessageOr } from "../foundation/errors.ts";
import type { WorkspaceStub } from "../foundation/open-workspace.ts";
import { addToast, Button, IconButton, Link, TextInput, X } from "../ui/index.ts";
import { ReadyBanner } from "./ready-banner.tsx";
import { ShareRolePicker } from "./role-controls.tsx";
import { copyOrShowError } from "./share-lists.ts";

/** Closed, being edited, or created: the URL then stays visible until it is dismissed or revoked. */
export type NewLink = "closed" | "open" | { linkId: string; url: string; copied: boolean };

export function LinkComposer({
  overseer,
  link,
  onLinkChange,
  role,
  onRoleChange,
  rememberUrl,
  onCreated,
}: {
  overseer: WorkspaceStub;
  link: NewLink;
  onLinkChange: (link: NewLink) => void;
  role: WorkspaceRole;
  onRoleChange: (role: WorkspaceRole) => void;
  rememberUrl: (linkId: string, key: string) => string;
  onCreated: (linkId: string) => Promise<void>;
}) {
  // Declared above the view branches, so a name typed before cancelling is still there when the
  // form is reopened. Only a successful creation clears it.
  const [name, setName] = useState("");
  const [creating, setCreating] = useState(false);

  async function create() {
    if (creating) return;
    setCreating(true);
    try {
      // A blank name is sent as undefined: "  " trims to "", which the || turns into undefined.
      const { key, linkId } = await overseer.createShareLink(role, name.trim() || undefined);
      // Switches to the banner before onCreated is awaited, so the URL can be copied without
      // waiting for the parent.
      onLinkChange({ linkId, url: rememberUrl(linkId, key), copied: false });
      setName("");
      await onCreated(linkId);
    } catch (error) {
      addToast({ title: errorMessageOr(error, "Failed to create share link."), variant: "error" });
    } finally {
      // Also runs after a failure, when the link value is still "open", so the form unlocks with
      // its name and role intact.
      setCreating(false);
    }
  }

  if (link === "closed") {
    return (
      <Button className="w-full" onClick={() => onLinkChange("open")}>
        <Link />
        Create a share link
      </Button>
    );
  }
  if (link === "open") {
    return (
      <form
        className="flex gap-2"
        onSubmit={(event) => {
          event.preventDefault();
          void create();
        }}
      >
        <TextInput
          aria-label="Share link name (optional)"
          placeholder="Name this link (optional)…"
          autoFocus
          className="h-8 min-w-0 flex-1"
          disabled={creating}
          value={name}
          onChange={(event) => setName(event.target.value)}
        />
        <ShareRolePicker value={role} onValueChange={onRoleChange} disabled={creating} ariaLabel="Access granted by link" />
        <Button type="submit" busy={creating}>
          {creating ? "Creating…" : "Create link"}
        </Button>
        <IconButton label="Cancel creating link" onClick={() => onLinkChange("closed")}>
          <X />
        </IconButton>
      </form>
    );
  }
  // Only the object form of the link value is left here, which is what lets the code below read
  // its url and copied fields.
  return (
    <ReadyBanner
      title={link.copied ? "Link copied" : "Link ready"}
      hint="You can copy it again anytime from Share links"
      url={link.url}
      copyLabel="Copy"
      copied={link.copied}
      onCopy={async () => {
        // The copied flag is stored in the parent's link value, so the title and button follow
        // from the same object as the URL. A failed copy leaves it unchanged.
        if (await copyOrShowError(link.url, "Could not copy share link.")) onLinkChange({ ...link, copied: true });
      }}
      dismissLabel="Dismiss created link"
      onDismiss={() => onLinkChange("closed")}
    />
  );
}
