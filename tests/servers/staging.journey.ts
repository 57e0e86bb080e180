/*
 * Runs staging copies of live websites through their whole life on a lab server: a change creates
 * a copy, later changes land in it, a deploy puts them live, and an undo or a stop follows. Most
 * tests call the agent's tools and the staging object, then compare what those report with the
 * files on disk and the pages served. The last test drives the desktop app by its buttons and
 * dialogs instead. The tests share one lab, so each uses site names of its own. Within a test the
 * steps depend on their order, because files, deploys and running web servers carry over from one
 * step to the next.
 */
import { execFileSync } from "node:child_process";
import {
  chmodSync,
  chownSync,
  lstatSync,
  mkdirSync,
  readFileSync,
  renameSync,
  rmSync,
  symlinkSync,
  truncateSync,
  writeFileSync,
} from "node:fs";
import { dirname, join } from "node:path";
import { afterAll, beforeAll, expect, test } from "vitest";
import type { VelmoDesktop } from "../../app/bridge/channels.ts";
import { stagingPaths } from "../../app/remote/staging/site-folders.ts";
import { agentOn } from "../agent-on-servers.ts";
import { goTo, until } from "../launch.ts";
import { openNewTask } from "../new-task.ts";
import { NETWORK_ADDRESS } from "../server-lab.ts";
import { hidePrograms, lab, launchBesideSite, liveSite, startLab, stopLab, WEB_SERVER_ID } from "../staged-site.ts";

beforeAll(startLab);
afterAll(stopLab);

/**
 * Exists in the app's page, not in this process, so it can be used only inside callbacks given to
 * `page.evaluate`. Those callbacks can't see variables of the test, which is why ports and folders
 * are passed to them as arguments.
 */
declare const velmoDesktop: VelmoDesktop;

const page = async (url = "") => (await fetch(url.replace("localhost", "127.0.0.1"))).text();

