/*
 * Follows a message from its text to what is sent: `chooseGroups` picks the groups, `scopePrompt`
 * turns them into a `system` text and a `tools` map, and `UsedGroups` keeps them for each task in
 * a file. Only the last test needs the temporary folder.
 */
import { mkdtempSync, rmSync, statSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, expect, test } from "vitest";
import { splitInstructions } from "./instructions.ts";
import { chooseGroups, scopePrompt } from "./prompt-scope.ts";
import { UsedGroups } from "./used-tool-groups.ts";

const folder = mkdtempSync(join(tmpdir(), "velmo-groups-"));
afterAll(() => rmSync(folder, { recursive: true }));

test.each([
  ["fix the footer", ""],
  ["Build this as a Chrome extension: a manager for windows and tabs", ""],
  ["build the APK", "build"],
  ["build it for Mac", "build"],
  ["package it for my Mac", "build"],
  ["a Windows installer, please", "build"],
  ["Make it a desktop program", "build"],
  ["ship a .dmg", "build"],
  ["make a React_Native app", "build"],
  ["Put it on Google Play", "build"],
  ["make it so I can install it on my phablet", "build"],
  ["Build it again", "build"],
  ["open the App Store page", "build"],
  ["a photo gallery with smartphones", ""],
  ["deploy it to my VPS", "remote"],
  ["log in as web-1@10.0.0.7", "remote"],
  ["my key is in work.pem", "remote"],
  ["write to ada@example.com", ""],
])("“%s” needs these groups beside the browser: %s", (text, more) => {
  const chosen = chooseGroups({ text });
  expect([...chosen].sort().join(" ")).toBe(["browser", ...(more ? [more] : [])].sort().join(" "));
  // With a saved server, the group is included even if the text doesn't mention the server.
  expect(chooseGroups({ text, hasServers: true })).toContain("remote");
});

test("a megabyte of pasted text doesn't block the application", () => {
  const start = performance.now();
  // Each text has about a million characters, such as 250,000 times `mac `. Repeated beginnings of
  // a match are where a backtracking pattern becomes slow, and the limit covers all four texts
  // together.
  for (const piece of ["a-", "build ", "mac ", "a@1."]) chooseGroups({ text: piece.repeat(1_000_000 / piece.length) });
  expect(performance.now() - start).toBeLessThan(10_000);
});

const file = `Core.


<!-- group:browser -->
Pages.
<!-- /group:browser -->

<!-- group:remote -->

Servers.
<!-- /group:remote -->
End.`;

test("a message contains the instructions and tools that it needs, and the sender's own switches", () => {
  const instructions = splitInstructions(file);
  // Removing both blocks leaves four line breaks between `Core.` and `End.`, which are reduced to
  // two.
  expect(instructions).toEqual({ core: "Core.\n\nEnd.", groups: { browser: "Pages.", remote: "Servers." } });
  expect(splitInstructions(file.replaceAll("\n", "\r\n"))).toEqual(instructions);

  const parts = [
    { type: "text", text: "fix the typo in README.md" },
    { type: "text", text: "Then ssh to the server.", synthetic: true },
  ];
  const message = { parts, system: "Be kind.", tools: { "velmo_build_*": true, bash: false } };
  const { body, chosen, route } = scopePrompt(message, { instructions });
  // The synthetic part mentions ssh, yet `remote` isn't chosen, so only the text that isn't
  // synthetic counts.
  expect([...chosen]).toEqual(["browser"]);
  expect(route).toEqual({ kind: "direct", paths: ["README.md"] });
  const { system, ...rest } = body as { system: string };
  // The sender's switches win: `velmo_build_*` stays on although the build group wasn't chosen.
  expect(rest).toEqual({
    parts,
    tools: {
      "velmo_browser_*": true,
      velmo_browser_github_page: true,
      "velmo_build_*": true,
      "velmo_toolchains_*": false,
      "velmo_screenshots_*": false,
      "velmo_remote_*": false,
      bash: false,
    },
  });
  expect(system).toMatch(/^Be kind\.\n\nThis is a scoped .+\n\nPages\.\n\nSome tools and manuals .+$/);

  // Without any text, the groups come from `before` and the saved server. `build` has no
  // instructions in this file, so it only switches on its tools.
  const all = scopePrompt({ parts: [] }, { instructions, before: new Set(["build"]), hasServers: true });
  expect(all.body).toMatchObject({ system: "Pages.\n\nServers.", tools: { "velmo_build_*": true, "velmo_remote_*": true } });
  expect(scopePrompt("no message", { instructions }).body).toBe("no message");
});

test("a task keeps the groups that it used; above 300 tasks, the oldest is deleted", () => {
  const path = join(folder, "groups.json");
  const known = Array.from({ length: 300 }, (_, at) => [`ses_${at}`, { groups: ["browser"], at }]);
  writeFileSync(path, JSON.stringify(Object.fromEntries(known)));
  // This is entry 301, so `ses_0`, with the lowest `at`, has to go, and `ses_1` stays.
  new UsedGroups(path).set("ses_new", new Set(["remote", "browser"]));
  expect(statSync(path).mode & 0o777).toBe(0o600);
  const later = new UsedGroups(path);
  expect([...later.get("ses_new")]).toEqual(["browser", "remote"]);
  expect(["ses_0", "ses_1"].map((task) => later.get(task).size)).toEqual([0, 1]);
  const { mtimeNs } = statSync(path, { bigint: true });
  // The same groups in another order are no change, so the file must not be written again.
  // `bigint` gives the time in nanoseconds, which shows even a quick rewrite.
  later.set("ses_new", ["remote", "browser"]);
  expect(statSync(path, { bigint: true }).mtimeNs).toBe(mtimeNs);
});
