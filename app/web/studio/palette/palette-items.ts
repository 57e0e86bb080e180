/** Items of the command palette for a query. */

import type { NavigateOptions } from "@tanstack/react-router";
import type { BrimloSummary, ChatSearchHit, OutputFormat } from "../../../../server-api/index.ts";
import { localTaskTitle } from "../../../common/local-task-title.ts";
import { baseName } from "../../engine/paths.ts";
import type { LocalTask } from "../../engine/task-list.ts";
import { resetStoredLayout } from "../../foundation/layout-sizes.ts";
import { outputFormatIcon } from "../../foundation/output-format-icons.ts";
import { parseSharedLink, type SharedLink } from "../../foundation/route-access.ts";
import { parseSearch } from "../../foundation/search-params.ts";
import { newOutputLabel, outputFormatStart } from "../../foundation/use-output-formats.ts";
import { Folder, type Icon, Laptop, LayoutGrid, LayoutTemplate, Link, MessageCircle, Plus, RotateCcw } from "../../ui/index.ts";
import type { StudioPage } from "../pages.ts";
import type { StudioProject } from "../projects.ts";
import type { TemplateItem } from "../templates.ts";
import { highlightMatches, matching, splitHighlightMatches, type TextRun } from "./fuzzy-match.ts";

export type PaletteLists = { workspaces: BrimloSummary[]; templates: TemplateItem[]; formats: OutputFormat[] };
/** The page that a pasted link leads to. */
export function pageOfLink({ page, id, query, hash }: SharedLink): NavigateOptions {
  // The route decides the parameter's name: a pattern ending in `$token` gets the id as `token`,
  // and other patterns get it as `id`.
  const params = page.endsWith("$token") ? { token: id } : { id };
  return { to: page, params, search: parseSearch(query), hash } as NavigateOptions;
}

/** Tasks and projects stored on this computer. */
export type LocalLists = { tasks: readonly LocalTask[]; projects: readonly StudioProject[] };

/** `folder` is also searched. */
export type Choice = { name: string; folder?: string; hint?: string; icon: Icon } & (
  | { to: NavigateOptions }
  | { run: () => void }
);
export type PaletteItem = Choice & {
  /** Stable as long as the item has the same target. */
  key: string;
  label: TextRun[];
  detail?: TextRun[];
};
export type PaletteGroup = { name: string; items: PaletteItem[] };

/**
 * For an empty query `matching` keeps this order, so it is also the order on screen when the
 * palette opens.
 */
const actions = (formats: readonly OutputFormat[], pages: readonly StudioPage[], around: readonly Choice[]): Choice[] => [
  { name: "New workspace", icon: Plus, to: { to: "/" } },
  ...formats.map((format) => ({
    name: newOutputLabel(format.output),
    hint: "Format",
    icon: outputFormatIcon(format.output.icon),
    to: outputFormatStart(format),
  })),
  { name: "Workspaces", icon: LayoutGrid, to: { to: "/workspaces" } },
  // Fallback for accounts whose page list has no Templates entry.
  ...(pages.some(({ name }) => name === "Templates")
    ? []
    : [{ name: "Templates", icon: LayoutTemplate, to: { to: "/explore" } } as const]),
  ...pages.map(({ name, icon, to, params }) => ({ name, icon, to: { to, params } as NavigateOptions })),
  { name: "Reset layout", hint: "Panel sizes", icon: RotateCcw, run: resetStoredLayout },
  ...around,
];

/**
 * Sorts a copy, so the cached lists passed in stay unchanged. Taking an iterable lets `messages`
 * pass its map, whose items are then pairs of id and hit.
 */
const newest = <Item>(items: Iterable<Item>, time: (item: Item) => number) => [...items].sort((a, b) => time(b) - time(a));
const MAX = 8;

/** `around`: actions for the window, such as opening the side panel. */
type Offered = PaletteLists & LocalLists & { pages: readonly StudioPage[]; around?: readonly Choice[] };