test("the first change of a live site creates a staging copy, in which the agent continues, also after a restart", async () => {
  const previewUrl = "https://first.example/";
  const site = liveSite("first", { "index.html": "old one, old two", "about.html": "old" }, { previewUrl });
  const { call, pages, person, root, read, host, preview } = site;
  // An edit that would change nothing is refused before any staging begins, so the next line still
  // finds no copy for this host.
  expect((await site.edit("index.html", "old", "old")).text).toBe("old_string and new_string are the same.");
  expect(site.staging.get(host.id)).toBeNull();
  // Both edits start while there is no copy yet, so they compete to create it. They have to end up
  // in the same one: the explanation appears in one of the two answers, and one page is opened,
  // not two.
  const both = await Promise.all([site.edit("index.html", "old one", "new one"), site.edit("about.html", "old", "new")]);
  expect(both.map(({ isError }) => isError ?? false)).toEqual([false, false]);
  expect(both.filter(({ text }) => text.includes("first is a production server, so its live files are protected"))).toHaveLength(
    1,
  );
  // The live files keep their text, and the person was not asked, because changes to a copy of
  // this plain site don't touch anything live.
  expect([read("index.html"), read("about.html"), person.mock.calls]).toEqual(["old one, old two", "old", []]);
  expect(pages).toEqual([{ url: expect.stringContaining("http://localhost:"), port: site.entry().port }]);
  expect(await page(pages[0]?.url)).toBe("new one, old two");

  const next = await site.edit("index.html", "old two", "new two");
  expect(next.text).toMatch(/^This is the staging copy of \S+first\/public_html; the live site is unchanged/);
  expect(next.text).not.toContain("protected");
  // A command whose working folder is the site's root runs in the copy as well: it prints both
  // edits, and the file it makes doesn't appear on the live site, where `read` gives null.
  const ran = await call("exec", { host: "first", command: "cat index.html; echo made > made.txt", cwd: root });
  expect([ran.text.includes("new one, new two"), read("made.txt")]).toEqual([true, null]);
  expect((await site.edit("index.html", "not there", "x")).text).toContain("the live site is unchanged");

  // A second agent on the same project folder plays the part of the restarted app. Its edit looks
  // for "new", which about.html contains only in the copy, as the live file still says "old". The
  // edit can therefore succeed only if the existing copy was found again.
  const later = agentOn(lab, site.folder);
  const again = await later.call("edit", {
    host: "first",
    path: join(root, "about.html"),
    old_string: "new",
    new_string: "newer",
  });
  expect([again.isError, read("about.html"), later.pages.length]).toEqual([undefined, "old", 1]);
  expect(await page(later.pages[0]?.url)).toBe("new one, new two");
  // The person returns to a task whose Preview showed the copy through a port that has changed.
  expect(await later.showSite(host.id, "http://localhost:1/about.html")).toEqual({ ok: true });
  // Port 1 was replaced by the current port while the path /about.html was kept; otherwise this
  // would be the text of index.html.
  expect(await page(later.pages.at(-1)?.url)).toBe("newer");
  expect(preview.changed).toHaveBeenCalledWith(expect.objectContaining({ id: host.id }));
  // Opening the website's URL shows the copy with the current work.
  expect(await later.showSite(host.id, "https://www.first.example/about.html")).toEqual({ ok: true });
  // The saved URL is first.example without www, so the www form has to count as the same site, and
  // the path has to carry over to the copy.
  expect([later.pages.at(-1)?.port, await page(later.pages.at(-1)?.url)]).toEqual([site.entry().port, "newer"]);

  // Undoing a change in a copy that is no longer used would have no visible effect.
  expect(await later.staging.deploy(host, await site.listed())).toMatchObject({ ok: true });
  // Stopping ends the use of the copy but leaves its files, so the same undo is refused now and
  // works once staging has started again.
  await later.staging.stop(host);
  const edited = later.backups.list().at(-1)?.id;
  expect(await later.undo(edited)).toMatchObject({ ok: false, error: expect.stringContaining("no longer in use") });
  await later.staging.start(host, { liveDir: root });
  // What was deployed is still live, whatever the copy contains.
  expect(await later.undo(edited)).toEqual({ ok: true, note: expect.stringContaining("the live site still has the change") });
  expect(later.records().at(-1)).toMatchObject({ kind: "undo", stillLive: true });
  // about.html went from "new" to "newer" in the copy and was deployed as "newer". The undo puts
  // "new" back in the copy alone, so the two now differ.
  expect([readFileSync(join(site.entry().paths.dir, "about.html"), "utf8"), read("about.html")]).toEqual(["new", "newer"]);
});

test("with several sites in an account, a change creates a copy of its own site, whose page is shown", async () => {
  for (const name of ["apples", "pears"]) {
    const home = `www/${name}.example`;
    // The project folder may be the parent of the site's folder.
    const defaultDir = name === "pears" ? join(lab.home("words"), home) : null;
    const site = liveSite(home, { "index.html": "Open 9 to 18" }, { name, defaultDir });
    const edit = { host: name, path: join(site.root, "index.html"), old_string: "18", new_string: "19" };
    expect((await site.call("edit", edit)).text).toContain("The Preview now shows the copy");
    // Without a project folder, the copy is made of the folder the site is in. With one, as for
    // pears, it is made of the project folder, and the page still has to come from the site's
    // folder inside it.
    expect([site.entry().liveDir, await page(site.pages[0]?.url)]).toEqual([defaultDir ?? site.root, "Open 9 to 19"]);
  }
  // The project folder may contain several sites, or one site may be inside the main site's folder.
  const sites = ["https://many.example/", "https://addon.example/"];
  const all = liveSite("many", { "index.html": "main", "addon.example/index.htm": "Open 9 to 18" }, { sites });
  await all.edit("index.html", "main", "the main site");
  expect([all.entry().liveDir, (await all.deployAll()).done.ok]).toEqual([all.root, true]);
  // Everything is deployed, so the copy of the main site can end. If it stayed in use, it would
  // also cover addon.example, and the next change there would not get a copy of its own.
  expect(await all.staging.endIfDone(all.host)).toEqual({ ok: true, ended: true });
  const plums = liveSite(
    "all/plums",
    { "index.htm": "Open 9 to 18" },
    { name: "plums", defaultDir: join(lab.home("words"), "all") },
  );
  // With two sites and one known URL, it is unclear which site the URL belongs to.
  const figs = { "figs/index.htm": "Open 9 to 18", "nuts/index.htm": "Nuts" };
  const shops = liveSite("shops", figs, { previewUrl: "https://nuts.example/" });
  // Each row gives a site, the folder that should be copied and the URL that should be assigned to
  // it. addon.example gets its URL because the folder has the same name as one of the known sites;
  // the other two folders match no known URL, so they get null rather than a guess.
  for (const [site, folder, siteUrl] of [
    [all, join(all.root, "addon.example"), "https://addon.example/"],
    [plums, plums.root, null],
    [shops, join(shops.root, "figs"), null],
  ] as const) {
    const edit = { host: site.host.name, path: join(folder, "index.htm"), old_string: "18", new_string: "19" };
    expect((await site.call("edit", edit)).text).toContain("The Preview now shows the copy");
    const { liveDir, siteUrl: address } = site.entry();
    expect([liveDir, address, await page(site.pages.at(-1)?.url)]).toEqual([folder, siteUrl, "Open 9 to 19"]);
  }
  // The main site's deploy can still be undone, without ending the other copy.
  expect([await all.staging.undoDeploy(all.host), all.read("index.html")]).toEqual([
    expect.objectContaining({ ok: true }),
    "main",
  ]);
  // Undoing the main site's deploy wrote to the live folder around the addon site, yet the addon's
  // pending edit is still listed and isn't taken for a conflict.
  expect(await all.staging.changed(all.host)).toMatchObject({ files: ["index.htm"], left: [] });
});

