/*
 * Runs ProjectRunner against folders with real files, and often real child processes, and checks
 * the state that it returns or emits. Options such as `verify`, `installNode`, `env` and
 * `slowAfterMs` replace the slow or external parts, so a test can force one situation. Much of the
 * work continues after `start` has returned, which is why later effects are awaited with
 * `vi.waitFor` and generous limits. Where a run leaves a server behind, the test has to stop the
 * runner, or its port and watcher would outlive the test.
 */
import { once } from "node:events";
import { existsSync, mkdirSync, rmSync, writeFileSync } from "node:fs";
import { type AddressInfo, createServer } from "node:net";
import { basename, join } from "node:path";
import { setTimeout as pause } from "node:timers/promises";
import { expect, test, vi } from "vitest";
import { freePort } from "../../programs/ports.ts";
import { folderWith } from "./fixture.ts";
import { ProjectRunner } from "./runner.ts";

test("a static site is served and watched without a child process", async () => {
  const runner = new ProjectRunner(folderWith({ "public/index.html": "<h1>Hi</h1>", "public/deep/a.css": "" }));
  const spawned = vi.fn();
  const changed = vi.fn();
  runner.on("spawned", spawned).on("files-changed", changed);
  const running = await runner.start();
  expect(running).toMatchObject({
    status: "running",
    command: "built-in static server",
    url: `http://127.0.0.1:${running.port}/`,
  });
  expect(await (await fetch(running.url!)).text()).toBe("<h1>Hi</h1>");
  // Separates the write from the start, so that the change falls in a time when the folder is
  // already watched.
  await pause(100);
  writeFileSync(join(runner.dir, "public/deep/a.css"), "b{}");
  await vi.waitFor(() => expect(changed).toHaveBeenCalledTimes(1), 10_000);
  // Many builds begin by removing the last output.
  rmSync(join(runner.dir, "public"), { recursive: true });
  mkdirSync(join(runner.dir, "public"));
  // Removing and recreating the folder may cause events of its own. They get time to arrive and
  // are then cleared, so that the last wait can only be satisfied by a watcher that survived the
  // removal.
  await pause(1_500);
  changed.mockClear();
  writeFileSync(join(runner.dir, "public/index.html"), "<h1>New</h1>");
  await vi.waitFor(() => expect(changed).toHaveBeenCalled(), 10_000);
  expect(spawned).not.toHaveBeenCalled();
  await runner.stop();
  // The port must be closed after `stop`, so a new request has to fail instead of getting an old
  // page.
  await expect(fetch(running.url!)).rejects.toThrow();
});

test.each([
  ["when the script arrives that the first check didn't wait for", 1],
  ["only once if the script is slow each time", Number.POSITIVE_INFINITY],
])("a page is checked again %s", async (_when, slowTimes) => {
  const unfinished = (url: string) => ({ unchecked: ["the page"], awaitedScript: `${url}app.js` });
  const verify = vi.fn(async (url: string) => {
    // The mock records a call before it runs this function, so the count includes the current
    // call. With `slowTimes` 1, the first check gives 1 <= 1 and is unfinished, and the second
    // gives 2 <= 1 and is complete. With infinity, each check is unfinished.
    const isSlow = verify.mock.calls.length <= slowTimes;
    return { ok: true, errors: [], blank: false, ...(isSlow && unfinished(url)) };
  });
  const runner = new ProjectRunner(folderWith({ "index.html": "<script src=app.js></script>", "app.js": "" }), { verify });
  expect((await runner.start()).verification).toMatchObject({ unchecked: ["the page"] });
  await vi.waitFor(() => expect(verify).toHaveBeenCalledTimes(2), 10_000);
  if (slowTimes === 1) await vi.waitFor(() => expect(runner.state.verification).not.toHaveProperty("unchecked"), 10_000);
  // Leaves time for a wrong third check. Without this pause, the count of 2 would be confirmed
  // before such a check could begin.
  await pause(300);
  expect(verify).toHaveBeenCalledTimes(2);
  await runner.stop();
});

