/*
 * Runs printed command output through the classifier and compares the category, the named cause
 * and the texts for the person and the agent with fixed expectations. Most tests are tables of one
 * input and one result per row, so a new wording usually needs just a new row. Other tests cover
 * the neighbours that read the same kind of output: masking of secrets, local URLs and the report
 * on a failing start page. One test starts a real shell and another measures time, so these two
 * depend on the machine they run on.
 */
import { spawnSync } from "node:child_process";
import { expect, test } from "vitest";
import type { RunFailure } from "../../bridge/runner-records.ts";
import { redact } from "../../common/redact.ts";
import { namedCause } from "./error-cause.ts";
import { brokenInstall, classifyFailure, failureReport, fixRequest } from "./failures.ts";
import { findLocalUrl } from "./local-url.ts";
import { errorPage } from "./page-failure.ts";

/**
 * Builds the failure from the real classifier instead of fixed fields, so the report tests also
 * notice a changed category or summary. Fields in `more` are spread last and replace the defaults,
 * including the stage "start".
 */
const failed = (output: string, more: Partial<RunFailure> = {}): RunFailure => ({
  ...classifyFailure(output),
  stage: "start",
  excerpt: output,
  ...more,
});

// toMatchObject compares just the fields a row lists. Several rows pin the order of the rules: the
// first contains both EADDRINUSE and a missing module, and the port must win. The ECONNREFUSED
// rows pin how a database is recognised: port 5432 counts on the same line, but not on the next
// one, and 54321 must not pass for 5432.
test.each<[string, Record<string, unknown>]>([
  ["Error: listen EADDRINUSE\nCannot find module 'x'", { category: "port" }],
  ["Port 3000 is in use, trying another one", { category: "port" }],
  ["connect ECONNREFUSED 127.0.0.1:5432", { category: "database", databaseIssue: "unreachable" }],
  ["connect ECONNREFUSED 127.0.0.1:8080\nport 5432", { category: "network" }],
  ["connect ECONNREFUSED 127.0.0.1:54321", { category: "network" }],
  ["Error: DATABASE_URL environment variable is not set", { category: "database", databaseIssue: "missing-setting" }],
  ['error: relation "users" does not exist', { category: "database", databaseIssue: "no-table" }],
  ['database "shop" does not exist', { category: "database", databaseIssue: "no-database" }],
  ["npm error request to https://registry.example/x failed", { category: "network" }],
  ["ModuleNotFoundError: No module named 'flask'", { category: "missing-module" }],
  ["EACCES: permission denied, mkdir '/x'", { category: "permission" }],
  ["sh: 1: vite: not found", { category: "missing-tool", tool: "vite", systemTool: false }],
  ["zsh: command not found: pnpm", { category: "missing-tool", tool: "pnpm", systemTool: true }],
  ["spawn C:\\tools\\npm.cmd ENOENT", { category: "missing-tool", tool: "npm", systemTool: true }],
  ["'pnpm' is not recognized as an internal or external command,", { category: "missing-tool", tool: "pnpm" }],
  ["/usr/bin/env: ‘node’: No such file or directory", { category: "missing-tool", tool: "node" }],
  ['Failed to resolve import \u001b[31m"./App"\u001b[0m', { category: "missing-module" }],
  ["src/a.ts(1,2): error TS2304: x", { category: "build" }],
  ["", { category: "unknown", summary: "The command failed." }],
])("%j", (output, expected) => expect(classifyFailure(output)).toMatchObject(expected));

test("what the system's own shell prints for a missing program is recognised", () => {
  // Shells word this message differently, for example "not found" in dash and "command not found"
  // in bash, so the test checks the wording of whichever `sh` the machine has. It needs an `sh` on
  // PATH.
  const { stderr } = spawnSync("sh", ["-c", "no-such-program-here --port 1"], { encoding: "utf8" });
  expect(classifyFailure(stderr)).toMatchObject({ category: "missing-tool", tool: "no-such-program-here" });
});

