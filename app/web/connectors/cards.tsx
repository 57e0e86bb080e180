/*
 * Draws the cards and rows for connected accounts, services that can be connected, and directory
 * resources. Most cards only choose a tile, texts and a trailing element and pass them to `Entry`,
 * which owns the layout and the clickable surface; `FeaturedCard` is a button of its own. No state
 * is kept here: data and callbacks come in as props, and clicks go back out through the callbacks.
 */
import type { ReactNode } from "react";
import { accountLabel, type ConnectedAccount } from "../connections/connected-accounts.ts";
import { ResourceTile, VendorLogoTile } from "../connections/logo-tile.tsx";
import { Button, ChevronRight, Plus, RefreshCw } from "../ui/index.ts";
import { type Connector, type DirectoryAction, type DirectoryItem, resourceAuthLabel } from "./directory.ts";

/**
 * In a grid, the text of an entry may take two lines below the title. In a list, it is cut to one
 * line beside it.
 */
export type View = "grid" | "list";

/** A card that is one large button. Its `action` button is placed above that one. */
function Entry({
  label,
  disabled,
  tile,
  title,
  meta,
  text,
  trailing,
  view,
  className,
  onOpen,
}: {
  /**
   * Accessible name of the large button, which has no text of its own. Without it, `title` is
   * used.
   */
  label?: string;
  /**
   * Set on the large button only, but the `has-[>button:disabled]` class then fades the entire
   * entry.
   */
  disabled?: boolean;
  tile: ReactNode;
  title: string;
  /**
   * When present, the title is limited to 70% of the line, so that a long title can't push this
   * out of sight.
   */
  meta?: ReactNode;
  text?: string;
  /**
   * A control in here needs the class `relative`. Without it, the absolutely positioned large
   * button would lie on top and take its clicks.
   */
  trailing: ReactNode;
  view: View;
  className: string;
  onOpen: () => void;
}) {
  // The button is stretched over the content instead of wrapping it, because HTML doesn't allow a
  // button inside a button, and `trailing` may contain one.
  return (
    <div className={`relative flex items-center hover:bg-tint has-[>button:disabled]:opacity-60 ${className}`}>
      <button
        type="button"
        aria-label={label ?? title}
        disabled={disabled}
        className="absolute inset-0 rounded-[inherit] focus-visible:-outline-offset-2"
        onClick={onOpen}
      />
      {tile}
      <span className={`min-w-0 flex-1 ${view === "list" ? "flex items-baseline gap-2" : ""}`}>
        <span className="flex min-w-0 items-baseline gap-2">
          <span className={`truncate font-medium ${meta ? "max-w-[70%] flex-none" : ""}`} dir="auto">
            {title}
          </span>
          {meta && <span className="min-w-0 truncate text-small text-ink-soft">{meta}</span>}
        </span>
        {text && (
          <span className={`text-small text-ink-soft ${view === "grid" ? "line-clamp-2" : "min-w-0 flex-1 truncate"}`}>
            {text}
          </span>
        )}
      </span>
      {trailing}
    </div>
  );
}

const mark = "flex-none text-ink-faint";

/** A connected account. Only accounts with expired credentials have a button. */
export function AccountCard({
  account: { accountDescription: description, vendorDescription: vendor, credentialsValid },
  view,
  reconnecting,
  onOpen,
  onReconnect,
}: {
  account: ConnectedAccount;
  view: View;
  /**
   * Disables only the Reconnect button. The card itself can still be opened meanwhile.
   */
  reconnecting: boolean;
  onOpen: () => void;
  onReconnect: () => void;
}) {
  const { displayName, logo, color, tagline } = vendor;
  // With expired credentials, the warning takes the place of the account's label. The accessible
  // name still contains that label, so two accounts of one service stay distinguishable. A list
  // row leaves out the tagline.
  return (
    <Entry
      label={`${displayName}: ${accountLabel(description)}`}
      tile={
        <VendorLogoTile
          url={logo?.url}
          color={color}
          name={displayName}
          size={view === "grid" ? 36 : 24}
          state={credentialsValid ? "good" : "bad"}
        />
      }
      title={displayName}
      meta={credentialsValid ? accountLabel(description) : <span className="text-bad">Credentials expired</span>}
      text={view === "grid" ? tagline : undefined}
      view={view}
      className={view === "grid" ? "min-h-15 gap-3.5 px-4 py-2.5" : "min-h-11 gap-3 px-4"}
      onOpen={onOpen}
      trailing={
        credentialsValid ? (
          <ChevronRight className={mark} />
        ) : (
          <Button size="small" className="relative" disabled={reconnecting} onClick={onReconnect}>
            <RefreshCw /> {reconnecting ? "Opening..." : "Reconnect"}
          </Button>
        )
      }
    />
  );
}

