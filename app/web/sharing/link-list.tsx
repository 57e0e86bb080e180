/*
 * Lists the workspace's share links, newest first, with actions to copy, rename and revoke each.
 * Copying and renaming are handled here, while revoking goes through the removal state passed in
 * by the parent, which the list of people can use as well. A finished copy or rename highlights
 * its row by id. Renaming swaps the row's title for a small form, and opening either that form or
 * a removal closes the other, so the two never compete for a row.
 */
import { useLayoutEffect, useRef, useState } from "react";
import type { ShareLink } from "../../../server-api/index.ts";
import { shortRelativeTime } from "../../common/amounts.ts";
import { errorMessageOr } from "../foundation/errors.ts";
import { whereLinkOpens } from "../foundation/links-for-others.ts";
import type { WorkspaceStub } from "../foundation/open-workspace.ts";
import { useTemporaryState } from "../foundation/use-temporary-state.ts";
import { addToast, Button, Check, Copy, focusIfLost, IconButton, Link, Pencil, TextInput, Trash2, X } from "../ui/index.ts";
import { AccessRow, peopleLose } from "./access-row.tsx";
import { AccessRoleBadge } from "./role-controls.tsx";
import { copyOrShowError } from "./share-lists.ts";
import type { useRemoval } from "./use-removal.ts";

/**
 * Given to useTemporaryState for the id of the copied link; while that id is set, its row shows a
 * check mark in place of the copy icon.
 */
const COPIED_FOR = 2_000;

type Props = {
  links: readonly ShareLink[];
  overseer: WorkspaceStub;
  /**
   * Asynchronous and able to fail, so copy() awaits it inside its try block.
   */
  findUrl: (linkId: string) => Promise<string>;
  touched: string | null;
  highlight: (id: string) => void;
  refresh: () => Promise<void>;
  removing: ReturnType<typeof useRemoval>;
};

export function LinkList({ links, overseer, findUrl, touched, highlight, refresh, removing }: Props) {
  // One id serves the whole list, so only one copy runs at a time. Just the row being copied is
  // disabled; clicks on other rows are ignored by the guard in copy().
  const [copying, setCopying] = useState<string | null>(null);
  const [copied, setCopied] = useTemporaryState<string>(COPIED_FOR);
  const [renaming, setRenaming] = useState<string | null>(null);

  async function copy(linkId: string) {
    if (copying) return;
    setCopying(linkId);
    try {
      const url = await findUrl(linkId);
      // copyOrShowError is given its own failure text, so a false result ends here without a
      // second toast.
      if (!(await copyOrShowError(url, "Could not copy share link."))) return;
      setCopied(linkId);
      highlight(linkId);
      addToast({ title: "Link copied to clipboard.", description: whereLinkOpens(url), variant: "success" });
    } catch (error) {
      addToast({ title: errorMessageOr(error, "Failed to copy share link."), variant: "error" });
    } finally {
      // Needed on every path, because a leftover id would make the guard above refuse all later
      // copies.
      setCopying(null);
    }
  }
  async function rename(linkId: string, name: string) {
    try {
      // An emptied field arrives as "" and is sent as undefined, the same form a link created
      // without a name uses.
      await overseer.updateShareLink(linkId, name || undefined);
      // Closes the form only once the server has accepted the name. If the update throws, this is
      // skipped and the form stays open with the typed text.
      setRenaming(null);
      await refresh();
      // Comes after the refresh, so the row already carries its new name when it is highlighted.
      highlight(linkId);
      addToast({ title: "Share link renamed.", variant: "success" });
    } catch (error) {
      addToast({ title: errorMessageOr(error, "Failed to rename share link."), variant: "error" });
    }
  }

  // With no links the heading is left out too, not just the rows.
  if (!links.length) return null;
  return (
    <section aria-labelledby="share-links">
      <h3 id="share-links" className="mb-1">
        Share links
      </h3>
      <ul>
        {links
          .toSorted((a, b) => Number(b.created) - Number(a.created))
          .map(({ linkId, note, role, createdBy, created }) => {
            // The removal state may concern a person or another link, so both kind and id have to
            // match. At most one row gets a removal; the others receive null and keep their usual
            // buttons.
            const removal = removing.removal?.kind === "revoke" && removing.removal.id === linkId ? removing.removal : null;
            const name = note || "share link";
            return (
              <AccessRow
                key={linkId}
                picture={
                  <span className="grid size-8 flex-none place-content-center text-ink-soft">
                    <Link />
                  </span>
                }
                title={
                  renaming === linkId ? (
                    <LinkName name={note ?? ""} onSave={(next) => rename(linkId, next)} onClose={() => setRenaming(null)} />
                  ) : (
                    note || "Untitled link"
                  )
                }
                detail={`Created by ${createdBy.name} · ${shortRelativeTime(created)}`}
                touched={touched === linkId}
                removal={removal}
                confirming={removing.confirming}
                question={`${peopleLose(removal?.dependents.length ?? 0)} access through this link. Keep anyone?`}
                onConfirm={removing.confirm}
                onCancel={removing.cancel}
                onKeep={removing.keep}
              >
                <AccessRoleBadge role={role} />
                <span className="flex flex-none">
                  <IconButton
                    label={`Copy ${name}`}
                    disabled={removing.confirming || copying === linkId}
                    onClick={() => copy(linkId)}
                  >
                    {copied === linkId ? <Check /> : <Copy />}
                  </IconButton>
                  <IconButton
                    label={`Rename ${name}`}
                    className="share-quiet"
                    data-renames=""
                    disabled={removing.confirming}
                    onClick={() => {
                      // This button is hidden while its own row is being removed, so what gets
                      // cancelled here is a removal started on another row or in the list of
                      // people.
                      removing.cancel();
                      setRenaming(linkId);
                    }}
                  >
                    <Pencil />
                  </IconButton>
                  <IconButton
                    label={`Revoke ${name}`}
                    danger
                    className="share-quiet"
                    disabled={removing.confirming}
                    onClick={() => {
                      // The action buttons stay visible beside the rename form, so the form being
                      // closed may be the one in this very row. Its unsaved text is dropped.
                      setRenaming(null);
                      void removing.begin("revoke", linkId);
                    }}
                  >
                    <Trash2 />
                  </IconButton>
                </span>
              </AccessRow>
            );
          })}
      </ul>
    </section>
  );
}

