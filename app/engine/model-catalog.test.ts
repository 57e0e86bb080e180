/*
 * Checks that a server's model list becomes engine configuration, and that unusable lists and
 * failed requests give null instead of an exception.
 */
import { expect, test } from "vitest";
import { codeModelsFromCatalog, fetchCodeCatalog } from "./model-catalog.ts";

test("uses only the server's own models, without duplicates, and the first one as the default", () => {
  // The padded id is trimmed before the duplicate check, so "Again" is dropped; the blank name
  // falls back to its id.
  const data = [
    { id: "other/big", name: "Big" },
    { id: " velmo/pro ", name: "Velmo Pro" },
    { id: "velmo/fast", name: " " },
    { id: "velmo/pro", name: "Again" },
    null,
  ];
  const catalog = codeModelsFromCatalog({ data });
  // The default is the first key, "velmo/pro", with another "velmo/" in front.
  expect(catalog?.defaultModel).toBe("velmo/velmo/pro");
  expect(Object.entries(catalog?.models ?? {}).map(([id, { name }]) => [id, name])).toEqual([
    ["velmo/pro", "Velmo Pro"],
    ["velmo/fast", "velmo/fast"],
  ]);
  for (const nothing of [null, {}, { data: [] }, { data: [{ id: "other/big" }] }])
    expect(codeModelsFromCatalog(nothing)).toBeNull();
});

test("returns null when the server rejects the request, sends invalid data or times out", async () => {
  // Settles only on abort, so the request ends only if the timeout's signal is passed on.
  const never: typeof fetch = (_url, init) =>
    new Promise((_resolve, reject) => init?.signal?.addEventListener("abort", () => reject(new Error("late"))));
  // The empty body has status 200, so here parsing the JSON fails.
  const answers = [async () => new Response("{}", { status: 401 }), async () => new Response(""), never];
  for (const get of answers) expect(await fetchCodeCatalog("http://x", "t", { fetch: get, timeout: 20 })).toBeNull();
});
