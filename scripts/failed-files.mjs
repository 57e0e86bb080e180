// @ts-check
import { writeFileSync } from "node:fs";

/**
 * Vitest reporter that writes the failed files of a run to `FAILED_TEST_FILES`, one per line. An error without a file gets the line "no
 * file".
 */
export default class FailedFiles {
  onTestRunEnd(
    /** @type {ReadonlyArray<import("vitest/node").TestModule>} */ modules,
    /** @type {ReadonlyArray<import("vitest/node").SerializedError>} */ errors,
  ) {
    const target = process.env.FAILED_TEST_FILES;
    if (!target) return;
    const failed = modules.filter((module) => module.state() === "failed").map((module) => module.moduleId);
    const others = errors.map((error) => error.VITEST_TEST_PATH ?? "no file");
    writeFileSync(target, [...new Set([...failed, ...others])].join("\n"));
  }
}
