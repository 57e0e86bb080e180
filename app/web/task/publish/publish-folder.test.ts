import { expect, test } from "vitest";
import { siteName, siteSlug } from "./publish-folder.ts";

test.each([
  ["Crème brûlée", "creme-brulee"],
  ["Töpferei Süd", "topferei-sud"],
  ["--Tea & Co. ", "tea-co"],
  ["a-shop-2026-01-05-0709-2", "a-shop"],
  ["x", "my-site"],
  ["茶★", "my-site"],
  [`${"a".repeat(39)} shop`, "a".repeat(39)],
])("the site of the folder “%s” begins with %s", (folder, slug) => expect(siteSlug(siteName(`/work/${folder}`))).toBe(slug));