test("a page that always responds slowly is found, stays open and is watched", async () => {
  // The server looks for the file `stuck` at each request, so the test can silence it while it
  // runs. Until then it answers after 2,500 ms, far beyond the `slowAfterMs` of 500, so `start`
  // and `reverify` must return while the check is still going on.
  const server = `const { existsSync } = require("node:fs");
    require("node:http").createServer((_, answer) => existsSync("stuck") || setTimeout(() => answer.end("Hi"), 2_500))
    .listen(process.env.PORT, "127.0.0.1", () => console.log("http://127.0.0.1:" + process.env.PORT))`;
  // Both packages have a package.json in node_modules, so `hasPackages` is true. There is no
  // install marker, no workspace and no optional dependency, so `needsInstall` returns false and
  // the test needs no download.
  const dependencies = { expo: "1", "react-native-web": "1" };
  const files = {
    "package.json": { scripts: { dev: "node server.js" }, dependencies },
    "node_modules/expo/package.json": {},
    "node_modules/react-native-web/package.json": {},
    "server.js": server,
  };
  const runner = new ProjectRunner(folderWith(files), { slowAfterMs: 500 });
  const changed = vi.fn();
  runner.on("files-changed", changed);
  const slow = { status: "verifying", phase: "This takes longer than usual", url: expect.any(String), error: undefined };
  expect(await runner.start()).toMatchObject(slow);
  await vi.waitFor(() => expect(runner.state.status).toBe("running"), 20_000);
  expect(await runner.reverify()).toMatchObject(slow);
  await vi.waitFor(() => expect(runner.state.status).toBe("running"), 20_000);

  // If the server doesn't respond any more, no caller waits for it, not even one that arrives during a check.
  writeFileSync(join(runner.dir, "stuck"), "");
  // Two callers at once: the second arrives while the first check is still waiting for an answer
  // that never comes, and both must get the slow state.
  expect(await Promise.all([runner.reverify(), runner.reverify()])).toMatchObject([slow, slow]);
  await vi.waitFor(() => expect(changed).toHaveBeenCalled(), 10_000);
  await runner.stop();
});

test("a workspace shows its main app, or the one that was shown last, and its apps reload by themselves", async () => {
  // The ports are chosen in advance because they are written into the text of run.js and compared
  // with the resulting address.
  const [docs, web] = [await freePort(), await freePort()];
  // The empty node_modules folder prevents an install: the `workspaces` field makes `needsInstall`
  // ask for such a folder, even though the root has no dependencies. The docs app prints its
  // address at once and the web app 2 seconds later, so taking the first address would show the
  // wrong app.
  const files = {
    "package.json": { scripts: { dev: "node run.js --parallel" }, workspaces: ["apps/*"] },
    "apps/web/package.json": { scripts: { dev: "vite" } },
    "node_modules/": "",
    "run.js": `const serve = (name, port) => require("node:http")
      .createServer((_, answer) => answer.setHeader("content-type", "text/html").end("<h1>" + name))
      .listen(port, "127.0.0.1", () => console.log(name + ":dev: - Local: http://127.0.0.1:" + port));
      serve("docs", ${docs}); setTimeout(serve, 2_000, "@acme/web", ${web})`,
  };
  // Both rounds use the same two ports, so `stop` must have ended the servers of the first round
  // before the second begins.
  for (const [pageAt, port] of [
    [undefined, web],
    [`http://127.0.0.1:${docs}`, docs],
  ] as const) {
    const runner = new ProjectRunner(folderWith(files), { pageAt });
    expect(await runner.start()).toMatchObject({ status: "running", url: `http://127.0.0.1:${port}` });
    expect(runner.needsRestartForEdits()).toBe(false);
    await runner.stop();
  }
});

test("a program that waits for a taken port is reported with that port", async () => {
  const other = createServer().listen(0, "127.0.0.1");
  await once(other, "listening");
  const { port } = other.address() as AddressInfo;
  // The error handler prints the message about the taken port, and the interval keeps the process
  // alive. The runner therefore sees neither an exit nor a page, only the output.
  const server = `require("node:http").createServer().on("error", (error) => { console.log(error.message); setInterval(() => {}, 1e6) }).listen(${port}, "127.0.0.1")`;
  const files = { "package.json": { scripts: { dev: "node server.js" } }, "server.js": server };
  const runner = new ProjectRunner(folderWith(files), { lateAfterMs: 3_000 });
  // Not awaited, because no page ever answers. The test follows `runner.state` instead.
  void runner.start();
  await vi.waitFor(() => expect(runner.state.phase).toBe(`Port ${port} is taken: no page has answered yet`), 20_000);
  await runner.stop();
  other.close();
});

test.each([
  [
    "a browser extension",
    { "manifest.json": { manifest_version: 3 } },
    { status: "idle", phase: "Preview isn't available", error: undefined },
  ],
  [
    "one page of another name",
    { "Tip calculator.html": "<h1>Tip</h1>", "a.txt": "" },
    { status: "running", url: expect.stringMatching(/:\d+\/Tip%20calculator\.html$/) },
  ],
  [
    "nothing",
    { "a.txt": "" },
    { status: "failed", error: { stage: "detect", category: "not-runnable", summary: "No package.json or index.html found." } },
  ],
])("a folder with %s", async (_name, files, expected) => {
  const runner = new ProjectRunner(folderWith(files));
  expect(await runner.start()).toMatchObject(expected);
  await runner.stop();
});

