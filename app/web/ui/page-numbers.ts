/**
 * The pages that lead through a long list: the first, the last, and those around the current one. A gap stands for two pages or
 * more, since a single one takes no more room than its gap.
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
