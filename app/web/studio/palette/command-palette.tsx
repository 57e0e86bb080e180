/*
 * Shows the palette's dialog and handles its keyboard and pointer input. Cached server lists,
 * workspace events, the sidebar's workspaces, local tasks, projects and chat hits flow into
 * `paletteGroups`, which returns the groups to show for the query. These are flattened into one
 * list of items, and the selection is an index into it that the arrow keys, the pointer and the
 * rows share. The focus stays in the search field throughout, and the selected row is announced
 * through `aria-activedescendant`.
 */
import { useNavigate } from "@tanstack/react-router";
import { Dialog } from "radix-ui";
import { type KeyboardEvent, useEffect, useId, useMemo, useRef, useState } from "react";
import type { BrimloSummary } from "../../../../server-api/index.ts";
import { useAllLocalTasks } from "../../engine/task-list.ts";
import { defineQuery, useQuery } from "../../foundation/query-cache.ts";
import { parseSharedLink } from "../../foundation/route-access.ts";
import type { AccountStub } from "../../foundation/session/rpc-session.ts";
import { useAuthenticatedApi } from "../../foundation/session/session-context.tsx";
import { Kbd, keyLabel, PanelRight, returnFocus, Search } from "../../ui/index.ts";
import { useStudioPages } from "../pages.ts";
import { useStudioProjects } from "../projects.ts";
import { loadTemplates } from "../templates.ts";
import { useMaybeWorkbench } from "../workbench/workbench.ts";
import { applyWorkspaceEvents, beginList } from "../workspace-events.ts";
import { useSidebarWorkspaces } from "../workspaces.tsx";
import { useChatSearch } from "./chat-search.ts";
import type { TextRun } from "./fuzzy-match.ts";
import { type Choice, type PaletteItem, type PaletteLists, paletteGroups } from "./palette-items.ts";

/**
 * The three requests run at the same time, and a failure of one fails the whole query.
 */
const paletteLists = defineQuery(
  async (api: AccountStub): Promise<PaletteLists & { asked: number }> => {
    // Taken before the requests go out, so that it marks the start of loading and not its end.
    // `useLists` hands it to `applyWorkspaceEvents` together with the loaded list.
    const asked = beginList();
    const [workspaces, templates, formats] = await Promise.all([api.listBrimlos(), loadTemplates(api), api.listOutputFormats()]);
    return { workspaces, templates, formats, asked };
  },
  { what: "what the palette lists", freshFor: 30_000 },
);
/**
 * Kept outside the hook so that it is the same object on each render. A new one would make the
 * `useMemo` in `useLists` compute again every time while nothing is loaded.
 */
const NOTHING = { workspaces: [], templates: [], formats: [], asked: 0 };

function useLists(): PaletteLists {
  const { authenticatedApi: api } = useAuthenticatedApi();
  const { value: lists = NOTHING } = useQuery(paletteLists, api);
  const { favorites, recent } = useSidebarWorkspaces();
  return useMemo(() => {
    // Include the sidebar's workspaces: it may already know a new task that this list lacks.
    const all = [...applyWorkspaceEvents<BrimloSummary>(lists.workspaces, lists.asked), ...favorites, ...recent];
    // Removes duplicates by id. A map keeps the position of the first entry but the value of the
    // last, so the sidebar's version replaces the loaded one in place: A, B, A′ becomes A′, B.
    return { ...lists, workspaces: [...new Map(all.map((workspace) => [workspace.id, workspace])).values()] };
  }, [lists, favorites, recent]);
}

