import { merge } from "./merge.js";

/** The fields of a slide's block that people write in. */
const WRITTEN = ["eyebrow", "title", "body", "label", "text"];
const same = (one, other) => JSON.stringify(one ?? null) === JSON.stringify(other ?? null);

/**
 * What a record is for everybody when somebody made `mine` of `before`, and it is another one meanwhile: each field as whoever
 * changed it left it, and a text with the words of both. What others still work on isn't taken away.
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
  // How a cell's number is to be read goes with its text.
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
