/*
 * Reduces a template's bindings to a short list of badges and draws each as a pill.
 * `bindingBadges` needs only the bindings; `BindingBadge` adds the vendor's logo and name if a
 * vendor list is given.
 */
import type { BlueprintBinding, GatekeeperVendor } from "../../../server-api/index.ts";
import { Bot, Zap } from "../ui/index.ts";
import { requiredBindings } from "./assignments.ts";

type Badge = {
  /**
   * Identifies the kind of connection: two bindings to "drive" share "gk:drive" and give one
   * badge.
   */
  key: string;
  type: BlueprintBinding["type"];
  label: string;
  /** In lower case. */
  vendorKey?: string;
};

/** One badge for each kind of connection that the template needs. */
export function bindingBadges(bindings: Record<string, BlueprintBinding>): Badge[] {
  const badges = new Map<string, Badge>();
  for (const [, { type, gatekeeperName = "" }] of requiredBindings(bindings)) {
    const badge: Badge =
      type === "gatekeeper"
        ? {
            key: `gk:${gatekeeperName}`,
            type,
            label: gatekeeperName.charAt(0).toUpperCase() + gatekeeperName.slice(1),
            vendorKey: gatekeeperName.toLowerCase(),
          }
        : type === "aiModel"
          ? { key: "aiModel", type, label: "AI Model" }
          : { key: "agentSpawner", type: "agentSpawner", label: "Agent" };
    // The first binding of a kind sets its place, and the map keeps that order.
    if (!badges.has(badge.key)) badges.set(badge.key, badge);
  }
  return [...badges.values()];
}

export function BindingBadge({ badge, vendors }: { badge: Badge; vendors?: readonly GatekeeperVendor[] }) {
  // Ids are compared in lower case, as `vendorKey` already is. Without a match, "drive" is shown
  // as "Drive" with the sign "D".
  const vendor = badge.vendorKey ? vendors?.find(({ id }) => id.toLowerCase() === badge.vendorKey)?.description : undefined;
  const sign = badge.type === "aiModel" ? <Bot /> : badge.type === "agentSpawner" ? <Zap /> : badge.label.charAt(0);
  return (
    <span className="inline-flex h-5.5 max-w-full flex-none items-center gap-1.5 rounded-pill border border-line px-2 text-small text-ink-soft [&_.lucide]:size-3">
      {vendor?.logo?.url ? <img src={vendor.logo.url} alt="" className="size-3 object-contain" /> : sign}
      <span className="truncate">{vendor?.displayName ?? badge.label}</span>
    </span>
  );
}