/** A service that can be connected. */
export function ConnectorCard({ connector, view, onOpen }: { connector: Connector; view: View; onOpen: () => void }) {
  const { displayName, tagline, logo, color } = connector.description;
  // The negative margin equals the padding: the tile lines up with the section's heading, while
  // the hover background reaches a little beyond it.
  return (
    <Entry
      tile={<VendorLogoTile url={logo?.url} color={color} name={displayName} size={view === "grid" ? 32 : 24} />}
      title={displayName}
      text={tagline}
      view={view}
      className={`-mx-2 rounded-control px-2 ${view === "grid" ? "min-h-13 gap-3" : "min-h-10 gap-3"}`}
      onOpen={onOpen}
      trailing={<Plus className={mark} />}
    />
  );
}

/**
 * Indexed by the `kind` of a `DirectoryAction`. The verb begins the accessible name of the entry,
 * since the icons alone don't tell what a click does.
 */
const VERBS = { manage: "Manage", reconnect: "Reconnect", connect: "Connect" };

/** One resource of the directory, with the action of its button. */
export function DirectoryEntry({
  item: { resource },
  action,
  busy,
  view,
  onOpen,
}: {
  item: DirectoryItem;
  action: DirectoryAction;
  /**
   * Disables the entry and shows "Opening..." in place of the icon, whatever the action is.
   */
  busy: boolean;
  view: View;
  onOpen: () => void;
}) {
  const auth = resourceAuthLabel(resource);
  // Stays null for a resource that isn't connected. The line beside the title then shows only the
  // `auth` label, and if that is missing too, `meta` is falsy and the title may use the full
  // width. With both, a dot separates them.
  const state =
    action.kind === "manage" ? (
      <span className="text-good">Connected</span>
    ) : action.kind === "reconnect" ? (
      <span className="text-bad">Credentials expired</span>
    ) : null;
  return (
    <Entry
      label={`${VERBS[action.kind]} ${resource.title}`}
      disabled={busy}
      tile={<ResourceTile url={resource.icon?.url} name={resource.title} size={view === "grid" ? 32 : 24} />}
      title={resource.title}
      meta={
        (auth || state) && (
          <>
            {state}
            {auth && state && " · "}
            {auth}
          </>
        )
      }
      text={resource.description}
      view={view}
      className={`-mx-2 rounded-control px-2 ${view === "grid" ? "min-h-13 gap-3" : "min-h-10 gap-3"}`}
      onOpen={onOpen}
      trailing={
        busy ? (
          <span className="text-small text-ink-soft">Opening...</span>
        ) : action.kind === "manage" ? (
          <ChevronRight className={mark} />
        ) : action.kind === "reconnect" ? (
          <span className="flex items-center gap-1 text-small text-ink-soft">
            <RefreshCw className="size-3.5" /> Reconnect
          </span>
        ) : (
          <Plus className={mark} />
        )
      }
    />
  );
}

/** A service with its tagline and a large, cropped logo. */
export function FeaturedCard({ connector, onOpen }: { connector: Connector; onOpen: () => void }) {
  const { displayName, tagline, logo, color } = connector.description;
  // The logo serves as a mask over a block in the service's color, so it appears as a silhouette
  // in that one color. Double quotes in its URL become `%22`, because a raw quote would end the
  // CSS string early. A missing tagline is filtered out of the accessible name, which is then the
  // name without a colon.
  return (
    <button
      type="button"
      aria-label={[displayName, tagline].filter(Boolean).join(": ")}
      className="ui-card relative flex min-h-19 items-center gap-3.5 overflow-hidden p-4 text-left hover:border-line-strong"
      onClick={onOpen}
    >
      <VendorLogoTile url={logo?.url} color={color} name={displayName} />
      <span className="font-medium @min-[760px]:max-w-[60%]">{tagline}</span>
      {logo && (
        <span
          aria-hidden="true"
          className="absolute -right-3 -bottom-4 size-22 @max-[760px]:hidden opacity-20 dark:opacity-40"
          style={{ background: color, mask: `url("${logo.url.replaceAll('"', "%22")}") center / contain no-repeat` }}
        />
      )}
    </button>
  );
}
