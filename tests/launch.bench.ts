import { mkdtempSync, readFileSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { gzipSync } from "node:zlib";
import { expect, test } from "vitest";
import { Chromium } from "../host/chromium.ts";
import { compare } from "./compare.ts";
import { launch, ownBuild, until } from "./launch.ts";

/** When the page first showed something, by the clock that the launch was read from. */
const painted = `(() => {
  const paint = performance.getEntriesByName("first-contentful-paint")[0];
  return paint ? performance.timeOrigin + paint.startTime : 0;
})()`;

/** From its start to one line of text on an otherwise empty page. */
async function launchBare() {
  const profile = mkdtempSync(join(tmpdir(), "velmo-bench-"));
  const launched = Date.now();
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

test("from launch to the studio painted", async () => {
  const build = await ownBuild();
  await compare({
    name: "From launch to the studio painted, against the same Chromium opening an empty page",
    limit: 1.5,
    rounds: 5,
    bare: launchBare,
    ours: async () => {
      const launched = Date.now();
      const app = await launch({ build, joinAfter: 2_500 });
      const time = await until(async () => {
        const at = (await app.page.evaluate(painted)) as number;
        expect(at).toBeGreaterThan(0);
        return at - launched;
      });
      await app.stop();
      return time;
    },
  });
});

test("JavaScript before the first paint", async () => {
  const build = await ownBuild();
  const app = await launch({ build });
  const paths = await until(() =>
    app.page.evaluate(() => {
      const paint = performance.getEntriesByName("first-contentful-paint")[0];
      if (!paint) throw new Error("Nothing is painted yet.");
      const before = performance.getEntriesByType("resource").filter((entry) => entry.startTime < paint.startTime);
      return [...new Set(before.map((entry) => new URL(entry.name).pathname))].filter((path) => path.endsWith(".js"));
    }),
  );
  await app.stop();
  const size = paths.reduce((sum, path) => sum + gzipSync(readFileSync(join(build.folder, "web", path))).length, 0);
  console.log(
    `JavaScript loaded before the signed-out studio's first paint: ${Math.round(size / 1000)} KB compressed, at most 200`,
  );
  expect(size).toBeGreaterThan(0);
  expect(size).toBeLessThanOrEqual(200_000);
});
