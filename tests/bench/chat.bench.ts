import type { CDPSession } from "playwright-core";
import { beforeAll, expect, test } from "vitest";
import { launchForAda } from "../accounts.ts";
import { compare } from "../benchmark.ts";
import { type Running, until } from "../launch.ts";
import { makeLongTask } from "../long-task.ts";
import type { ModelServer } from "../model-server.ts";

declare const frames: number[];

const PARTS = 5_000;
/** The model's answer: 200 words, one every 5 ms. */
const words = Array.from({ length: 200 }, (_, n) => `word${n} `);
let model: ModelServer;
let app: Running;
let devtools: CDPSession;
let tasks: Awaited<ReturnType<typeof makeLongTask>>;

beforeAll(async () => {
  ({ model, app } = await launchForAda());
  devtools = await app.page.context().newCDPSession(app.page);
  await devtools.send("Performance.enable", { timeDomain: "threadTicks" });
  await app.page.evaluate(() => {
    const frames: number[] = [];
    const note = (at: number) => {
      frames.push(at);
      requestAnimationFrame(note);
    };
    requestAnimationFrame(note);
    Object.assign(globalThis, { frames });
  });
  tasks = await makeLongTask(app, model, PARTS);
}, 200_000);

/** CPU time of the page's main thread in seconds, which doesn't depend on other load of the machine. */
const worked = async () => {
  const { metrics } = await devtools.send("Performance.getMetrics");
  return metrics.find(({ name }) => name === "TaskDuration")!.value;
};
/** Waits until the page is idle. */
const settled = () =>
  until(async () => {
    const before = await worked();
    await app.page.waitForTimeout(300);
    expect((await worked()) - before).toBeLessThan(0.06);
  }, 30_000);

/** Streams the model's answer into a task, and measures before and after. */
async function stream<Measure>(id: string, measure: () => Promise<Measure>): Promise<[before: Measure, after: Measure]> {
  // Navigates within the studio, without reloading the page.
  await app.page.locator(`nav a[href="/local/${id}"]`).click();
  await app.page.locator("article").first().waitFor();
  await tasks.idle(id);
  await settled();
  let before: Promise<Measure> | undefined;
  let finished: Promise<boolean> | undefined;
  model.say((request) => {
    before = measure();
    finished = request.finished;
    return { text: words };
  });
  await tasks.say(id, "Talk.");
  await until(() => expect(finished).toBeDefined(), 30_000);
  await finished;
  return [await before!, await measure()];
}

/** CPU time of the page while an answer streams in: the total, and per frame. A frame renders all words that arrived since the last one. */
async function workFor(id: string) {
  const [before, after] = await stream(id, async () => ({
    frames: await app.page.evaluate(() => frames.length),
    work: await worked(),
  }));
  const work = after.work - before.work;
  return { words: work, frame: work / (after.frames - before.frames) };
}

test("a streamed word", () =>
  compare({
    name: `The page's work for words that stream into a task of ${PARTS} parts, against a short one`,
    limit: 1.2,
    rounds: 5,
    bare: async () => (await workFor(tasks.short)).words,
    ours: async () => (await workFor(tasks.long)).words,
  }));

test("a frame while an answer streams in", () =>
  compare({
    name: "The page's work for a frame while 200 words a second stream in, against the time there is for one",
    limit: 1,
    rounds: 5,
    bare: async () => 1 / 60,
    ours: async () => (await workFor(tasks.long)).frame,
  }));
