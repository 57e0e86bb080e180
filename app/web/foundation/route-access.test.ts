/*
 * Checks how addresses from outside are read: e-mailed links, shared links, a stored return path
 * and search parameters. Most tests are tables of an input and its expected result, where null,
 * undefined or a missing key means that the input was refused. The return path gets a small
 * in-memory storage, and the search parameters are also written out and read again.
 */
import { expect, test } from "vitest";
import { createReturnPath, parseEmailLink, parseSharedLink } from "./route-access.ts";
import * as search from "./search-params.ts";

// The token stays a string even if it is all digits, and a blank one voids the link. The username
// is trimmed, and is empty if the link has none.
test.each([
  ["/", "?auth=verify&token=abc", { kind: "verify", token: "abc", username: "" }],
  ["/", "?auth=reset&token=abc&u=%20ann%20", { kind: "reset", token: "abc", username: "ann" }],
  ["/", "?auth=reset&token=123", { kind: "reset", token: "123", username: "" }],
  ["/", "?auth=verify&token=%20", null],
  ["/", "?auth=login&token=abc", null],
  ["/agent", "?auth=verify&token=abc", null],
])("%s%s is parsed as the e-mailed link %j", (path, query, link) => {
  expect(parseEmailLink(path, query)).toEqual(link);
});

// The page depends on the path, also inside a sentence or without a scheme, and `/brimlo/7/` opens
// the workspace page. A path that continues with `..` after the token matches nothing.
test.each([
  ["https://velmo.example/invite/a-b_c", "/invite/$token"],
  ["http://127.0.0.1:47390/brimlo/7/#share=k=", "/workspace/$id"],
  ["/blueprint/42", "/blueprint/$id"],
  ["Join us: https://velmo.example/invite/abc", "/invite/$token"],
  ["velmo.example/invite/abc", "/invite/$token"],
  ["velmo.example/about", undefined],
  ["https://velmo.example/invite/", undefined],
  ["https://velmo.example/invite/abc/../../admin", undefined],
  ["javascript:/invite/abc", undefined],
])("the link %j opens %s", (text, page) => expect(parseSharedLink(text)?.page).toBe(page));

test("the end of a sentence isn't part of a link", () => {
  expect(parseSharedLink("Read it here: velmo.example/share/a-b_c.")).toMatchObject({ id: "a-b_c" });
  expect(parseSharedLink("Look (at velmo.example/workspace/7#share=k=).")).toMatchObject({ id: "7", hash: "share=k=" });
});

// Browsers read `//` and `/\` at the start of an address as the beginning of a host name, so these
// two would leave the site despite their leading slash.
test.each([
  ["/workspace/42?chat=3#m", "/workspace/42?chat=3#m"],
  ["//evil.example", null],
  ["/\\evil.example", null],
  ["https://evil.example", null],
])("the stored path %j is returned as %j, and only once", (saved, address) => {
  const values = new Map<string, string>();
  // Deletes what it returns, as the real storage must, or the second `takeReturnTo` would return
  // the path again.
  const take = (key: string) => {
    const value = values.get(key) ?? null;
    values.delete(key);
    return value;
  };
  const path = createReturnPath({ set: (key, value) => void values.set(key, value), take });
  path.saveReturnTo(saved);
  expect([path.takeReturnTo(), path.takeReturnTo()]).toEqual([address, null]);
});

// A prompt of 4000 characters passes once the spaces written as `+` are trimmed, and one of 4001
// is dropped whole, not shortened. For numbers, 0 is valid, while 2.5 and an empty value are left
// out.
test.each([
  [search.homeSearch, "?auth=reset&token=123456&u=7&x=1", { auth: "reset", token: "123456", u: "7" }],
  [search.homeSearch, `?auth=Login&prompt=${"a".repeat(4001)}`, {}],
  [search.homeSearch, `?prompt=+${"a".repeat(4000)}+&format=format.site`, { prompt: "a".repeat(4000), format: "format.site" }],
  [search.workspaceSearch, "?chat=3&w=3&m=0", { chat: 3, w: 3, m: 0 }],
  [search.workspaceSearch, "?chat=0&w=2.5&m=", { chat: 0 }],
  [search.workspaceSearch, "?chat=abc&w=x", {}],
  [search.workspaceSearch, "?chat=all", { chat: "all" }],
  [search.dashboardSearch, "?tab=overview", {}],
  [search.startupsSigninSearch, "?created=true", { created: true }],
])("%o keeps only valid parameters of %s", (read, query, values) => {
  const accepted = read(search.parseSearch(query));
  expect(accepted).toEqual(values);
  // Writing the accepted values and reading them back must change nothing: the token "123456" has
  // to return as a string, and the chat 3 as a number.
  expect(read(search.parseSearch(search.stringifySearch(accepted)))).toEqual(values);
});
