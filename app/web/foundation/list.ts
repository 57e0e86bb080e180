/** How a list is searched, filtered, sorted and cut into pages, whatever stands in it. */

/** The choice for each filter. Without one, or with "all", a filter lets everything through. */
export type Chosen<Filter extends string> = { readonly [Name in Filter]?: string };
type Compare<Item> = (a: Item, b: Item) => number;

export type ListDefinition<Item, Filter extends string, Order extends string> = {
  orders: Record<Order, Compare<Item>>;
  /** Every word of the search has to stand somewhere in an item. */
  find: <Found extends Item>(items: readonly Found[], search: string, chosen?: Chosen<Filter>) => readonly Found[];
  /** How many items each choice of a filter would show, beside the search and the other filters. */
  count: (items: readonly Item[], filter: Filter, search: string, chosen?: Chosen<Filter>) => ReadonlyMap<string, number>;
};

/** "Café" is found by "cafe", however either of them was typed. */
const plain = (text: string) =>
  text
    .toLowerCase()
    .normalize("NFD")
    .replace(/[\u0300-\u036f]/g, "");

/** Made once for each kind of list. Items are never changed in place: the words of each are read only once. */
export function defineList<Item extends object, Filter extends string = never, Order extends string = never>({
  words,
  filters = {} as Record<Filter, never>,
  orders = {} as Record<Order, never>,
}: {
  /** Where a search looks. */
  words: (item: Item) => readonly (string | null | undefined)[];
  /** For each filter the choice that finds an item, or all of them. */
  filters?: Record<Filter, (item: Item) => string | readonly string[]>;
  /** The first one holds until the person chooses. Equal items stay as they were given, and without orders all do. */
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
  /** From 1. */
  page: number;
  pageCount: number;
  /** All rows, on whichever page. */
  total: number;
  /** Where the page's first and last row stand among all, from 1; both 0 when there are none. */
  first: number;
  last: number;
};
export const DEFAULT_PAGE_SIZE = 50;

/** One page of the rows: the nearest that there is. */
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
