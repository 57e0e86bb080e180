/*
 * Checks which requests count as small direct edits, which file paths are found in them, and that
 * huge inputs finish in time.
 */
import { expect, test } from "vitest";
import { taskRoute } from "./task-route.ts";

// A third path turns the same edit into an investigation. Without paths, "function" needs a word
// such as "rename" beside it.
test.each([
  ["fix the footer in index.html.", "direct", ["index.html"]],
  ["rename the function total", "direct", []],
  ["explain the function total", "investigate", []],
  ["change a.ts and src/b.ts", "direct", ["a.ts", "src/b.ts"]],
  ["change a.ts, b.ts and c.ts", "investigate", ["a.ts", "b.ts", "c.ts"]],
  ["build me a to-do app in index.html", "investigate", ["index.html"]],
  ["create a new landing page for our shop", "investigate", []],
  ["audit config.json", "investigate", ["config.json"]],
  ["a next.js page like https://example.com/about.html, e.g. this one", "investigate", []],
  [undefined, "investigate", []],
])("%s: %s", (request, kind, paths) => expect(taskRoute(request)).toEqual({ kind, paths }));

test("a long pasted text is classified quickly", () => {
  const start = performance.now();
  // In the last text, each repeat starts a possible match for a new thing.
  for (const text of ["a".repeat(1_000_000), "a.".repeat(500_000), "a-".repeat(500_000), "make a ".repeat(150_000)])
    taskRoute(text);
  expect(performance.now() - start).toBeLessThan(10_000);
});
