/*
 * Takes the instruction file beside this test and checks that its group blocks and their markers
 * are gone from the core written for the engine, while the same blocks can still be had by name.
 */
import { mkdtempSync, readFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, test } from "vitest";
import { createInstructions } from "./instructions.ts";

test("the engine reads the core of the instructions, and messages contain the groups", () => {
  const instructions = createInstructions(join(import.meta.dirname, "agent-instructions.md"));
  const file = instructions.instructionsPath(join(mkdtempSync(join(tmpdir(), "velmo-instructions-")), "engine"));
  const core = readFileSync(file, "utf8");
  expect(core).toContain("velmo_preview_run");
  expect(core).not.toMatch(/<!--|velmo_build_start/);
  const { groups } = instructions.instructionGroups();
  // Comparing arrays also fixes the order in which the groups stand in the markdown.
  expect(Object.keys(groups)).toEqual(["reference", "browser", "build", "remote"]);
  expect(groups.build).toContain("velmo_build_start");
});
