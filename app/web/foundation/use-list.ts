import { useMemo, useState } from "react";
import { type Chosen, DEFAULT_PAGE_SIZE, type ListDefinition, paginateRows } from "./list.ts";

/** What a person sees of a list: searched, filtered and sorted by their choice for as long as the page is open. */
export function useList<Item, Filter extends string, Order extends string>(
  list: ListDefinition<Item, Filter, Order>,
  items: readonly Item[],
  pageSize = DEFAULT_PAGE_SIZE,
) {
  const [search, setSearch] = useState("");
  const [chosen, setChosen] = useState<Chosen<Filter>>({});
  const [order, sortBy] = useState(() => Object.keys(list.orders)[0] as Order | undefined);
  const [page, goTo] = useState(1);
  // Sorted before it is searched, so that nobody who types waits for that.
  const sorted = useMemo(() => (order ? items.toSorted(list.orders[order]) : items), [list, items, order]);
  const found = useMemo(() => list.find(sorted, search, chosen), [list, sorted, search, chosen]);
  return {
    search,
    setSearch(text: string) {
      setSearch(text);
      goTo(1);
    },
    /** What holds of each filter; nothing or "all" for everything. */
    chosen,
    choose(filter: Filter, choice: string) {
      setChosen({ ...chosen, [filter]: choice });
      goTo(1);
    },
    /** The person narrowed the list by a search or a filter. */
    narrowed: search.trim() !== "" || Object.values(chosen).some((choice) => choice !== "all"),
    clear() {
      setSearch("");
      setChosen({});
      goTo(1);
    },
    order,
    sortBy,
    /** All that passes, on whichever page. Without pages, `LongList` draws it. */
    found,
    page: useMemo(() => paginateRows(found, page, pageSize), [found, page, pageSize]),
    goTo,
    /** How many each choice of a filter would show. */
    count: (filter: Filter) => list.count(items, filter, search, chosen),
  };
}
