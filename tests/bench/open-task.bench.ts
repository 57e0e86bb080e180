import { beforeAll, test } from "vitest";
import { launchForAda } from "../accounts.ts";
import { compare } from "../benchmark.ts";
import type { Running } from "../launch.ts";
import { makeLongTask } from "../long-task.ts";
import type { ModelServer } from "../model-server.ts";
import { engineOf } from "../running-engine.ts";

const PARTS = 3_000;
let model: ModelServer;
let app: Running;
let tasks: Awaited<ReturnType<typeof makeLongTask>>;

beforeAll(async () => {
  ({ model, app } = await launchForAda());
  tasks = await makeLongTask(app, model, PARTS);
}, 200_000);

/** The baseline: the engine's own time to return the task and its whole chat. */
async function readBare() {
  const { origin, headers } = engineOf(app);
  const begin = performance.now();
  for (const path of ["", "/message"]) {
    const answer = await fetch(`${origin}/session/${tasks.long}${path}?directory=${encodeURIComponent(tasks.folder)}`, {
      headers,
    });
    await answer.json();
  }
  return performance.now() - begin;
}

/** From the click on a task that isn't loaded yet until its latest turns are shown and the message field is usable. */
async function open() {
  const { page } = app;
  await page.goto("http://velmo-app.localhost/");
  const row = page.locator(`nav a[href="/local/${tasks.long}"]`);
  await row.waitFor({ timeout: 120_000 });
  await page.waitForTimeout(1_000);
  return row.evaluate(async (link) => {
    const begin = performance.now();
    (link as HTMLElement).click();
    const isThere = () => document.querySelector("textarea[aria-label=Message]:enabled") && document.querySelector("article");
    while (!isThere()) await new Promise(requestAnimationFrame);
    return performance.now() - begin;
  });
}

test("opening a long task", () =>
  compare({
    name: `Opening a task of ${PARTS} parts, against reading it straight from the engine`,
    limit: 2,
    rounds: 7,
    bare: readBare,
    ours: open,
  }));
