import { spawnSync } from "node:child_process";
import { existsSync, symlinkSync, writeFileSync } from "node:fs";
import { createServer as createHttpServer } from "node:http";
import { type AddressInfo, createServer } from "node:net";
import { join } from "node:path";
import { setTimeout as pause } from "node:timers/promises";
import { app as application, BrowserWindow } from "electron";
import { afterAll, describe, expect, test, vi } from "vitest";
import type { PageCheck } from "../../app/bridge/runner-records.ts";
import { envForPrograms } from "../../app/common/child-environment.ts";
import { verifyPage } from "../../app/local-work/check/verify-page.ts";
import { folderWith } from "../../app/local-work/project/fixture.ts";
import { ProjectRunner, type RunnerOptions } from "../../app/local-work/project/runner.ts";

// No window is open between two checks, which would quit the application.
application.on("window-all-closed", () => {});

const fine: PageCheck = { ok: true, errors: [], blank: false, title: "Shop" };
const runners: ProjectRunner[] = [];
afterAll(async () => {
  await Promise.all(runners.map((runner) => runner.stop()));
  await vi.waitFor(() => expect(BrowserWindow.getAllWindows()).toEqual([]), 10_000);
});

function runnerIn(files: Record<string, unknown>, options: RunnerOptions = {}) {
  const runner = new ProjectRunner(folderWith(files), { verify: async () => fine, env: envForPrograms(), ...options });
  runners.push(runner);
  const log = () => runner.logs.map(({ line }) => line).join("\n");
  return Object.assign(runner, { log$: log });
}

/** A project whose dev server is a plain Node program. */
const app = (server: string, manifest = {}) => ({
  "package.json": { scripts: { dev: "node server.js" }, ...manifest },
  "server.js": `const { createServer } = require("node:http");\n${server}`,
});
const answering = (status = 200) =>
  `createServer((q, a) => { a.statusCode = ${status}; a.end("hi"); }).listen(process.env.PORT, "127.0.0.1");`;
/** A local dependency, so that `npm install` needs no network. */
const linked = { dependencies: { tool: "file:./tool" } };
const tool = { "tool/package.json": { name: "tool", version: "1.0.0" } };

async function isFree(port: number) {
  const server = createServer();
  const free = await new Promise<boolean>((resolve) => {
    server.once("error", () => resolve(false));
    server.listen(port, "127.0.0.1", () => resolve(true));
  });
  server.close();
  return free;
}