test("after a new release folder, the next change gets a copy of that release, without older deploys", async () => {
  const current = join(lab.home("words"), "released/public_html/current");
  const site = liveSite(
    "released",
    { "releases/1/index.html": "Open 9 to 18", "releases/2/index.html": "Open 10 to 18" },
    { defaultDir: current },
  );
  const { host, person, read, staging } = site;
  // The target is relative, so it resolves inside public_html. The project folder is this link,
  // not a release folder, so the same path leads to other files once the link changes.
  symlinkSync("releases/1", current);
  await site.edit("current/index.html", "18", "19");
  expect([(await site.deployAll()).done.ok, read("current/index.html")]).toEqual([true, "Open 9 to 19"]);
  expect(await staging.endIfDone(host)).toEqual({ ok: true, ended: true });
  // This removes the link and not the release it points to, so releases/1 keeps the deployed "Open
  // 9 to 19".
  rmSync(current);
  symlinkSync("releases/2", current);
  // The earlier deploy was made to release 1. Putting its old files back through the link would
  // overwrite release 2 with "Open 9 to 18", so the undo is refused.
  expect(await staging.undoDeploy(host)).toMatchObject({ ok: false, error: expect.stringContaining("after a new release") });
  await site.edit("current/index.html", "18", "20");
  expect([person.mock.calls, read("releases/2/index.html")]).toEqual([[], "Open 10 to 18"]);
  // The copy is compared with release 2, so the one difference is 18 to 20. Nothing is left over
  // from 9 to 19, which belonged to the first release.
  expect(await staging.changed(host)).toMatchObject({ files: ["index.html"], left: [] });
});

