/*
 * Runs small apps in processes of their own and checks that limits on time, memory, logs, storage,
 * message size and network access hold while other calls still get their answers. An app's code is
 * passed as text, so it shares no variables with the test and the two exchange values only through
 * calls and callbacks. Tests of a single app's behaviour start it directly through `run`, which
 * also collects its log. Tests that need accounts, workspaces or several windows start a whole
 * server with `serve` and connect to the app as a page would. Tests that signal or inspect
 * processes find them in the system's process table.
 */
import { execFileSync } from "node:child_process";
import { mkdtempSync, rmSync } from "node:fs";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import { serve, writeApp } from "../testing.ts";
import { createAppProcesses } from "./process.ts";

// Several tests wait on purpose for longer than Vitest's default of five seconds: one holds an app
// up for 13 seconds, another keeps it busy for about 14.
vi.setConfig({ testTimeout: 60_000 });

/** Starts an app whose object has these methods. Returns it with everything it logs. */
async function run(methods: string) {
  // A new folder for each call keeps apps that run at the same time from sharing a database.
  const folder = mkdtempSync(join(tmpdir(), "velmo-app-"));
  // This array is returned before the app has logged anything and grows afterwards, so tests must
  // read it late or poll it.
  const lines: string[] = [];
  // `methods` is pasted into a class body. It can't refer to variables of the test: what a method
  // needs must come as an argument of the call.
  const code = `import { DurableObject } from "cloudflare:workers";\nexport class Brimlo extends DurableObject {\n${methods}\n}`;
  // These limits are fixed for all apps that `run` starts. Tests that need other limits, or one
  // shared by several apps, use `serve` instead.
  const quota = {
    limitsOf: () => () => ({ maxBytes: 10_000_000, maxBytesForShort: 11_000_000, message: "Full." }),
    maxFileBytes: () => 20_000_000,
  };
  const app = await createAppProcesses(join(folder, "host"), quota).start({
    workspaceId: "",
    folder: join(folder, "data"),
    modules: { "server.js": code },
    log: ({ level, message }) => lines.push(`${level}: ${message.join(" ")}`),
    callConnection: async () => {},
  });
  // This also runs when the test fails. The app has to end before its folder is removed, because
  // its database lies in there.
  onTestFinished(async () => {
    await app.end();
    rmSync(folder, { recursive: true, force: true });
  });
  return { app, lines };
}

test("an app with an endless loop, too much memory or too many log lines affects no other app, and says why it failed", async () => {
  // The arrays are filled with 0.5 so that they take real memory, about 8 MB each. The flood is
  // 3,000 lines of 10,000 letters, so about 30 MB of log.
  const [looping, greedy, loud, calm] = await Promise.all([
    run("loop() { for (;;); }"),
    run("eat() { const all = []; for (;;) all.push(new Array(1_000_000).fill(0.5)); }"),
    run(`flood() { for (let n = 0; n < 3_000; n++) console.log(n, "x".repeat(10_000)); return "done"; }`),
    run("answer() { return 42; }"),
  ]);
  // Not awaited yet, so that the next calls run while these two apps are failing. `allSettled`
  // handles the rejections from the start; otherwise one that came early would count as unhandled
  // and fail the run.
  const over = Promise.allSettled([looping.app.call("loop", []), greedy.app.call("eat", [])]);
  expect(await loud.app.call("flood", [])).toBe("done");
  const begin = performance.now();
  expect(await calm.app.call("answer", [])).toBe(42);
  expect(performance.now() - begin).toBeLessThan(5_000);
  // The note about dropped lines may arrive after the call's result, so the log is polled. The
  // count below is only meaningful once that note is there.
  await vi.waitFor(() => expect(loud.lines.join("\n")).toContain("more lines were dropped"), 30_000);
  expect(loud.lines.length).toBeLessThan(2_000);
  expect(await over).toMatchObject([
    { reason: { message: expect.stringContaining("endless loop") } },
    // On a busy computer, the app may be stopped for not responding before it reaches the memory limit.
    { reason: { message: expect.stringMatching(/too much memory|stopped answering/) } },
  ]);
});