describe.concurrent("a project's run", () => {
  test("installs once, serves, repeats the check without a restart and leaves no processes", async () => {
    const runner = runnerIn({ ...app(answering(), linked), ...tool });
    const noted: unknown[] = [];
    runner.on("spawned", ({ pid }) => noted.push(pid)).on("exited", (pid) => noted.push(-pid));
    const [first, second] = await Promise.all([runner.start(), runner.start()]);
    expect(first).toMatchObject({ status: "running", phase: "Preview ready", verification: { title: "Shop" } });
    expect(second).toBe(first);
    expect(first.url).toBe(`http://127.0.0.1:${first.port}/`);
    expect(runner.log$().match(/\$ npm install/g)).toHaveLength(1);
    expect(runner.log$()).toContain('✓ Page loaded ("Shop") with no errors');

    const again = await runner.reverify();
    expect([again.status, again.run]).toEqual(["running", first.run]);
    expect(await runner.stop()).toMatchObject({ status: "stopped", url: undefined });
    expect(await isFree(first.port!)).toBe(true);
    expect(noted).toEqual([noted[0], -(noted[0] as number)]);

    expect(await runner.start()).toMatchObject({ status: "running" });
    expect(runner.log$()).not.toContain("npm install");
    const reinstalled = await runner.start({ forceInstall: true });
    expect(reinstalled.status).toBe("running");
    expect(runner.log$()).toContain("✓ Dependencies installed");
  });

  test("Stop ends an install, and no later event changes the state", async () => {
    const runner = runnerIn({
      ...app(answering(), {
        ...linked,
        scripts: { dev: "node server.js", postinstall: "test -e begun || { touch begun; sleep 60; }" },
      }),
      ...tool,
    });
    const started = runner.start();
    const reinstall = runner.start({ forceInstall: true });
    await vi.waitFor(() => expect(existsSync(join(runner.dir, "begun"))).toBe(true), 30_000);
    const stopped = await runner.stop();
    expect(stopped.status).toBe("stopped");
    expect((await started).status).toBe("stopped");
    expect((await reinstall).status).toBe("stopped");
    await pause(100);
    expect(runner.state).toMatchObject({ status: "stopped", error: undefined });

    // All packages are installed, but the project's install scripts were interrupted.
    expect((await runner.start()).status).toBe("running");
    expect(runner.log$()).toContain("✓ Dependencies installed");
  });

  test("the next start repeats an install whose scripts failed", async () => {
    const scripts = { dev: "node server.js", postinstall: "test -e mended" };
    const files = { ...app(answering(), { ...linked, scripts }), ...tool };
    const runner = runnerIn(files);
    const failed = { status: "failed", error: { stage: "install" } };
    expect(await runner.start()).toMatchObject(failed);
    expect(await runner.start()).toMatchObject(failed);
    writeFileSync(join(runner.dir, "mended"), "");
    expect((await runner.start()).status).toBe("running");
  });

  test("an install is tried even if the computer seems offline, and can be retried if the network fails", async () => {
    const preinstall = "test -e online || { echo getaddrinfo ENOTFOUND registry >&2; exit 1; }";
    const runner = runnerIn({ ...app(answering(), { ...linked, scripts: { dev: "node server.js", preinstall } }), ...tool });
    const failed = { status: "failed", error: { stage: "install", category: "network", retryable: true } };
    expect(await runner.start({ offline: true })).toMatchObject(failed);
    writeFileSync(join(runner.dir, "online"), "");
    expect((await runner.start({ offline: true })).status).toBe("running");
  });

  test("after fast clicks on Run and Stop, the last one counts", async () => {
    const runner = runnerIn(app(answering()));
    const servers = new Set<number>();
    runner.on("spawned", ({ pid }) => servers.add(pid)).on("exited", (pid) => servers.delete(pid));
    const pressed = [runner.start(), runner.stop(), runner.start()];
    await pause(500);
    pressed.push(runner.stop(), runner.stop(), runner.start(), runner.start());
    const answers = await Promise.all(pressed);
    expect(answers.at(-1)).toMatchObject({ status: "running", phase: "Preview ready" });
    expect([runner.state.status, servers.size]).toEqual(["running", 1]);
    const [, stopped] = await Promise.all([runner.start(), runner.stop()]);
    expect([stopped.status, runner.state.status, servers.size]).toEqual(["stopped", "stopped", 0]);
  });

  test("an incomplete install is repaired once", async () => {
    const server = `require("tool/missing.js")`;
    const runner = runnerIn({
      ...app(server, linked),
      "tool/package.json": { name: "tool", version: "1.0.0" },
      // The error of a package in `node_modules` that lacks one of its files.
      "tool/missing.js": `throw new Error("Cannot find module '/x/node_modules/tool/lib.js'")`,
    });
    expect(await runner.start()).toMatchObject({ status: "failed", error: { stage: "start", category: "missing-module" } });
    expect(runner.log$().match(/reinstalling them once/g)).toHaveLength(1);
    expect(runner.log$().match(/\$ npm install/g)).toHaveLength(2);

    const offline = await runner.start({ offline: true });
    expect(offline).toMatchObject({ status: "failed", error: { stage: "start", retryable: true } });
    expect(existsSync(join(runner.dir, "node_modules/tool"))).toBe(true);
  });

  test("a server's exit is reported in every phase", async () => {
    const before = await runnerIn(app(`console.error("token=abc123"); process.exit(3)`)).start();
    expect(before).toMatchObject({ status: "failed", phase: "Failed to start", error: { stage: "start", exitCode: 3 } });
    expect(before.error?.excerpt).toContain("token=****");

    const dying = `createServer((q, a) => { a.end("hi"); if (q.url === "/end") process.exit(4); }).listen(process.env.PORT, "127.0.0.1");`;
    const end = (url: string) => fetch(`${url}end`).catch(() => {});
    const checks: AbortSignal[] = [];
    const during = await runnerIn(app(dying), {
      verify: async (url, { signal }) => {
        checks.push(signal);
        await end(url);
        await pause(20_000, undefined, { signal }).catch(() => {});
        return fine;
      },
    }).start();
    expect(during).toMatchObject({ status: "failed", error: { stage: "start", exitCode: 4 } });
    expect(checks[0]?.aborted).toBe(true);

    const fragile = runnerIn(
      app(
        `const { existsSync } = require("node:fs");
        createServer((q, a) => {
          if (existsSync("broken")) throw new TypeError("No such shop");
          setTimeout(() => a.end("hi"), existsSync("edited") ? 9_000 : 0);
        }).listen(process.env.PORT, "127.0.0.1");`,
      ),
    );
    await fragile.start();
    // Rebuilding a page may take a while.
    writeFileSync(join(fragile.dir, "edited"), "");
    expect(await fragile.reverify()).toMatchObject({ status: "running", error: undefined });
    const watched = runnerIn({ ...app(answering()), "package.json": { scripts: { dev: "node --watch server.js" } } });
    await watched.start();
    writeFileSync(join(watched.dir, "server.js"), "const a = ;");
    const stopped = "The app has stopped: SyntaxError: Unexpected token ';'";
    await vi.waitFor(() => expect(watched.state.error?.summary).toBe(stopped), 30_000);
    expect((await watched.reverify()).error?.summary).toBe(stopped);
    writeFileSync(join(watched.dir, "server.js"), app(answering())["server.js"]);
    await vi.waitFor(() => expect(watched.state).toMatchObject({ status: "running", error: undefined }), 30_000);

    writeFileSync(join(fragile.dir, "broken"), "");
    expect((await fragile.reverify()).error).toMatchObject({
      stage: "runtime",
      summary: "The app has stopped: TypeError: No such shop",
    });

    const after = runnerIn(app(dying));
    const { status, url } = await after.start();
    expect(status).toBe("running");
    await end(url!);
    await vi.waitFor(
      () => expect(after.state).toMatchObject({ status: "failed", error: { stage: "runtime", exitCode: 4 } }),
      10_000,
    );
    expect(after.live).toBe(false);
  });

  test("a page that is missing, never idle or fails its check leaves the server running", async () => {
    const missing = runnerIn(app(answering(404)));
    expect(await missing.start()).toMatchObject({ status: "failed", error: { stage: "verify", category: "not-found" } });
    expect(missing.live).toBe(true);

    const endless = runnerIn(app(answering()), { verifyTimeoutMs: 200, verify: () => new Promise(() => {}) });
    expect(await endless.start()).toMatchObject({
      status: "running",
      verification: { unchecked: ["the page, since this computer may be busy"] },
    });

    const interaction = {
      ok: false,
      skipped: false,
      label: "Add",
      findings: [{ kind: "error" as const, text: "raised errors" }],
    };
    let result: PageCheck = { ok: false, blank: true, errors: ["Uncaught TypeError: x"], interaction };
    const broken = runnerIn(app(answering()), { verify: async () => result });
    expect((await broken.start()).error).toMatchObject({
      summary: "The page has an error: TypeError: x",
      excerpt: "Uncaught TypeError: x\nThe page rendered nothing (blank).",
      advice: "Fix round 1 of 2: fix the cause, then run the preview again.",
    });
    // A repeated check doesn't start another round.
    expect((await broken.reverify()).error?.advice).toContain("Fix round 1 of 2");
    broken.noteEdit();
    expect((await broken.reverify()).error?.advice).toContain("Fix round 2 of 2");
    broken.noteEdit();
    expect((await broken.reverify()).error?.advice).toContain("This is failure number 3 in a row");
    result = fine;
    expect(await broken.reverify()).toMatchObject({ status: "running", error: undefined });
  });

  test("each check tests the main button again", async () => {
    const runner = runnerIn(
      {
        "index.html": `<!doctype html><p id="question">Quiz</p><button onclick="question.textContent = questions[0].text">Start</button><script>let questions; fetch("questions.json").then((answer) => answer.json()).then((read) => { questions = read.questions })</script>`,
        "questions.json": { questions: [] },
      },
      { verify: verifyPage },
    );
    expect(await runner.start()).toMatchObject({ status: "failed", error: { excerpt: expect.stringContaining("Start") } });
    writeFileSync(join(runner.dir, "questions.json"), `{ "questions": [{ "text": "What is the capital of Peru?" }] }`);
    expect(await runner.reverify()).toMatchObject({ status: "running", error: undefined });
  });

  test("a missing worker script is reported, although the button only reads files", async () => {
    const page = `<!doctype html><p id="list">3 1 2</p><button onclick="new Worker('sort-worker.js')">Sort</button>`;
    const { error } = await runnerIn({ "index.html": page }, { verify: verifyPage }).start();
    expect(error?.summary).toBe("The script /sort-worker.js was not found (404).");
  });

  test("a slow start is reported but not ended, and a start page with an error reports it immediately", async () => {
    const slow = `const ready = () => require("node:fs").existsSync("built");
      createServer((q, a) => { if (ready()) a.end("hi"); }).listen(process.env.PORT, "127.0.0.1");`;
    const silent = runnerIn(app(slow), { lateAfterMs: 500 });
    const started = silent.start();
    const late = { status: "starting", phase: "Still starting: no page has answered yet" };
    await vi.waitFor(() => expect(silent.state).toMatchObject(late), 10_000);
    writeFileSync(join(silent.dir, "built"), "");
    expect((await started).status).toBe("running");

    const page =
      "<style>b{}</style><h1>Oops</h1><pre>TypeError: Cannot read properties of undefined (reading &#39;x&#39;)<br>at home</pre>";
    const broken = runnerIn(
      app(
        `createServer((q, a) => { a.statusCode = 500; a.end(${JSON.stringify(page)}); }).listen(process.env.PORT, "127.0.0.1");`,
      ),
    );
    expect(await broken.start()).toMatchObject({
      status: "failed",
      verification: undefined,
      error: {
        stage: "verify",
        summary: "The start page fails with an error (500): TypeError: Cannot read properties of undefined (reading 'x')",
      },
    });
    const chatty = `console.log("Error: No such shop" + "\\nWarning: no font".repeat(40)); a.statusCode = 500; a.end();`;
    const buried = runnerIn(app(`createServer((q, a) => { ${chatty} }).listen(process.env.PORT, "127.0.0.1");`));
    expect((await buried.start()).error!.summary).toBe("The start page fails with an error (500): No such shop");
    for (const [server, summary] of [
      ["const a = ;", "The app could not start: SyntaxError: Unexpected token ';'"],
      ["console.log('Ready')", "The app ended without serving a page."],
    ]) {
      const watched = runnerIn({ "package.json": { scripts: { dev: "node --watch server.js" } }, "server.js": server });
      expect(await watched.start()).toMatchObject({ status: "failed", error: { stage: "start", summary } });
    }
  });

  test("a script that can't be compiled is reported with the server's output", async () => {
    // With an open Preview, a bundler may report the error only there.
    const said = "[vite] Internal server error: /shop/src/App.jsx: Expected a closing tag";
    const server = `createServer((q, a) => {
      if (q.url === "/main.js") { console.error(${JSON.stringify(said)}); a.statusCode = 500; return a.end(); }
      a.setHeader("content-type", "text/html"); a.end("<!doctype html><title>Shop</title><script type=module src=/main.js></script>");
    }).listen(process.env.PORT, "127.0.0.1");`;
    const { error, verification } = await runnerIn(app(server), { verify: verifyPage }).start();
    expect(error?.summary).toBe("The app can't be built: App.jsx: Expected a closing tag");
    expect(verification?.errors).toEqual(["The script /main.js could not be loaded (500): App.jsx: Expected a closing tag"]);
  });

  test("reports about a page contain no secrets", async () => {
    const said = "Error: no way to postgres://ada:pa55word@db.example/shop";
    const errors = [`Build error shown on the page: ${said}`];
    const failing = app(
      `createServer((q, a) => { a.statusCode = 500; a.end(${JSON.stringify(said)}); }).listen(process.env.PORT, "127.0.0.1");`,
    );
    for (const runner of [
      runnerIn(failing),
      runnerIn({ "index.html": "Shop" }, { verify: async () => ({ ok: false, errors, blank: false }) }),
    ]) {
      const told = JSON.stringify(await runner.start());
      expect(told).toContain("no way to postgres://****@db.example/shop");
      expect(told).not.toContain("pa55word");
    }
  });

  test("the page is found on the run's own ports, and never belongs to another program", async () => {
    // Another project's page, on the port that this one reports and prefers.
    const taken = createHttpServer((_request, response) => void response.end("<h1>Somebody else's</h1>"));
    await new Promise<void>((listening) => taken.listen(0, "127.0.0.1", listening));
    const { port } = taken.address() as AddressInfo;
    const lying = `console.log("ready on http://localhost:${port}"); createServer((q, a) => a.end("<h1>Mine</h1>")).listen(0, () => {});`;
    const own = await runnerIn(app(lying)).start();
    expect(own.status).toBe("running");
    expect(own.url).not.toContain(String(port));
    expect(await (await fetch(own.url!)).text()).toBe("<h1>Mine</h1>");
    const stubborn = await runnerIn(app(`createServer(() => {}).listen(${port}, "127.0.0.1");`)).start();
    expect(stubborn.error).toMatchObject({ category: "port", summary: `Port ${port} is already in use by another program.` });
    expect(stubborn.error!.forPerson).toBeUndefined();
    // After the person has entered data in the app, another port is no solution: the data belongs to the old one.
    const known = runnerIn(app(`createServer(() => {}).listen(${port}, "127.0.0.1");`), { pageAt: `http://127.0.0.1:${port}` });
    expect((await known.start()).error).toMatchObject({
      forPerson: true,
      summary: expect.stringContaining("Close that program"),
    });
    taken.close();

    // The API starts first. The page follows later, on a port that is not printed.
    const both = runnerIn({
      "package.json": { scripts: { dev: "node api.js & node page.js" } },
      "api.js": `const api = require("node:http").createServer((q, a) => a.end("API is running")); api.listen(0, () => console.log("http://localhost:" + api.address().port));`,
      "page.js": `setTimeout(() => require("node:http").createServer((q, a) => { a.setHeader("content-type", "text/html"); a.end("<h1>Page</h1>"); }).listen(0), 4000);`,
    });
    const { url } = await both.start();
    expect(await (await fetch(url!)).text()).toBe("<h1>Page</h1>");

    // The same with a data server that has its own page and prints its URL.
    const serving = (page: string, after: number) =>
      `setTimeout(() => { const own = require("node:http").createServer((q, a) => { a.setHeader("content-type", "text/html"); a.end(${page}); }); own.listen(0, () => console.log("http://localhost:" + own.address().port)); }, ${after});`;
    const beside = runnerIn({
      "package.json": { scripts: { dev: "node node_modules/data.js & node page.js" } },
      "web/index.html": "<title>Tasks</title><h1>Mine</h1>",
      "node_modules/data.js": serving('"<title>Data server</title><h1>Congrats!</h1>"', 0),
      "page.js": serving('require("node:fs").readFileSync("web/index.html")', 4_000),
    });
    expect(await (await fetch((await beside.start()).url!)).text()).toContain("Mine");

    // Here no script shows that there are two programs, and the API has a page of its own, on the expected port.
    const started = runnerIn({
      "package.json": { scripts: { dev: "node scripts/start.js" } },
      "web/index.html": "<title>Tasks</title><h1>Mine</h1>",
      "scripts/start.js": `for (const file of ["api.js", "page.js"]) require("node:child_process").spawn("node", [file], { stdio: "inherit" });`,
      "api.js": serving('"<title>Tasks API</title><h1>Routes</h1>"', 0).replace("listen(0", "listen(process.env.PORT"),
      "page.js": serving('require("node:fs").readFileSync("web/index.html")', 4_000),
    });
    expect(await (await fetch((await started.start()).url!)).text()).toContain("Mine");
  });

  test("a restart keeps the port, and Stop ends detached processes", async () => {
    // Unique, since these tests may run several times in parallel.
    const seconds = String(1e7 + process.pid);
    const leaving = `require("node:child_process").spawn("sleep", ["${seconds}"], { detached: true, stdio: "ignore" }).unref();`;
    const runner = runnerIn(app(leaving + answering()));
    const { port } = await runner.start();
    expect((await runner.start()).port).toBe(port);
    await runner.stop();
    const { stdout } = spawnSync("ps", ["-A", "-o", "stat=,args="], { encoding: "utf8" });
    expect(stdout.split("\n").filter((line) => !line.startsWith("Z") && line.includes(`sleep ${seconds}`))).toEqual([]);
  });

  test("a flood of output doesn't block the application", async () => {
    const flood = `const line = "x".repeat(99) + "\\n"; for (let at = 0; at < 600; at++) require("node:fs").writeSync(1, line.repeat(1000)); console.log("the last line");`;
    const runner = runnerIn(app(flood + answering()));
    let told = 0;
    let longest = 0;
    let before = Date.now();
    runner.on("log", (lines) => {
      told += lines.length;
    });
    const beat = setInterval(() => {
      longest = Math.max(longest, Date.now() - before);
      before = Date.now();
    }, 20);
    expect((await runner.start()).status).toBe("running");
    clearInterval(beat);
    expect(runner.log$()).toContain("the last line");
    expect(runner.logs.length).toBeLessThanOrEqual(1_500);
    expect(told).toBeLessThan(300_000);
    expect(longest).toBeLessThan(5_000);
  });

  test("an edit that the server doesn't reload marks the Preview as outdated", async () => {
    const runner = runnerIn(app(answering()));
    const { updatedAt } = await runner.start();
    const states = vi.fn();
    runner.on("state", states);
    runner.noteEdit();
    runner.noteEdit();
    expect(runner.state).toMatchObject({ status: "running", stale: true, updatedAt });
    expect(states).toHaveBeenCalledTimes(1);
  });

  test("projects that start at the same time get different ports", async () => {
    const ports = await Promise.all([1, 2, 3].map(async () => (await runnerIn(app(answering())).start()).port));
    expect(new Set(ports).size).toBe(3);
  });

  test("a React app on Vite reports a broken import, and recovers", async () => {
    const page = (text: string) => `import { useState } from "react";
      import { createRoot } from "react-dom/client";
      ${text}
      function List() {
        const [items, setItems] = useState([]);
        return <main><button onClick={() => setItems([...items, "One"])}>Add</button><ul>{items.map((item, at) => <li key={at}>{item}</li>)}</ul></main>;
      }
      createRoot(document.getElementById("root")).render(<List />);`;
    const runner = runnerIn(
      {
        "package.json": {
          type: "module",
          scripts: { dev: "vite" },
          dependencies: { react: "*" },
          devDependencies: { vite: "*" },
        },
        "index.html": `<!doctype html><html lang="en"><title>List</title><meta name="viewport" content="width=device-width"><div id="root"></div><script type="module" src="/main.jsx"></script></html>`,
        "main.jsx": page(""),
        "node_modules/.bin/": "",
      },
      { verify: verifyPage },
    );
    // Use this repository's packages instead of installing them.
    const own = join(import.meta.dirname, "../../node_modules");
    for (const name of ["vite", "react", "react-dom", ".bin/vite"])
      symlinkSync(join(own, name), join(runner.dir, "node_modules", name));

    const running = await runner.start();
    expect(running).toMatchObject({
      status: "running",
      project: { frameworkLabel: "React + Vite", packageManager: "npm" },
      verification: { title: "List", interaction: { label: "Add", changed: true } },
    });
    writeFileSync(join(runner.dir, "main.jsx"), page(`import "./gone.js";`));
    expect(await runner.reverify()).toMatchObject({
      status: "failed",
      error: {
        stage: "verify",
        category: "missing-module",
        excerpt: expect.stringContaining('Failed to resolve import "./gone.js"'),
      },
    });
    writeFileSync(join(runner.dir, "main.jsx"), page(""));
    expect(await runner.reverify()).toMatchObject({ status: "running", run: running.run });
  });
});
