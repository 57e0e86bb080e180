/*
 * Supplies the query for featured blueprints and two ways to show one of them. Card and row are
 * each a single link to the blueprint's page, drawn from the same metadata, and differ in the
 * space they take: the card adds the screenshot and up to two badges, the row omits the picture
 * and has up to three badges on wide screens. The vendors are merely passed on to the badges, so
 * both can render before these are known.
 */
import { Link } from "@tanstack/react-router";
import type { Blueprint, GatekeeperVendor } from "../../../server-api/index.ts";
import { defineQuery } from "../foundation/query-cache.ts";
import type { AccountStub } from "../foundation/session/rpc-session.ts";
import { BindingBadge, bindingBadges } from "./binding-badges.tsx";
import { BlueprintPreviewImage, BlueprintTile } from "./blueprint-art.tsx";

/**
 * The account stub is the only argument, so there is one list per account connection and no key
 * for a single blueprint.
 */
export const featuredBlueprints = defineQuery((api: AccountStub): PromiseLike<Blueprint[]> => api.listFeaturedBlueprints(), {
  what: "featured blueprints",
  freshFor: 0,
});

type Props = { blueprint: Blueprint; vendors?: readonly GatekeeperVendor[] };

/**
 * Uses `||` so that an empty description gets the placeholder too; `??` would leave a blank line.
 */
const described = (text?: string) => text || <em className="text-ink-faint">No description</em>;

/** A card with the template's screenshot that links to its page. */
export function BlueprintCard({ blueprint: { id, screenshotUrl, metadata }, vendors }: Props) {
  const { title, description, bindings } = metadata;
  // Prepared ahead of the markup so that the wrapper, with its top margin, can be left out when
  // there are no badges. Bindings beyond the second badge are dropped without a hint.
  const badges = bindingBadges(bindings).slice(0, 2);
  return (
    <Link
      to="/blueprint/$id"
      params={{ id }}
      className="group flex flex-col overflow-hidden rounded-card border border-line bg-surface hover:border-line-strong"
    >
      <BlueprintPreviewImage id={id} title={title} screenshotUrl={screenshotUrl} />
      <span className="flex flex-1 gap-3 border-line border-t p-3.5">
        <BlueprintTile id={id} />
        <span className="min-w-0 flex-1">
          <strong className="block truncate font-semibold" dir="auto">
            <span className="sr-only">Open featured blueprint </span>
            {title}
          </strong>
          <span className="line-clamp-2 text-small text-ink-soft" dir="auto">
            {described(description)}
          </span>
          {badges.length > 0 && (
            <span className="mt-2 flex gap-1.5">
              {badges.map((badge) => (
                <BindingBadge key={badge.key} badge={badge} vendors={vendors} />
              ))}
            </span>
          )}
        </span>
      </span>
    </Link>
  );
}

/** The same as a list row. */
export function BlueprintRow({ blueprint: { id, metadata }, vendors }: Props) {
  const { title, description, bindings } = metadata;
  // The negative margin and the padding cancel out: the text lines up with the rest of the page
  // while the hover tint reaches further out on both sides. The outline is drawn inward by 2px to
  // stay within the row.
  return (
    <Link
      to="/blueprint/$id"
      params={{ id }}
      className="-mx-3 flex h-12 items-center gap-3 rounded-control px-3 hover:bg-tint"
      style={{ outlineOffset: -2 }}
    >
      <BlueprintTile id={id} />
      <strong className="flex-none font-medium" dir="auto">
        {title}
      </strong>
      <span className="min-w-0 flex-1 truncate text-small text-ink-soft" dir="auto">
        {described(description)}
      </span>
      <span className="hidden gap-1.5 lg:flex">
        {bindingBadges(bindings)
          .slice(0, 3)
          .map((badge) => (
            <BindingBadge key={badge.key} badge={badge} vendors={vendors} />
          ))}
      </span>
    </Link>
  );
}