test("an app can't store more than its quota, whatever its code does", async () => {
  // `exec` is taken from the prototype, so a limit that was only set on the `sql` object itself
  // wouldn't count. The loop tries to store 100 values of 1 MB, ten times the `maxBytes` in `run`.
  const { app } = await run(`
    fill(sql = this.ctx.storage.sql) {
      sql.exec("create table if not exists texts (text)");
      for (let n = 0; n < 100; n++) Object.getPrototypeOf(sql).exec.call(sql, "insert into texts values (?)", "x".repeat(1_000_000));
    }
    size() { return this.ctx.storage.sql.databaseSize; }`);
  await expect(app.call("fill", [])).rejects.toThrow("SQLITE_IOERR");
  // The bound is loose, as the file may grow somewhat past the quota before a write fails. It is
  // still far below the 100 MB that the app tried to store. The call also shows that a full app
  // can be read.
  expect(await app.call("size", [])).toBeLessThan(40_000_000);
});

test("a full app or account says so, also if the app only stores short values, and deleting still works", async () => {
  // Two full apps of 5 MB leave about 2 MB of the account's 12, so the third app meets the
  // account's limit before its own.
  const server = await serve({ accountStorageMB: 12, appStorageMB: 5 });
  const { api } = await server.signUp();
  const workspace = (await api.newBrimlo()) as never;
  // `fill` stores rows that each stay short, while `fillInSql` lets SQLite make the data itself:
  // 100 tables of 100,000 bytes, about 10 MB, without passing a large value to `exec`.
  const code = `import { DurableObject } from "cloudflare:workers";
export class Brimlo extends DurableObject {
  sql = this.ctx.storage.sql;
  fill(text, count) {
    this.sql.exec("create table if not exists entries (text)");
    for (let n = 0; n < count; n++) this.sql.exec("insert into entries values (?)", text);
  }
  fillInSql() { for (let n = 0; n < 100; n++) this.sql.exec("create table t" + n + " as select randomblob(100000)"); }
  clear() { this.sql.exec("delete from entries where length(text) > 0"); }
  size() { return this.sql.databaseSize; }
}`;
  const apps: Awaited<ReturnType<typeof writeApp>>[] = [];
  for (const title of ["First", "Second", "Third"])
    apps.push(await writeApp(workspace, title, { "client.js": "", "server.js": code }));
  const connect = async (at: number) =>
    (await apps[at]!.connectToBrimlo()) as unknown as Record<string, (...values: unknown[]) => Promise<unknown>>;
  const first = await connect(0);
  // 100,000 rows of 900 letters are 90 MB, so the app's own limit of 5 MB ends this long before
  // the loop does.
  await expect(first.fill!("x".repeat(900), 100_000)).rejects.toThrow("This app’s storage is full: 5 MB.");
  expect(await first.size!()).toBeLessThan(6_500_000);
  await first.clear!();
  // The database's journal counts as storage until it is emptied, a moment later.
  await vi.waitFor(() => first.fill!("x".repeat(900), 5_000), { timeout: 20_000, interval: 500 });
  // The first app holds about 4.5 MB again by now, from 5,000 rows of 900 letters. This one fills
  // up as well, and the next one depends on both being nearly full.
  await expect((await connect(1)).fillInSql!()).rejects.toThrow("storage is full");
  await expect((await connect(2)).fillInSql!()).rejects.toThrow("The workspace owner’s storage is full: 12 MB.");
  // The account is full at this point, and deleting must work in that state too, or its owner
  // could never make room.
  await first.clear!();
});

