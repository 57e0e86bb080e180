/*
 * Fills the workspace list while it is empty, with a short grid of blueprints and a link to the
 * rest. The blueprints and the vendors for their cards load separately, and only the blueprints
 * decide which of the three views is shown: placeholders, a plain message or the grid.
 */
import { Link } from "@tanstack/react-router";
import { BlueprintCard, featuredBlueprints } from "../blueprints/featured.tsx";
import { useQuery } from "../foundation/query-cache.ts";
import { useAuthenticatedApi } from "../foundation/session/session-context.tsx";
import { useGatekeeperVendors } from "../foundation/vendors.ts";
import { ArrowRight, EmptyState, LayoutGrid, Skeleton } from "../ui/index.ts";

const FEATURED_BLUEPRINT_LIMIT = 6;
const GRID = "grid max-w-200 gap-4 sm:grid-cols-2";

/** Shown without any workspace: templates to start with. */
export function FeaturedBlueprints() {
  const { authenticatedApi: api } = useAuthenticatedApi();
  const { value: blueprints, failed } = useQuery(featuredBlueprints, api);
  // Not waited for: the cards are drawn even while `vendors` is still undefined.
  const { value: vendors } = useGatekeeperVendors(api);
  // Without the check of `failed`, a failed request would leave the placeholders up forever.
  if (!blueprints && !failed) {
    return (
      <div role="status" aria-label="Loading featured blueprints" className={GRID}>
        {["a", "b", "c", "d"].map((key) => (
          <Skeleton key={key} className="aspect-4/3" />
        ))}
      </div>
    );
  }
  // Covers both an empty list and a failed request. A failure isn't reported, since the message
  // about having no workspaces fits either way.
  if (!blueprints?.length) {
    return (
      <EmptyState
        icon={<LayoutGrid />}
        title="No workspaces yet."
        description="Describe what you need, and it gets a workspace of its own."
      />
    );
  }
  // With exactly 6 blueprints all are visible and the link is left out; with 7, the last is cut
  // and the link appears.
  return (
    <section className="grid gap-3">
      <h2 className="font-medium">Start from a featured blueprint.</h2>
      <ul className={GRID}>
        {blueprints.slice(0, FEATURED_BLUEPRINT_LIMIT).map((blueprint) => (
          <li key={blueprint.id} className="grid">
            <BlueprintCard blueprint={blueprint} vendors={vendors} />
          </li>
        ))}
      </ul>
      {blueprints.length > FEATURED_BLUEPRINT_LIMIT && (
        <Link to="/explore" className="flex items-center gap-1.5 justify-self-start text-link hover:underline">
          Browse all blueprints
          <ArrowRight />
        </Link>
      )}
    </section>
  );
}
