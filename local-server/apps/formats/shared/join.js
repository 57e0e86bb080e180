import { merge } from "./merge.js";

/** The text fields of a slide's block. */
const WRITTEN = ["eyebrow", "title", "body", "label", "text"];
const same = (one, other) => JSON.stringify(one ?? null) === JSON.stringify(other ?? null);

/**
 * Merges a person's change of a record (`before` to `mine`) with its current state `there`: each field has the value of whoever changed it,
 * and texts are merged by words. A record that other people have changed isn't deleted.
 */
export function join(before, mine, there, field = "") {
  if (same(before, there)) return mine;
  if (same(before, mine) || mine === null) return there;
  const all = [before, mine, there];
  if (WRITTEN.includes(field) && all.every((text) => typeof text === "string")) return textOf(merge(...all.map(linesOf)));
  if (!all.every((value) => value && typeof value === "object" && !Array.isArray(value))) return mine === "" ? there : mine;
  const names = Object.keys({ ...there, ...mine });
  const joined = Object.fromEntries(names.map((name) => [name, join(before[name], mine[name], there[name], name)]));
  if (mine.value === there.value) return joined;
  // These fields say how the cell's text is read, so they must come from the same side as the text.
  const { comma, dayFirst } = joined.value === mine.value ? mine : there;
  return { ...joined, comma, dayFirst };
}
const linesOf = (text) =>
  text ? text.split("\n").map((line) => `<p>${line.replaceAll("&", "&amp;").replaceAll("<", "&lt;")}</p>`) : [];
const textOf = (lines) =>
  lines
    .map((line) =>
      line
        .replace(/<[^>]*>/g, "")
        .replaceAll("&lt;", "<")
        .replaceAll("&amp;", "&"),
    )
    .join("\n");
