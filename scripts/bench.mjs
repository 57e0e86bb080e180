// @ts-check
/**
 * `npm run bench`: benchmarks that compare each operation with the same work without Velmo, in the same run. Give a file name to run one
 * file.
 */
import { spawnSync } from "node:child_process";
import { join } from "node:path";
import { installPackages, installPrograms } from "./setup.mjs";

installPackages();
if (process.platform === "linux") installPrograms(["chromium", "git"]);
const { build, root } = await import("./build.mjs");
await build();
const vitest = join(root, "node_modules/vitest/vitest.mjs");
const { status } = spawnSync(process.execPath, [vitest, "run", "--project", "bench", ...process.argv.slice(2)], {
  cwd: root,
  stdio: "inherit",
});
process.exit(status ?? 1);