test("files that aren't in the staging copy belong to the live site, and need approval", async () => {
  const config = `<?php\ndefine( 'WP_HOME', 'https://shop.example' );\ndefine('DB_PASSWORD', 'x');\n`;
  const site = liveSite("press", {
    "wp-config.php": config,
    "index.php": "<?php require 'wp-config.php'; echo WP_HOME;",
    "wp-content/uploads/a.txt": "photo",
    "storage/b.txt": "stored",
    ".git/config": "[core]",
    ".env": "KEY=1",
    "unlisted/c.txt": "known by name",
  });
  const { call, person, pages, root, host } = site;
  mkdirSync(join(root, "public"));
  // The link is absolute and leads to the live storage folder, so a path through public/ that
  // looks like part of the site ends in live data.
  symlinkSync(join(root, "storage"), join(root, "public/storage"));
  site.live("settings.php", "<?php", WEB_SERVER_ID);
  // With another owner and mode 600, the account that the agent uses can see that the file exists
  // but can't read it.
  chmodSync(join(root, "settings.php"), 0o600);
  // Mode 311 lets the account open a file whose name it knows but not list the folder, so the
  // files inside can't be discovered while the copy is made.
  chmodSync(join(root, "unlisted"), 0o311);
  // Pages can't read the account's SSH keys.
  const key = join(lab.home("words"), ".ssh/id_test");
  mkdirSync(dirname(key), { recursive: true });
  writeFileSync(key, "private key");
  site.live("key.php", `<?php echo file_exists("${key}") ? "found" : "hidden";`);
  const first = await call("write", { host: "press", path: join(root, "new.php"), content: "<?php" });
  expect(first.text).toContain("the copy shares the live database");
  const address = pages[0]?.url ?? "";
  // The live configuration sets WP_HOME to shop.example, but the page served from the copy prints
  // the copy's own address. Without that, WordPress links and redirects would lead from the copy
  // to the live site. The slice drops the final slash, which WP_HOME doesn't have.
  expect(await page(address)).toBe(address.replace("localhost", "127.0.0.1").slice(0, -1));
  expect((await fetch(`${address.replace("localhost", "127.0.0.1")}.env`)).status).toBe(404);
  expect(await page(`${address}key.php`)).toBe("hidden");
  expect(site.read("wp-config.php")).toBe(config);
  // Unlike a plain site, this one has a database that the copy shares with the live site, so the
  // person is asked once before the copy is made.
  expect(person.mock.calls).toEqual([[{ kind: "copy", host, liveDir: root, account: "words", isGuarded: true }]]);
  person.mockClear();
  // Files that the account can't read are found all the same.
  expect((await site.edit("settings.php", "<?php", "")).text).toMatch(/^This is the live site itself.*\n.*Permission denied/);

  // Counts from zero, as the mock was just cleared. The failed edit of settings.php must not have
  // asked the person, or the first comparison below would already be one too high.
  let asked = 0;
  for (const path of ["wp-content/uploads/a.txt", "public/storage/b.txt", "wp-config.php", ".git/config", "unlisted/c.txt"]) {
    const text = site.read(path) ?? "";
    // Applies to the next question only; after it the mock goes back to its usual yes. Each path
    // is therefore refused once and then allowed once, and both edits ask, so a given answer isn't
    // remembered for the following change.
    person.mockResolvedValueOnce("no");
    expect((await site.edit(path, text, "changed")).text).toContain("The user did not allow changing");
    expect([site.read(path), person.mock.calls.length]).toEqual([text, ++asked]);
    expect((await site.edit(path, text, `${text}+`)).text).toMatch(/^This is the live site itself/);
    expect([site.read(path), person.mock.calls.length]).toEqual([`${text}+`, ++asked]);
  }
  // A command that stays in the site's root runs in the copy. One that names the live folder from
  // outside isn't run, and one that first leaves the root or works on files missing from the copy
  // needs approval.
  for (const [command, cwd, answer] of [
    ["ls", root, "Exit code 0"],
    [`cd ${root} && touch built`, root, "Exit code 0"],
    ["touch press/public_html/built", lab.home("words"), "Nothing was run"],
    ["cd && touch press/public_html/built", root, "did not allow this command"],
    ["rm -f wp-content/uploads/a.txt", root, "did not allow this command"],
    ["touch built", join(root, "wp-content/uploads"), "did not allow this command"],
  ] as const) {
    person.mockResolvedValueOnce("no");
    const ran = await call("exec", { host: "press", command, cwd });
    // Some of these commands don't ask, which leaves the queued "no" unused. The reset discards
    // it, so that it can't answer a question of the next command, and the usual yes has to be set
    // again.
    person.mockReset().mockResolvedValue("yes");
    expect([command, ran.text]).toEqual([command, expect.stringContaining(answer)]);
    expect(ran.text).not.toContain("the live site is unchanged");
  }
  expect([site.read("built"), site.read("wp-content/uploads/a.txt")]).toEqual([null, "photo+"]);
  // Uploads, storage and the configuration aren't in the copy, yet they don't count as deleted. If
  // they did, a deploy would remove them from the live site. The changed WP_HOME isn't listed as a
  // change either.
  expect(await site.staging.changed(host)).toMatchObject({ files: ["built", "new.php"], deleted: [] });
});

