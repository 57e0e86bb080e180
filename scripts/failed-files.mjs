// @ts-check
import { writeFileSync } from "node:fs";

/** Writes down which files of a run failed, one a line, where `FAILED_TEST_FILES` says. A fault without a file is a line of its own. */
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
