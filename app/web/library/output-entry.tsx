/*
 * Draws one output either as a card or as a list row, with the same link, title and actions menu
 * in both. The entry comes in through the props; the only state kept here is whether a menu is
 * open. Rename and remove aren't carried out here: the menu calls `openDialog` with the entry and
 * the kind of dialog, and the owner of that callback does the rest.
 */
import { Link, type LinkProps } from "@tanstack/react-router";
import { memo, useState } from "react";
import type { OutputEntry } from "../../../server-api/index.ts";
import { formatTimeAgo } from "../../common/amounts.ts";
import { outputFormatIcon, WEBSITE_ICON } from "../foundation/output-format-icons.ts";
import { OutputFormatBadge } from "../studio/output-badge.tsx";
import { OutputFormatThumbnail } from "../studio/output-drawing.tsx";
import "./library.css";
import { Button, Clock, Ellipsis, LayoutGrid, Menu, MenuItem, MenuSeparator, Pencil, Pill, Trash2 } from "../ui/index.ts";
import { canChangeOutput, resolveOutputFormat } from "./output-kinds.ts";

type DialogKind = "rename" | "remove";
/**
 * `openDialog` receives the entry as an argument, so a single function can serve a whole list. It
 * should keep its identity between renders: a new function each time would make the `memo` of
 * cards and rows useless.
 */
type Props = { entry: OutputEntry; openDialog: (entry: OutputEntry, kind: DialogKind) => void };

/**
 * `satisfies` checks the object but keeps the literal type of `to`, from which the router derives
 * the allowed `params` and `search`. The menu's "Open workspace" link goes to the same route
 * without `w`.
 */
const linkTo = ({ workspaceId, workpieceId }: OutputEntry) =>
  ({ to: "/workspace/$id", params: { id: workspaceId }, search: { w: workpieceId } }) satisfies LinkProps;
/**
 * The id is tested first because `resolveOutputFormat` goes by the icon name alone: a "site" with
 * an unknown icon name would otherwise get the app's icon. An entry without `output` fails the
 * test and gets "appWindow" from the default kind.
 */
const iconOf = ({ output }: OutputEntry) => (output?.id === "site" ? WEBSITE_ICON : resolveOutputFormat(output).icon);
/**
 * The time belongs to the workspace, not to this output, which is why the text says so.
 */
const active = ({ lastActive }: OutputEntry) => `Workspace active ${formatTimeAgo(lastActive)}`;

/** The "Draft" label marks outputs that exist only in a chat's unapplied changes, and disappear if the person discards those. */
const Title = ({ entry: { title, draft }, look }: { entry: OutputEntry; look: string }) => (
  <span className="flex items-center gap-2">
    <strong className={`truncate ${look}`} dir="auto" title={title}>
      {title || "Untitled"}
    </strong>
    {draft && <Pill tone="outline">Draft</Pill>}
  </span>
);

/** Each card has a menu, and few are opened: the menu is mounted on the first click. */
function OutputActionsMenu({ entry, openDialog }: Props) {
  // `null` means never opened, `true` open and `false` closed again. Closing sets `false`, not
  // `null`, so a menu that was opened once stays mounted.
  const [open, setOpen] = useState<boolean | null>(null);
  // The same element is first drawn alone and later serves as the menu's trigger. Its own click
  // handler exists only before the first opening; from then on the state changes through
  // `onOpenChange`.
  const button = (
    <Button
      variant="quiet"
      size="small"
      data-square=""
      aria-label="Output actions"
      aria-haspopup="menu"
      onClick={open === null ? () => setOpen(true) : undefined}
    >
      <Ellipsis />
    </Button>
  );
  if (open === null) return button;
  // The capital letter is required: JSX would take a lowercase name for an HTML tag.
  const Sign = outputFormatIcon(iconOf(entry));
  // The entries depend on the person's rights and on the draft state. Someone else's output with a
  // role other than "build" offers just the two links, an own draft adds "Rename", and an own
  // output that isn't a draft adds "Remove" too.
  return (
    <Menu align="end" open={open} onOpenChange={setOpen} trigger={button}>
      <MenuItem asChild>
        <Link {...linkTo(entry)}>
          <Sign />
          Open
        </Link>
      </MenuItem>
      <MenuItem asChild>
        <Link to="/workspace/$id" params={{ id: entry.workspaceId }}>
          <LayoutGrid />
          Open workspace
        </Link>
      </MenuItem>
      {canChangeOutput(entry) && (
        <>
          <MenuSeparator />
          <MenuItem icon={<Pencil />} onSelect={() => openDialog(entry, "rename")}>
            Rename
          </MenuItem>
          {!entry.draft && (
            <MenuItem icon={<Trash2 />} danger onSelect={() => openDialog(entry, "remove")}>
              Remove
            </MenuItem>
          )}
        </>
      )}
    </Menu>
  );
}

/** A card with the output's thumbnail that opens the output. */
export const OutputCard = memo(function OutputCard({ entry, openDialog }: Props) {
  const { workspaceTitle, owner } = entry;
  const icon = iconOf(entry);
  // The menu stands beside the link, not inside it, so that a click on its button doesn't also
  // open the output.
  return (
    <li className="output-card">
      <OutputFormatThumbnail icon={icon} />
      <Link {...linkTo(entry)} className="mt-2.5 flex gap-2.5 px-0.5">
        <OutputFormatBadge icon={icon} />
        <span className="min-w-0 flex-1 text-small text-ink-soft">
          <Title entry={entry} look="text-base text-ink" />
          <span className="block truncate" title={workspaceTitle}>
            {workspaceTitle || "Untitled workspace"}
            {owner && ` · Shared by ${owner.name}`}
          </span>
          <span className="block truncate">{active(entry)}</span>
        </span>
      </Link>
      <OutputActionsMenu entry={entry} openDialog={openDialog} />
    </li>
  );
});

/** The same as a list row. */
export const OutputRow = memo(function OutputRow({ entry, openDialog }: Props) {
  const { workspaceTitle, owner, output } = entry;
  const { noun } = resolveOutputFormat(output);
  // The owner and time columns disappear when the container is narrower than 680 pixels. The
  // badge, title, kind, workspace name and menu remain.
  return (
    <li className="ui-thing">
      <Link {...linkTo(entry)} className="ui-thing-main">
        <OutputFormatBadge icon={iconOf(entry)} />
        <span className="min-w-0 flex-1">
          <Title entry={entry} look="font-medium" />
          <span className="block truncate text-small text-ink-soft" title={workspaceTitle}>
            {noun} · {workspaceTitle || "Untitled workspace"}
          </span>
        </span>
        <span
          className="w-44 truncate text-small text-ink-soft @max-[680px]:hidden"
          title={owner ? `In a workspace shared by ${owner.name}` : "In a workspace you created"}
        >
          {owner ? `Shared by ${owner.name}` : "Created by you"}
        </span>
        <span className="flex w-46 items-center gap-1.5 text-small text-ink-soft @max-[680px]:hidden">
          <Clock className="size-3.5" />
          {active(entry)}
        </span>
      </Link>
      <OutputActionsMenu entry={entry} openDialog={openDialog} />
    </li>
  );
});
