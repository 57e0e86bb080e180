/*
 * Checks searching, filtering, counting and paging with four small records and a list of 120
 * numbers. One list definition serves the search and count tests, so its cached search texts carry
 * over between cases. Page results are compared partially, so each case names only the fields it
 * is about.
 */
import { expect, test } from "vitest";
import { defineList, paginateRows } from "./list.ts";

type Person = { name: string; email?: string; plan: string; used: number };
/**
 * NFD splits ó and ź into letter and mark but leaves Ł whole, so caleb's text becomes "cafe łodz"
 * and a search needs the ł.
 */
const people: Person[] = [
  { name: "ada", email: "Ada@Harbour.studio", plan: "Pro", used: 5 },
  { name: "bea", email: "bea@quay.es", plan: "Free", used: 0 },
  { name: "caleb", email: "Café Łódź", plan: "Studio", used: 9 },
  { name: "dhruv", email: "dhruv@harbour.studio", plan: "Free", used: 9 },
];
const list = defineList({
  words: ({ name, email }: Person) => [name, email],
  filters: {
    // A paid plan yields two values, so ada matches both "Pro" and "paid".
    plan: ({ plan }) => (plan === "Free" ? plan : [plan, "paid"]),
    usage: ({ used }) => (used ? "active" : "unused"),
  },
});

test.each([
  ["", {}, "ada bea caleb dhruv"],
  ["  STUDIO   ada ", {}, "ada"],
  // Each word may match another field, but all words must match.
  ["harbour bea", {}, ""],
  // A word doesn't match across two fields, or the text "undefined" of a missing field.
  ["adaada", {}, ""],
  ["undefined", {}, ""],
  ["cafe łodz", {}, "caleb"],
  ["CAFE\u0301", {}, "caleb"],
  ["", { plan: "paid" }, "ada caleb"],
  ["", { plan: "Free", usage: "active" }, "dhruv"],
  ["harbour", { plan: "all", usage: "all" }, "ada dhruv"],
  ["", { plan: "no such plan" }, ""],
])("the search “%s” with %o finds “%s”", (search, chosen, found) => {
  expect(list.find(people, search, chosen).map(({ name }) => name)).toEqual(found.split(" ").filter(Boolean));
});

test("the counts of a filter consider the other filters", () => {
  // The chosen "Free" is ignored while plans are counted. Usage leaves ada, caleb and dhruv, and
  // two of them count twice, so the values add up to more than 3.
  const counts = list.count(people, "plan", "a", { plan: "Free", usage: "active" });
  expect(Object.fromEntries(counts)).toEqual({ all: 3, Pro: 1, Studio: 1, paid: 2, Free: 1 });
});

const rows = Array.from({ length: 120 }, (_, index) => index + 1);
test.each([
  [rows, 3, 50, { page: 3, pageCount: 3, total: 120, first: 101, last: 120 }],
  [rows, 9, 50, { page: 3, first: 101 }],
  [rows, 0, 25.9, { page: 1, pageCount: 5, first: 1, last: 25 }],
  [rows, Number.NaN, 0, { page: 1, pageCount: 3, last: 50 }],
  [[], 2, 25, { rows: [], page: 1, pageCount: 1, total: 0, first: 0, last: 0 }],
])("pages %#", (all, page, size, expected) => expect(paginateRows(all, page, size)).toMatchObject(expected));
