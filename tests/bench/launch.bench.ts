import { execFileSync } from "node:child_process";
import { mkdtempSync, readFileSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { gzipSync } from "node:zlib";
import { expect, test } from "vitest";
import { Chromium } from "../../host/chromium.ts";
import { compare } from "../benchmark.ts";
import { copyBuild, launch, until } from "../launch.ts";

/** The time of the first contentful paint, as a timestamp comparable with `Date.now()`. */
const painted = `(() => {
  const paint = performance.getEntriesByName("first-contentful-paint")[0];
  return paint ? performance.timeOrigin + paint.startTime : 0;
})()`;

/**
 * The baseline: from the start of a program that opens Chromium to one line of text on an empty page. The program is a Node process, as the
 * application is.
 */
async function launchBare() {
  const profile = mkdtempSync(join(tmpdir(), "velmo-bench-"));
  const started = Date.now();
  const firstLine = Number(execFileSync(process.execPath, ["--eval", "console.log(Date.now())"]));
  const launched = Date.now() - (firstLine - started);
  const chromium = new Chromium({ profile, headless: true });
  const { targetId } = await chromium.send("Target.createTarget", { url: "data:text/html,<p>." });
  const { sessionId } = await chromium.send("Target.attachToTarget", { targetId, flatten: true });
  const time = await until(async () => {
    const { result } = await chromium.send("Runtime.evaluate", { expression: painted }, sessionId);
    expect(result.value).toBeGreaterThan(0);
    return result.value - launched;
  });
  await chromium.close();
  rmSync(profile, { recursive: true, force: true, maxRetries: 3 });
  return time;
}

/** The time at which the studio's first text is painted together with an enabled button. */
const usable = `new Promise((resolve) => {
  const isSeen = (element) => element?.checkVisibility() ?? false;
  new PerformanceObserver((list) => {
    const words = list.getEntries().find(({ element }) => isSeen(element));
    resolve(words && isSeen(document.querySelector("button:enabled")) ? performance.timeOrigin + words.startTime : 0);
  }).observe({ type: "largest-contentful-paint", buffered: true });
})`;

test.each([
  ["the first frame", painted, 1.5],
  ["the first button that can be pressed", usable, 1.8],
])("from launch to %s", async (name, reached, limit) => {
  const build = await copyBuild();
  await compare({
    name: `From launch to ${name}, against a program that opens an empty page in the same Chromium`,
    limit,
    rounds: 5,
    bare: launchBare,
    ours: async () => {
      const launched = Date.now();
      const app = await launch({ build, joinAfter: 2_500 });
      const time = await until(async () => {
        const at = (await app.page.evaluate(reached)) as number;
        expect(at).toBeGreaterThan(0);
        return at - launched;
      });
      await app.stop();
      return time;
    },
  });
});

test("JavaScript before the first usable button", async () => {
  const build = await copyBuild();
  const sizes: number[] = [];
  // The sign-in dialog loads its code after the first paint. One of several launches may count it nevertheless.
  for (let round = 0; round < 3; round++) {
    const app = await launch({ build });
    const paths = await until(async () => {
      const at = (await app.page.evaluate(usable)) as number;
      expect(at).toBeGreaterThan(0);
      return app.page.evaluate((at) => {
        const entries = performance.getEntriesByType("resource");
        const before = entries.filter((entry) => performance.timeOrigin + entry.startTime < at);
        return [...new Set(before.map((entry) => new URL(entry.name).pathname))].filter((path) => path.endsWith(".js"));
      }, at);
    });
    await app.stop();
    sizes.push(paths.reduce((sum, path) => sum + gzipSync(readFileSync(join(build.folder, "web", path))).length, 0));
  }
  const size = Math.min(...sizes);
  console.log(
    `JavaScript loaded before the signed-out studio can be used: ${Math.round(size / 1000)} KB compressed, at most 200`,
  );
  expect(size).toBeGreaterThan(0);
  expect(size).toBeLessThanOrEqual(200_000);
});
