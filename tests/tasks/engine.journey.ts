/*
 * Tests the life of the engine process on two levels: first with a supervised engine created right
 * here, with lent tools and a scripted model, then through the bridge of the running application.
 * Both groups look up engine processes by home folder, so an engine that is left over or started
 * twice shows up as a wrong list. The tests of a group share one engine or application and run in
 * order, so each has to leave it usable for the next.
 */
import { execFileSync, spawn } from "node:child_process";
import { existsSync, mkdirSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { afterAll, afterEach, beforeAll, beforeEach, describe, expect, test, vi } from "vitest";
import type { VelmoDesktop } from "../../app/bridge/channels.ts";
import type { RunningEngine } from "../../app/engine/engine.ts";
import { createEnginePortFile } from "../../app/engine/stale-engines.ts";
import { createSupervisedEngine } from "../../app/engine/supervised-engine.ts";
import { listProcesses } from "../../app/programs/processes.ts";
import { callStopped, currentSignal } from "../../app/tools/call-context.ts";
import { newAccount } from "../accounts.ts";
import { type Build, copyBuild, freePort, launch, newHome, type Running, until } from "../launch.ts";
import { type ModelServer, startModelServer } from "../model-server.ts";
import { engineOf, enginesOf, openTask } from "../running-engine.ts";

declare global {
  interface Window {
    velmoDesktop: VelmoDesktop;
    /** The events about ended engines that the page received. */
    heard: string[];
  }
}

const program = join(import.meta.dirname, "../../bin");

/**
 * Compares whole command lines, so `sleep 4123` matches neither `sleep 41234` nor a shell that has
 * the command among its arguments. The `=` after `args` removes the header.
 */
const isRunning = (command: string) => execFileSync("ps", ["-eo", "args="]).toString().split("\n").includes(command);

describe("a running engine", () => {
  const token = "ada:the-session-token";
  const home = newHome();
  const folder = join(home, "project");
  /** Where engines of earlier versions kept copies of folders, secrets included. */
  const folderCopies = ["agent-store", "agent-stores/bob"].map((store) => join(home, store, "opencode/snapshot"));
  let model: ModelServer;
  let engine: RunningEngine;
  let host: ReturnType<typeof createSupervisedEngine>["host"];
  let feed: ReturnType<typeof createSupervisedEngine>["feed"];
  let requests: ReturnType<typeof createSupervisedEngine>["requests"];
  // Answers permission questions in place of a person. `requests` is assigned in beforeAll, so
  // both functions look it up when they are called.
  const person = {
    questions: async () => requests.open(),
    allow: (id: string) => requests.answer(id, { reply: "once" }),
  };
  // Filled by the `wait` tool once the model has called it, so that a test can watch the signal of
  // that call.
  let waiting: { stopped: () => boolean; signal: AbortSignal | undefined } | null = null;

  beforeAll(async () => {
    for (const path of [folder, ...folderCopies]) mkdirSync(path, { recursive: true });
    model = await startModelServer();
    ({ host, feed, requests } = createSupervisedEngine({
      dataFolder: home,
      routes: { code: model.url },
      // The server's list has no such model, but the server accepts every name.
      modelOverride: "velmo/velmo/chosen",
      offline: true,
      readToken: async () => token,
      findEngine: () => program,
      productSite: "",
      projectFolder: () => folder,
      instructionsPath: () => join(home, "instructions.md"),
      beforeUse: async () => {},
      portFile: createEnginePortFile(join(home, "code-server.json")),
    }));
    const tool = (name: string) => ({ name, description: name, inputSchema: { type: "object", properties: {} } });
    // The engine offers these tools under the key and the name together: `velmo_browser` and
    // `look` become `velmo_browser_look`.
    host.lendTools({
      key: "velmo_browser",
      label: "browser tools",
      spec: {
        name: "velmo-browser",
        title: "Browser",
        tools: [tool("look"), tool("wait")],
        async call(name) {
          if (name === "look") return { text: "A page about boats." };
          const signal = currentSignal();
          // Resolves on abort and in no other way, so the call is certain to be still running when
          // a test presses Stop.
          await new Promise<void>((resolve) => {
            waiting = { signal, stopped: callStopped };
            signal?.addEventListener("abort", () => resolve());
          });
          return { text: "late" };
        },
      },
    });
    // Tools that can't start must not keep the engine from starting: the calls below would reject
    // if this error reached them.
    host.lendTools({
      label: "broken tools",
      start: async () => {
        throw new Error("no port left");
      },
    });
    // Two requests at the same moment have to share one start. `toBe` compares identity, so two
    // equal descriptions of different engines wouldn't pass.
    const both = await Promise.all([host.ensureCodeAgent(null), host.ensureCodeAgent(null)]);
    engine = both[0];
    expect(both[1]).toBe(engine);
  });
  // The tests count the requests in `model.work()` from zero, so those of the previous test have
  // to go.
  afterEach(() => model.reset());
  afterAll(async () => {
    await host.shutdownCodeAgent();
    await model.close();
    expect(enginesOf(home)).toEqual([]);
  });

  test("is one process with a password, and shares no secrets with the shell", async () => {
    // This request lacks `engine.headers`. The crash test below sends the headers of its engine
    // and gets 200 for the same path.
    expect((await fetch(`${engine.origin}/session`)).status).toBe(401);
    const [pid, ...more] = enginesOf(home);
    expect(more).toEqual([]);
    // Linux keeps the environment that a process was started with under /proc, so this shows what
    // the engine was really given.
    const environment = readFileSync(`/proc/${pid}/environ`, "utf8");
    expect(environment).not.toContain(token);
    expect(environment).toContain(`XDG_CONFIG_HOME=${home}/agent-config`);
    // The engine's settings belong in its own environment. In `process.env` of this process, later
    // child processes would inherit them.
    expect(process.env.OPENCODE_SERVER_PASSWORD).toBeUndefined();
    expect(process.env.XDG_CONFIG_HOME ?? "").not.toContain(home);
  });

  test("uses the server's models with the person's token, and the tools of the shell", async () => {
    // The first reply asks for the tool and the second follows once the tool's result has been
    // sent back, which makes two requests.
    model.say({ calls: [{ name: "velmo_browser_look", args: {} }] }, { text: "It is about boats." });
    const { say } = await openTask(engine, folder);
    await say("What is on the page?");
    await until(() => expect(model.work()).toHaveLength(2), 40_000);
    const [first, second] = model.work();
    expect(first?.headers.authorization).toBe(`Bearer ${token}`);
    // The first part of the override names the provider and isn't sent: `velmo/velmo/chosen`
    // arrives as `velmo/chosen`.
    expect(first?.body.model).toBe("velmo/chosen");
    expect(first?.tools).toEqual(expect.arrayContaining(["velmo_browser_look", "velmo_browser_wait"]));
    expect(second?.results).toEqual(["A page about boats."]);
  });

  test("aborts a running tool of the shell when the person presses Stop", async () => {
    model.say({ calls: [{ name: "velmo_browser_wait", args: {} }] });
    const { say, stop } = await openTask(engine, folder);
    await say("Wait for it.");
    await until(() => expect(waiting).not.toBeNull(), 40_000);
    // Without this check, a signal that was aborted from the beginning would pass the test too.
    expect(waiting?.signal?.aborted).toBe(false);
    await stop();
    await until(() => expect(waiting?.signal?.aborted).toBe(true));
  });

  test("aborts the model's answer when the person presses Stop", async () => {
    // The promise never settles, so the answer stays open after its two pieces of text until the
    // engine drops the request. `finished` is then false.
    model.say({ text: ["A long", " story"], until: new Promise(() => {}) });
    const { say, stop } = await openTask(engine, folder);
    await say("Tell me a story.");
    await until(() => expect(model.work()).toHaveLength(1), 40_000);
    await stop();
    expect(await model.work()[0]?.finished).toBe(false);
  });

  test("stays responsive while a task changes 100,000 rows, and keeps no copies of the folder", async () => {
    const shop = join(home, "shop");
    execFileSync("git", ["init", "-q", "-b", "main", shop]);
    // 7919 shares no factor with 100,000, so the remainders take each value from 0 to 99,999 once.
    // Rows 0, 1 and 2 get 100000, 107919 and 115838, and row 13 falls back to 102947, so the file
    // is unsorted and has no duplicates. All numbers have six digits, so `sort` and the `sort()`
    // of JavaScript agree on the order.
    const rows = Array.from({ length: 100_000 }, (_, row) => `Boat ${100_000 + ((row * 7919) % 100_000)},12 EUR\n`);
    writeFileSync(join(shop, "prices.csv"), rows.join(""));
    const edit = { filePath: join(shop, "prices.csv"), oldString: "EUR", newString: "€", replaceAll: true };
    const edited = vi.fn();
    feed.turns.on("edited", edited);
    // Two tasks use the model at the same time, so each script is tied to a word of its task's
    // first message instead of the order of the requests.
    model.sayAbout(
      "Sort",
      { calls: [{ name: "bash", args: { command: "sort -o prices.csv prices.csv", description: "Sorts" } }] },
      { calls: [{ name: "edit", args: edit }] },
      { text: "Sorted." },
    );
    model.sayAbout("Hello", { text: "Hello." }, { text: "Still here." });
    const [table, chat] = [await openTask({ ...engine, person }, shop), await openTask(engine, folder)];
    const answersOf = async ({ id, call }: typeof table) => JSON.stringify(await call("GET", `/session/${id}/message`));
    await table.say("Sort the prices.");
    await table.allow();
    await chat.say("Hello");
    // The chat gets the same 20 seconds as a chat without a busy neighbour would need at most,
    // although the large file may be in work at this moment.
    await until(async () => expect(await answersOf(chat)).toContain("Hello."), 20_000);
    await until(async () => expect(await answersOf(table)).toContain("Sorted."), 20_000);
    await chat.say("And now?");
    await until(async () => expect(await answersOf(chat)).toContain("Still here."), 20_000);
    const sorted = rows.sort().join("").replaceAll("EUR", "€");
    // Comparing inside `expect` makes a failure print a boolean instead of a difference of 100,000
    // lines.
    expect(readFileSync(join(shop, "prices.csv"), "utf8") === sorted).toBe(true);
    expect(edited).toHaveBeenCalledWith({ folder: shop, file: edit.filePath });
    // beforeAll created these folders, so an empty list means that they have been deleted and not
    // made again.
    expect(folderCopies.filter(existsSync)).toEqual([]);
  });

  test("stores no secrets that stand beside an edit", async () => {
    const filePath = join(folder, ".env");
    // The secret stands directly above the line that is edited, where a stored difference with
    // lines of context would include it.
    writeFileSync(filePath, "PASSWORD=tidewater-7\nPORT=80\n");
    model.say({ calls: [{ name: "edit", args: { filePath, oldString: "PORT=80", newString: "PORT=81" } }] }, { text: "Done." });
    const { say, allow } = await openTask({ ...engine, person }, folder);
    await say("Use another port.");
    expect(await allow()).toBe("edit");
    await until(() => expect(model.work()).toHaveLength(2), 20_000);
    expect(readFileSync(filePath, "utf8")).toContain("PORT=81");
    // Lists the files below the home folder that contain the text, except in `project`, where the
    // edited file itself lies. The text is passed as an argument, so the shell doesn't interpret
    // it. grep exits with 1 when it finds nothing, which `|| true` keeps from throwing.
    const containing = (text: string) =>
      execFileSync("sh", ["-c", 'grep -rl --exclude-dir=project "$0" "$1" || true', text, home]).toString();
    // The search for the new port is the control: it proves that the edit was stored where the
    // search for the password looks.
    expect(containing("PORT=81")).toContain("agent-store");
    expect(containing("tidewater-7")).toBe("");
  });

  test("restarts after a crash, and while the previous engine is still stopping", async () => {
    for (const pid of enginesOf(home)) process.kill(pid, "SIGKILL");
    // Waits until nothing listens on the old port, so that the next call really meets a dead
    // engine.
    await until(() => expect(fetch(engine.origin)).rejects.toMatchObject({ cause: { code: "ECONNREFUSED" } }));
    const second = await host.ensureCodeAgent(null);
    // Not awaited before the next request, so that the third engine is asked for while the second
    // is still stopping.
    const stopped = host.shutdownCodeAgent();
    const third = await host.ensureCodeAgent(null);
    await stopped;
    // An origin contains the port, so three different ones prove that neither the dead nor the
    // stopping engine was handed out again.
    expect(new Set([engine.origin, second.origin, third.origin]).size).toBe(3);
    expect((await fetch(`${third.origin}/session`, { headers: third.headers })).status).toBe(200);
    // The file has to name the third engine even though the second one finished stopping in the
    // meantime. Cleaning up after the second must not remove or replace this entry.
    expect(JSON.parse(readFileSync(join(home, "code-server.json"), "utf8")).port).toBe(Number(new URL(third.origin).port));
  });
});

// All tests use one application. Each starts signed out and without an engine.
describe("the application's engine", { timeout: 120_000 }, () => {
  const start = () => app.page.evaluate(() => window.velmoDesktop.local.start());
  /** Signs in with a new account: the studio signs out accounts that its server doesn't know. */
  const signIn = async (name: string) =>
    app.page.evaluate((token) => window.velmoDesktop.auth.set(token), await newAccount(app, name));
  const gone = () => until(() => expect(enginesOf(app.home)).toEqual([]), 20_000);
  const heard = () => app.page.evaluate(() => window.heard);
  let build: Build;
  let model: ModelServer;
  // Some tests quit or kill the application and assign a new one, so the helpers above read this
  // variable on each call.
  let app: Running;

  beforeAll(async () => {
    [build, model] = await Promise.all([copyBuild(), startModelServer()]);
    app = await launch({ build, env: { VELMO_TEST_MODEL_URL: model.url } });
  });
  // Signs out and waits for the engine to end before it starts listening, so that the event of
  // this cleanup isn't counted in the test.
  beforeEach(async () => {
    await app.page.evaluate(() => window.velmoDesktop.auth.clear());
    await gone();
    await app.page.evaluate(() => {
      // Each listener keeps its own array. One from an earlier test goes on filling its old array,
      // so an event appears once in the array that the window holds now.
      const heard: string[] = [];
      Object.assign(window, { heard });
      window.velmoDesktop.local.onEvent(({ type }: { type: string }) => type === "engine.stopped" && heard.push(type));
    });
  });
  afterAll(async () => {
    await app?.stop();
    await model?.close();
    expect(enginesOf(app.home)).toEqual([]);
  });

  test("needs an account, belongs to it, and ends with all its processes when another account signs in", async () => {
    expect(await start()).toEqual({ ok: false, reason: "auth" });
    expect(enginesOf(app.home)).toEqual([]);

    await signIn("ada");
    // Two starts at once both succeed, but the next line allows one process.
    expect(await Promise.all([start(), start()])).toEqual([{ ok: true }, { ok: true }]);
    expect(enginesOf(app.home)).toHaveLength(1);
    const { say, allow } = await openTask(engineOf(app), app.home);
    // A free port number serves as an unusual duration, so the command line is hardly used by
    // another process on the computer.
    const command = `sleep ${await freePort()}`;
    model.say({ calls: [{ name: "bash", args: { command, description: "Waits" } }] });
    await say("Wait.");
    await allow();
    await until(() => expect(isRunning(command)).toBe(true));

    await signIn("bob");
    await gone();
    // The command is a child of the engine, so ending the engine process alone wouldn't be enough.
    await until(() => expect(isRunning(command)).toBe(false), 5_000);
    await until(async () => expect(await heard()).toEqual(["engine.stopped"]));
    expect(await start(), app.output()).toEqual({ ok: true });
  });

  test("ends when the person signs out during its start", async () => {
    await signIn("cleo");
    // Not awaited: the sign-out has to come when the process exists but the start may not have
    // answered yet. The pending call must then report the missing account instead of success.
    const started = start();
    await until(() => expect(enginesOf(app.home)).toHaveLength(1));
    await app.page.evaluate(() => window.velmoDesktop.auth.clear());
    expect(await started).toEqual({ ok: false, reason: "auth" });
    await gone();
    expect(await heard()).toEqual(["engine.stopped"]);
  });

  test("reports an unexpected exit to the studio, and is replaced by the next engine", async () => {
    await signIn("dora");
    expect(await start(), app.output()).toEqual({ ok: true });
    for (const engine of enginesOf(app.home)) process.kill(engine, "SIGKILL");
    // The engine also starts if the request comes at the same moment.
    expect(await start(), app.output()).toEqual({ ok: true });
    expect(enginesOf(app.home)).toHaveLength(1);
    // The exit is reported once, even though the next start came right after it.
    expect(await heard()).toEqual(["engine.stopped"]);
    for (const engine of enginesOf(app.home)) process.kill(engine, "SIGKILL");
    // No start follows this second kill, so the event has to come from watching the process and
    // not from a new request.
    await until(async () => expect(await heard()).toEqual(["engine.stopped", "engine.stopped"]));
  });

  test("ends if the application quits during its start", async () => {
    await signIn("eve");
    // The page disappears while the call is pending. Without the catch, its rejection would be
    // unhandled and fail the run.
    void start().catch(() => {});
    await until(() => expect(enginesOf(app.home)).toHaveLength(1));
    await app.stop();
    expect(enginesOf(app.home)).toEqual([]);
    // The later tests need an application again. They send no messages, so this one is launched
    // without the address of the model server.
    app = await launch({ build, home: app.home });
  });

  test("is ended by the next start if the shell was killed, while the person's own engine isn't", async () => {
    await signIn("finn");
    expect(await start(), app.output()).toEqual({ ok: true });
    const left = enginesOf(app.home);
    expect(left).toHaveLength(1);
    // The process that ends the engine isn't available on every system: kill it.
    const guard = (await listProcesses()).find(({ ppid, cmd }) => ppid === app.process.pid && cmd.includes("VELMO_RUN"));
    // Has to come before the application is killed, or the engine could be gone before the next
    // start finds it.
    process.kill(guard!.pid, "SIGKILL");
    // Listens before the kill, so that the exit can't be missed.
    const ended = new Promise((resolve) => app.process.once("exit", resolve));
    app.process.kill("SIGKILL");
    await ended;
    // The same program as the application's engine, but with a home of its own. Node leaves out
    // variables that are undefined, so no XDG folder of this process is passed on. The cleanup
    // therefore can't go by the program alone.
    const own = spawn(join(program, "opencode"), ["serve", "--hostname=127.0.0.1", `--port=${await freePort()}`], {
      env: { ...process.env, HOME: newHome(), XDG_DATA_HOME: undefined, XDG_CONFIG_HOME: undefined },
    });
    // The engine has outlived its application, and the person's own engine isn't in the list
    // because it has another home.
    expect(enginesOf(app.home)).toEqual(left);
    await app.browser.close();
    app = await launch({ build, home: app.home });
    await gone();
    expect(own.exitCode).toBeNull();
    own.kill();
  });

  test("starts without the server's list of models", async () => {
    await app.stop();
    // Nothing listens on a port that was just found free, so the request for the list is refused
    // at once.
    app = await launch({ build, env: { VELMO_CODE_PROXY_URL: `http://127.0.0.1:${await freePort()}` } });
    await signIn("ada");
    expect(await start(), app.output()).toEqual({ ok: true });
  });
});