test("a missing runtime or package manager must be installed by the person, everything else by the agent", () => {
  for (const [output, page] of [
    ["spawn npx ENOENT", "https://nodejs.org/"],
    ["sh: 1: yarn: not found", "https://yarnpkg.com/getting-started/install"],
  ] as const) {
    const missing = failed(output);
    expect(missing.summary).toContain(`from ${page.slice("https://".length).replace(/\/$/, "")}, then reopen Velmo`);
    // The full address stays available in installUrl, while `ok: false` keeps the request from
    // going to the agent.
    expect(fixRequest({ error: missing })).toMatchObject({ ok: false, userAction: true, installUrl: page });
    expect(failureReport(missing).join("\n")).toContain("which the user must install themselves");
  }
  const code = fixRequest({ error: failed("TypeError: x"), command: "npm run dev" });
  // A dot doesn't match a line break here, so the pattern allows exactly one line, the summary,
  // between the opening sentence and the fenced output. An extra line such as advice would make it
  // fail.
  expect(code).toMatchObject({
    ok: true,
    text: expect.stringMatching(/\(stage: start, command: npm run dev\)\.\n.*\n```\nTypeError: x\n```\nFind the cause/),
  });
  expect(fixRequest({})).toEqual({ ok: false, message: "There is no error to fix." });
  expect(failureReport(undefined)).toEqual([]);
});

// Each row holds the stage, the output and the expected cause. The Node.js rows come from pairs of
// output and version because they all expect the same sentence, with the version as printed, such
// as "20.19+ or 22.12+".
test.each([
  [
    "install",
    `npm error   peer vite@"*" from tools@1.0.0\nnpm error Could not resolve dependency:\nnpm error peer vite@"<8" from maker@1.2.0`,
    "The project's packages don't fit together (vite@<8 from maker@1.2.0), so they can't be installed.",
  ],
  ["install", `While resolving: x\nnpm warn peer a@"1" from b@2`, /\(a@1 from b@2\)/],
  ["install", "Generating\nnpm error code 3\nnpm error command sh -c gen", "The project's packages could not be installed."],
  ["verify", "Module not found: Error: Can't resolve './src' in '/shop'", "The app imports ./src, which is not there."],
  ["start", "Server ready\nThe app ended without serving a page.", "The app ended without serving a page."],
  [
    "start",
    "error when starting dev server:\n  Error: Build failed with 1 error:\n  [PARSE_ERROR] Expected `,`\n",
    "The app could not start: Build failed with 1 error: [PARSE_ERROR] Expected `,`",
  ],
  ["start", "✘ [ERROR] NG1: Property 'a' does not exist", "The app could not start: NG1: Property 'a' does not exist"],
  [
    "start",
    "TypeError: /shop/views/index.pug:5\n    4| p\n  > 5| p= a.b\n\nCannot read properties of undefined",
    "The app could not start: TypeError: Cannot read properties of undefined",
  ],
  [
    "start",
    "[vite] (ssr) Error when evaluating SSR module /src/a.svelte: /shop/src/a.svelte:3:0 `</p>` was not open",
    "The app could not start: a.svelte:3:0 `</p>` was not open",
  ],
  ...(
    [
      [
        "You are using Node.js 18.19.1. Vite requires Node.js version 20.19+ or 22.12+. Please upgrade your Node.js version.\nTypeError: crypto.hash is not a function",
        "20.19+ or 22.12+",
      ],
      ['You are using Node.js 18.19.1. For Next.js, Node.js version ">=20.9.0" is required.', ">=20.9.0"],
      ['Node.js v18.19.1 is not supported by Astro!\nPlease upgrade Node.js to a supported version: ">=22.12.0"', ">=22.12.0"],
      [
        "Node.js version v18.19.1 detected.\nThe Angular CLI requires a minimum Node.js version of v20.19.\n\nPlease update",
        "v20.19",
      ],
      ['error tool@1.0.0: The engine "node" is incompatible with this module. Expected version ">=22". Got "20.1.0"', ">=22"],
    ] as const
  ).map(
    ([said, version]) => ["start", said, `The app needs another version of Node.js than this computer has: ${version}.`] as const,
  ),
  [
    "start",
    "SyntaxError: The requested module 'node:util' does not provide an export named 'styleText'\n    at x\n\nNode.js v18.19.1",
    "The app needs a newer version of Node.js than this computer has (v18.19.1).",
  ],
  [
    "start",
    "Traceback (most recent call last):\nModuleNotFoundError: No module named 'flask'",
    "The app needs the package flask, which is not installed.",
  ],
  [
    "start",
    "> shop@1.0.0 dev\n> node server.js\n\nMissing SHOP_API_KEY in .env\nnpm notice\nnpm notice New version of npm available!\n",
    "The app could not start: Missing SHOP_API_KEY in .env",
  ],
  ["start", "Error: no key\nThe app ended without serving a page.", "The app could not start: no key"],
] as const)("a failed %s names its cause: %j", (stage, output, told) => {
  // toMatch treats a string as a part that must occur and a RegExp as a pattern, so a row still
  // passes if the cause has more text around it. The category is derived from the same output, as
  // a wrong one could change the named cause.
  expect(namedCause(stage, classifyFailure(output).category, output)).toMatch(told);
});

