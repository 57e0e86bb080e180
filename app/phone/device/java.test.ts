/*
 * Runs `findJava` against a fake `java` script in a temporary home, rewritten for each version,
 * and expects its path only from version 17 on.
 */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import { findJava } from "./java.ts";

test("ignores Java versions that are too old for Google's tools", async () => {
  const home = mkdtempSync(join(tmpdir(), "velmo-java-"));
  onTestFinished(() => {
    vi.unstubAllEnvs();
    rmSync(home, { recursive: true });
  });
  mkdirSync(join(home, "bin"));
  vi.stubEnv("JAVA_HOME", home);
  vi.stubEnv("PATH", `${join(home, "bin")}:/bin`);
  const java = join(home, "bin/java");
  for (const [version, found] of [
    ["1.8.0_292", null],
    ["11.0.2", null],
    ["17.0.15", java],
    ["25", java],
  ] as const) {
    // `findJava` reads stderr too. It skips a leading "1.", so "1.8.0_292" counts as 8 and is
    // refused, while "25" needs no dot.
    writeFileSync(java, `#!/bin/sh\necho 'openjdk version "${version}" 2025-04-15' >&2\n`, { mode: 0o755 });
    expect([version, await findJava("darwin")]).toEqual([version, found]);
  }
});