test("above the maximum of running apps, the one that was idle longest ends, and calls wait while all are busy", async () => {
  // The apps of one workspace may take a quarter of the places.
  const server = await serve({ maxRunningApps: 8 });
  const { api } = await server.signUp();
  const workspace = (await api.newBrimlo()) as never;
  // `started` belongs to the loaded module, not to the object or the database. The same id
  // therefore means that the app kept running, and a new one that it was started again.
  const code = `import { DurableObject } from "cloudflare:workers";
let started;
export class Brimlo extends DurableObject {
  start() { return started ??= crypto.randomUUID(); }
  async work() { await new Promise((resolve) => setTimeout(resolve, 2_000)); }
}`;
  const connect = async (title: string) => {
    const app = await writeApp(workspace, title, { "client.js": "", "server.js": code });
    return (await app.connectToBrimlo()) as unknown as Record<"start" | "work", () => Promise<unknown>>;
  };
  const [first, second, third] = [await connect("First"), await connect("Second"), await connect("Third")];
  // A quarter of eight places is two, which these apps take. Starting the third then ends the
  // first, which has been idle longest.
  const starts = [await first.start(), await second.start()];
  await third.start();
  // The order matters: this call makes the second app the one used last. Starting the first again
  // then ends the third, so the first and second are running for the next step.
  expect(await second.start()).toBe(starts[1]);
  expect(await first.start()).not.toBe(starts[0]);

  let isFree = false;
  const free = () => {
    isFree = true;
  };
  // Both places are now busy for two seconds. The calls aren't awaited, so that the third app asks
  // for a place meanwhile.
  const work = [first.work().then(free), second.work().then(free)];
  await third.start();
  // The third app could only answer after a place was free, so one of the two calls must have
  // ended before.
  expect(isFree).toBe(true);
  await Promise.all(work);
});

/** Returns the process ids of all running apps. */
function appProcesses(): number[] {
  const processes = execFileSync("ps", ["-eo", "pid=,ppid="], { encoding: "utf8" })
    .trim()
    .split("\n")
    .map((line) => line.trim().split(/\s+/).map(Number));
  const childrenOf = (parents: number[]) => processes.flatMap(([pid, parent]) => (parents.includes(parent!) ? [pid!] : []));
  // Apps are the grandchildren of the test's process, with one process in between. `ps` itself is
  // a direct child and is therefore not in the result.
  return childrenOf(childrenOf([process.pid]));
}

test("an app that the computer holds up isn't ended, and answers later", async () => {
  const { app } = await run("answer() { return 42; }");
  // The processes are looked up again for each signal. Suspended ones are still listed, so SIGCONT
  // reaches them.
  const signalAll = (signal: NodeJS.Signals) => appProcesses().forEach((pid) => void process.kill(pid, signal));
  signalAll("SIGSTOP");
  // The call is sent while the app is suspended. Awaiting it here would block the test before it
  // could wake the app.
  const answer = app.call("answer", []);
  await new Promise((resolve) => setTimeout(resolve, 13_000));
  signalAll("SIGCONT");
  expect(await answer).toBe(42);
});

test("an app that is busy with many calls isn't ended while it answers them", async () => {
  // The loop never yields, so calls run one after another: seven of two seconds take about 14
  // seconds, and the last one waits for nearly all of that time.
  const { app } = await run("work(ms) { const end = Date.now() + ms; while (Date.now() < end); return ms; }");
  const answers = Array.from({ length: 7 }, () => app.call("work", [2_000]));
  expect(await Promise.all(answers)).toHaveLength(7);
});

test("other programs and web pages that find an app's port get no access", async () => {
  await run("answer() { return 42; }");
  const own = appProcesses();
  // `-a` combines the conditions; without it, lsof would list whatever meets one of them. `-Fn`
  // prints each address on a line that begins with "n", which the expression below relies on.
  const listening = execFileSync("lsof", ["-a", "-p", own.join(","), "-iTCP", "-sTCP:LISTEN", "-P", "-n", "-Fn"], {
    encoding: "utf8",
  });
  const ports = [...listening.matchAll(/^n127\.0\.0\.1:(\d+)$/gm)].map(([, port]) => port);
  expect(ports).toHaveLength(1);
  for (const headers of [{}, { "x-velmo-key": "guessed" }]) {
    const answer = await fetch(`http://127.0.0.1:${ports[0]}/`, { headers });
    expect([answer.status, await answer.text()]).toEqual([403, ""]);
  }
});