test("a run is outdated once its folder holds another project", async () => {
  const runner = new ProjectRunner(folderWith({ "unit3.html": "<h1>Unit 3</h1>" }));
  const write = (name: string, text: string) => writeFileSync(join(runner.dir, name), text);
  const manifest = (dev: string) => write("package.json", JSON.stringify({ scripts: { dev } }));
  const server = `require("node:http").createServer((_, answer) => answer.end("Hi")).listen(process.env.PORT, "127.0.0.1")`;
  expect(runner.isOutdated()).toBe(false);
  await runner.start();
  write("unit4.html", "<h1>Unit 4</h1>");
  expect(runner.isOutdated()).toBe(false);
  // The changes build on each other, so their order matters: index.html takes over from the single
  // page, package.json takes over from index.html, its command changes, and its removal leads back
  // to index.html.
  for (const change of [
    () => write("index.html", "<h1>Units</h1>"),
    () => manifest("node server.js"),
    () => manifest("node ./server.js"),
    () => rmSync(join(runner.dir, "package.json")),
  ]) {
    write("server.js", server);
    change();
    expect(runner.isOutdated()).toBe(true);
    // Two simultaneous starts must end in the same state, rather than the second one disturbing
    // the first.
    const [first, second] = await Promise.all([runner.start(), runner.start()]);
    expect([first.status, second]).toEqual(["running", first]);
    expect(runner.isOutdated()).toBe(false);
  }
  // Scripts that run only during an install don't change what is served.
  write("package.json", JSON.stringify({ scripts: { dev: "node server.js" } }));
  await runner.start();
  write("package.json", JSON.stringify({ scripts: { dev: "node server.js", prepare: "husky" } }));
  expect(runner.isOutdated()).toBe(false);
  rmSync(join(runner.dir, "package.json"));
  // Another start replaces one that began before the change.
  const before = runner.start();
  // Makes sure that the first start is under way before package.json appears. Otherwise, that
  // start could already see the new project.
  await once(runner, "state");
  manifest("node server.js");
  expect(await runner.start()).toMatchObject({ status: "running", command: "npm run dev" });
  await before;
  rmSync(join(runner.dir, "package.json"));
  rmSync(join(runner.dir, "index.html"));
  expect(runner.isOutdated()).toBe(true);
  await runner.stop();
  // After `stop`, nothing is served that could differ from the folder.
  expect(runner.isOutdated()).toBe(false);
});

// A name with `#`, `?` or `%` is blamed only if the error fits it. In “what now?”, the reported
// path lacks the question mark, so the name was cut off there. In “why? not”, the path contains
// the whole name, so the missing ./gone.js is the cause.
test.each([
  ["c#d", "", 200, "The script /@vite/client was not found (404).", "Rename “c#d”"],
  ["what now?", "", 200, "Can't resolve '/what now/src/main.js'", "Rename “what now?”"],
  ["50% off", 'console.log("Internal server error: URI malformed")', 500, "", "Rename “50% off”"],
  ["C# course", "", 200, "Uncaught TypeError: notes is not iterable", "notes is not iterable"],
  ["why? not", "", 200, "Can't resolve './gone.js' in '/why? not/src'", "./gone.js"],
])("in the folder %s, only errors caused by its name are blamed on the name", async (name, says, status, wrong, told) => {
  const files = {
    "package.json": { scripts: { dev: "node server.js" } },
    "server.js": `${says}; require("node:http").createServer((_, answer) => answer.writeHead(${status}, { "content-type": "text/html" }).end("<p>URI malformed")).listen(process.env.PORT, "127.0.0.1")`,
  };
  const dir = folderWith(Object.fromEntries(Object.entries(files).map(([file, text]) => [`${name}/${file}`, text])));
  // Puts the real parent folder before the paths that begin with `'/w`, since the runner can only
  // recognise its own folder in an absolute path.
  const verify = async () => ({ ok: false, errors: [wrong.replace("'/w", `'${dir}/w`)], blank: true });
  const runner = new ProjectRunner(join(dir, name), { verify });
  const { error } = await runner.start();
  await runner.stop();
  expect(error).toMatchObject({ stage: "verify", summary: expect.stringContaining(told) });
});

