/*
 * Runs the staging shell scripts for real in temporary folders and asks the web servers they start
 * for pages over the loopback address. A test lays out a live site and a `root` folder whose
 * `site` is the copy, hands them to account 33 when it runs as root, and calls scripts through its
 * own `run` or `copy` helper, which puts `SHARED` in front. What it then checks is the scripts'
 * output, the HTTP answers and the files left on disk. Where a server is started, `STOP` has to
 * run before the folders are deleted. Some checks need several accounts and are left out without
 * root.
 */
import { execFileSync, spawn } from "node:child_process";
import { once } from "node:events";
import {
  appendFileSync,
  chmodSync,
  chownSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from "node:fs";
import { createServer } from "node:net";
import { tmpdir } from "node:os";
import { basename, dirname, join } from "node:path";
import { setTimeout as pause } from "node:timers/promises";
import { expect, onTestFinished, test, vi } from "vitest";
import CHANGES from "./scripts/changes.sh?raw";
import COMPARE from "./scripts/compare.sh?raw";
import COPY from "./scripts/copy.sh?raw";
import ROUTER from "./scripts/router.php?raw";
import SERVE from "./scripts/serve.sh?raw";
import SHARED from "./scripts/shared.sh?raw";
import STATIC_NODE from "./scripts/static-server.js?raw";
import STATIC_PYTHON from "./scripts/static-server.py?raw";
import STOP from "./scripts/stop.sh?raw";

/** Changes the owner of a site from root to another account. */
const own = (folder: string) => process.getuid?.() === 0 && execFileSync("chown", ["-R", "33:33", folder]);

/** Returns a free port. */
const freePort = () =>
  new Promise<number>((resolve) => {
    // Port 0 has the system pick an unused port. The promise resolves only once this server is
    // closed, so that the caller's server can bind the number.
    const server = createServer().listen(0, "127.0.0.1", () => {
      const { port } = server.address() as { port: number };
      server.close(() => resolve(port));
    });
  });

/**
 * Both the setup and the expected result: modes are applied to the files, and the statuses
 * received are put into rows of the same shape, so one comparison covers the whole table and a
 * failure shows which path differs.
 */
const files: [path: string, mode: number, status: number][] = [
  ["index.html", 0o644, 200],
  ["with space/a.css", 0o644, 200],
  ["notes.txt", 0o644, 200],
  // The web server can read these through its group. Only page resources are served.
  ["group.css", 0o640, 200],
  ["group.txt", 0o640, 404],
  ["private.html", 0o600, 404],
  ["shut/a.html", 0o644, 404],
  ["settings.py", 0o644, 404],
  ["db.sqlite", 0o644, 404],
  ["dump.SQL.gz", 0o644, 404],
  ["wp-config.php.bak", 0o644, 404],
  [".env", 0o644, 404],
  [".git/config", 0o644, 404],
];

test.each(["php", "python3", "node"])(
  "%s serves only files that other accounts may read, and no private file types",
  async (program) => {
    const root = mkdtempSync(join(tmpdir(), "velmo-served-"));
    for (const [path, mode] of files) {
      const file = join(root, "site", path);
      mkdirSync(dirname(file), { recursive: true });
      writeFileSync(file, "text");
      chmodSync(file, mode);
    }
    // The file `shut/a.html` is itself 0o644, but other accounts can't enter its folder any more.
    // That is why the table expects 404 for it.
    chmodSync(join(root, "site/shut"), 0o700);
    own(join(root, "site"));
    chmodSync(root, 0o755);
    // With `bash -c`, the first argument after the script becomes `$0`, so the site is `$1`,
    // `root` is `$2` and the rest follow. Here the live site and the copy are the same folder. A
    // script that exits with an error makes `execFileSync` throw, which fails the test.
    const run = (script: string, ...args: string[]) =>
      execFileSync("bash", ["-c", `${SHARED}\n${script}`, "velmo-staging", join(root, "site"), root, ...args], {
        encoding: "utf8",
      });
    // Registered before the server starts, so a failed expectation doesn't leave it running.
    onTestFinished(() => {
      run(STOP);
      rmSync(root, { recursive: true });
    });
    const port = await freePort();
    // The account's own settings for PHP's web server.
    vi.stubEnv("PHP_CLI_SERVER_WORKERS", "4");
    onTestFinished(() => void vi.unstubAllEnvs());
    // A shell function of this name takes precedence over the builtin, so a lookup such as
    // `command -v node` succeeds only for the program under test, even where all three are
    // installed.
    const only = `command() { [ "$2" = ${program} ]; }`;
    expect(run(`${only}\n${SERVE}`, String(port), ROUTER, STATIC_PYTHON, STATIC_NODE, "guarded")).toBe(`port ${port}\0`);
    // Another start while the server is up must report the port already in use, not the new one it
    // was offered.
    expect(run(SERVE, String(port + 1), ROUTER, STATIC_PYTHON, STATIC_NODE, "guarded")).toBe(`port ${port}\0`);
    const statusOf = async (path: string, at = port) => (await fetch(`http://127.0.0.1:${at}/${path}`)).status;
    // PHP checks each connection, also if several arrive at the same time.
    for (let round = 0; round < (program === "php" ? 20 : 1); round++) {
      // `encodeURI` turns `with space/a.css` into `with%20space/a.css` but leaves the slash. The
      // requests go out together, which is what puts PHP's several workers to the test.
      const found = await Promise.all(files.map(async ([path, mode]) => [path, mode, await statusOf(encodeURI(path))]));
      expect(found).toEqual(files);
    }
    // Other spellings of the URL and folder listings reveal nothing either.
    for (const path of ["db%2Esqlite", "shut/", "with%20space/", "db.sqlite?x"])
      expect([path, await statusOf(path)]).toEqual([path, 404]);

    // `index.htm` also works as an index page.
    writeFileSync(join(root, "site/with space/index.htm"), "fürst");
    // The same URL gave 404 in the loop above, when the folder held only `a.css`, so this has to
    // come after it.
    const first = await fetch(`http://127.0.0.1:${port}/with%20space/`);
    expect([first.status, first.headers.get("content-type"), await first.text()]).toEqual([
      200,
      expect.stringContaining("text/html"),
      "fürst",
    ]);

    // Old pages declare their own charset.
    writeFileSync(join(root, "site/old.html"), '<meta charset="iso-8859-1">S\xf6hne', "latin1");
    // A charset in the header would take precedence over the page's own meta tag and garble the ö,
    // so the type must be exactly `text/html`. The body is compared as bytes because `text()`
    // would decode it as UTF-8.
    const old = await fetch(`http://127.0.0.1:${port}/old.html`);
    expect(old.headers.get("content-type")).toBe("text/html");
    expect(Buffer.from(await old.arrayBuffer()).toString("latin1")).toContain("S\xf6hne");

    // If other accounts can't enter the live site's folder, only page resources are served.
    chmodSync(root, 0o750);
    // Unlike the repeated start above, this one must take the new port, since the folder's mode
    // has changed in between.
    const next = await freePort();
    expect(run(`${only}\n${SERVE}`, String(next), ROUTER, STATIC_PYTHON, STATIC_NODE, "guarded")).toBe(`port ${next}\0`);
    const paths = ["index.html", "with%20space/a.css", "group.css", "notes.txt"];
    expect(await Promise.all(paths.map((path) => statusOf(path, next)))).toEqual([200, 200, 200, 404]);

    // A PHP page that is added later is run, or its source stays hidden.
    writeFileSync(join(root, "site/later.php"), "<?php");
    expect(await statusOf("later.php", next)).toBe(program === "php" ? 200 : 404);
    // The site now holds a PHP page, so a new start with only Python or Node is refused, while PHP
    // goes on with the server it has.
    const again = run(`${only}\n${SERVE}`, String(await freePort()), ROUTER, STATIC_PYTHON, STATIC_NODE, "guarded");
    expect(again).toBe(program === "php" ? `port ${next}\0` : "no-php\0");
  },
);

test("pages of the copy run without root privileges, and can write only to the copy", async () => {
  const base = mkdtempSync(join(tmpdir(), "velmo-served-"));
  const [sites, home] = [join(base, "sites"), join(base, "home")];
  const [live, other, shared] = [join(sites, "shop"), join(sites, "blog"), join(base, "shared")];
  const root = join(home, ".velmo/staging/shop");
  // Another process of the same account, with write access everywhere.
  const worker = spawn("sleep", ["60"], process.getuid?.() === 0 ? { uid: 33, gid: 33 } : {});
  onTestFinished(() => void worker.kill());
  // Each step tries one boundary: the account, the copy itself, a folder reached through the link
  // `data`, a neighbouring site, and moving the live sites away.
  const steps = ["id -u", "touch seen", "touch data/visits", `touch ${other}/made`, `mv ${sites} ${base}/gone`];
  // `/proc/<pid>/root` leads to the file system as that other process sees it, which would get
  // round a read-only view that holds for the page alone.
  steps.push(`cat ${home}/secret`, `touch /proc/${worker.pid}/root${other}/made`);
  for (const folder of [live, other, shared, join(root, "site")]) mkdirSync(folder, { recursive: true });
  for (const folder of [live, join(root, "site")]) {
    writeFileSync(join(folder, "index.php"), `<?php session_start(); echo shell_exec("(${steps.join("; ")}) 2>&1");`);
    symlinkSync(shared, join(folder, "data"));
  }
  own(base);
  chmodSync(base, 0o755);
  writeFileSync(join(home, "secret"), "secret", { mode: 0o600 });
  // This has to follow `own(base)`, which gave the home folder to account 33. With root as owner
  // and mode 0o700, that account can't enter it.
  if (process.getuid?.() === 0) chownSync(home, 0, 0);
  chmodSync(home, 0o700);
  const run = (script: string, ...args: string[]) =>
    execFileSync("bash", ["-c", `${SHARED}\n${script}`, "velmo-staging", live, root, ...args], { encoding: "utf8" });
  onTestFinished(() => {
    run(STOP);
    rmSync(base, { recursive: true });
  });
  const port = await freePort();
  expect(run(SERVE, String(port), ROUTER, STATIC_PYTHON, STATIC_NODE, "guarded")).toBe(`port ${port}\0`);
  expect(run(SERVE, String(port + 1), ROUTER, STATIC_PYTHON, STATIC_NODE, "guarded")).toBe(`port ${port}\0`);
  const said = await (await fetch(`http://127.0.0.1:${port}/`)).text();
  // The first line is the account's number and must not be 0. `touch seen` succeeds and prints
  // nothing, so the two `touch` errors belong to `data/visits` and the neighbouring site.
  expect(said).toMatch(/^[1-9]\d*\n(touch: .*Read-only file system\n){2}mv: .*Read-only file system\n/);
  if (process.getuid?.() === 0) {
    expect(said).toContain("No such file");
    // Other accounts of the server can't open the copy, nor can the account of its pages.
    const ask = `fetch("http://127.0.0.1:${port}/").then(({ status }) => console.log(status))`;
    // The request comes from a child process because the account that opens the connection is what
    // counts. It starts in `/`, a folder that any of these accounts can enter.
    const statusFor = (uid: number) => execFileSync(process.execPath, ["-e", ask], { uid, cwd: "/", encoding: "utf8" });
    expect([33, 1234, 65_534].map(statusFor)).toEqual(["403\n", "403\n", "403\n"]);
  }
  const left = [sites, other, shared, join(root, "site")].map((folder) => readdirSync(folder));
  // Of all the steps only `touch seen` left a file: both sites are still in place, and the
  // neighbour and the shared folder are empty.
  expect(left).toEqual([["blog", "shop"], [], [], ["data", "index.php", "seen"]]);
});

test.runIf(process.getuid?.() === 0)(
  "pages reach databases, but no sockets of other programs and no other temporary files",
  async () => {
    // Temporary folders that contain the site itself can't be replaced.
    const base = mkdtempSync("/srv/velmo-served-");
    const [live, root] = [join(base, "shop"), join(base, "staging")];
    for (const folder of [live, join(root, "site")]) mkdirSync(folder, { recursive: true });
    const other = mkdtempSync("/tmp/velmo-other-");
    const database = `/tmp/mysql-${process.pid}.sock`;
    const server = createServer((socket) => socket.end("rows")).listen(database);
    // The socket's file exists only once the server listens, and the `chmodSync` below needs it.
    // Connecting takes write permission, which the page's account gets from 0o777.
    await once(server, "listening");
    chmodSync(database, 0o777);
    // Some servers have the same socket in two temporary folders.
    const link = database.replace("/tmp", "/var/tmp");
    symlinkSync(database, link);
    // Left by a page of an earlier run: root must not write through this link.
    mkdirSync(join(root, "temp"));
    symlinkSync(join(other, "made"), join(root, "temp", basename(database)));
    // The page reports whether it sees another program's temporary folder, which entries it finds
    // under `/run/user`, and the line it reads from the database socket.
    const page = `<?php touch("/tmp/made"); echo json_encode([file_exists("${other}"), glob("/run/user/*"), fgets(fsockopen("unix://${database}"))]);`;
    writeFileSync(join(root, "site/index.php"), page);
    own(base);
    chmodSync(base, 0o755);
    const run = (script: string, ...args: string[]) =>
      execFileSync("bash", ["-c", `${SHARED}\n${script}`, "velmo-staging", live, root, ...args], { encoding: "utf8" });
    onTestFinished(() => {
      run(STOP);
      server.close();
      for (const path of [base, other, link]) rmSync(path, { recursive: true });
    });
    const port = String(await freePort());
    // Without the person's permission, no page runs.
    expect(run(SERVE, port, ROUTER, STATIC_PYTHON, STATIC_NODE)).toBe("ask\0guarded\0www-data\0");
    expect(run(SERVE, port, ROUTER, STATIC_PYTHON, STATIC_NODE, "guarded")).toBe(`port ${port}\0`);
    expect(await (await fetch(`http://127.0.0.1:${port}/`)).json()).toEqual([false, [], "rows"]);
    // The page's `touch` must not show up in the real `/tmp`, and the empty folder proves that
    // nothing was written through the prepared link.
    expect([existsSync("/tmp/made"), readdirSync(other)]).toEqual([false, []]);
  },
);

test("the copy of an HTTPS site links and redirects to itself over HTTP", async () => {
  const base = mkdtempSync(join(tmpdir(), "velmo-served-"));
  const [live, root] = [join(base, "club"), join(base, "staging")];
  for (const folder of [live, join(root, "site")]) mkdirSync(folder, { recursive: true });
  const self = `$self = ($_SERVER["HTTPS"] === "on" ? "https" : "http") . "://$_SERVER[HTTP_HOST]/a.css";`;
  // The page names its own address plainly and as JSON, next to a foreign one, and announces the
  // length itself. If both own addresses go from `https` to `http`, the body is two bytes shorter
  // than announced, so the header has to follow.
  const page = `<?php ${self} $text = "$self " . json_encode($self) . " https://other.example/"; header("Content-Length: " . strlen($text)); echo $text;`;
  writeFileSync(join(root, "site/index.php"), page);
  writeFileSync(join(root, "site/moved.php"), `<?php ${self} header("Location: $self", true, 301);`);
  own(base);
  chmodSync(base, 0o755);
  const run = (script: string, ...args: string[]) =>
    execFileSync("bash", ["-c", `${SHARED}\n${script}`, "velmo-staging", live, root, ...args], { encoding: "utf8" });
  onTestFinished(() => {
    run(STOP);
    rmSync(base, { recursive: true });
  });
  const port = await freePort();
  run(SERVE, String(port), ROUTER, STATIC_PYTHON, STATIC_NODE, "guarded", "yes");
  const site = `http://127.0.0.1:${port}`;
  const text = await (await fetch(site)).text();
  // PHP's `json_encode` writes `/` as `\/` and `JSON.stringify` doesn't, hence the replacement.
  // The foreign address must keep its `https`.
  expect(text).toBe(`${site}/a.css ${JSON.stringify(`${site}/a.css`).replaceAll("/", "\\/")} https://other.example/`);
  // Without `manual`, `fetch` would follow the redirect and hide both the 301 and its target.
  const moved = await fetch(`${site}/moved.php`, { redirect: "manual" });
  expect([moved.status, moved.headers.get("location")]).toEqual([301, `${site}/a.css`]);
});

test("only changes during a page run are attributed to pages", async () => {
  const base = mkdtempSync(join(tmpdir(), "velmo-served-"));
  const [live, root] = [join(base, "shop"), join(base, "home/.velmo/staging/shop")];
  const write = (place: string, files: Record<string, string>) => {
    for (const [name, text] of Object.entries(files)) {
      mkdirSync(dirname(join(place, name)), { recursive: true });
      writeFileSync(join(place, name), text);
    }
  };
  const order = (name: string) => `file_put_contents("${name}", "roses\\n", FILE_APPEND);`;
  // The pages write at different moments: `index.php` at once and again 300 ms later while
  // shutting down, `order.php` from a background process after a second, and `slow.php` at once
  // before it sleeps for 20 seconds.
  write(live, {
    "index.php": `<?php ${order("orders.csv")} register_shutdown_function(function () { usleep(300000); ${order("mails.csv")} });`,
    "order.php": `<?php exec("(sleep 1; echo roses > bills.html) > /dev/null 2>&1 &");`,
    "slow.php": `<?php ${order("slow.csv")} sleep(20);`,
    "hours.html": "9 to 18",
    "old.html": "old",
    "orders.csv": "",
    "build/manifest.json": "app.1.js",
  });
  own(base);
  chmodSync(base, 0o755);
  const run = (script: string, ...args: string[]) =>
    execFileSync("bash", ["-c", `${SHARED}\n${script}`, "velmo-staging", live, root, ...args], { encoding: "utf8" });
  onTestFinished(() => {
    run(STOP);
    rmSync(base, { recursive: true });
  });
  const listed = () => {
    const records = run(COMPARE + CHANGES, "0").split("\0");
    // Records are separated by NUL and name their file after ` ./`. One that starts with `new` and
    // ends in ` ./build/app.2.js` gives `build/app.2.js`; other kinds become an empty list, which
    // `flatMap` drops.
    const named = (kind: RegExp) => records.flatMap((record) => (kind.test(record) ? record.split(" ./")[1]! : [])).sort();
    return { tried: named(/^written/), changed: named(/^(?:changed|new|deleted)/) };
  };
  run(COPY);
  const port = await freePort();
  expect(run(SERVE, String(port), ROUTER, STATIC_PYTHON, STATIC_NODE, "guarded")).toBe(`port ${port}\0`);
  // Edits by a person, before any page was opened.
  write(join(root, "site"), { "hours.html": "10 to 18" });
  expect(listed()).toEqual({ tried: [], changed: ["hours.html"] });

  // A recorded page run with a time in the future, from a wrong server clock.
  appendFileSync(join(root, "runs"), "9000000000.0 +\n9000000001.0 -\n");
  await (await fetch(`http://127.0.0.1:${port}/`)).text();
  // Longer than the 300 ms that `index.php` still works while shutting down. Otherwise the build's
  // files could be written during its run and be attributed to it.
  await pause(500);
  // Output of a background build.
  write(join(root, "site"), { "build/manifest.json": "app.2.js", "build/app.2.js": "app" });
  // Deletions can't be attributed.
  rmSync(join(root, "site/old.html"));
  const changed = ["build/app.2.js", "build/manifest.json", "hours.html", "mails.csv", "old.html", "orders.csv"];
  // `hours.html` and the build's files were changed outside a page run and are missing from
  // `tried`. `old.html` is in it although no page deleted it, because a deletion counts as
  // possibly a page's.
  expect(listed()).toEqual({ tried: ["mails.csv", "old.html", "orders.csv"], changed });
  // The page has ended, but its background process is still running.
  await fetch(`http://127.0.0.1:${port}/order.php`);
  await vi.waitFor(() => expect(readdirSync(join(root, "site"))).toContain("bills.html"), 15_000);
  expect(listed().tried).toContain("bills.html");
  // A page that is still running.
  const slow = fetch(`http://127.0.0.1:${port}/slow.php`).catch(() => {});
  // The limit of 15 seconds is below the page's sleep of 20, so the file must be listed before the
  // page ends by itself.
  await vi.waitFor(() => expect(listed().tried).toContain("slow.csv"), 15_000);
  run(STOP);
  await slow;
  // Earlier versions didn't record page runs.
  rmSync(join(root, "runs"));
  // With no record of runs, every change counts as possibly a page's, even the edited
  // `hours.html`.
  expect(listed().tried).toEqual(["bills.html", ...changed, "slow.csv"]);
  // Without PHP pages, nothing can have been written by a page.
  for (const name of ["runs", "site/index.php", "site/order.php", "site/slow.php"]) rmSync(join(root, name));
  expect(listed().tried).toEqual([]);
});

test("a deleted copy is recreated at the next step, even if the live site hasn't changed", () => {
  const base = mkdtempSync(join(tmpdir(), "velmo-served-"));
  onTestFinished(() => rmSync(base, { recursive: true }));
  const [live, root] = [join(base, "shop"), join(base, "home/.velmo/staging/shop")];
  mkdirSync(live);
  writeFileSync(join(live, "hours.html"), "9 to 18");
  const copy = () => execFileSync("bash", ["-c", `${SHARED}\n${COMPARE}\n${COPY}`, "velmo-staging", live, root, "in use"]);
  // The second call finds a copy that is already up to date, which is the state the deletion below
  // has to be noticed from.
  for (const _ of [1, 2]) copy();
  rmSync(join(root, "site"), { recursive: true });
  copy();
  expect(readdirSync(join(root, "site"))).toEqual(["hours.html"]);
});
