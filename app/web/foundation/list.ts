/** Search, filters, sorting and pagination for lists of any item type. */

/** Selected value of each filter. A missing value or "all" matches every item. */
export type Chosen<Filter extends string> = { readonly [Name in Filter]?: string };
type Compare<Item> = (a: Item, b: Item) => number;

export type ListDefinition<Item, Filter extends string, Order extends string> = {
  orders: Record<Order, Compare<Item>>;
  /** Returns the items that match all words of the search and the selected filters. */
  find: <Found extends Item>(items: readonly Found[], search: string, chosen?: Chosen<Filter>) => readonly Found[];
  /** Returns the number of items for each value of a filter, given the search and the other filters. */
  count: (items: readonly Item[], filter: Filter, search: string, chosen?: Chosen<Filter>) => ReadonlyMap<string, number>;
};

/** Removes case and diacritics, so that "cafe" finds "Café". */
const plain = (text: string) =>
  text
    .toLowerCase()
    .normalize("NFD")
    .replace(/[\u0300-\u036f]/g, "");

/**
 * Defines how a kind of list is searched and sorted. Call it once per kind. The search text of each item is cached, so items must not be
 * mutated.
 */
export function defineList<Item extends object, Filter extends string = never, Order extends string = never>({
  words,
  filters = {} as Record<Filter, never>,
  orders = {} as Record<Order, never>,
}: {
  /** Returns the texts in which the search looks. */
  words: (item: Item) => readonly (string | null | undefined)[];
  /** Returns the filter values that an item matches. */
  filters?: Record<Filter, (item: Item) => string | readonly string[]>;
  /** Compare functions. The first is the default. Sorting is stable. Without orders, items stay in the given order. */
  orders?: Record<Order, Compare<Item>>;
}): ListDefinition<Item, Filter, Order> {
  const texts = new WeakMap<Item, string>();
  function textOf(item: Item): string {
    let text = texts.get(item);
    if (text === undefined) {
      text = plain(words(item).join("\n"));
      texts.set(item, text);
    }
    return text;
  }

  const find = <Found extends Item>(items: readonly Found[], search: string, chosen: Chosen<Filter> = {}) => {
    const wanted = plain(search).split(/\s+/).filter(Boolean);
    const narrowing = (Object.entries(chosen) as [Filter, string][]).filter(([, choice]) => choice !== "all");
    if (!wanted.length && !narrowing.length) return items;
    return items.filter(
      (item) =>
        narrowing.every(([filter, choice]) => {
          const given = filters[filter](item);
          return typeof given === "string" ? given === choice : given.includes(choice);
        }) && wanted.every((word) => textOf(item).includes(word)),
    );
  };
  return {
    orders,
    find,
    count(items, filter, search, chosen = {}) {
      const found = find(items, search, { ...chosen, [filter]: "all" });
      const counts = new Map([["all", found.length]]);
      const add = (choice: string) => counts.set(choice, (counts.get(choice) ?? 0) + 1);
      for (const item of found) {
        const given = filters[filter](item);
        if (typeof given === "string") add(given);
        else given.forEach(add);
      }
      return counts;
    },
  };
}

export type PageView<Item> = {
  rows: readonly Item[];
  /** Page number, starting at 1. */
  page: number;
  pageCount: number;
  /** Number of rows on all pages. */
  total: number;
  /** Positions of the page's first and last row in the whole list, starting at 1. Both are 0 if there are no rows. */
  first: number;
  last: number;
};
export const DEFAULT_PAGE_SIZE = 50;

/** Returns one page of rows. A page number out of range is clamped. */
export function paginateRows<Item>(rows: readonly Item[], page: number, pageSize: number): PageView<Item> {
  const size = Number.isFinite(pageSize) && pageSize >= 1 ? Math.floor(pageSize) : DEFAULT_PAGE_SIZE;
  const pageCount = Math.max(1, Math.ceil(rows.length / size));
  const shown = Math.min(pageCount, Math.max(1, Math.floor(page) || 1));
  const start = (shown - 1) * size;
  const onPage = rows.slice(start, start + size);
  return {
    rows: onPage,
    page: shown,
    pageCount,
    total: rows.length,
    first: onPage.length && start + 1,
    last: onPage.length && start + onPage.length,
  };
}
