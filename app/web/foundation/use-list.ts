import { useRouter } from "@tanstack/react-router";
import { useEffect, useMemo, useState } from "react";
import { type Chosen, DEFAULT_PAGE_SIZE, type ListDefinition, paginateRows } from "./list.ts";
import { whenForgotten } from "./query-cache.ts";

type View = { search: string; chosen: Chosen<string>; order: string | undefined; page: number };
/** How each list was left at each step of the window's history. */
let left = new WeakMap<object, Map<string, View>>();
whenForgotten(() => {
  left = new WeakMap();
});

/** What a person sees of a list: searched, filtered and sorted by their choice, which is there again when they come back to the page. */
export function useList<Item, Filter extends string, Order extends string>(
  list: ListDefinition<Item, Filter, Order>,
  items: readonly Item[],
  pageSize = DEFAULT_PAGE_SIZE,
) {
  const router = useRouter();
  const [visit] = useState(() => router.state.location.state.__TSR_key ?? "");
  const [begun] = useState<View>(
    () => left.get(list)?.get(visit) ?? { search: "", chosen: {}, order: Object.keys(list.orders)[0], page: 1 },
  );
  const [view, setView] = useState(begun);
  const change = (changes: Partial<View>) => setView((before) => ({ ...before, ...changes }));
  useEffect(() => {
    if (view !== begun) left.set(list, (left.get(list) ?? new Map<string, View>()).set(visit, view));
  }, [list, visit, view, begun]);
  const { search, page } = view;
  const chosen = view.chosen as Chosen<Filter>;
  const order = view.order as Order | undefined;
  // Sorted before it is searched, so that nobody who types waits for that.
  const sorted = useMemo(() => (order ? items.toSorted(list.orders[order]) : items), [list, items, order]);
  const found = useMemo(() => list.find(sorted, search, chosen), [list, sorted, search, chosen]);
  return {
    search,
    setSearch: (text: string) => change({ search: text, page: 1 }),
    /** What holds of each filter; nothing or "all" for everything. */
    chosen,
    choose: (filter: Filter, choice: string) =>
      setView((before) => ({ ...before, chosen: { ...before.chosen, [filter]: choice }, page: 1 })),
    /** The person narrowed the list by a search or a filter. */
    narrowed: search.trim() !== "" || Object.values(chosen).some((choice) => choice !== "all"),
    clear: () => change({ search: "", chosen: {}, page: 1 }),
    order,
    sortBy: (next: Order) => change({ order: next }),
    /** All that passes, on whichever page. Without pages, `LongList` draws it. */
    found,
    page: useMemo(() => paginateRows(found, page, pageSize), [found, page, pageSize]),
    goTo: (next: number) => change({ page: next }),
    /** How many each choice of a filter would show. */
    count: (filter: Filter) => list.count(items, filter, search, chosen),
  };
}
