/*
 * Checks which notations parseRepo accepts and that referenceName gives them one short form; other
 * hosts, invalid names and refs resembling options must give null.
 */
import { expect, test } from "vitest";
import { parseRepo, referenceName } from "./reference.ts";

// Each row holds the text as written and the expected short name, or null if it must be rejected.
test.each([
  ["acme/web", "acme/web"],
  [" Acme/web.git ", "Acme/web"],
  ["https://www.GitHub.com/acme/web.js/", "acme/web.js"],
  ["github.com/acme/web/tree/feat%2Flogin/", "acme/web@feat/login"],
  ["github.com/acme/web/tree/feat/login", "acme/web@feat/login"],
  ["git@github.com:acme/web.git", "acme/web"],
  ["ssh://git@github.com/acme/web", "acme/web"],
  ["https://gitlab.com/acme/web", null],
  ["gitlab.com/web", null],
  ["git@gitlab.com:acme/web", null],
  ["ac--me/web", null],
  ["-acme/web", null],
  ["acme/.web", null],
  ["acme/../web", null],
  ["github.com/acme/web/tree/--upload-pack=touch", null],
  ["github.com/acme/web/tree/a..b", null],
  ["github.com/acme/web/tree/main.lock", null],
  ["github.com/acme/web/tree/%zz", null],
  ["web", null],
])("%s is the repository %s", (written, name) => {
  const reference = parseRepo(written);
  // `&&` passes a null reference through, so rejected rows compare null with null.
  expect(reference && referenceName(reference)).toBe(name);
});
