/*
 * Runs each rule against commands it must cover and commands it must not, then limits the time of
 * a match that fails.
 */
import { expect, test } from "vitest";
import { matchesRule } from "./command-pattern.ts";

test.each([
  ["ls *", ["ls", "ls ", "ls -la"], ["lsof", "LS -la"]],
  ["npm install ?*", ["npm install left-pad"], ["npm install", "npm install "]],
  ["*.key *", ["cat a.key", "cat a.key b"], ["cat a.key.pub"]],
  ["[ *", ["[ -f a ]", "["], ["a"]],
  ["rm -* $HOME", ["rm -rf $HOME"], ["rm -rf /home/me"]],
  ["*.env*", ["echo a\ncat .env.local"], ["cat env"]],
  ["dd *of=/dev/*", ["dd if=a of=/dev/sda"], ["dd if=of=/dev"]],
  ["git branch", ["git branch"], ["git branch -D main"]],
])("the rule %s", (rule, covered, others) => {
  // Filtering leaves only the commands with a wrong result, so a failure names them.
  expect(covered.filter((command) => !matchesRule(command, rule))).toEqual([]);
  expect(others.filter((command) => matchesRule(command, rule))).toEqual([]);
});

test("matches a long command in linear time, despite many wildcards", () => {
  const begin = performance.now();
  // The text has no "b", so the match must fail. Retrying from earlier stars too would multiply
  // the work.
  expect(matchesRule("a".repeat(50_000), `${"*a".repeat(20)}*b`)).toBe(false);
  expect(performance.now() - begin).toBeLessThan(1_000);
});
