import { spawn, spawnSync } from "node:child_process";
import { once } from "node:events";
import { expect, test } from "vitest";
import { boundOutput } from "./bound-output.ts";
import { commandTimeout } from "./commands.ts";
import { killTree } from "./kill-tree.ts";

test.each([
  ["npm ci", undefined, 600_000],
  ["jest --ci", undefined, 600_000],
  ["gradle test", undefined, 2_400_000],
  ["node server", undefined, 120_000],
  ["npm run build", 5_000, 5_000],
  ["node server", 0, 120_000],
  ["node server", Number.NaN, 120_000],
])("%s with a limit of %s may take %i ms", (command, explicit, expected) =>
  expect(commandTimeout(command, explicit)).toBe(expected),
);

test("a long output keeps its ends, whole characters and the numbers of what was there", () => {
  const exact = "a".repeat(200_000);
  expect(boundOutput(exact)).toMatchObject({ text: exact, truncated: false });
  // The head would end, and the tail begin, inside a three-byte character.
  const text = `${"a".repeat(79_999)}€\n${"€".repeat(60_000)}`;
  const { text: cut, truncated, bytes, lines } = boundOutput(text);
  expect({ truncated, bytes, lines }).toEqual({ truncated: true, bytes: 260_003, lines: 2 });
  expect(cut).toContain("Original output: 260003 bytes / 2 lines\nPreserved: first 79999 bytes + last 120000 bytes\n");
  expect(cut).not.toContain("\ufffd");
});

test.runIf(process.platform !== "win32")("a tree ends whole, also when its leader has gone before", async () => {
  // The grandchild ignores the polite signal and outlives its parent.
  const stubborn = `process.on("SIGTERM",()=>{});setInterval(()=>{},1e3);console.log(process.pid)`;
  const leader = spawn(
    process.execPath,
    [
      "-e",
      `require("child_process").spawn(process.execPath,["-e",${JSON.stringify(stubborn)}],{stdio:"inherit"}).unref();setTimeout(()=>process.exit(),300)`,
    ],
    {
      detached: true,
      stdio: ["ignore", "pipe", "ignore"],
    },
  );
  const exited = once(leader, "exit");
  const [line] = await once(leader.stdout, "data");
  await exited;
  // One that has ended may be listed as a zombie until init has taken note.
  const runs = () => /^\s*[^Z\s]/.test(spawnSync("ps", ["-o", "stat=", "-p", String(line).trim()], { encoding: "utf8" }).stdout);
  expect(runs()).toBe(true);
  expect(await killTree(leader, { graceMs: 200 })).toBe(true);
  expect(runs()).toBe(false);
});
