// @ts-check
import { relative } from "node:path";

/** Ends a run with the tests that failed first: the next try hides a fault, of the code or of the test. */
export default class LaterTries {
  onTestRunEnd(/** @type {ReadonlyArray<import("vitest/node").TestModule>} */ modules) {
    const late = modules.flatMap((module) =>
      [...module.children.allTests("passed")]
        .filter((test) => test.diagnostic()?.flaky)
        .map((test) => {
          const [error] = test.result().errors ?? [];
          return `${relative(process.cwd(), module.moduleId)} > ${test.fullName}\n    ${error?.message.split("\n")[0]}`;
        }),
    );
    if (late.length) console.log(`\n${["Passed only at a later try:", ...late].join("\n  ")}\n`);
  }
}