test("an app can't reach the network, servers on this computer, other apps or further databases", async () => {
  // A refused call alone doesn't prove that nothing was sent. This server notes each request that
  // reaches it, and the list must still be empty at the end.
  const asked: string[] = [];
  const neighbour = createServer((request, response) => {
    asked.push(request.url ?? "");
    response.end();
  });
  await new Promise<void>((resolve) => neighbour.listen(0, "127.0.0.1", resolve));
  onTestFinished(() => void neighbour.close());
  const { port } = neighbour.address() as AddressInfo;
  // The methods await or return the outcome of what they try, as `socket` does with `opened`, so
  // that a failure rejects the call instead of getting lost in the app.
  const { app } = await run(`
    async get(address) { return (await fetch(address)).status; }
    async socket(port) { const { connect } = await import("cloudflare:sockets"); const s = connect({ hostname: "127.0.0.1", port }); await s.opened; return "open"; }
    async file() { return (await import("node:fs")).readFileSync("/etc/passwd", "utf8"); }
    attach(path) { return this.ctx.storage.sql.exec("attach ? as other", path).toArray(); }
    another() { return this.ctx.facets.get("another", () => ({ class: this.ctx.exports.Brimlo })).given(); }
    given() { return Object.keys(this.env ?? {}); }
    bad() { throw new RangeError("Seven at most."); }`);
  const refused = (name: string, ...values: unknown[]) => expect(app.call(name, values), name).rejects.toThrow();
  await refused("get", `http://127.0.0.1:${port}/`);
  await refused("get", "http://localhost/");
  await refused("get", "https://example.com/");
  await refused("socket", port);
  await refused("file");
  await refused("attach", "/tmp/other.sqlite");
  await refused("another");
  expect(await app.call("given", [])).toEqual([]);
  expect(asked).toEqual([]);
  // An app's own errors must keep their name and message on the way out. These last calls also
  // show that the app still answers after all the refusals.
  await expect(app.call("bad", [])).rejects.toMatchObject({ name: "RangeError", message: "Seven at most." });
  await expect(app.call("nothing", [])).rejects.toThrow("has no method “nothing”");
});

test("calls that are too large for an app are rejected in every direction, and the app continues", async () => {
  // `hiddenLists` and `falsePieces` replace built-in functions while their result is being sent,
  // so the checks must hold even if the app's own globals give wrong answers. Timers put the
  // originals back, as later calls use the same app.
  const { app } = await run(`
    async ask(callback) { return (await callback()).length; }
    repeat(text, count) { return text.repeat(count); }
    lists(count) { return Array(count).fill([]); }
    hiddenLists(count) {
      const { values } = Object;
      Object.values = () => [];
      setTimeout(() => void (Object.values = values));
      return this.lists(count);
    }
    tell(callback, count) { return callback(this.lists(count)); }
    errors(count) { return Array.from({ length: count }, () => new Error("x")); }
    falsePieces() {
      const { shift } = Array.prototype;
      Array.prototype.shift = function () { return this[0]?.length > 1_000 ? 5 : shift.call(this); };
      setTimeout(() => void (Array.prototype.shift = shift), 1_000);
      return "x".repeat(2_000_000);
    }
    length(value) { return JSON.stringify(value).length; }`);
  const refusal = "at most 30 MB";
  // Each value is too large in another way. 12 million "€" are 36 MB in UTF-8, 6 million control
  // characters are 36 MB once escaped as six characters each, and 1.6 million numbers of 21 digits
  // and a comma are 35 MB. The apostrophe's text has only 17 million letters, but takes 34 MB at
  // two bytes per letter.
  for (const [kind, value] of Object.entries({
    letters: "x".repeat(32_000_000),
    signs: "€".repeat(12_000_000),
    marks: "\u0001".repeat(6_000_000),
    numbers: new Array(1_600_000).fill(1e20),
    names: { ["x".repeat(32_000_000)]: 1 },
    apostrophe: `’${"x".repeat(17_000_000)}`,
  }))
    await expect(app.call("length", [value]), kind).rejects.toThrow(refusal);
  // The large value is what the test's callback returns, so it travels to the app as an answer and
  // not as an argument.
  await expect(app.call("ask", [() => "€".repeat(12_000_000)])).rejects.toThrow(refusal);
  await expect(app.call("repeat", ["x", 35_000_000])).rejects.toThrow(refusal);
  await expect(app.call("lists", [9_000_000])).rejects.toThrow(refusal);
  // These are refused for their number of entries, not their size. `tell` sends its list as an
  // argument of a callback, the other three as a result.
  for (const [name, ...values] of [
    ["lists", 1_100_000],
    ["hiddenLists", 1_000_000],
    ["errors", 100_000],
    ["tell", () => {}, 1_000_000],
  ] as const)
    await expect(app.call(name, values), name).rejects.toThrow("too many entries");
  await expect(app.call("falsePieces", [])).rejects.toThrow("can’t be read");
  // 27 MB in UTF-8 is just within the limit. The two extra characters are the quotes that
  // `JSON.stringify` adds.
  expect(await app.call("length", ["€".repeat(9_000_000)])).toBe(9_000_002);
});

