/*
 * Checks `siteName` and `siteSlug` together, from folder path and page title to slug.
 */
import { expect, test } from "vitest";
import { siteName, siteSlug } from "./publish-folder.ts";

// In the row with 39 letters, the cut at 40 characters leaves a trailing hyphen, which is then
// removed.
test.each([
  ["Crème brûlée", "creme-brulee"],
  ["make-a-website-for-my-small-2026-01-05-0709", "crumb-co", "Crumb & Co – bread from Mill Lane"],
  ["Tea", "tea", "Crumb & Co"],
  ["Töpferei Süd", "topferei-sud"],
  ["--Tea & Co. ", "tea-co"],
  ["a-shop-2026-01-05-0709-2", "a-shop"],
  ["x", "my-site"],
  ["茶★", "my-site"],
  [`${"a".repeat(39)} shop`, "a".repeat(39)],
])("the site of the folder “%s” begins with %s", (folder, slug, title = "") =>
  expect(siteSlug(siteName(`/work/${folder}`, title))).toBe(slug),
);
