/*
 * Lists the required bindings of a blueprint and how far each one is set up. Pill and text follow
 * the same order: an assignment comes first, then the author's suggestion, then the plain kind of
 * connection. Nothing is stored here: assignments and available connections come from the parent,
 * and a click only reports the binding's name, after which new props bring the changed state.
 */
import type { BindingAssignment, BlueprintBinding } from "../../../server-api/index.ts";
import type { ConnectionType } from "../connections/connection-types.ts";
import { VendorLogoTile } from "../connections/logo-tile.tsx";
import { withAgentDisplayNames } from "../foundation/selected-model.ts";
import { Bot, Button, Count, Pill, Zap } from "../ui/index.ts";
import { type Assignments, type AvailableConnections, isSameVendor, requiredBindings, resourceTypeOf } from "./assignments.ts";

/**
 * Used for suggestions and assignments alike, so that a null model reads the same in both.
 */
const NO_AGENT = "No agent";
/**
 * Finds the service behind a gatekeeper name through the first resource type of the same vendor.
 * Checking the kind inside flatMap also narrows the type, so that `service` can be read. The
 * result is undefined if nothing matches.
 */
const vendorOf = (types: readonly ConnectionType[], { gatekeeperName }: BlueprintBinding) =>
  types.flatMap((type) => (type.kind === "resource" && isSameVendor(type.service.id, gatekeeperName) ? [type.service] : []))[0];

/** The template author's suggestion as text; empty if there is none. */
function suggestionText({ type, resourceUrl, suggestedModel }: BlueprintBinding): string {
  if (type === "gatekeeper") return resourceUrl ?? "";
  // Null is a suggestion in its own right, namely to use no agent. It has to be tested before the
  // next line, which would treat it like undefined and return the empty text for no suggestion.
  if (suggestedModel === null) return NO_AGENT;
  return suggestedModel ? `${suggestedModel.provider} / ${suggestedModel.modelName}` : "";
}
function assignedText(chosen: BindingAssignment, { models }: AvailableConnections): string {
  if (chosen.type === "gatekeeper") return chosen.resourceUrl;
  if (chosen.modelId === null) return NO_AGENT;
  // The raw id is shown when the model isn't in the list, for example while the list is still
  // empty.
  return withAgentDisplayNames(models).find(({ id }) => id === chosen.modelId)?.name ?? chosen.modelId;
}
/**
 * Joins the known parts with a dot. A vendor displayed as "Files" with a resource type titled
 * "Folder" gives "Files · Folder"; if no vendor matches, the binding's own gatekeeper name takes
 * the first place.
 */
function kindText(binding: BlueprintBinding, { types }: AvailableConnections): string {
  const { type, gatekeeperName, spawnerOnly } = binding;
  const kind =
    type === "aiModel"
      ? "AI Model"
      : type === "agentSpawner"
        ? "Agent"
        : (vendorOf(types, binding)?.description.displayName ?? gatekeeperName);
  // False for model bindings and undefined without a matching type. The filter below removes both,
  // so no stray separator remains.
  const resource = type === "gatekeeper" && resourceTypeOf(types, binding)?.title;
  return [kind, resource, spawnerOnly && "For spawned agents only"].filter(Boolean).join(" · ");
}

/**
 * Model bindings have fixed icons. For a gatekeeper binding the tile still gets a name when the
 * vendor is unknown, since the logo and color are then undefined.
 */
function Sign({ binding, types }: { binding: BlueprintBinding; types: readonly ConnectionType[] }) {
  if (binding.type !== "gatekeeper") return <VendorLogoTile sign={binding.type === "aiModel" ? <Bot /> : <Zap />} size={32} />;
  const vendor = vendorOf(types, binding)?.description;
  return (
    <VendorLogoTile
      url={vendor?.logo?.url}
      color={vendor?.color}
      name={vendor?.displayName ?? binding.gatekeeperName}
      size={32}
    />
  );
}

/** The connections that an app from this template needs, and what is assigned to each so far. */
export function RequiredConnections({
  bindings,
  assignments,
  means,
  onConfigure,
}: {
  /**
   * The keys are the names under which assignments are stored.
   */
  bindings: Record<string, BlueprintBinding>;
  assignments: Assignments;
  means: AvailableConnections;
  /**
   * Receives the key of the binding and not its title, which can be missing.
   */
  onConfigure: (name: string) => void;
}) {
  const required = requiredBindings(bindings);
  if (!required.length) {
    return (
      <section>
        <h2 className="font-semibold">No connections required</h2>
        <p className="text-ink-soft">This blueprint can create an app without configuring external resources.</p>
      </section>
    );
  }
  // Counts within the required bindings and not the keys of `assignments`, so an entry for some
  // other binding can't push the number past the total. With three required and two of them
  // assigned, the text begins "2 of 3 ready."
  const assigned = required.filter(([name]) => assignments[name]).length;
  return (
    <section aria-labelledby="required-connections">
      <h2 id="required-connections" className="flex items-center gap-2 font-semibold">
        Required connections <Count>{required.length}</Count>
      </h2>
      <p className="text-ink-soft">
        {assigned === required.length
          ? "Everything is ready. You can change any connection before creating the app."
          : `${assigned} of ${required.length} ready. Suggestions are used automatically when they match one of your connected accounts.`}
      </p>
      <ul className="mt-3 divide-y divide-line border-line border-y">
        {required.map(([name, binding]) => {
          const chosen = assignments[name];
          // Matters only while nothing is assigned. A suggestion by itself doesn't count as ready,
          // even though it has a pill of its own.
          const suggestion = suggestionText(binding);
          return (
            <li key={name} className="flex min-h-15 items-center gap-3 py-2.5">
              <Sign binding={binding} types={means.types} />
              <span className="min-w-0 flex-1">
                <span className="flex items-center gap-2">
                  <strong className="truncate font-medium" dir="auto">
                    {binding.title || name}
                  </strong>
                  {chosen ? (
                    <Pill tone="good">Ready</Pill>
                  ) : suggestion ? (
                    <Pill tone="live">Suggested</Pill>
                  ) : (
                    <Pill tone="warn">Needs setup</Pill>
                  )}
                </span>
                <span className="block truncate text-small text-ink-soft">
                  {chosen
                    ? `Using: ${assignedText(chosen, means)}`
                    : suggestion
                      ? `Suggested: ${suggestion}`
                      : kindText(binding, means)}
                </span>
              </span>
              <Button
                size="small"
                aria-label={`${chosen ? "Change" : "Configure"} ${binding.title || name}`}
                onClick={() => onConfigure(name)}
              >
                {chosen ? "Change" : "Configure"}
              </Button>
            </li>
          );
        })}
      </ul>
    </section>
  );
}
