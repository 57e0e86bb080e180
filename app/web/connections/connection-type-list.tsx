/*
 * Renders the list in which the person picks a connection type, and reports the pick through
 * `onChoose`. Without a query the types appear in collapsible groups; with one, `matchesType`
 * filters them into a flat list. The search text is state of the list, while each group holds its
 * own open state. A search unmounts the groups, so they are closed again when the query is
 * cleared.
 */
import { useState } from "react";
import { ArrowRight, Bot, ChevronRight, Sparkles, TextInput } from "../ui/index.ts";
import { type ConnectionGroup, type ConnectionType, groupTypes, matchesType } from "./connection-types.ts";
import { ResourceTile, VendorLogoTile } from "./logo-tile.tsx";

/** Icon of a connection type. Groups show the icon of their service. */
function TypeTile({ type, ofGroup, size }: { type: ConnectionType; ofGroup?: boolean; size: number }) {
  // Only resource types have a `service` and a `resource`, so the built-in kinds get a symbol and
  // return before those fields are read.
  if (type.kind !== "resource") {
    return (
      <span
        aria-hidden="true"
        className="grid flex-none place-content-center rounded-[26%] bg-tint text-ink"
        style={{ width: size, height: size }}
      >
        {type.kind === "ai-model" ? <Sparkles /> : <Bot />}
      </span>
    );
  }
  const { logo, color, displayName } = type.service.description;
  const icon = type.resource.icon?.url;
  // The resource's own icon takes precedence, except on a group header, which stands for the whole
  // service. Without an icon, the service's logo is used.
  if (icon && !ofGroup) return <ResourceTile url={icon} name={type.title} size={size} />;
  return <VendorLogoTile url={logo?.url} color={color} name={displayName} size={size} />;
}

const row = "flex w-full items-center gap-3 rounded-control px-2 text-left hover:bg-tint focus-visible:-outline-offset-2";

/** List of all connection types, grouped by service. Search results are a flat list. */
export function ConnectionTypeList({
  types,
  onChoose,
}: {
  types: readonly ConnectionType[];
  onChoose: (type: ConnectionType) => void;
}) {
  const [search, setSearch] = useState("");
  // Trimmed, so that a search of only spaces still shows the groups instead of an empty result.
  const query = search.trim();
  const found = query ? types.filter((type) => matchesType(type, query)) : [];
  const groups = groupTypes(types);
  return (
    <div className="grid min-h-70 content-start gap-3">
      <TextInput
        type="search"
        autoFocus
        aria-label="Search connection types"
        placeholder="Search services, apps, data sources..."
        value={search}
        onChange={(event) => setSearch(event.target.value)}
      />
      <div className="-mx-2">
        {query
          ? found.map((type) => (
              <button key={type.id} type="button" className={`${row} min-h-14`} onClick={() => onChoose(type)}>
                <TypeTile type={type} size={40} />
                <Words title={type.title} text={`${type.vendor} · ${type.description}`} />
                <ArrowRight className="text-ink-faint" />
              </button>
            ))
          : groups.map((group) => <ConnectionTypeGroup key={group.key} group={group} onChoose={onChoose} />)}
        {(query ? found : groups).length === 0 && (
          <p role="status" className="px-2 py-6 text-center text-ink-soft">
            {query ? "No matching connection types." : "No connection types available."}
          </p>
        )}
      </div>
    </div>
  );
}

/**
 * `min-w-0` lets this flex item become narrower than its text. Without it, `truncate` couldn't
 * shorten long titles.
 */
const Words = ({ title, text }: { title: string; text: string }) => (
  <span className="min-w-0 flex-1">
    <span className="block truncate font-medium">{title}</span>
    <span className="block truncate text-small text-ink-soft">{text}</span>
  </span>
);

/**
 * The header only opens and closes the panel. A type is chosen from the rows inside, even if the
 * group has just one. Several groups can be open at once.
 */
function ConnectionTypeGroup({ group, onChoose }: { group: ConnectionGroup; onChoose: (type: ConnectionType) => void }) {
  const [open, setOpen] = useState(false);
  const [first] = group.types;
  // The header takes its tile and vendor from the first type, so a group without types renders
  // nothing.
  if (!first) return null;
  const panel = `connection-group-panel-${group.key}`;
  // A single type is summed up by its vendor and description. For several, the titles are joined,
  // such as "Issue, Repository".
  const summary =
    group.types.length === 1 ? `${first.vendor} · ${first.description}` : group.types.map(({ title }) => title).join(", ");
  return (
    <section>
      <button
        type="button"
        aria-expanded={open}
        aria-controls={open ? panel : undefined}
        className={`${row} min-h-14`}
        onClick={() => setOpen(!open)}
      >
        <TypeTile type={first} ofGroup size={40} />
        <Words title={group.label} text={summary} />
        <ChevronRight className={`text-ink-faint transition-transform ${open ? "rotate-90" : ""}`} />
      </button>
      {open && (
        <div id={panel} className="pb-2 pl-10">
          {group.types.map((type) => (
            <button key={type.id} type="button" className={`${row} min-h-12`} onClick={() => onChoose(type)}>
              <TypeTile type={type} size={28} />
              <Words title={type.title} text={type.description} />
            </button>
          ))}
        </div>
      )}
    </section>
  );
}
