/*
 * Drives real launches of the desktop app through its window, while a scripted model server stands
 * in for the language model, and checks what becomes of folders, dev servers and tasks. Actions go
 * through the bridge object in the page; results are read back from workspace snapshots, process
 * output and files below the app's home folder. The first two tests launch apps of their own
 * because they stop or kill them. The tests in the `describe` block share one app and one model
 * server, so the later ones reset the model before queueing turns, and the change of account comes
 * last.
 */
import { existsSync, mkdirSync, readFileSync, writeFileSync } from "node:fs";
import { createServer } from "node:http";
import type { AddressInfo, Socket } from "node:net";
import { join } from "node:path";
import { setTimeout as pause } from "node:timers/promises";
import { afterAll, beforeAll, describe, expect, test } from "vitest";
import type { VelmoDesktop } from "../../app/bridge/channels.ts";
import type { PhaseId, WorkspaceSnapshot } from "../../app/bridge/records.ts";
import { newAccount } from "../accounts.ts";
import { launch, type Running, until } from "../launch.ts";
import { type ModelServer, startModelServer, type Turn } from "../model-server.ts";
import { engineOf, openTask } from "../running-engine.ts";

/**
 * Exists only in the app's page. Callbacks passed to `evaluate` run there, so they can use this
 * name but no variables of this process; values have to be passed as arguments.
 */
declare const velmoDesktop: VelmoDesktop;
/**
 * Created in the page by `beforeAll`, so it can be read only in the app that the `describe` block
 * shares.
 */
declare const phases: (PhaseId | null)[];

/**
 * The path lies below the home folder, so a second launch with the same `home` finds the files of
 * the first.
 */
const data = ({ home }: Running, file: string) => join(home, "config/Velmo Test", file);
const act = (app: Running, type: string, fields: object = {}) =>
  app.page.evaluate((action) => velmoDesktop.local.workspace.action(action as never), { type, ...fields }) as Promise<
    Record<string, unknown>
  >;
const shown = (app: Running): Promise<WorkspaceSnapshot> => app.page.evaluate(() => velmoDesktop.local.workspace.get());

/**
 * Creates only the folder itself, so the keys of `files` must be plain file names. An existing
 * folder is kept with its content, which lets a later test use `shop` again.
 */
function folder(app: Running, name: string, files: Record<string, string> = {}) {
  const dir = join(app.home, name);
  mkdirSync(dir, { recursive: true });
  for (const [file, text] of Object.entries(files)) writeFileSync(join(dir, file), text);
  return dir;
}

/** Clicks a button in the dialog that an action opens, and returns the action's result. */
async function answering(app: Running, action: Promise<unknown>, dialog: string | RegExp, button: string) {
  // The action is already running when it is passed in. It is awaited only after the click,
  // because its result depends on the answer to the dialog.
  const page = await app.dialog(dialog);
  await page.getByRole("button", { name: button }).click();
  return action;
}
const openFolder = (app: Running, dir: string) =>
  answering(app, act(app, "folder:open", { dir }), "Let Velmo Code work in this folder?", "Allow");

test("a folder is used only with permission, which is remembered", async () => {
  let app = await launch();
  const shop = folder(app, "shop");
  const question = "Let Velmo Code work in this folder?";
  const refused = await answering(app, act(app, "folder:open", { dir: shop }), question, "Cancel");
  expect(refused).toEqual({ ok: false, cancelled: true });
  // A refusal must not even create the saved workspace, or the next start could take the folder
  // from it.
  expect(existsSync(data(app, "workspace.json"))).toBe(false);
  expect(await openFolder(app, shop)).toEqual({ ok: true, dir: shop });
  await app.stop();

  // The same home folder carries the saved permission over to the second launch.
  app = await launch({ home: app.home });
  expect((await shown(app)).folder).toEqual({ dir: shop, name: "shop", exists: true });
  // Nothing here answers a dialog. If the app asked again, the action would wait for a click and
  // the test would time out.
  expect(await act(app, "folder:open", { dir: shop })).toEqual({ ok: true, dir: shop });
  await app.stop();
});