// Each row names the site's file, the programs left on the server and the expected reason why the
// copy can't be shown, with null where it can. Node is enough for an HTML page, but a PHP page
// needs php itself.
test.each([
  ["index.html", [], "neither php, python3 nor node"],
  ["index.php", ["python3", "node"], "has no php"],
  ["index.html", ["node"], null],
])("a site of %s on a server with %s is protected, whether its copy can be shown or not", async (file, programs, reason) => {
  const name = `bare-${file}-${programs.length}`;
  const site = liveSite(name, { [file]: "page" });
  const { call, pages, staging, host, root } = site;
  const giveBack = hidePrograms(["php", "python3", "node"].filter((program) => !programs.includes(program)));
  const changed = await call("write", { host: name, path: join(root, file), content: "new" });
  // The programs come back before the first assertion, so a failed one can't leave the shared lab
  // without them for the tests that follow.
  giveBack();
  expect([changed.isError, site.read(file)]).toEqual([undefined, "page"]);
  if (reason === null) expect(await page(pages[0]?.url)).toBe("new");
  else
    expect([changed.text, pages]).toEqual([
      expect.stringContaining(reason),
      [{ url: "", error: expect.stringContaining(reason) }],
    ]);
  // Without a Preview, the change is still staged and can still be deployed. The expression gives
  // false rather than the file's text if the deploy itself failed.
  expect((await site.deployAll()).done.ok && site.read(file)).toBe("new");
  await staging.stop(host);
});

test("an operation that can't be completed isn't started, and no other process is killed", async () => {
  const site = liveSite("whole", { "a.php": "a", "shut/b.txt": "b" });
  const { staging, host, root } = site;
  writeFileSync(join(root, "huge.iso"), "");
  // Truncating upwards makes a sparse file: it reports 9e12 bytes but takes up almost no disk
  // space. That is about 8,583,069 MiB, which starts with the digits 858 that the error is matched
  // against.
  truncateSync(join(root, "huge.iso"), 9e12);
  expect(await staging.start(host, { liveDir: root })).toMatchObject({
    ok: false,
    error: expect.stringContaining("It needs 858"),
  });
  expect(staging.get(host.id)).toBe(null);
  rmSync(join(root, "huge.iso"));
  // A folder above the account's own home is refused as a site.
  expect(await staging.start(host, { liveDir: dirname(lab.home("words")) })).toMatchObject({ ok: false });

  await staging.start(host, { liveDir: root });
  site.staged("a.php", "new");
  expect((await site.deployAll()).done.ok).toBe(true);
  const { lastDeploy, paths } = site.entry();
  site.staged("a.php", "newer");
  // The list is taken while a.php says "newer", and the file changes again afterwards. The deploy
  // compares the copy with the list and refuses, so text that wasn't in the listed changes doesn't
  // go live.
  const listed = await site.listed();
  site.staged("a.php", "never looked through");
  expect(await staging.deploy(host, listed)).toMatchObject({
    ok: false,
    error: expect.stringContaining("a.php was changed in the copy after"),
  });
  site.staged("new.txt", "needs a.php");
  const read = await site.listed();
  // Now the live side changes after the listing. One conflicting file stops the whole deploy, and
  // new.txt isn't written either, since it may depend on a.php. A fresh listing then offers
  // new.txt and reports a.php under `left`.
  site.live("a.php", "fixed there");
  expect(await staging.deploy(host, read)).toMatchObject({
    ok: false,
    error: expect.stringContaining("a.php is not as it was when the changes were listed"),
  });
  expect([site.read("new.txt"), await staging.changed(host)]).toMatchObject([null, { files: ["new.txt"], left: ["a.php"] }]);
  // Puts back the text of the last deploy, which ends the conflict, so that shut/b.txt is the
  // remaining obstacle for the next deploy.
  site.live("a.php", "new");
  site.staged("shut/b.txt", "newer");
  // The folder and its file now belong to root, so the account can't replace them. The deploy has
  // to notice this before it writes: a.php keeps its text and the record of the last deploy stays
  // as it was, so that deploy can still be undone.
  chownSync(join(root, "shut"), 0, 0);
  chownSync(join(root, "shut/b.txt"), 0, 0);
  expect((await site.deployAll()).done).toMatchObject({
    ok: false,
    error: expect.stringContaining("before it changed anything: shut/b.txt"),
  });
  expect([site.read("a.php"), site.entry().lastDeploy]).toEqual(["new", lastDeploy]);

  const pid = (await site.call("exec", { host: "whole", command: "nohup sleep 600 > /dev/null 2>&1 & echo pid $!" })).text;
  // Makes the pid file point to an unrelated process, as happens when a system reuses the id of a
  // web server that has ended. Stopping must check what the process is before it ends it.
  writeFileSync(join(paths.root, "server.pid"), /pid (\d+)/.exec(pid)?.[1] ?? "");
  await staging.stop(host);
  // `kill` fails for a process that doesn't exist, so its success shows that the sleep survived
  // the stop. It also removes the process from the lab.
  expect((await site.call("exec", { host: "whole", command: `kill ${/pid (\d+)/.exec(pid)?.[1]}` })).isError).toBe(false);
  expect(lstatSync(paths.dir).isDirectory()).toBe(true);
  // Two sites can have the same folder name for their copies, but never share a copy. Changes in one copy are preserved while the other is
  // used.
  const [first, second] = ["two sites", "two_sites"].map((name) => liveSite(name, { "a.txt": name }));
  // The two sites alternate. In the first round each gets a new copy without changes; in the
  // second each finds its own edit again. A shared folder would already report `kept` when the
  // second site starts for the first time.
  for (const [other, kept] of [
    [first!, false],
    [second!, false],
    [first!, true],
    [second!, true],
  ] as const) {
    expect(await other.staging.start(other.host, { liveDir: other.root })).toMatchObject({ ok: true, kept });
    const changed = await other.staging.changed(other.host);
    expect(changed).toMatchObject({ files: kept ? ["a.txt"] : [] });
    other.staged("a.txt", `${other.host.name} edited`);
    await other.staging.stop(other.host);
  }
  // With the copy's folder gone, every file would look deleted. The listing has to fail instead,
  // or a deploy based on it could empty the live site.
  renameSync(paths.dir, `${paths.dir}.gone`);
  expect((await staging.changed(host)).ok).toBe(false);
});

