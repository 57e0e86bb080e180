import { useRouter } from "@tanstack/react-router";
import { useEffect, useMemo, useState } from "react";
import { type Chosen, DEFAULT_PAGE_SIZE, type ListDefinition, paginateRows } from "./list.ts";
import { onClearQueries } from "./query-cache.ts";

type View = { search: string; chosen: Chosen<string>; order: string | undefined; page: number };
/** State of each list, by the key of the browser history entry. */
let left = new WeakMap<object, Map<string, View>>();
onClearQueries(() => {
  left = new WeakMap();
});

/** Search, filter, sort and page state of a list. The state is restored when the person navigates back to the page. */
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
  // Sort before searching: a key press in the search field then causes no sorting.
  const sorted = useMemo(() => (order ? items.toSorted(list.orders[order]) : items), [list, items, order]);
  // Search before filtering, so that the counts of the filters need no further search.
  const searched = useMemo(() => list.find(sorted, search), [list, sorted, search]);
  const found = useMemo(() => list.find(searched, "", chosen), [list, searched, chosen]);
  return {
    search,
    setSearch: (text: string) => change({ search: text, page: 1 }),
    /** Selected value of each filter. A missing value or "all" matches everything. */
    chosen,
    choose: (filter: Filter, choice: string) =>
      setView((before) => ({ ...before, chosen: { ...before.chosen, [filter]: choice }, page: 1 })),
    /** A search or filter is active. */
    narrowed: search.trim() !== "" || Object.values(chosen).some((choice) => choice !== "all"),
    clear: () => change({ search: "", chosen: {}, page: 1 }),
    order,
    sortBy: (next: Order) => change({ order: next }),
    /** Matching items on all pages. `LongList` renders them without pagination. */
    found,
    page: useMemo(() => paginateRows(found, page, pageSize), [found, page, pageSize]),
    goTo: (next: number) => change({ page: next }),
    /** Returns the number of items for each value of a filter. */
    count: (filter: Filter) => list.count(searched, filter, "", chosen),
  };
}