test("a dev server that survived a killed shell is ended by the next start", async () => {
  const first = await launch();
  // Takes its port from the environment, so the test has to learn the address from the runner in
  // the snapshot.
  const server = `require("node:http").createServer((q, a) => a.end("<title>Shop</title>Hello")).listen(process.env.PORT, "127.0.0.1")`;
  const shop = folder(first, "shop", {
    "package.json": JSON.stringify({ scripts: { dev: "node server.js" } }),
    "server.js": server,
  });
  await openFolder(first, shop);
  expect(await act(first, "run:start")).toMatchObject({ status: "running" });
  const { url } = (await shown(first)).runner!;
  // Listens before the kill, so that the exit event can't be missed.
  const gone = new Promise((resolve) => first.process.once("exit", resolve));
  // A process can't handle SIGKILL, so the shell gets no chance to end the dev server itself.
  first.process.kill("SIGKILL");
  await gone;
  // Proves that the server outlived the shell. Without this, the last check could pass although
  // there was nothing to clean up.
  expect(await (await fetch(url!)).text()).toContain("Hello");
  await first.browser.close();

  const next = await launch({ home: first.home });
  // The message and the emptied list may come some time after the launch returns, so both are
  // polled.
  await until(() => expect(next.output()).toContain("stopped 1 dev server(s) left by the previous run"));
  await until(() => expect(JSON.parse(readFileSync(data(next, "dev-servers.json"), "utf8"))).toEqual([]));
  await expect(fetch(url!)).rejects.toThrow();
  await next.stop();
});