/** The text field for renaming a link. */
function LinkName({ name, onSave, onClose }: { name: string; onSave: (name: string) => Promise<void>; onClose: () => void }) {
  // Takes the name only when the form mounts, so a refresh of the list during editing doesn't
  // overwrite the typed text.
  const [text, setText] = useState(name);
  const [saving, setSaving] = useState(false);
  const form = useRef<HTMLFormElement>(null);
  useLayoutEffect(() => {
    // The row is looked up on mount, because the form's ref may already be cleared when the
    // cleanup runs. The row outlives the form, so focus can go to its Rename button, marked with
    // data-renames.
    const row = form.current!.closest("li");
    return () => focusIfLost(() => row?.querySelector<HTMLElement>("[data-renames]"));
  }, []);
  async function save() {
    if (saving) return;
    // An unchanged name closes the form without a server call: "Docs " trims to "Docs". An unnamed
    // link passes "" as its name, so saving an empty field for it ends here as well.
    if (text.trim() === name) return onClose();
    setSaving(true);
    await onSave(text.trim());
    // The onSave given by the list reports its own errors and doesn't reject, so this line is
    // reached after a failure too and unlocks the field for another try.
    setSaving(false);
  }
  return (
    <form
      ref={form}
      data-own-escape=""
      className="flex items-center gap-1 p-0.5"
      onSubmit={(event) => {
        // Keeps the browser from submitting the form and reloading the page, since save() does the
        // work.
        event.preventDefault();
        void save();
      }}
      onKeyDown={(event) => event.key === "Escape" && onClose()}
    >
      <TextInput
        aria-label="Share link name"
        autoFocus
        onFocus={(event) => event.currentTarget.select()}
        value={text}
        disabled={saving}
        onChange={(event) => setText(event.target.value)}
      />
      <Button type="submit" busy={saving}>
        Save
      </Button>
      <IconButton label="Cancel renaming" onClick={onClose}>
        <X />
      </IconButton>
    </form>
  );
}
