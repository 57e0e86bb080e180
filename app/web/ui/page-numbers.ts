/**
 * Returns the page numbers for a pager: the first, the last, and those within `radius` of the current page. "gap" replaces two or more
 * pages, because a single number needs no more space than a gap.
 */
export function pageNumberList(page: number, pageCount: number, radius = 1): (number | "gap")[] {
  const list: (number | "gap")[] = [];
  let before = 0;
  for (let number = 1; number <= pageCount; number++) {
    if (number !== 1 && number !== pageCount && Math.abs(number - page) > radius) continue;
    if (number - before === 2) list.push(number - 1);
    else if (number - before > 2) list.push("gap");
    list.push(number);
    before = number;
  }
  return list;
}