describe("a task in a folder", () => {
  let model: ModelServer;
  let app: Running;
  const write = (filePath: string, content: string) => ({ name: "write", args: { filePath, content } });
  // Each status becomes one step: `plan("in_progress", "pending")` gives Step 0 in progress and
  // Step 1 pending.
  const plan = (...statuses: string[]) => ({
    name: "todowrite",
    args: { todos: statuses.map((status, at) => ({ content: `Step ${at}`, status, priority: "high" })) },
  });
  const page = (text: string) =>
    `<!doctype html><html lang="en"><title>Shop</title><meta name="viewport" content="width=device-width"><h1>${text}</h1></html>`;

  /** Delays the model's answer: all parts must know that the turn has begun before it changes anything. */
  const thinks = (turn: Turn) => async () => {
    await pause(2_000);
    return turn;
  };

  /** Opens a task of the engine in the window. */
  async function open(dir: string) {
    // The task is created directly in the engine. Focusing it makes the window's snapshots report
    // it as `session`, which `idle` and the phase checks depend on.
    const task = await openTask(engineOf(app), dir);
    await act(app, "session:focus", { id: task.id, dir });
    type Message = { info: { role: string }; parts: { text?: string; synthetic?: boolean }[] };
    // Counts messages whose first part is both synthetic and starts with the reminder's words, so
    // the same words typed by a user don't count.
    const reminders = async () =>
      ((await task.call("GET", `/session/${task.id}/message`)) as Message[]).filter(
        ({ parts }) => parts[0]?.synthetic && parts[0].text?.startsWith("Velmo reminder:"),
      ).length;
    return { ...task, reminders };
  }
  const signIn = async (name: string) => app.page.evaluate((token) => velmoDesktop.auth.set(token), await newAccount(app, name));
  const startEngine = () =>
    until(async () => expect(await app.page.evaluate(() => velmoDesktop.local.start())).toEqual({ ok: true }), 40_000);
  // Without a session the status is undefined, which counts as not idle yet, so this keeps
  // waiting.
  const idle = () => until(async () => expect((await shown(app)).session?.status).toBe("idle"), 40_000);

  beforeAll(async () => {
    // The model server starts first because its address goes into the app's environment at launch.
    model = await startModelServer();
    app = await launch({ env: { VELMO_CODE_PROXY_URL: model.url } });
    await signIn("ada");
    await app.page.evaluate(() => {
      // The listener keeps pushing to the same array that is published as `phases`, so a later
      // read sees the whole history.
      const seen: unknown[] = [];
      Object.assign(globalThis, { phases: seen });
      velmoDesktop.local.workspace.onState(({ phase }) => {
        // Drops repeats in a row: plan, plan, build is kept as plan, build. A first phase of null
        // is kept too, because the last item of an empty array is undefined.
        if (seen.at(-1) !== phase.current) seen.push(phase.current);
      });
    });
    await startEngine();
  });
  // Either variable is still unset if `beforeAll` failed early. The optional calls keep that first
  // error from being followed by another one here.
  afterAll(async () => {
    await app?.stop();
    await model?.close();
  });

  test("switches the window from the plan to the running page, and reminds the agent of a skipped plan", {
    timeout: 200_000,
  }, async () => {
    const shop = folder(app, "shop");
    await openFolder(app, shop);
    const task = await open(shop);
    // The first turn writes a file before any plan exists, which is what earns the single reminder
    // expected below. The plan follows only in the second turn.
    model.say(
      thinks({ calls: [write(join(shop, "index.html"), page("Hello"))] }),
      { calls: [plan("in_progress", "pending")] },
      { calls: [plan("completed", "completed")] },
      { text: "The page is there." },
    );
    await task.say("Make me a page.");
    await until(async () => expect((await shown(app)).phase.current).toBe("ready"), 100_000);
    // The model receives the application's instructions, without the sections that this request doesn't need.
    const told = JSON.stringify(model.work()[0]?.body.messages);
    expect(told).toContain("# Building with someone in Velmo");
    expect(told).not.toContain("## Apps that people install");
    const seen = await app.page.evaluate(() => phases);
    const steps = ["plan", "build", "ready"] as const;
    // Compares where each phase first appeared: null, plan, build, ready gives 1, 2, 3, which is
    // already sorted. A missing plan would give -1 and still be in order, so the next check is
    // needed to prove that all three occurred.
    expect(steps.map((step) => seen.indexOf(step))).toEqual([...steps.map((step) => seen.indexOf(step))].sort((a, b) => a - b));
    expect(seen).toEqual(expect.arrayContaining([...steps]));
    expect(await shown(app)).toMatchObject({ previewOpen: true, runner: { status: "running" }, session: { status: "idle" } });
    expect(await task.reminders()).toBe(1);

    const second = await open(shop);
    model.reset();
    // Here the plan precedes the write, so no reminder may appear.
    model.say({ calls: [plan("in_progress")] }, { calls: [write(join(shop, "about.html"), page("About"))] }, { text: "Done." });
    await second.say("Add a page about us.");
    // The session may still be idle from before the turn. Waiting for the file first makes sure
    // that the turn is under way.
    await until(() => expect(existsSync(join(shop, "about.html"))).toBe(true), 40_000);
    await idle();
    expect(await second.reminders()).toBe(0);
  });

  test("starts no app after Stop, and still lists its changes", async () => {
    const blog = folder(app, "blog");
    await openFolder(app, blog);
    const task = await open(blog);
    model.reset();
    // The second answer waits for a promise that never settles, so only Stop can end this turn.
    model.say(thinks({ calls: [write(join(blog, "index.html"), page("Blog"))] }), { text: "Now ", until: new Promise(() => {}) });
    await task.say("Make me a blog.");
    // The second request is made after the write has been carried out, so there is a change to
    // list when Stop comes.
    await until(() => expect(model.work()).toHaveLength(2), 40_000);
    await task.stop();
    await idle();
    // A missing runner proves something only after the app has decided to skip the run, so the
    // test waits for that message first.
    await until(() => expect(app.output()).toContain(`task ${task.id} was stopped: skipping the end-of-turn run and build`));
    const changes = () => app.page.evaluate(([dir, id]) => velmoDesktop.local.changes.list(dir!, id!), [blog, task.id] as const);
    await until(async () =>
      expect(await changes()).toMatchObject({ ok: true, changes: [{ path: "index.html", status: "added" }] }),
    );
    expect((await shown(app)).runner).toBeNull();
  });

  test("runs the project with the agent's tool, and Stop ends a running install", async () => {
    // A download that never ends: the install waits for it until it is stopped.
    const waiting: Socket[] = [];
    // Accepts requests but never answers them. The sockets are kept to see later whether the
    // installer has let go of them.
    const registry = createServer((request) => waiting.push(request.socket));
    await new Promise<void>((resolve) => registry.listen(0, "127.0.0.1", resolve));
    const tool = `http://127.0.0.1:${(registry.address() as AddressInfo).port}/tool.tgz`;
    const manifest = { scripts: { dev: "node server.js" }, dependencies: { tool } };
    const dir = folder(app, "app", { "package.json": JSON.stringify(manifest) });
    await openFolder(app, dir);
    const task = await open(dir);
    model.reset();
    // The second turn is a function because it checks the result of the first call, which must
    // refuse `/usr`, before it asks for the chosen folder.
    model.say({ calls: [{ name: "velmo_preview_run", args: { directory: "/usr" } }] }, (request) => {
      expect(request.results[0]).toContain("/usr is not a folder chosen in Velmo.");
      return { calls: [{ name: "velmo_preview_run", args: { directory: dir } }] };
    });
    await task.say("Run it.");
    // Both calls ask for permission, also the one for `/usr`: allowing the tool doesn't open a
    // folder that wasn't chosen.
    for (let call = 0; call < 2; call++) expect(await task.allow()).toBe("velmo_preview_run");
    await until(async () => expect((await shown(app)).runner?.status).toBe("installing"), 40_000);
    // The status alone doesn't show that the download has begun. This also keeps the `every` check
    // below from passing on an empty list.
    await until(() => expect(waiting).not.toEqual([]), 40_000);
    await task.stop();
    await until(async () => expect((await shown(app)).runner?.status).toBe("stopped"), 40_000);
    // A closed connection shows that the installer itself has ended, not just that the status has
    // changed.
    await until(() => expect(waiting.every(({ destroyed }) => destroyed)).toBe(true));
    registry.close();
  });

  test("never runs code without permission that the agent wrote during the call", async () => {
    const dir = folder(app, "plain", { "index.html": page("Hello") });
    await openFolder(app, dir);
    const task = await open(dir);
    // The `dev` script would create this file, so its absence shows that the script never ran.
    const ran = join(app.home, "ran");
    const run = { name: "velmo_preview_run", args: { directory: dir } };
    const manifest = JSON.stringify({ scripts: { dev: `touch '${ran}'` } });
    model.reset();
    // Showing a static page needs no permission. After the next change, the project is a program.
    model.say({ calls: [run, write(join(dir, "package.json"), manifest)] }, { text: "Done." });
    await task.say("Show it.");
    // The second request follows the results of both calls, so by then the manifest has been
    // written.
    await until(() => expect(model.work()).toHaveLength(2), 40_000);
    await idle();
    expect(existsSync(ran)).toBe(false);
  });

  test("continues in a new engine when another account signs in", async () => {
    await signIn("bob");
    await startEngine();
    // Passes no files, so the page from the first test of this block stays. That test also got the
    // permission, so no dialog is answered here.
    const shop = folder(app, "shop");
    const task = await open(shop);
    model.reset();
    // Holds the answer open until the busy status has been observed. A quick answer could
    // otherwise begin and end between two polls.
    const { promise: wasSeen, resolve: see } = Promise.withResolvers<void>();
    model.say({ text: "Thinking", until: wasSeen });
    await task.say("What is this?");
    await until(async () => expect((await shown(app)).session?.status).toBe("busy"), 40_000);
    see();
    await idle();
  });
});
