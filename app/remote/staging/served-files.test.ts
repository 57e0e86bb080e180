/*
 * Runs the serving shell scripts in real bash processes against temporary folders and checks over
 * HTTP what comes out. Each test builds its folders, owners and modes first, then starts a server
 * on a port that was just free and sends requests to it. The first test repeats this for three
 * server programs, and the second lets a PHP page report what it can reach. Both register their
 * cleanup before the first start, so a failed assertion still stops the server.
 */
import { execFileSync } from "node:child_process";
import { chmodSync, mkdirSync, mkdtempSync, readdirSync, rmSync, writeFileSync } from "node:fs";
import { createServer } from "node:net";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import ROUTER from "./scripts/router.php?raw";
import SERVE from "./scripts/serve.sh?raw";
import SHARED from "./scripts/shared.sh?raw";
import STATIC_NODE from "./scripts/static-server.js?raw";
import STATIC_PYTHON from "./scripts/static-server.py?raw";
import STOP from "./scripts/stop.sh?raw";

/** Gives a site to somebody else than root. */
const own = (folder: string) => process.getuid?.() === 0 && execFileSync("chown", ["-R", "33:33", folder]);

/** A port that nobody uses. */
const freePort = () =>
  new Promise<number>((resolve) => {
    // Port 0 lets the system choose. The number is handed out after this server has closed,
    // because the script couldn't bind it earlier.
    const server = createServer().listen(0, "127.0.0.1", () => {
      const { port } = server.address() as { port: number };
      server.close(() => resolve(port));
    });
  });

/**
 * The rows are also the expected result. group.css and group.txt share mode 0640, so the file type
 * alone decides between 200 and 404.
 */
const files: [path: string, mode: number, status: number][] = [
  ["index.html", 0o644, 200],
  ["with space/a.css", 0o644, 200],
  ["notes.txt", 0o644, 200],
  // The web server may read it through its group, and shows it to everybody.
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
  "%s hands out what others may read, and nothing that no web server shows",
  async (program) => {
    const root = mkdtempSync(join(tmpdir(), "velmo-served-"));
    for (const [path, mode] of files) {
      const file = join(root, "site", path);
      mkdirSync(dirname(file), { recursive: true });
      writeFileSync(file, "text");
      // Unlike a mode given at creation, chmod isn't reduced by the umask.
      chmodSync(file, mode);
    }
    // The page inside has mode 0644, so its 404 comes from the closed folder alone.
    chmodSync(join(root, "site/shut"), 0o700);
    own(join(root, "site"));
    // mkdtemp creates the folder with mode 0700, which would keep others out of the whole site.
    chmodSync(root, 0o755);
    // Bash takes the word after the script as $0, so the site is $1, its parent $2, and further
    // arguments start at $3.
    const run = (script: string, ...args: string[]) =>
      execFileSync("bash", ["-c", `${SHARED}\n${script}`, "velmo-staging", join(root, "site"), root, ...args], {
        encoding: "utf8",
      });
    onTestFinished(() => {
      run(STOP);
      rmSync(root, { recursive: true });
    });
    const port = await freePort();
    // This function shadows the shell's builtin: with node, `command -v php` fails and `command -v
    // node` succeeds.
    const only = `command() { [ "$2" = ${program} ]; }`;
    expect(run(`${only}\n${SERVE}`, String(port), ROUTER, STATIC_PYTHON, STATIC_NODE)).toBe(`port ${port}\0`);
    // Asking for port + 1 returns the first port: the running server is reused.
    expect(run(SERVE, String(port + 1), ROUTER, STATIC_PYTHON, STATIC_NODE)).toBe(`port ${port}\0`);
    const statusOf = async (path: string, at = port) => (await fetch(`http://127.0.0.1:${at}/${path}`)).status;
    const found = await Promise.all(files.map(async ([path, mode]) => [path, mode, await statusOf(encodeURI(path))]));
    expect(found).toEqual(files);
    // Neither another way to write it nor the list of a folder says more.
    for (const path of ["db%2Esqlite", "shut/", "with%20space/", "db.sqlite?x"])
      expect([path, await statusOf(path)]).toEqual([path, 404]);

    // Where others may not even enter the live site, they get no more than its pages.
    chmodSync(root, 0o750);
    const next = await freePort();
    expect(run(`${only}\n${SERVE}`, String(next), ROUTER, STATIC_PYTHON, STATIC_NODE)).toBe(`port ${next}\0`);
    // notes.txt gave 200 before the folder was closed to others, and now gives 404.
    const paths = ["index.html", "with%20space/a.css", "group.css", "notes.txt"];
    expect(await Promise.all(paths.map((path) => statusOf(path, next)))).toEqual([200, 200, 200, 404]);

    // A page that comes later runs, or shows nothing of its source.
    writeFileSync(join(root, "site/later.php"), "<?php");
    expect(await statusOf("later.php", next)).toBe(program === "php" ? 200 : 404);
    const again = run(`${only}\n${SERVE}`, String(await freePort()), ROUTER, STATIC_PYTHON, STATIC_NODE);
    // PHP keeps its server on the earlier port. The static programs can't run the new page, so the
    // script reports that instead of a port.
    expect(again).toBe(program === "php" ? `port ${next}\0` : "no-php\0");
  },
);

test("a page of the copy runs without root's rights, works in the copy and can't change the live site", async () => {
  const base = mkdtempSync(join(tmpdir(), "velmo-served-"));
  chmodSync(base, 0o755);
  const [live, home] = [join(base, "live"), join(base, "home")];
  const root = join(home, ".velmo/staging/shop");
  // `seen` is written before the chdir, so it belongs in the served folder, while `touch made`
  // runs in the live one.
  const page = `<?php file_put_contents("seen", "x"); chdir("${live}"); echo shell_exec("id -u; touch made 2>&1; cat ${home}/secret 2>&1");`;
  for (const folder of [live, join(root, "site")]) {
    mkdirSync(folder, { recursive: true });
    writeFileSync(join(folder, "index.php"), page);
    own(folder);
  }
  writeFileSync(join(home, "secret"), "secret", { mode: 0o600 });
  chmodSync(home, 0o700);
  const run = (script: string, ...args: string[]) =>
    execFileSync("bash", ["-c", `${SHARED}\n${script}`, "velmo-staging", live, root, ...args], { encoding: "utf8" });
  onTestFinished(() => {
    run(STOP);
    rmSync(base, { recursive: true });
  });
  const port = await freePort();
  expect(run(SERVE, String(port), ROUTER, STATIC_PYTHON, STATIC_NODE)).toBe(`port ${port}\0`);
  expect(run(SERVE, String(port + 1), ROUTER, STATIC_PYTHON, STATIC_NODE)).toBe(`port ${port}\0`);
  const said = await (await fetch(`http://127.0.0.1:${port}/`)).text();
  // The first digit can't be 0, which rules out root's user ID.
  expect(said).toMatch(/^[1-9]\d*\ntouch: .*Read-only file system\n/);
  if (process.getuid?.() === 0) expect(said).toContain("No such file");
  // The live folder has gained nothing, and the copy has gained just `seen`.
  expect([readdirSync(live), readdirSync(join(root, "site"))]).toEqual([["index.php"], ["index.php", "seen"]]);
});