test("a project that needs Node.js starts after the person has agreed to install it", async () => {
  const files = {
    "package.json": { scripts: { dev: "node server.js" } },
    "server.js": `require("node:http").createServer((_, answer) => answer.end("Hi")).listen(process.env.PORT, "127.0.0.1")`,
  };
  const env = { ...process.env, PATH: "/nowhere" };
  // Changes the same `env` object that the runner got, so that Node.js can be found after the
  // second call. The first call gets the `mockResolvedValueOnce` answer below and leaves PATH as
  // it is.
  const installNode = vi.fn(async () => {
    Object.assign(env, { PATH: process.env.PATH });
    return {};
  });
  const folder = folderWith(files);
  const runner = new ProjectRunner(folder, { env, installNode });
  installNode.mockResolvedValueOnce({ problem: "It can't be reached." });
  expect((await runner.start()).error).toMatchObject({
    category: "missing-tool",
    toolchain: "node",
    summary: "It can't be reached.",
  });
  expect(await runner.start({ byPerson: true })).toMatchObject({ status: "running" });
  await runner.start();
  await runner.stop();
  const asked = { project: basename(folder), signal: expect.any(AbortSignal) };
  // Three starts but two calls: the third start finds Node.js. `askAgain` is true only for the
  // start with `byPerson`.
  expect(installNode.mock.calls).toEqual([false, true].map((askAgain) => [{ ...asked, askAgain }]));
});

// PATH holds nothing but the test's bin folder, where empty files with mode 0o755 act as installed
// programs. Windows doesn't recognise programs by file mode. Having only part of the tools still
// leads to an offer: pnpm without Node.js, or Node.js without npm. A Bun project gets none.
test.runIf(process.platform !== "win32").each([
  ["yarn.lock", [], true],
  ["pnpm-lock.yaml", ["pnpm"], true],
  ["package-lock.json", ["node"], true],
  ["bun.lock", [], false],
])("a project with %s, on a computer with %j: offers to install Node.js: %s", async (lock, programs, isOffered) => {
  const dir = folderWith({ "package.json": { scripts: { dev: "vite" } }, [lock]: "", "bin/": "" });
  for (const name of programs) writeFileSync(join(dir, "bin", name), "", { mode: 0o755 });
  const installNode = vi.fn(async () => ({ problem: "There is too little disk space." }));
  await new ProjectRunner(dir, { env: { PATH: join(dir, "bin") }, installNode }).start();
  expect(installNode).toHaveBeenCalledTimes(isOffered ? 1 : 0);
});

test("a permission is checked against the project's current scripts, also before broken packages are reinstalled", async () => {
  const files = {
    "package.json": { scripts: { dev: "node server.js", postinstall: "node -e \"require('fs').writeFileSync('ran', '')\"" } },
    // The error of a package that was only partly unpacked.
    "server.js": `throw new Error("Cannot find module '" + __dirname + "/node_modules/tea/index.js'")`,
  };
  // Install scripts are enabled explicitly. If they were disabled, the file `ran` would be absent
  // even after a forbidden reinstall, and the last check would prove nothing.
  const runner = new ProjectRunner(folderWith(files), { env: { ...process.env, npm_config_ignore_scripts: "false" } });
  let isAllowed = true;
  // Simulates that the agent changes a script while the project is running.
  runner.on("state", ({ status }) => (isAllowed &&= status !== "failed"));
  expect(await runner.start({ mayRun: () => isAllowed })).toMatchObject({ status: "stopped" });
  expect(existsSync(join(runner.dir, "ran"))).toBe(false);
});

test("an app whose installation always fails can still be started, also the next time", async () => {
  const files = {
    "package.json": {
      scripts: { dev: "node server.js", postinstall: "node -e \"throw new Error('No tea')\"" },
      dependencies: { tea: "file:tea" },
    },
    "tea/package.json": { name: "tea", version: "1.0.0" },
    "server.js": `require("node:http").createServer((_, answer) => answer.end("Hi")).listen(process.env.PORT, "127.0.0.1")`,
  };
  // The command that runs these tests may have disabled install scripts.
  const runner = new ProjectRunner(folderWith(files), { env: { ...process.env, npm_config_ignore_scripts: "false" } });
  const { error } = await runner.start();
  expect(error).toMatchObject({
    stage: "install",
    startable: true,
    summary: expect.stringMatching(/packages are there.+: No tea$/),
  });
  // Without `asInstalled`, the install is tried again. `recordInstall` dates the marker of a
  // failed install to 1,000 ms after the epoch, and `needsInstall` adds 1,000 ms of tolerance, so
  // a package.json written today is later than 2,000 and counts as changed.
  expect(await runner.start()).toMatchObject({ status: "failed" });
  expect(await runner.start({ asInstalled: true })).toMatchObject({ status: "running" });
  // The choice made with `asInstalled` must last: a plain start now runs the app without failing
  // at the install again.
  expect(await runner.start()).toMatchObject({ status: "running" });
  await runner.stop();
});
