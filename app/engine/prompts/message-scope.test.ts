import { mkdtempSync, rmSync, symlinkSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { createMessageScope } from "./message-scope.ts";

test("a message about an installable app includes the build instructions only if the build tools exist", () => {
  const text = "Make me an iphone habit tracker app";
  const systemWith = (lentTools: string[]) => {
    const file = join(mkdtempSync(join(tmpdir(), "velmo-build-")), "groups.json");
    onTestFinished(() => rmSync(dirname(file), { recursive: true }));
    const instructionGroups = () => ({ core: "", groups: { build: "How to build" } });
    const scope = createMessageScope({ file, instructionGroups, hasServers: () => false, lentTools: () => lentTools });
    return (scope("ses_1", { parts: [{ type: "text", text }] }) as { system: string }).system;
  };
  // A tool set is lent if its key plus `_` equals the prefix asked for, so the same text gets the
  // build group only once `velmo_build` is in the list.
  expect(systemWith(["velmo_screenshots"])).not.toContain("How to build");
  expect(systemWith(["velmo_screenshots", "velmo_build"])).toContain("How to build");
});

test("a message includes the project's own notes, but not a file that they link to elsewhere", () => {
  const top = mkdtempSync(join(tmpdir(), "velmo-notes-"));
  const folder = join(top, "shop");
  const scope = createMessageScope({
    file: join(top, "groups.json"),
    instructionGroups: () => ({ core: "", groups: { reference: "How to read references", browser: "How to browse" } }),
    hasServers: () => false,
    lentTools: () => ["velmo_browser"],
  });
  const systemOf = (dir: string) => (scope("ses_1", { parts: [{ type: "text", text: "Hi" }] }, dir) as { system: string }).system;
  try {
    writeFileSync(join(top, "AGENTS.md"), "Use tabs.");
    expect(systemOf(top)).toContain("Use tabs.");
    // Instructions are only included together with their tools.
    expect(systemOf(top)).toContain("How to browse");
    expect(systemOf(top)).not.toContain("How to read references");
    // The name must be free first, because `symlinkSync` fails on an existing path.
    rmSync(join(top, "AGENTS.md"));
    symlinkSync("/etc/hostname", join(top, "AGENTS.md"));
    expect(systemOf(top)).not.toContain("project-notes");
    // `shop` was never created, so this also checks that a missing folder gives no notes instead
    // of an error.
    expect(systemOf(folder)).not.toContain("project-notes");
  } finally {
    rmSync(top, { recursive: true });
  }
});
