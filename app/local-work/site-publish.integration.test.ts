/*
 * Runs real builds, file reads and preview servers on small projects that `folderWith` makes, to
 * pin down what may be published and with which message a folder is refused. The tests get a fresh
 * `publisher()`, whose functions share one set of runners. They build a folder first and read from
 * it afterwards, because reading and change checks refer to the last build of that folder. The
 * middle tests cover what a person is told before publishing: unlinked documents, pages that send
 * data, and the title. The last ones run build scripts that write to various places, and check
 * that the person's files and the running preview survive.
 */
import { readdirSync, readFileSync, rmSync, symlinkSync, utimesSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import { detectProject } from "./project/detect.ts";
import { folderWith } from "./project/fixture.ts";
import { ProjectRunner } from "./project/runner.ts";
import { createSitePublisher, findBuiltSite } from "./site-publish.ts";

// Several tests start Node processes or install a package, and the preview test waits up to 20
// seconds at a time, which the default limit of Vitest would cut off.
vi.setConfig({ testTimeout: 60_000 });

/**
 * Gives a test its own publisher and its own runners, so no build or server carries over from
 * another test.
 */
function publisher() {
  const runners = new Map<string, ProjectRunner>();
  // Returns the same runner for the same folder. The preview test depends on this: the runner that
  // it starts has to be the one that the publisher gets for that folder during a build.
  const runnerFor = (dir: string) => {
    const runner = runners.get(dir) ?? new ProjectRunner(dir);
    runners.set(dir, runner);
    return runner;
  };
  // Also runs when an assertion fails, so a failed test leaves no dev server behind. `void` drops
  // the array of results, as the callback has nothing to return.
  onTestFinished(async () => void (await Promise.all([...runners.values()].map((runner) => runner.stop()))));
  return { runnerFor, ...createSitePublisher({ detectProject, runnerFor }) };
}
/**
 * The smallest site: one page of 12 bytes without a title. The byte counts in the first test rely
 * on this exact text.
 */
const page = { "index.html": "<h1>Tea</h1>" };
// Composed at run time, so that secret scanners don't report this file.
const begin = (kind: string) => `-----BEGIN ${kind}PRIVATE ${"KEY"}`;
/**
 * The order matters: the expected message joins these keys, so they must stand in the order in
 * which the publisher lists them, which is alphabetical by path. Entries with empty content can
 * only be recognized by their names, whereas `work` has a name that tells nothing and can only be
 * recognized by its content.
 */
const SECRETS = {
  "a/credentials.json": "",
  "client_secret_7.apps.json": "",
  "credentials.csv": "",
  "env.production": "",
  id_ecdsa: "",
  "id_rsa.bak": `${begin("RSA ")}-----\r\nProc-Type: 4,ENCRYPTED\r\nDEK-Info: AES-128-CBC,1F\r\n\r\nMIIE\r\n`,
  "keys.asc": `${begin("PGP ")} BLOCK-----\n\nlQOY\n=aB3d\n`,
  "passwords-2026.xlsx": "",
  "passwords.txt": "",
  "prod.env.bak": "",
  "server.ppk": "PuTTY-User-Key-File-3: ssh-ed25519\n",
  "shop-admin.json": { private_key: `${begin("")}-----\nMIIE\n` },
  work: `${begin("OPENSSH ")}-----\nb3BlbnNz\n`,
};
/** Files of a site may mention keys and passwords. */
const PUBLIC = {
  "env.example": "",
  "forgot-password.txt": "",
  "id_ecdsa.pub": "",
  "jose.js": `if (!key.startsWith("${begin("")}-----")) throw 1; key = "${begin("")}-----\\n" + key`,
  "keys.html": `<pre>${begin("")}-----\n...</pre>`,
  "passwords.html": "",
  "passwords.js": "",
};
/**
 * Makes the `package.json` entry for `folderWith`. `more` is placed beside `scripts` at the top
 * level, for example for `dependencies`.
 */
const scripts = (scripts: object, more = {}) => ({ "package.json": { scripts, ...more } });

test("the site of a static folder consists of its visible files, and nothing else can be read", async () => {
  const { buildSite, buildOf, hasChanged, readSiteFile } = publisher();
  const dir = folderWith({
    ...page,
    "a/b.css": "p{}",
    ".env": "KEY=1",
    ".well-known/security.txt": "x",
    "node_modules/a/index.js": "",
    ".git/config": "",
  });
  // The link leads out of the project. Its target must not be published, but the build reports the
  // link in `links` instead of failing.
  symlinkSync("/etc/hostname", join(dir, "link.txt"));
  // `toEqual` also proves what is absent: `.env`, `.git` and `node_modules` are left out, while
  // `.well-known` is kept despite its dot. The total is 1 + 3 + 12 = 16 bytes.
  expect(await buildSite(dir)).toEqual({
    ok: true,
    files: [
      { path: ".well-known/security.txt", bytes: 1 },
      { path: "a/b.css", bytes: 3 },
      { path: "index.html", bytes: 12 },
    ],
    totalBytes: 16,
    links: ["link.txt"],
    unlinked: [],
    sending: [],
    title: "",
  });
  expect(await readSiteFile(dir, "a/b.css")).toEqual({ ok: true, base64: Buffer.from("p{}").toString("base64") });
  const refused = { ok: false, message: "Not a file of the last build." };
  // A path has to be exactly one from the list of the build. `a/../index.html` is refused although
  // it leads to a published file, and `5` stands for an argument that isn't even a text.
  for (const path of [".env", "../index.html", "a/../index.html", "link.txt", 5])
    expect(await readSiteFile(dir, path)).toEqual(refused);
  // This folder has a page but was never built, so there is no list that could allow the read.
  expect(await readSiteFile(folderWith(page), "index.html")).toEqual(refused);
  const build = buildOf(dir)!;
  expect(hasChanged(dir, build)).toBe(false);
  rmSync(join(dir, "a/b.css"));
  expect(hasChanged(dir, build)).toBe(true);
  // Lets the clock move on, so that the file written next is clearly newer than the build. The
  // change must be noticed although the path exists again.
  await new Promise((go) => setTimeout(go, 5));
  writeFileSync(join(dir, "a/b.css"), "h1{}");
  expect(hasChanged(dir, build)).toBe(true);
  rmSync(join(dir, "index.html"));
  // Without its page the folder is no site any more. The failed build also ends access to the
  // earlier one: `a/b.css` still exists, but the next read is refused.
  expect(await buildSite(dir)).toMatchObject({ ok: false });
  expect(await readSiteFile(dir, "a/b.css")).toEqual(refused);
});

test("editing a file that isn't published doesn't count as a change of the site, also if the page is in a subfolder", async () => {
  const { buildSite, buildOf, hasChanged } = publisher();
  const dir = folderWith({ "public/index.html": "", "public/offer.pdf": "" });
  await buildSite(dir);
  await new Promise((go) => setTimeout(go, 5));
  writeFileSync(join(dir, "public/offer.pdf"), "new");
  // The third argument lists files that the person keeps back, relative to the site's folder
  // `public` and not to the project. With `offer.pdf` kept back its edit doesn't count; with an
  // empty list the same edit does.
  expect([["offer.pdf"], []].map((keptBack) => hasChanged(dir, buildOf(dir)!, keptBack))).toEqual([false, true]);
});

// Each row has a name, the files, and a part of the expected message. The phone app's build would
// fail with `exit 1`, so its message shows that the kind of project decides, not the build. The
// row with too many files has 2000 texts plus the page, which is one above the limit.
test.each<[string, Record<string, unknown>, string]>([
  [
    "a phone app",
    scripts({ build: "exit 1" }, { dependencies: { expo: "1" } }),
    "A mobile app cannot be published as a website.",
  ],
  ["a server", scripts({ start: "node ." }, { dependencies: { express: "1" } }), "This project is a server,"],
  [
    "a server of its own beside its page",
    { ...page, ...scripts({ dev: "node --watch server.js" }), "server.js": "", "data/orders.json": "[]" },
    "This project is a server,",
  ],
  [
    "nothing to build",
    scripts({ dev: "webpack serve" }),
    "package.json has no build script, so there are no site files to publish.",
  ],
  [
    "a large file",
    { ...page, "film.mp4": Buffer.alloc(12 * 1024 * 1024).toString() },
    "film.mp4 is 12 MB; a published file can be at most 10 MB.",
  ],
  [
    "too many files",
    { ...page, ...Object.fromEntries(Array.from({ length: 2000 }, (_, n) => [`${n}.txt`, ""])) },
    "The site has more than 2000 files.",
  ],
  ["keys", { ...page, ...SECRETS, ...PUBLIC }, `Everybody could read ${Object.keys(SECRETS).join(", ")}:`],
  ["no page at its top", { "package.json": { scripts: { build: "node -e 0" } } }, "The build finished but made no static site"],
])("a folder with %s can't be published, with this reason", async (_name, files, message) => {
  // In the row with keys, the expected text is one unbroken list that ends with a colon. A file of
  // `PUBLIC` named between the secrets would break the match, so this also checks that harmless
  // files aren't reported.
  expect(await publisher().buildSite(folderWith(files))).toMatchObject({ ok: false, message: expect.stringContaining(message) });
});

// The last column is the complete expected list, in the order of the paths. `other.csv` stays in
// it because the link with that name leads to another host, for which `pathOf` returns an empty
// path. `../Mike's%20terms.txt#2` in `docs/terms.html` loses its fragment, is decoded, and becomes
// `Mike's terms.txt`, which therefore isn't asked about.
test.each<[string, Record<string, string>, asked: string[]]>([
  [
    "documents that only a comment or a text names",
    {
      "index.html": `<!-- was: <a href="Umsatz.pdf"> --><p>Unsere Kunden lieben "Kunden 2026.csv"</p><script src="shop.js"></script>`,
      "shop.js": `// fetch("Kunden 2026.csv")\n/* a.href = "Umsatz.pdf" */ const accept = "*/*"; console.log("notes.txt")`,
      "Kunden 2026.csv": "",
      Kunden: "",
      "Umsatz.pdf": "",
      "notes.txt": "",
    },
    ["Kunden", "Kunden 2026.csv", "Umsatz.pdf", "notes.txt"],
  ],
  [
    "no photos whose names a script makes, and nothing that others look for",
    {
      "index.html": `<script>for (let i = 1; i < 3; i++) document.body.append(Object.assign(new Image(), { src: "fotos/tasse-" + i + ".jpg" }))</script>`,
      "fotos/tasse-1.jpg": "",
      "fotos/tasse-2.JPG": "",
      "package.json": "{}",
      "robots.txt": "",
      "sitemap.xml": "",
    },
    [],
  ],
  [
    "a program and what it keeps, but about nothing that the page loads, or what it loads in turn",
    {
      "index.html": `<p>Mike's shop</p><link rel="manifest" href="manifest.json"><script type="module" src=js/shop.js></script><script>fetch("/api/orders")</script>`,
      "js/shop.js": `import { cart } from "./cart.js"; navigator.serviceWorker.register("/sw.js"); fetch(\`data/\${language}.json\`)`,
      "js/cart.js": `const MENU = "data/menu.json?v=2"; load(MENU)`,
      "data/menu.json": `{ "wines": "data/wines.json" }`,
      "server.js": `const orders = require("./data/orders.json"), { tax } = require("./tax.js")`,
      "mail.php": `<a href="invoice.pdf">`,
      ...Object.fromEntries(
        ["data/de.json", "data/orders.json", "data/wines.json", "invoice.pdf", "manifest.json", "sw.js", "tax.js"].map((path) => [
          path,
          "",
        ]),
      ),
    },
    ["data/de.json", "data/orders.json", "invoice.pdf", "mail.php", "server.js", "tax.js"],
  ],
  [
    "no documents that the site offers or loads",
    {
      "index.html": `<input accept="image/*"><a href="Preisliste 2026.pdf">Preise</a> <a href=/list.xlsx?v=2>Liste</a><script src="js/shop.js"></script>`,
      "docs/terms.html": `<a class="x" href="../Mike's%20terms.txt#2">Terms</a><a href="https://example.com/other.csv">Other</a>`,
      "js/shop.js": `const at = "//cdn"; fetch(\`data/cups.csv\`); jsx("a", { href: "/menu.pdf" })`,
      ...Object.fromEntries(
        ["Preisliste 2026.pdf", "list.xlsx", "Mike's terms.txt", "data/cups.csv", "menu.pdf", "other.csv"].map((path) => [
          path,
          "",
        ]),
      ),
    },
    ["other.csv"],
  ],
  [
    "a document that a build copies",
    {
      "package.json": JSON.stringify({ scripts: { build: "node build.js" } }),
      "build.js": `const fs = require("fs"); fs.cpSync("public", "dist", { recursive: true });
        for (const name of ["index.html", "index.txt", "_next/chunk-7.js", "menu.json"]) fs.mkdirSync("dist/_next", { recursive: true }), fs.writeFileSync("dist/" + name, "")`,
      "public/Kunden 2026.csv": "",
    },
    ["Kunden 2026.csv"],
  ],
])("the person is asked about %s", async (_name, files, unlinked) => {
  // `toMatchObject` still compares the length of arrays, so an empty list means that the person is
  // asked about nothing.
  expect(await publisher().buildSite(folderWith(files))).toMatchObject({ ok: true, unlinked });
});

test("pages that send data to the site itself are reported, and the site's title is returned", async () => {
  // The button's `type="submit"` must not be mistaken for a script that handles the form:
  // `TAKES_FORMS` looks for the word in quotation marks right after a parenthesis, as in
  // `addEventListener("submit"`.
  const form = (attributes: string, fields = "") =>
    `<form class="order" ${attributes}>${fields}<button type="submit">Send</button></form>`;
  // Each file loses input in a different way. In `part.js`, `${API}/orders` becomes `/api/orders`
  // through the variable's value, so it counts as the site's own URL. `thanks.html` has no
  // `method`, but a textarea and a target on the site.
  const lost = {
    "index.html": `<title>Crumb &amp; Co\n bread</title>${form(`method="POST"`)}`,
    "api.js": `const a = await fetch("/api/orders", { headers: { "content-type": "application/json" }, method: "POST" })`,
    "named.js": `const API = "/api", ORDERS = "/orders"; fetch(ORDERS, { method: "POST" })`,
    "part.js": `const API = "/api"; fetch(\`\${API}/orders\`, { method: "POST" })`,
    "thanks.html": form(`action="thanks.html"`, "<textarea name=order></textarea>"),
    "who.html": form("action=/thanks", `<input class="wide" name="your-name">`),
  };
  const silent = form("", `<input type="email">`);
  // Near misses. In `service.js`, `API` has no value, so the URL still starts with `$` and counts
  // as computed. `e` is shorter than three characters and is not looked up either. The `method` of
  // the second `fetch` must not be attributed to the one for `menu.json`.
  const fine = {
    "mail.html": form(`method=post action="mailto:mia@example.com"`, "<textarea></textarea>"),
    "search.html": form(`action="/search"`, `<input type="search" name="q">`),
    "service.js": `const MAIL = "https://forms.example/2"; fetch("menu.json", {}); fetch("https://forms.example/1", { method: "POST" });
      fetch(MAIL, { method: "POST" }); let e = "b"; fetch(e, { method: "POST" }); fetch(\`\${API}/orders\`, { method: "POST" })`,
  };
  // `page` comes first, so an `index.html` in `files` replaces it. A failed build gives `false`,
  // which matches none of the expected objects.
  const sendingOf = async (files: Record<string, string>) => {
    const built = await publisher().buildSite(folderWith({ ...page, ...files }));
    return built.ok && { sending: built.sending, title: built.title };
  };
  expect(await sendingOf({ ...lost, ...fine })).toEqual({ sending: Object.keys(lost).sort(), title: "Crumb & Co bread" });
  // If a script handles the form, the script decides where the data goes.
  expect(await sendingOf({ "a.html": silent })).toMatchObject({ sending: ["a.html"] });
  // The listener is in another file than the form. One script that handles `submit` is enough for
  // all forms without a target URL, as `findSending` checks all texts together.
  expect(await sendingOf({ "a.html": silent, "a.js": `form.addEventListener("submit", write)` })).toMatchObject({ sending: [] });
});

test("a page whose package.json is only for a dev server is published without a build", async () => {
  const dir = folderWith({ ...page, ...scripts({ dev: "live-server" }) });
  // There is no build script, but a page at the top, so the folder itself is the site.
  // `package.json` is then an ordinary file of it.
  expect(await publisher().buildSite(dir)).toMatchObject({ ok: true, files: [{ path: "index.html" }, { path: "package.json" }] });
});

test("the site is found in the folder that this build wrote to", () => {
  const dir = folderWith({ "dist/shop/browser/index.html": "old", "docs/": "", "out/": "" });
  // Lies slightly in the future, and the loop below waits until 20 ms after it. The files made
  // above are thus older than the start of the build, and those written later are newer, even if
  // the clock is coarse.
  const begun = Date.now() + 20;
  while (Date.now() < begun + 20);
  const old = join(dir, "dist/shop/browser");
  // The rows build on each other in the same folder, so their order matters. A new `main.js` is
  // enough to make `dist/shop/browser` current although its page is old; afterwards the new page
  // in `out` wins over it.
  for (const [written, found] of [
    ["server.js", { reason: expect.stringContaining("the one in dist/shop/browser is from an earlier build"), old }],
    ["docs/index.html", { reason: expect.stringContaining("The build put its page into docs.") }],
    ["dist/shop/browser/main.js", { root: old }],
    ["out/index.html", { root: join(dir, "out") }],
  ] as const) {
    writeFileSync(join(dir, written), "new");
    // Some tools give a copy the mtime of its source file.
    utimesSync(join(dir, written), 1, 1);
    // With its mtime set back to 1970, the file written last looks older than all others, so the
    // mtime alone can't lead to the expected result.
    expect(findBuiltSite(dir, begun)).toEqual(found);
  }
});

/**
 * Expected for both builds of the last row: a page from before must be refused with this reason
 * instead of being published as if it were new.
 */
const OLD = "This build made no static site: the one in dist is from an earlier build.";
// `build` is the end of a build script in which `fs`, `text` and `write` are defined. `first` and
// `again` are the published page, or the message of a refusal, before and after `text.txt` changes
// from "one" to "two". Where both are equal, the page doesn't depend on that text or the build is
// refused.
test.each<[string, Record<string, string>, build: string, first: string, again: string]>([
  ["builds its page from src", { "src/index.html": "source" }, `write("dist/index.html", text)`, "one", "two"],
  ["builds its page from the one at its top", page, `write("dist/index.html", text)`, "one", "two"],
  [
    "needs its packages to build",
    {
      ...page,
      "package.json": JSON.stringify({ scripts: { build: "node build.js" }, dependencies: { tea: "file:tea" } }),
      "tea/package.json": JSON.stringify({ name: "tea", version: "1.0.0" }),
      "tea/index.js": `module.exports = "green "`,
    },
    `write("dist/index.html", require("tea") + text)`,
    "green one",
    "green two",
  ],
  ["builds what its page loads", { "src/index.html": "by hand" }, `write("src/main.css", text)`, "by hand", "by hand"],
  [
    "leaves what didn't change",
    { "public/index.html": "source" },
    `if (!fs.existsSync("dist/index.html")) write("dist/index.html", "same")`,
    "same",
    "same",
  ],
  [
    "links the usual folder to a hidden one",
    {},
    `write(".output/public/index.html", text); fs.rmSync("dist", { force: true }); fs.symlinkSync(".output/public", "dist")`,
    "one",
    "two",
  ],
  ["builds into a hidden folder", { "dist/index.html": "old" }, `write(".vitepress/dist/index.html", text)`, "one", "two"],
  ["builds to somewhere else", { "dist/index.html": "old" }, `write(process.env.ELSEWHERE + "/index.html", text)`, OLD, OLD],
])("a project that %s is published as it is now, each time", async (_name, files, build, first, again) => {
  const { buildSite, readSiteFile } = publisher();
  // `files` comes after the default `package.json`, so the row with packages can replace it by one
  // that has dependencies.
  const dir = folderWith({
    ...scripts({ build: "node build.js" }),
    ...files,
    "text.txt": "one",
    "build.js": `const fs = require("fs"), text = fs.readFileSync("text.txt", "utf8");
      const write = (file, text) => (fs.mkdirSync(require("path").dirname(file), { recursive: true }), fs.writeFileSync(file, text));
      ${build}`,
  });
  vi.stubEnv("ELSEWHERE", folderWith({}));
  // Returns either the page's text or the reason of the refusal, so that one string per build is
  // enough in the table.
  async function publish() {
    const built = await buildSite(dir);
    if (!built.ok) return built.message;
    const file = await readSiteFile(dir, "index.html");
    return file.ok && Buffer.from(file.base64, "base64").toString();
  }
  expect(await publish()).toBe(first);
  writeFileSync(join(dir, "text.txt"), "two");
  expect(await publish()).toBe(again);
  // No file of the person is missing, and no temporary folder is left.
  for (const [name, text] of Object.entries(files)) expect(readFileSync(join(dir, name), "utf8")).toBe(text);
  expect(readdirSync(dir).filter((name) => name.startsWith("dist-"))).toEqual([]);
});

// The server writes the file `serving` at its start and answers with 500 once it is gone. The
// build deletes it, so a later 200 proves that the server was really started again, not just left
// running.
test("the project's preview is stopped during a build and restarted afterwards, whether the build succeeded or not", async () => {
  const { buildSite, readSiteFile, runnerFor } = publisher();
  const dir = folderWith({
    ...scripts({ dev: "node serve.js", build: "node build.js" }),
    // The server needs a file of its own, and the build deletes it.
    "serve.js": `const fs = require("fs"); fs.writeFileSync("serving", ""); const isWhole = () => fs.existsSync("serving");
      require("http").createServer((_, answer) => answer.writeHead(isWhole() ? 200 : 500, { "content-type": "text/html" }).end("<p>Tea</p>")).listen(process.env.PORT, "127.0.0.1")`,
    "build.js": `const fs = require("fs"); fs.rmSync("serving"); fs.mkdirSync("dist", { recursive: true });
      fs.writeFileSync("dist/index.html", [process.env.NODE_ENV, process.env.CI].join());
      if (fs.existsSync("broken")) throw new TypeError("tea is not a function");`,
  });
  // Takes `CI` out of the environment, which a test server may set. The build joins `NODE_ENV` and
  // `CI`, so the expected `production,` with nothing after the comma shows that the build runs for
  // production and without `CI`.
  vi.stubEnv("CI", undefined);
  const runner = runnerFor(dir);
  const { url } = await runner.start();
  // Waits for the status first, then requests the page, because the status alone wouldn't reveal a
  // server that lost its file. The URL from the first start is used again, so a restart has to
  // keep the port.
  const works = async () => {
    await vi.waitFor(() => expect(runner.state.status).toBe("running"), 20_000);
    expect((await fetch(url!)).status).toBe(200);
  };
  await works();
  expect(await buildSite(dir)).toMatchObject({ ok: true, files: [{ path: "index.html" }] });
  expect(await readSiteFile(dir, "index.html")).toEqual({ ok: true, base64: Buffer.from("production,").toString("base64") });
  await works();

  writeFileSync(join(dir, "broken"), "");
  expect(await buildSite(dir)).toEqual({ ok: false, message: "The build failed.", detail: "TypeError: tea is not a function" });
  // The script writes `dist/index.html` before it throws. A page from a failed build is
  // nevertheless not readable.
  expect(await readSiteFile(dir, "index.html")).toMatchObject({ ok: false });
  await works();
  await runner.stop();
  // `rmSync` without `force` throws if the file is missing, and the server that would create it is
  // stopped. The build still fails because of `broken`, which doesn't matter here: a preview that
  // wasn't running before must stay stopped.
  writeFileSync(join(dir, "serving"), "");
  await buildSite(dir);
  expect(runner.state.status).toBe("stopped");
});
