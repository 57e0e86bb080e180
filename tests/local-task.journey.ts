import { mkdirSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { afterAll, beforeAll, expect, test } from "vitest";
import type { VelmoDesktop } from "../app/bridge/channels.ts";
import type { EngineEvent, LocalAnswer } from "../app/bridge/records.ts";
import { newAccount } from "./accounts.ts";
import { launch, type Running, until } from "./launch.ts";
import { type ModelServer, startModelServer } from "./model-server.ts";

declare const velmoDesktop: VelmoDesktop;
declare const heard: EngineEvent[];

let model: ModelServer;
let app: Running;

type Call = { method: string; path: string; query?: Record<string, unknown>; body?: unknown };
/** A call as the studio makes it. */
const call = (method: string, path: string, query?: Call["query"], body?: unknown): Promise<LocalAnswer> =>
  app.page.evaluate(({ method, path, query, body }: Call) => velmoDesktop.local.call(method, path, query, body), {
    method,
    path,
    query,
    body,
  });

async function startTask(dir: string) {
  const made = await call("POST", "/session", { directory: dir });
  expect(made).toMatchObject({ ok: true, status: 200 });
  const { id } = made.data as { id: string };
  return {
    id,
    say: (text: string) => call("POST", `/session/${id}/prompt_async`, { directory: dir }, { parts: [{ type: "text", text }] }),
  };
}

beforeAll(async () => {
  model = await startModelServer();
  app = await launch({ env: { VELMO_TEST_MODEL_URL: model.url } });
  const token = await newAccount(app, "ada");
  await app.page.evaluate((token) => velmoDesktop.auth.set(token), token);
  await app.page.evaluate(() => {
    const events: unknown[] = [];
    Object.assign(globalThis, { heard: events });
    velmoDesktop.local.onEvent((event) => events.push(event));
  });
  expect(await app.page.evaluate(() => velmoDesktop.local.start())).toEqual({ ok: true });
});
afterAll(async () => {
  await app?.stop();
  await model?.close();
});

/** A folder that the person picks in the system's dialog. */
async function choose(name: string): Promise<string> {
  const dir = join(app.home, name);
  mkdirSync(dir, { recursive: true });
  const picked = app.page.evaluate(() => velmoDesktop.local.pickFolder());
  const dialog = await app.dialog("Choose a project folder");
  await dialog.getByRole("textbox", { name: "Path" }).fill(dir);
  await dialog.getByRole("button", { name: "Use this folder" }).click();
  expect(await picked).toBe(dir);
  return dir;
}
const write = (filePath: string, content: string) => ({ name: "write", args: { filePath, content } });
const events = (id: string) =>
  app.page.evaluate(
    (id) =>
      heard.filter(
        ({ properties }) => properties.sessionID === id || (properties.part as { sessionID?: string })?.sessionID === id,
      ),
    id,
  );
const idle = (id: string) =>
  until(async () => expect((await events(id)).map(({ type }) => type)).toContain("session.idle"), 20_000);

test("a task in a chosen folder answers as it goes and writes its file there", async () => {
  const shop = await choose("shop");
  expect(await app.page.evaluate(() => velmoDesktop.local.folders())).toMatchObject({
    current: shop,
    recent: [{ dir: shop, exists: true }],
  });
  const task = await startTask(shop);
  let finish = () => {};
  const waiting = new Promise<void>((resolve) => (finish = resolve));
  model.say({ calls: [write(join(shop, "index.html"), "<h1>Shop</h1>")] }, { text: ["Your page ", "is ready."], until: waiting });
  expect(await task.say("Make a page.")).toEqual({ ok: true, status: 204, data: null });
  await until(async () => {
    const said = (await events(task.id))
      .filter(({ type }) => type === "message.part.delta")
      .map(({ properties }) => properties.delta);
    expect(said.join("")).toBe("Your page is ready.");
  }, 20_000);
  expect(readFileSync(join(shop, "index.html"), "utf8")).toBe("<h1>Shop</h1>");
  expect((await call("GET", "/session/status", { directory: shop })).data).toMatchObject({ [task.id]: { type: "busy" } });
  finish();
  await idle(task.id);
});
