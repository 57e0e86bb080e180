/*
 * Checks how `matchSite` ranks exact, label, suffix and partial matches, and how `describeNoMatch`
 * words a failure for the agent.
 */
import { expect, test } from "vitest";
import { describeNoMatch, matchSite } from "./match-site.ts";

const ALL = ["example.com", "blog.example.com", "shop.example.com"];
const found = (host: string) => ({ ok: true, host });
/**
 * With no match the options are the full list of known sites; `several` instead holds just the
 * sites that fit.
 */
const none = { ok: false, reason: "none", options: ALL };
const several = (...options: string[]) => ({ ok: false, reason: "ambiguous", options });

// The rows pin the order of the steps. For example, "example" is a substring of all three names,
// but the label step finds example.com alone first. "sho" is long enough for a partial match, "sh"
// is not.
test.each([
  ["example.com", ALL, found("example.com")],
  ["HTTPS://www.Blog.example.com:443/a?b", ALL, found("blog.example.com")],
  ["blog", ALL, found("blog.example.com")],
  ["example", ALL, found("example.com")],
  ["sho", ALL, found("shop.example.com")],
  ["sh", ALL, none],
  ["mple", ALL, several(...ALL)],
  [" ", ALL, none],
  ["example.com", ALL.slice(1), several("blog.example.com", "shop.example.com")],
  ["example.com", ["https://blog.example.com/", "www.blog.example.com"], found("blog.example.com")],
  ["blog", ["blog.example.com", "blog.example.org"], several("blog.example.com", "blog.example.org")],
])("%s among %j", (query, candidates, expected) => {
  expect(matchSite(query, candidates)).toEqual(expected);
});

test("the error for no match lists the known websites", () => {
  // Returns "" on an unexpected match, so the assertions below fail.
  const words = (query: string, candidates: string[]) => {
    const match = matchSite(query, candidates);
    return match.ok ? "" : describeNoMatch(query, match, "Box");
  };
  expect(words("mple", ALL)).toMatch(/^“mple” could be any of these websites on Box: example\.com, blog\.example\.com, shop/);
  expect(words("wiki", ["a.example"])).toContain("on Box. The websites known on Box are: a.example. Pass");
  expect(words("wiki", [])).toContain("on Box. No website is known on Box yet. Pass");
});