/** Command palette: finds workspaces, messages, templates and pages, and creates new outputs. */
export function CommandPalette({ onClose }: { onClose: () => void }) {
  const { authenticatedApi } = useAuthenticatedApi();
  const lists = useLists();
  const [query, setQuery] = useState("");
  /** Item that the person selected, and its index at that time. Null selects the first item. */
  const [chosen, setChosen] = useState<{ key: string; place: number } | null>(null);
  // For a pasted link the search text is empty, which is below the minimum of two characters, so
  // the link isn't sent to the workspaces as a query.
  const { hits, searching, limit } = useChatSearch(authenticatedApi, lists.workspaces, parseSharedLink(query) ? "" : query);
  const { tasks, loading } = useAllLocalTasks(query.trim() !== "");
  const projects = useStudioProjects();
  const { first, more } = useStudioPages();
  const workbench = useMaybeWorkbench();
  const around: Choice[] =
    workbench && !workbench.open
      ? [{ name: "Open side panel", hint: keyLabel("Mod+Shift+\\"), icon: PanelRight, run: () => workbench.setOpen(true) }]
      : [];
  const groups = paletteGroups({ ...lists, tasks, projects, pages: [...first, ...more], around }, query, hits);
  // Indexes count on across the groups, so the arrow keys move from the last item of one group to
  // the first of the next.
  const items = groups.flatMap((group) => group.items);
  // When further results arrive, the selected item stays selected, even if its position changes.
  const kept = chosen ? items.findIndex(({ key }) => key === chosen.key) : 0;
  // If the chosen item is gone, its old index is used, but at most the last one: index 5 with
  // three items left gives 2. Without items the result is -1, which matches no row and makes
  // `items[selected]` undefined.
  const selected = Math.min(kept < 0 ? chosen!.place : kept, items.length - 1);
  // `place` must be an index of an existing item. The key is stored with it so that the item can
  // be found again after the list changes.
  const choose = (place: number) => setChosen({ key: items[place]!.key, place });
  const navigate = useNavigate();
  const listId = useId();

  // The item is undefined when Enter is pressed on an empty list. The palette then stays open.
  function run(item: PaletteItem | undefined) {
    if (!item) return;
    onClose();
    if ("run" in item) item.run();
    else void navigate(item.to);
  }
  function onKeyDown(event: KeyboardEvent) {
    const step = { ArrowDown: 1, ArrowUp: -1 }[event.key];
    // The length is added before the remainder because `%` keeps a negative sign. With seven
    // items, going up from 0 gives (0 - 1 + 7) % 7 = 6, and going down from 6 gives 0.
    if (step && items.length) choose((selected + step + items.length) % items.length);
    else if (event.key === "Enter") run(items[selected]);
    else if (!step) return;
    // Reached for the arrow keys and Enter, also when the list is empty, so the arrows don't move
    // the text cursor. Other keys have returned above and work as usual in the field.
    event.preventDefault();
  }

  const nothing =
    searching || loading
      ? "Searching messages…"
      : query.trim()
        ? `No workspaces or messages match “${query.trim()}”.${tasks.length ? " Chats of tasks on this computer are not searched." : ""}`
        : "No results.";
  // Counts the rows while they are rendered. This must follow the order of `items`, because a
  // row's number decides whether it is selected and forms the id that the field refers to.
  let index = 0;
  return (
    <Dialog.Root open onOpenChange={onClose}>
      <Dialog.Portal>
        <Dialog.Overlay className="palette-veil">
          <Dialog.Content className="palette" aria-describedby={undefined} onCloseAutoFocus={returnFocus}>
            <Dialog.Title className="sr-only">Command palette</Dialog.Title>
            <div className="flex h-12 flex-none items-center gap-2.5 border-b border-line px-4">
              <Search className="text-ink-faint" />
              <input
                className="min-w-0 flex-1 bg-transparent text-[14px] outline-none"
                placeholder="Search workspaces, messages and actions…"
                aria-label="Search workspaces, messages and actions"
                role="combobox"
                aria-expanded="true"
                aria-controls={listId}
                aria-activedescendant={items.length ? `${listId}-${selected}` : undefined}
                dir="auto"
                autoComplete="off"
                spellCheck={false}
                value={query}
                onChange={(event) => {
                  setQuery(event.target.value);
                  // A new query selects the first item.
                  setChosen(null);
                }}
                onKeyDown={onKeyDown}
              />
              <Kbd>ESC</Kbd>
            </div>
            <div id={listId} role="listbox" aria-label="Results" className="max-h-[min(60vh,420px)] overflow-auto p-1.5">
              {groups.map(({ name, items }) => (
                // biome-ignore lint/a11y/useSemanticElements: a group of options is no fieldset
                <div key={name} role="group" aria-label={name}>
                  <div className="ui-section-label" aria-hidden="true">
                    {name}
                  </div>
                  {items.map((item) => {
                    // Copied into a constant for the row's handlers. They run after rendering,
                    // when `index` has already reached the total.
                    const place = index++;
                    return (
                      <PaletteRow
                        key={item.key}
                        id={`${listId}-${place}`}
                        item={item}
                        selected={place === selected}
                        onSelect={() => choose(place)}
                        onRun={() => run(item)}
                      />
                    );
                  })}
                </div>
              ))}
              {!items.length && (
                <p role="status" className="px-2.5 py-6 text-center text-ink-soft">
                  {nothing}
                </p>
              )}
            </div>
            {limit && <p className="flex-none px-4 py-2 text-small text-ink-soft">{limit}</p>}
            <div className="flex flex-none items-center gap-1.5 border-t border-line px-4 py-2 text-small text-ink-soft">
              <Kbd>↑</Kbd>
              <Kbd>↓</Kbd>
              <span className="mr-3">navigate</span>
              <Kbd>↵</Kbd>
              <span className="mr-3">open</span>
              <Kbd>esc</Kbd>
              <span>close</span>
            </div>
          </Dialog.Content>
        </Dialog.Overlay>
      </Dialog.Portal>
    </Dialog.Root>
  );
}

/**
 * A row never takes the focus on a click, since the default of `onMouseDown` is prevented, and
 * typing can go on. The handler for pointer moves is removed while the row is selected, so further
 * moves over it don't set the state again.
 */
function PaletteRow({
  id,
  item,
  selected,
  onSelect,
  onRun,
}: {
  id: string;
  item: PaletteItem;
  selected: boolean;
  onSelect: () => void;
  onRun: () => void;
}) {
  const row = useRef<HTMLDivElement>(null);
  useEffect(() => {
    // With `nearest`, a row that is already fully visible doesn't scroll the list.
    if (selected) row.current?.scrollIntoView({ block: "nearest" });
  }, [selected]);
  const Sign = item.icon;
  return (
    // biome-ignore lint/a11y/useKeyWithClickEvents: the keys are the field's, which keeps the focus
    <div
      ref={row}
      id={id}
      role="option"
      tabIndex={-1}
      aria-selected={selected}
      className="ui-row h-auto min-h-10 py-1.5"
      // Not `onPointerEnter`: scrolling the list under a resting pointer must not change the selection.
      onPointerMove={selected ? undefined : onSelect}
      onMouseDown={(event) => event.preventDefault()}
      onClick={onRun}
    >
      <Sign />
      <span className="min-w-0 flex-1">
        <span dir="auto" className="block truncate">
          <Runs of={item.label} />
        </span>
        {item.detail && (
          <span dir="auto" className="block truncate text-small text-ink-soft">
            <Runs of={item.detail} />
          </span>
        )}
      </span>
      {item.hint && <span className="text-small text-ink-soft">{item.hint}</span>}
    </div>
  );
}

/**
 * Indexes suffice as keys because the runs hold no state.
 */
const Runs = ({ of }: { of: readonly TextRun[] }) =>
  of.map(({ text, marked }, index) => (marked ? <b key={index}>{text}</b> : text));