/** Returns the groups in display order, without empty ones. The group with an exact match comes first. */
export function paletteGroups(
  { workspaces, templates, formats, tasks, projects, pages, around = [] }: Offered,
  text: string,
  hits: ReadonlyMap<string, ChatSearchHit>,
): PaletteGroup[] {
  const query = text.trim().normalize();
  const isExact = ({ name }: { name: string }) => name.trim().toLowerCase() === query.toLowerCase();
  // The sort is stable: exact matches move to the front, and the rest keep their order by score or
  // time.
  const exactFirst = <Item>(items: readonly Item[], is: (item: Item) => boolean) =>
    items.toSorted((a, b) => Number(is(b)) - Number(is(a)));
  // Matches names loosely and folders by literal text. Folder matches come after the named ones,
  // so they are the first to be cut when there are more than `most`.
  function found(group: string, given: readonly Choice[], most = Number.POSITIVE_INFINITY): PaletteGroup {
    // Normalize to NFC: macOS file names use NFD, where characters such as é or が consist of two code points.
    const choices = given.map((choice) => ({ ...choice, name: choice.name.normalize(), folder: choice.folder?.normalize() }));
    const named = exactFirst(
      matching(choices, ({ name }) => name, query),
      ({ item }) => isExact(item),
    );
    // For the query "web", a task "Fix login" in the folder "website" fails by name but is added
    // here, with "web" marked in its detail. An item already found by name is skipped. That
    // comparison is by identity, which works because both passes use the objects in `choices`. An
    // empty query marks nothing and adds nothing.
    const inFolder = choices.flatMap((item) => {
      const detail = splitHighlightMatches(item.folder ?? "", query);
      const isNew = detail.some(({ marked }) => marked) && !named.some((match) => match.item === item);
      return isNew ? [{ item, indices: [], detail }] : [];
    });
    // The key depends on the group, target and name but not on the query or position, which lets
    // the palette keep its selection while results change. An action without a target gets a key
    // such as "Actions false Reset layout". `more` carries the detail of folder matches; items
    // found by name have none, so their rows don't show the folder.
    const items = [...named, ...inFolder].slice(0, most).map(({ item, indices, ...more }) => ({
      ...item,
      ...more,
      // A page may appear in the actions under two names, so their keys include the name.
      key: [group, "to" in item && JSON.stringify(item.to), group === "Actions" && item.name].join(" "),
      label: highlightMatches(item.name, indices),
    }));
    return { name: group, items };
  }
  const link = parseSharedLink(query);
  // The link isn't used as a search query, because it may contain a secret key.
  if (link) {
    const choice: Choice = { name: "Open this link", icon: Link, to: pageOfLink(link) };
    // Returned before anything is matched, so this is the sole item and Enter opens it.
    return [{ name: "Actions", items: [{ ...choice, key: query, label: highlightMatches(choice.name, []) }] }];
  }
  // Sorted before matching, so workspaces with equal scores stay newest first, and an empty query
  // shows the four newest.
  const workspaceChoices = newest(workspaces, ({ lastActive }) => Number(lastActive)).map(
    ({ id, title }): Choice => ({
      name: title || "Untitled workspace",
      hint: "Workspace",
      icon: LayoutGrid,
      to: { to: "/workspace/$id", params: { id } },
    }),
  );
  const groups = query
    ? [
        found("Actions", actions(formats, pages, around)),
        found("Workspaces", workspaceChoices, MAX),
        found(
          "Tasks on this computer",
          tasks.map(({ id, title, directory }) => ({
            name: localTaskTitle(title),
            folder: baseName(directory),
            hint: "Task",
            icon: Laptop,
            to: { to: "/local/$id", params: { id } },
          })),
          MAX,
        ),
        found(
          "Projects",
          projects.map(({ id, name }) => ({ name, hint: "Project", icon: Folder, to: { to: "/projects/$id", params: { id } } })),
          MAX,
        ),
        { name: "Messages", items: messages(workspaces, query, hits) },
        found(
          "Templates",
          newest(templates, ({ recency }) => recency).map(({ id, title }) => ({
            name: title,
            hint: "Template",
            icon: LayoutTemplate,
            to: { to: "/blueprint/$id", params: { id } },
          })),
          MAX,
        ),
      ]
    : [found("Actions", actions(formats, pages, around)), found("Recent workspaces", workspaceChoices, 4)];
  const shown = groups.filter(({ items }) => items.length);
  // A workspace named "Budget" puts its group above the actions for the query "budget", even if
  // some actions match loosely. Without a query the order is fixed.
  return query ? exactFirst(shown, ({ items }) => items.some(isExact)) : shown;
}

/**
 * Turns the chat hits into items without matching them again, as the search has already been done.
 * The map holds one hit per workspace, so the workspace's id is enough for a unique key.
 */
function messages(workspaces: readonly BrimloSummary[], query: string, hits: ReadonlyMap<string, ChatSearchHit>): PaletteItem[] {
  return newest(hits, ([, { lastActive }]) => Number(new Date(lastActive)))
    .slice(0, MAX)
    .map(([id, hit]) => {
      const workspace = workspaces.find((workspace) => workspace.id === id);
      const title = workspace && (workspace.title || "Untitled workspace");
      // Adds the chat's title unless it equals the workspace's: "Budget · Plan", but just "Budget"
      // if both are the same. A workspace missing from the list is called "Workspace".
      const name = hit.title && hit.title !== title ? `${title ?? "Workspace"} · ${hit.title}` : (title ?? "Workspace");
      return {
        key: `message ${id}`,
        name,
        label: [{ text: name, marked: false }],
        detail: splitHighlightMatches(hit.snippet.normalize(), query),
        hint: "Message",
        icon: MessageCircle,
        to: { to: "/workspace/$id", params: { id }, search: { chat: hit.chatId, m: hit.sequence } },
      };
    });
}