test.runIf(NETWORK_ADDRESS)(
  "the person has a copy made, reads what would change, deploys it and takes it back",
  async () => {
    const { app, key, root, file, url } = await launchBesideSite("Open");
    const { page, home } = app;
    const saved = await page.evaluate(
      async ([previewUrl, port, defaultDir]) => {
        const server = { name: "shop", host: "127.0.0.1", port, username: "keys", role: "dev", auth: { type: "auto" } };
        // A null id adds a new server; the later saves pass the existing id and so change this
        // one.
        return velmoDesktop.remote.save(null, { ...server, previewUrl, defaultDir });
      },
      [url, lab.port, root] as const,
    );
    expect(saved).toMatchObject({ ok: true });
    const box = await openNewTask(page, "Shop");
    // Tabs may not show pages of the web application, where the person is signed in.
    await box.fill("Open https://velmo.example/pricing");
    await box.press("Enter");
    await page.getByText(/: opened velmo\.example in your own browser\.$/).waitFor();
    expect(app.opened()).toEqual(["https://velmo.example/pricing"]);
    await box.fill("Show me my website");
    await box.press("Enter");
    await page.getByText(/^“Show me my website”: opened \S+ in the Preview\.$/).waitFor();
    // Playwright matches a string name anywhere in a button's name and ignores case, and it
    // refuses to click when several buttons match. That is why some clicks below use `first()`
    // while a dialog repeats the label of the button that opened it.
    const button = (name: string | RegExp) => page.getByRole("button", { name });
    const state = () => page.evaluate(() => velmoDesktop.remote.previewState());
    await button(/^Stage changes/).click();
    await page.getByText("Staging is on for shop").waitFor();
    const staging = { liveDir: root, canUndo: false };
    // The Preview reaches the copy some time after the dialog appears, so the state is polled
    // until it matches. The live page must not remain in the history, where Back would lead out of
    // the copy.
    await until(async () => expect(await state()).toMatchObject({ status: 200, staging, canGoBack: false }));
    await button("OK").click();

    // The server was restarted: the copy's web server has ended.
    const copy = stagingPaths(lab.home("keys"), root);
    const served = () => readFileSync(join(copy.root, "server.pid"), "utf8");
    const ended = served();
    // The stored process id now belongs to another process.
    const way = ["-i", key, "-p", String(lab.port), "-o", `UserKnownHostsFile=${join(home, ".ssh/known_hosts")}`];
    execFileSync("ssh", [...way, "keys@127.0.0.1", `kill ${ended}`]);
    await button(/^Hard reload/).click();
    // A new process id proves that the reload started another web server. While the pid file is
    // missing, reading it throws, and `until` tries again.
    await until(() => expect(served()).not.toBe(ended));
    await until(async () => expect(await state()).toMatchObject({ status: 200, error: null, loading: false, staging }));

    await button("Deploy…").click();
    await page.getByText("Nothing to deploy").waitFor();
    await button("OK").click();
    writeFileSync(join(copy.dir, "index.html"), "Closed");
    // Both rounds find the live file still "Open" while the changes are being shown, so cancelling
    // changed nothing and the deploy waits for the confirmation.
    for (const answer of ["Cancel", "Deploy 1 file"]) {
      await button("Deploy…").click();
      // The diff of the file.
      await page.getByRole("heading", { name: /^index\.html/ }).waitFor();
      await page.getByText("Closed", { exact: true }).waitFor();
      // While one action runs, the other buttons are disabled.
      expect([await button("Deploy…").getAttribute("aria-busy"), await button("Stop staging").isDisabled()]).toEqual([
        "true",
        true,
      ]);
      expect(readFileSync(file, "utf8")).toBe("Open");
      await button(answer).click();
    }
    await page.getByText("1 change is live on shop").waitFor();
    expect(readFileSync(file, "utf8")).toBe("Closed");
    // After the deploy, the live site is shown, with a button to undo.
    await until(async () => expect(await state()).toMatchObject({ staging: null, deployed: true, tunnel: null, url }));
    await button("OK").click();
    // A live change made after the deploy. The undo goes back to the state before the deploy,
    // "Open", and so discards this text too, which is why the question names the file first.
    writeFileSync(file, "Closed, back on Monday");
    await button("Undo deploy").click();
    await page.getByText("Undo the last deploy on shop?").waitFor();
    await page.getByText("Changed on the live site since then, and taken back as well: index.html.").waitFor();
    await button("Undo deploy").first().click();
    await page.getByText("The last deploy was undone").waitFor();
    expect(readFileSync(file, "utf8")).toBe("Open");
    await button("OK").click();
    // Changes that were undone are not deployed with others unless the person selects them.
    writeFileSync(join(copy.dir, "phone.html"), "555");
    // Writes about.html on both sides with different text, as each file contains its own path.
    // That makes it a conflict, which a deploy leaves alone.
    const about = [copy.dir, root].map((folder) => join(folder, "about.html"));
    for (const place of about) writeFileSync(place, place);
    await button("Deploy…").click();
    await page.getByRole("heading", { name: /^index\.html \(taken back before\)/ }).waitFor();
    // Three files differ: index.html, phone.html and about.html. The conflict isn't counted, which
    // leaves two; without index.html, which was taken back before, the other button deploys
    // phone.html alone.
    await button("Deploy 2 files").waitFor();
    await button("Deploy the other file").click();
    await page.getByText("1 change is live on shop").waitFor();
    await page.getByText("Left out, so not live: index.html.").waitFor();
    await page
      .getByText("Not everything is live. Changed on the live site as well, so left as they are there: about.html.")
      .waitFor();
    // Removing the conflict from both sides leaves index.html as the one pending change, which is
    // the "1 changed file" named when staging stops.
    for (const place of about) rmSync(place);
    expect([readFileSync(file, "utf8"), readFileSync(join(root, "phone.html"), "utf8")]).toEqual(["Open", "555"]);
    await button("OK").click();
    await button("Stop staging").click();
    await page.getByText("1 changed file in the staging copy is not live.").waitFor();
    await button("Stop staging").first().click();
    await until(async () => expect(await state()).toMatchObject({ staging: null, tunnel: null, url }));

    await button(/^Stage changes/).click();
    await page.getByText("your earlier staged changes were kept").waitFor();
    await button("OK").click();
    // Deploying and undoing work without an open Preview.
    const chat = page.url();
    await goTo(page, "/servers");
    const card = page.getByRole("region", { name: "shop", exact: true });
    // The deploy includes the correction that was made on the live site before the undo.
    for (const [press, question, yes, told, text] of [
      ["Deploy…", "Put these changes live on shop?", "Deploy 1 file", "1 change is live on shop", "Closed, back on Monday"],
      ["Undo deploy", "Undo the last deploy on shop?", "Undo deploy", "The last deploy was undone", "Open"],
    ] as const) {
      // The first button is looked up in the server's card and the second in the dialog, so the
      // two named "Undo deploy" can't be confused.
      await card.getByRole("button", { name: press }).click();
      await (await app.dialog(question)).getByRole("button", { name: yes }).click();
      await (await app.dialog(told)).getByRole("button", { name: "OK" }).click();
      expect(readFileSync(file, "utf8")).toBe(text);
    }
    await goTo(page, new URL(chat).pathname);
    await until(async () => expect(await state()).toMatchObject({ url, tunnel: null, staging }));
    // Opening the site while changes are pending shows the copy.
    await page.evaluate(
      async (url) => velmoDesktop.remote.showSite((await velmoDesktop.remote.previewState())?.hostId ?? "", url),
      url,
    );
    // An empty object matches any tunnel but not null, so this waits until the page comes through
    // a tunnel to the copy and no action is running.
    await until(async () => expect(await state()).toMatchObject({ status: 200, tunnel: {}, loading: false, busy: null }));

    // Another host name counts as another server, which has no staging copy.
    await page.evaluate(async (port) => {
      const server = { name: "shop", host: "localhost", port, username: "keys", role: "dev", auth: { type: "auto" } };
      await velmoDesktop.remote.save((await velmoDesktop.remote.previewState())?.hostId ?? "", server);
    }, lab.port);
    await page.getByText("Staging is off for shop").waitFor();
    // The copy is still shown, with a notice that it isn't the live site.
    await page.getByText("This is not the live site.").waitFor();
    await button("OK").click();

    // Removing a server keeps its copy, but ends Velmo's processes there.
    await page.evaluate(
      async ([previewUrl, port, defaultDir]) => {
        const server = { name: "shop", host: "127.0.0.1", port, username: "keys", role: "dev", auth: { type: "auto" } };
        const id = (await velmoDesktop.remote.previewState())?.hostId ?? "";
        await velmoDesktop.remote.save(id, { ...server, previewUrl, defaultDir });
        await velmoDesktop.remote.showSite(id, previewUrl);
      },
      [url, lab.port, root] as const,
    );
    await button(/^Stage changes/).click();
    await page.getByText("Staging is on for shop").waitFor();
    await button("OK").click();
    const address = `http://127.0.0.1:${readFileSync(join(copy.root, "port"), "utf8").trim()}/`;
    // Any HTTP response counts as serving, whatever its status; false means that the connection
    // itself failed.
    const serves = () =>
      fetch(address).then(
        () => true,
        () => false,
      );
    expect(await serves()).toBe(true);
    await goTo(page, "/servers");
    // The first press changes the button's label to "Remove?", and the second confirms it. The
    // exact match keeps "Remove" from also finding the changed label.
    for (const press of ["Remove", "Remove?"]) await card.getByRole("button", { name: press, exact: true }).click();
    const removal = page.getByRole("alertdialog", { name: "Remove shop?" });
    await removal.getByText(`Staging of ${root} ends with it.`).waitFor();
    await removal.getByRole("button", { name: "Remove server" }).click();
    await card.waitFor({ state: "detached" });
    // The web server has ended, but the staged file still has the correction made on the live
    // site, so removing a server doesn't discard undeployed work.
    expect([await serves(), readFileSync(join(copy.dir, "index.html"), "utf8")]).toEqual([false, "Closed, back on Monday"]);
  },
  240_000,
);
