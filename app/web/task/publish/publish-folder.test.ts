import { expect, test } from "vitest";
import { siteSlug } from "./publish-folder.ts";

test.each([
  ["Crème brûlée", "cre-me-bru-le-e"],
  ["--Tea & Co. ", "tea-co"],
  ["x", "my-site"],
  ["茶★", "my-site"],
  [`${"a".repeat(39)} shop`, "a".repeat(39)],
])("the site of “%s” begins with %s", (name, slug) => expect(siteSlug(name)).toBe(slug));