test("a package missing inside node_modules means an incomplete install, a missing project file doesn't", () => {
  // The space in "/my apps/" is deliberate input: the path must be read up to its closing quote,
  // not up to the first blank.
  expect(brokenInstall(failed("Error: Cannot find module '/my apps/x/node_modules/vite/dist/a.js'"))).toBe(true);
  // Here node_modules appears just in the stack line below. The quoted name "./server" has no such
  // folder, so reinstalling packages is not the answer.
  expect(brokenInstall(failed("Error: Cannot find module './server'\n at /x/node_modules/y"))).toBe(false);
});

// Composed at run time, so that secret scanners don't report this file.
const letters = "abcdefghijklmnopqrstuvwx";
// Rows that stay unchanged matter as much as the masked ones: a bearer value of seven letters is
// kept while one of eight is masked, and a URL with a user name but no password is kept. In the
// postgres row the password itself contains an @, so masking must reach the last @ before the host
// but leave the one in the query alone.
test.each([
  ["authorization: Bearer abcdefgh", "authorization: Bearer ****"],
  ["bearer abcdefg", "bearer abcdefg"],
  ["API_KEY: 'two words' next", "API_KEY=**** next"],
  ['{"apiKey": "a \\"b\\" c", "port": 1}', '{"apiKey=****, "port": 1}'],
  ["dbPassword=x monkey business", "dbPassword=**** monkey business"],
  [`using sk_live_${letters}`, "using sk-****"],
  [`gh${"p"}_${letters}`, "gh*_****"],
  [`xox${"b"}-${letters}`, "xox*-****"],
  ["postgres://me:pa@ss@db.local:5432/shop?a=b@c", "postgres://****@db.local:5432/shop?a=b@c"],
  ["redis://:secret@cache:6379", "redis://****@cache:6379"],
  ["http://me@host:80/ http://localhost:5173/", "http://me@host:80/ http://localhost:5173/"],
])("%s is shown as %s", (line, shown) => expect(redact(line)).toBe(shown));

test("masking secrets takes linear time, whatever a program prints", () => {
  const started = performance.now();
  // Each fragment begins or resembles something a pattern looks for, and repeating it offers a new
  // starting point again and again. A pattern that rescans the rest from each start would need
  // steps in the order of 200,000 squared.
  for (const part of [
    "a",
    "KEY",
    "KEY ",
    "://",
    "://a:",
    "\u001b]",
    'KEY="',
    "a+",
    "Bearer ",
    "'a",
    "<",
    "<a",
    "<br",
    "<script ",
  ]) {
    // repeat() drops the fraction of its count, so "KEY" is repeated 66,666 times and gives
    // 199,998 characters.
    const text = part.repeat(200_000 / part.length);
    redact(text);
    classifyFailure(text);
    namedCause("install", "unknown", text);
    errorPage("http://localhost/", { status: 500, body: text }, "");
  }
  // The limit covers all fragments and all four functions together, not a single call.
  expect(performance.now() - started).toBeLessThan(3_000);
});

// In the first row the colour codes split the address and a full stop follows it, so both must go
// before the URL is usable. An address of the local network gives null, as does port 99999, which
// is above the highest valid port, 65535.
test.each([
  ["  \u001b[32m➜\u001b[39m Local: http://0.0.0.0:\u001b[1m5173\u001b[22m/.", "http://localhost:5173/"],
  ["open http://localhost:3000/base/ now", "http://localhost:3000/base/"],
  ["listening on http://[::]:3000", "http://localhost:3000"],
  ["Network: http://192.168.1.5:3000/", null],
  ["no port: http://localhost:99999/", null],
])("%j names %s", (line, url) => expect(findLocalUrl(line)).toBe(url));

test("the error of a start page that can't be built names the missing file", () => {
  const printed =
    " ⨯ ./app/page.jsx:1:1\nModule not found: Can't resolve './gone'\n> 1 | import x from \"./gone\"\n GET / 500 in 34ms";
  // The page body says only "Internal Server Error", so the cause has to come from the server's
  // printed output, the third argument.
  const [, { summary }] = errorPage("http://localhost/", { status: 500, body: "Internal Server Error" }, printed);
  expect(summary).toBe("The start page fails with an error (500): Module not found: Can't resolve './gone'");
});