test("several apps can return 200,000 records at once, while they send other messages", async () => {
  const methods = `
    records(count) { return Array.from({ length: count }, (_, id) => ({ id, name: "Customer " + id, place: "Here" })); }
    async count(tell) { for (let at = 0; !(await tell(at)); at++); }`;
  const last = { id: 199_999, name: "Customer 199999", place: "Here" };
  async function use({ app }: Awaited<ReturnType<typeof run>>) {
    let isOver = false;
    // The app calls back again as soon as it has an answer, so small messages keep flowing between
    // the large results. It ends only when the callback returns true.
    const counting = app.call("count", [() => isOver]);
    for (let round = 0; round < 3; round++) {
      const records = (await app.call("records", [200_000])) as unknown[];
      expect([records.length, records.at(-1)]).toEqual([200_000, last]);
    }
    isOver = true;
    await counting;
  }
  const apps = await Promise.all(Array.from({ length: 4 }, () => run(methods)));
  await Promise.all(apps.map(use));
});

test("results of up to 30 MB arrive unchanged, also if many windows read them at once", async () => {
  const server = await serve();
  const { token, api } = await server.signUp();
  const workspace = await api.newBrimlo();
  const code = `import { DurableObject } from "cloudflare:workers";
export class Brimlo extends DurableObject {
  notes() { return Array.from({ length: 100_000 }, (_, id) => ({ id, text: "It’s 🙂".padEnd(200, "x") })); }
  text() { return "🙂".padStart(1_000_000, "x").padEnd(30_000_000, "’"); }
  photos() { return { taken: new Date(0), place: undefined, files: Array.from({ length: 20 }, () => new Uint8Array(1_000_000).fill(7)) }; }
}`;
  const app = await writeApp(workspace as never, "Notes", { "client.js": "", "server.js": code });
  const [{ id }, appId] = [await workspace.getMetadata(), await app.getId()];
  // Each window signs in over a connection of its own with the same token, so five separate
  // clients read from one app.
  async function open() {
    const account = await server.connect().authenticate(token);
    const connection = await (await (await account.openBrimlo(id)).getBrimlo(appId)).connectToBrimlo();
    return connection as unknown as Record<"notes" | "text" | "photos", () => Promise<never>>;
  }
  const windows = await Promise.all(Array.from({ length: 5 }, open));
  const last = { id: 99_999, text: "It’s 🙂".padEnd(200, "x") };
  // Two calls per window make ten results at once, each with 100,000 notes of 200 UTF-16 units.
  for (const notes of await Promise.all(windows.flatMap((window) => [window.notes(), window.notes()])))
    expect([(notes as unknown[]).length, (notes as unknown[]).at(-1)]).toEqual([100_000, last]);
  // The emoji takes the two units just before position 1,000,000, so a cut between them would
  // damage it. Comparing first and checking for `true` keeps a failure from printing 30 million
  // letters.
  expect((await windows[0]!.text()) === "🙂".padStart(1_000_000, "x").padEnd(30_000_000, "’")).toBe(true);
  // The date and the 20 arrays of 1,000,000 bytes must arrive as a `Date` and as bytes, which
  // plain JSON would not preserve.
  const { taken, files } = (await windows[0]!.photos()) as { taken: Date; files: Uint8Array[] };
  expect([taken, files.length, files.at(-1)!.every((byte) => byte === 7)]).toEqual([new Date(0), 20, true]);
});
