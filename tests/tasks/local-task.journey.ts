/*
 * Tests local tasks below the chat: requests go to the coding engine through the bridge in the
 * app's window, and the results are read from its events, the files on disk, the reported runs and
 * the requests that reached a scripted model server. `begin` has to follow each launch, because it
 * creates the list `heard` in the window, from which `taskIn` learns that a turn has ended. App,
 * model and person are shared by the tests, so tasks and folders pile up, while the model is reset
 * before each test. The last test relaunches the app with the same home and continues its task
 * there.
 */
import { mkdirSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { beforeAll, beforeEach, expect, test } from "vitest";
import type { VelmoDesktop } from "../../app/bridge/channels.ts";
import type { EngineEvent } from "../../app/bridge/engine-events.ts";
import type { LocalAnswer } from "../../app/bridge/records.ts";
import { newPerson } from "../accounts.ts";
import { launch, type Running, until } from "../launch.ts";
import { type ModelRequest, type ModelServer, startModelServer } from "../model-server.ts";
import { pickFolder } from "../new-task.ts";

declare const velmoDesktop: VelmoDesktop;
declare const heard: EngineEvent[];

/**
 * The same characters are searched for in the model's first request, which shows that the picture
 * arrived unchanged.
 */
const DOT = "iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg==";
const PICTURE = { type: "file", mime: "image/png", filename: "dot.png", url: `data:image/png;base64,${DOT}` };

let model: ModelServer;
let app: Running;
let person: Awaited<ReturnType<typeof newPerson>>;

/** Signs the window in, subscribes to the engine's events, and starts the engine. */
async function begin() {
  await app.page.evaluate((token) => {
    // `heard` and `events` are the same array, so whatever is pushed later is visible to the
    // tests. The subscription comes before the engine's start, so its first events are caught too.
    const events: unknown[] = [];
    Object.assign(globalThis, { heard: events });
    velmoDesktop.local.onEvent((event) => events.push(event));
    velmoDesktop.auth.set(token);
  }, person.token);
  // The app's output is passed as the message of the assertion, so a failed start explains itself.
  expect(await app.page.evaluate(() => velmoDesktop.local.start()), app.output()).toEqual({ ok: true });
}

beforeAll(async () => {
  model = await startModelServer();
  // The person's own `opencode` may have a model configured, which must be ignored.
  app = await launch({ env: { VELMO_TEST_MODEL_URL: model.url, OPENCODE_MODEL: "another/model" } });
  person = await newPerson(app, "ada");
  await begin();
});
beforeEach(() => model.reset());

type Call = [method: string, path: string, query?: Record<string, unknown>, body?: unknown];
/** Calls the engine through the bridge, like the studio. */
const call = (...request: Call): Promise<LocalAnswer> =>
  app.page.evaluate((request: Call) => velmoDesktop.local.call(...request), request);

/**
 * Wraps an id without asking the engine for anything, so it also serves for a task that existed
 * before a restart.
 */
function taskIn(dir: string, id: string) {
  const types = () =>
    app.page.evaluate(
      (id) => heard.filter(({ properties }) => "sessionID" in properties && properties.sessionID === id).map(({ type }) => type),
      id,
    );
  // The list only grows, so a finished turn shows as a higher count rather than as a state.
  const turnsEnded = async () => (await types()).filter((type) => type === "session.idle").length;
  return {
    id,
    call: (method: string, what: string, body?: unknown) => call(method, `/session/${id}/${what}`, { directory: dir }, body),
    // Returns as soon as the engine has accepted the message, while the agent may still be
    // working.
    say(text: string, ...more: object[]) {
      return this.call("POST", "prompt_async", { parts: [{ type: "text", text }, ...more] });
    },
    /** Sends a message and waits for the end of the agent's turn. */
    async ask(text: string, tools?: Record<string, boolean>) {
      // Counted before sending: a quick turn could otherwise end before the count, and the wait
      // would not succeed. With one turn behind it, the task must reach two.
      const before = await turnsEnded();
      expect(await this.call("POST", "prompt_async", { parts: [{ type: "text", text }], tools })).toEqual({
        ok: true,
        status: 204,
        data: null,
      });
      await until(async () => expect(await turnsEnded()).toBeGreaterThan(before), 30_000);
    },
  };
}
async function startTask(dir: string) {
  const made = await call("POST", "/session", { directory: dir });
  expect(made).toMatchObject({ ok: true, status: 200 });
  return taskIn(dir, (made.data as { id: string }).id);
}

/** Chooses a folder in the folder dialog. */
async function choose(name: string): Promise<string> {
  const dir = join(app.home, name);
  mkdirSync(dir, { recursive: true });
  await pickFolder(app, dir);
  return dir;
}
const newFolder = async (text: string) =>
  (await app.page.evaluate((text) => velmoDesktop.local.newTaskFolder(text), text)) as string;

test("a task in a chosen folder streams its answer and writes its file there", async () => {
  // The home folder has not been chosen by the person, so the bridge must refuse a task there.
  await expect(call("POST", "/session", { directory: app.home })).rejects.toThrow("Not allowed.");
  const shop = await choose("shop");
  expect(await app.page.evaluate(() => velmoDesktop.local.folders())).toMatchObject({
    current: shop,
    recent: [{ dir: shop, exists: true }],
  });
  const task = await startTask(shop);
  let finish = () => {};
  const waiting = new Promise<void>((resolve) => {
    finish = resolve;
  });
  const write = { name: "write", args: { filePath: join(shop, "index.html"), content: "<h1>Shop</h1>" } };
  // The first reply writes the file. The second is streamed but kept open until `finish`, so the
  // task can be observed while busy.
  model.say({ calls: [write] }, { text: ["Your page ", "is ready."], until: waiting });
  expect(await task.say("Make a page like this.", PICTURE)).toEqual({ ok: true, status: 204, data: null });
  // Joins the streamed text of all tasks in this window. The exact comparison works only as long
  // as no other task has streamed anything since `begin`.
  const said = () =>
    app.page.evaluate(() =>
      heard.flatMap(({ type, properties }) => (type === "message.part.delta" ? [properties.delta] : [])).join(""),
    );
  await until(async () => expect(await said()).toBe("Your page is ready."), 40_000);
  expect(JSON.stringify(model.work()[0]!.body.messages)).toContain(DOT);
  expect(readFileSync(join(shop, "index.html"), "utf8")).toBe("<h1>Shop</h1>");
  expect((await call("GET", "/session/status", { directory: shop })).data).toMatchObject({ [task.id]: { type: "busy" } });
  finish();
  // Idle tasks aren't listed at all, so an empty object means that the turn is over.
  await until(async () => expect((await call("GET", "/session/status", { directory: shop })).data).toEqual({}), 20_000);
});

test("runs in every folder are reported with their outcome, without any text", async () => {
  const folders = [await newFolder("One"), await newFolder("Two"), await newFolder("Three")];
  const [one, two, three] = await Promise.all(folders.map(startTask));
  // The three tasks run at the same time, so their requests may arrive in any order. Each reply is
  // therefore tied to the text of its message.
  model.sayAbout("First secret", { text: "Done." });
  model.sayAbout("Second secret", { text: "Well", until: new Promise(() => {}) });
  model.sayAbout("Third secret", { fails: { status: 400, body: '{"error":{"message":"A secret failure"}}' } });
  // The second answer doesn't end by itself, so waiting for it with `ask` would block the test. A
  // failed turn does end, so `ask` works for the third.
  await Promise.all([one!.ask("First secret"), two!.say("Second secret"), three!.ask("Third secret")]);
  // The abort is sent only after the model has received the message, so there is a running answer
  // to cancel.
  await until(() => expect(model.work().some(({ said }) => said.includes("Second"))).toBe(true), 20_000);
  expect(await two!.call("POST", "abort")).toEqual({ ok: true, status: 200, data: true });
  await until(async () => {
    const runs = await person.account.listAgentRuns();
    // The outcome is undefined until a run has been reported for the task, and `until` then asks
    // again.
    const outcome = ({ id }: { id: string }) => runs.find(({ contextId }) => contextId === id)?.status;
    expect([one!, two!, three!].map(outcome)).toEqual(["completed", "cancelled", "failed"]);
    // The word occurs in each message and in the failure, so one search covers the whole report.
    expect(JSON.stringify(runs)).not.toMatch(/secret/i);
  });
});

test("an old task opens although its folder is no longer in the recent ones", async () => {
  const first = await newFolder("Old");
  const task = await startTask(first);
  // Twelve newer folders are enough to push the first one out of the list. If the list became
  // longer, this count would have to grow.
  for (let later = 0; later < 12; later++) await newFolder(`Later ${later}`);
  const { recent } = await app.page.evaluate(() => velmoDesktop.local.folders());
  expect(recent.map(({ dir }) => dir)).not.toContain(first);
  expect(await task.call("GET", "message")).toEqual({ ok: true, status: 200, data: [] });
});

test("a task gets the instructions that it needs, and keeps them", async () => {
  const dir = await newFolder("Footer");
  let task = await startTask(dir);
  // Finds out which of three chapters the system messages of a request contain, by their headings.
  const chapters = ({ body }: ModelRequest) => {
    const system = JSON.stringify(body.messages.filter(({ role }) => role === "system"));
    return ["The browser beside the chat", "Apps that people install", "The person's servers"].filter((title) =>
      system.includes(`## ${title}`),
    );
  };
  // Reduces the requests to their different numbers of chapters. [1] means that each request had
  // exactly one; a change in the middle of a turn would give two numbers.
  const given = () => [...new Set(model.work().map((request) => chapters(request).length))];
  const offersPreview = () => model.work().at(-1)!.tools.includes("velmo_preview_run");
  await task.ask("fix the footer", { "velmo_preview_*": false });
  expect(given()).toEqual([1]);
  expect(offersPreview()).toBe(false);
  await task.ask("fix it again", { "velmo_preview_*": true });
  expect(offersPreview()).toBe(true);
  // `given` looks at all recorded requests, so the earlier ones with one chapter have to go first.
  model.reset();
  // If the agent starts without a plan, a reminder is added in the middle of the turn.
  model.say({ calls: [{ name: "glob", args: { pattern: "*" } }] });
  await task.ask("Which sites are on my server?");
  expect(given()).toEqual([2]);

  await app.stop();
  app = await launch({ home: app.home, env: { VELMO_TEST_MODEL_URL: model.url } });
  await begin();
  // The session is continued by its id; no new one is created.
  task = taskIn(dir, task.id);
  model.reset();
  // This message doesn't mention a server, so the second chapter can only be there because the
  // task has kept it.
  await task.ask("And now?");
  expect(given()).toEqual([2]);
});
