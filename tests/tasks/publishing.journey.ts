/*
 * Drives the desktop app through publishing a local folder as a website and compares what the
 * panel says with what a visitor receives. One app instance and one account serve the whole run,
 * so sites made by earlier tests still exist in later ones. A test opens a fresh folder as a task,
 * clicks through the panel and, where it publishes, reads the site back over HTTP. Clicks return
 * before a publication has finished, so results are polled or a button is awaited before the next
 * step.
 */
import { cpSync, mkdirSync, mkdtempSync, rmSync, symlinkSync, writeFileSync } from "node:fs";
import { request } from "node:http";
import { dirname, join } from "node:path";
import type { RpcStub } from "capnweb";
import { chromium } from "playwright-core";
import { beforeAll, expect, onTestFinished, test } from "vitest";
import type { VelmoDesktop } from "../../app/bridge/channels.ts";
import { writeApp } from "../../local-server/testing.ts";
import type { Workspace } from "../../server-api/index.ts";
import { launchForAda, newPerson } from "../accounts.ts";
import { goTo, type Running, until } from "../launch.ts";
import { pickFolder } from "../new-task.ts";
import { engineOf, openTask } from "../running-engine.ts";
import { takeSizeScreenshots } from "../screenshots.ts";

/**
 * Exists as a global in the app's page, not in the test process, so it can be used only inside
 * callbacks passed to `evaluate`.
 */
declare const velmoDesktop: VelmoDesktop;

let app: Running;
let person: Awaited<ReturnType<typeof launchForAda>>["person"];
/**
 * Reads `app` when called, so it can be defined before the app has started. The exact match
 * matters: without it "Publish" would also find "Publish again".
 */
const button = (name: string | RegExp) => app.page.getByRole("button", { name, exact: true });

beforeAll(async () => {
  ({ app, person } = await launchForAda());
  expect(await app.page.evaluate(() => velmoDesktop.local.start())).toEqual({ ok: true });
  const eve = await newPerson(app, "eve");
  // Another account occupies the name "bakery" here. The last test publishes a folder with that
  // same name and expects an address with a suffix.
  const hers = await writeApp((await eve.account.newBrimlo()) as unknown as RpcStub<Workspace>, "Bakery", { "client.js": "" });
  await hers.publishSite("bakery");
});

/** Opens a task in a new folder with this name, with its panel. A retried test gets another folder. */
async function openFolder(name: string, files: Record<string, string>) {
  // The random part goes into the parent directory, so the folder itself keeps exactly the given
  // name. Tests rely on that, because site addresses are checked against it: "Tea & Co" must lead
  // to "tea-co".
  const dir = join(mkdtempSync(join(app.home, "projects-")), name);
  for (const [path, text] of Object.entries(files)) {
    mkdirSync(dirname(join(dir, path)), { recursive: true });
    writeFileSync(join(dir, path), text);
  }
  await pickFolder(app, dir);
  const task = await openTask(engineOf(app), dir);
  await goTo(app.page, `/local/${task.id}`);
  await button("Show the panel").click();
  return dir;
}
/** Whether the folder has changes that aren't published yet. */
const hasChanged = (dir: string) =>
  app.page.evaluate((dir) => velmoDesktop.local.workspace.action({ type: "site:changed", dir }), dir);
/** The response that visitors get from the folder's website. */
async function visit(path = "/") {
  // The address comes from the link in the panel, so the task must be on screen with its panel
  // open. After a site was replaced, the same call follows the new link.
  const address = (await app.page.getByRole("link", { name: /^Open .+localhost/ }).getAttribute("href"))!;
  const { host, port } = new URL(address);
  const text = await new Promise<string>((resolve, reject) => {
    // Connects to the loopback address and names the site in the Host header, so the site's
    // subdomain needn't resolve on this machine. The status isn't checked: a file that isn't
    // online comes back as the text "Not found".
    request({ host: "127.0.0.1", port, path, headers: { host } }, async (answer) => {
      let text = "";
      for await (const part of answer) text += part;
      resolve(text);
    })
      .on("error", reject)
      .end();
  });
  return { address, text };
}

test("a folder is published at a permanent URL, and a failed publication changes nothing there", async () => {
  const { page } = app;
  const dir = await openFolder("Tea & Co", { "index.html": "<h1>Green tea</h1>" });
  // A link that leads out of the folder. Publication still succeeds, but the panel has to name the
  // file.
  symlinkSync("/etc/hostname", join(dir, "menu.pdf"));
  await button("Publish").click();
  await page.getByText("Your site is live").waitFor();
  await page.getByText("These are links to other files: menu.pdf").waitFor();
  const first = await visit();
  expect(first).toMatchObject({ address: expect.stringContaining("//tea-co"), text: "<h1>Green tea</h1>" });

  writeFileSync(join(dir, "index.html"), "<h1>Black tea</h1>");
  // Simulates the person returning to the window after editing the file elsewhere.
  await page.evaluate(() => window.dispatchEvent(new Event("focus")));
  await page.getByText("Visitors don’t see the latest changes yet.").waitFor();
  await takeSizeScreenshots(page, "behind");
  // Also with a closed panel, whose state is restored.
  await page.reload();
  await button("Publish again").waitFor();
  await button("Hide the panel").click();
  await page.reload();
  await button("Update site").waitFor();
  await takeSizeScreenshots(page, "behind-without-panel");
  expect(await button("Publish again").count()).toBe(0);
  await button("Update site").click();
  await button("Show the panel").click();
  // Spreading `first` demands the same address as before, with just the text replaced.
  await until(async () => expect(await visit()).toEqual({ ...first, text: "<h1>Black tea</h1>" }));

  await button("Publish again").waitFor();
  // `count` doesn't wait, so the line before must first see the panel's own button.
  expect(await button("Update site").count()).toBe(0);
  // Without its index.html the folder can't be published. The site must go on serving "Black tea",
  // the last version that succeeded.
  rmSync(join(dir, "index.html"));
  await button("Publish again").click();
  await page.getByText("No package.json or index.html found.").waitFor();
  expect(await visit()).toEqual({ ...first, text: "<h1>Black tea</h1>" });
});

test("a folder restored from a backup updates its site, and another project gets its own", async () => {
  const { page } = app;
  const dir = await openFolder("prices", { "index.html": "Tea 3 €" });
  // Puts the folder back at the same path with the same files, but as a newly created directory.
  // The new text then shows which site received the publication.
  const replaceFolder = (text: string) => {
    const backup = join(mkdtempSync(join(app.home, "backup-")), "prices");
    cpSync(dir, backup, { recursive: true });
    rmSync(dir, { recursive: true });
    cpSync(backup, dir, { recursive: true });
    writeFileSync(join(dir, "index.html"), text);
  };
  await button("Publish").click();
  await button("Publish again").waitFor();
  const first = await visit();

  replaceFolder("Tea 4 €");
  const question = page.getByRole("dialog", { name: "Update your website?" });
  await button("Publish again").click();
  await question.getByText(first.address).waitFor();
  await takeSizeScreenshots(page, "replaced-folder");
  await question.getByRole("button", { name: "Update website" }).click();
  await until(async () => expect(await visit()).toEqual({ ...first, text: "Tea 4 €" }));
  writeFileSync(join(dir, "index.html"), "Tea 5 €");
  await button("Publish again").click();
  await until(async () => expect(await visit()).toEqual({ ...first, text: "Tea 5 €" }));
  // The answer holds for the restored folder: the publication of "Tea 5 €" went through without
  // the dialog. This is checked after the text arrived, when a question would already have been
  // shown.
  expect(await question.count()).toBe(0);

  await button("Publish again").waitFor();
  replaceFolder("Cups");
  await button("Publish again").click();
  await question.getByRole("button", { name: "Create a new website" }).click();
  // Polls until the panel links to a different address, since the old link may still be there
  // right after the click.
  await until(async () =>
    expect(await visit()).toMatchObject({ address: expect.not.stringContaining(first.address), text: "Cups" }),
  );
});

test("a document without a link is published only with the person's approval, requested once", async () => {
  const { page } = app;
  const dir = await openFolder("Töpferei Süd", {
    "index.html": '<link rel="stylesheet" href="style.css"><h1>Cups</h1><form method="post"><button>Order</button></form>',
    "style.css": "h1{}",
    "Kunden 2026.csv": "Mia, DE02 1203",
    "cups.txt": "[]",
  });
  // A request path can't contain a space, so this becomes "/Kunden%202026.csv".
  const customers = encodeURI("/Kunden 2026.csv");
  const question = page.getByRole("dialog", { name: "Are these files for everybody?" });
  await takeSizeScreenshots(page, "unpublished");
  await button("Publish").click();
  await question.getByRole("button", { name: "Cancel" }).click();
  // The next wait could otherwise be satisfied by the old dialog while it is closing.
  await question.waitFor({ state: "detached" });
  await button("Publish").click();
  await question.waitFor();
  await takeSizeScreenshots(page, "question");
  // The page links to style.css, so that file needs no approval. The other two are linked from
  // nowhere; approving one must leave the other offline.
  await question.getByRole("checkbox", { name: "cups.txt" }).check();
  await question.getByRole("button", { name: "Publish with this file" }).click();
  await page.getByText("Not online: Kunden 2026.csv.").waitFor();
  await page.getByText("Nobody gets what visitors send").waitFor();
  await takeSizeScreenshots(page, "live");
  expect([await visit(), await visit(customers), await visit("/cups.txt"), await visit("/style.css")]).toMatchObject([
    { address: expect.stringContaining("//topferei-sud"), text: expect.stringContaining("Cups") },
    { text: "Not found" },
    { text: "[]" },
    { text: "h1{}" },
  ]);

  // A file that was held back doesn't count as a change, while the approved cups.txt does.
  writeFileSync(join(dir, "Kunden 2026.csv"), "Mia, Ben");
  expect(await hasChanged(dir)).toEqual({ changed: false });
  writeFileSync(join(dir, "cups.txt"), "[1]");
  expect(await hasChanged(dir)).toEqual({ changed: true });
  // No dialog is answered here: the approval of cups.txt carries over, and the other document
  // stays offline.
  await button("Publish again").click();
  await until(async () => expect((await visit("/cups.txt")).text).toBe("[1]"));
  expect((await visit(customers)).text).toBe("Not found");
  await page.getByRole("link", { name: "New task" }).first().click();
  await button("Choose files").click();
  await question.getByRole("checkbox", { name: "All 2 files" }).check();
  await question.getByRole("button", { name: "Publish with these 2 files" }).click();
  // `visit` needs the link in the task's panel, so the test returns there first.
  await page.goBack();
  await until(async () => expect((await visit(customers)).text).toContain("Mia"));
});

test("a static site is shown without Run", async () => {
  await openFolder("tea", { "index.html": "<title>Tea</title><h1>Tea</h1><p>Open all day</p>" });
  // Nothing clicks Run in this test; the page has to start by itself.
  await app.page.getByText("Still running").waitFor({ timeout: 30_000 });
});

test("a project is built and published, and its Preview keeps working", async () => {
  const { page } = app;
  // The script writes "home" under the development server and "noon" in a build, so the text a
  // visitor sees tells which of the two was published.
  const dir = await openFolder("harbour", {
    "package.json": JSON.stringify({ scripts: { dev: "vite", build: "vite build" }, devDependencies: { vite: "*" } }),
    "index.html": '<title>Harbour</title><script type="module" src="/main.js"></script>',
    "main.js": 'import "./style.css"; document.body.append("High water at " + (import.meta.env.DEV ? "home" : "noon"));',
    "style.css": "body { color: rgb(1, 2, 3) }",
  });
  mkdirSync(join(dir, "node_modules/.bin"), { recursive: true });
  // Borrows the repository's own vite, so nothing has to be installed. The relative link below
  // resolves through this one.
  symlinkSync(join(import.meta.dirname, "../../node_modules/vite"), join(dir, "node_modules/vite"));
  symlinkSync("../vite/bin/vite.js", join(dir, "node_modules/.bin/vite"));
  /** Waits until the page was opened and checked, and its server has all files. */
  const previewWorks = async () => {
    await page.getByText("Still running").waitFor({ timeout: 60_000 });
    const state = await page.evaluate(() => velmoDesktop.local.workspace.get());
    const script = await fetch(new URL("main.js", state.runner!.url));
    expect(await script.text()).toContain("High water");
  };
  await button("Run").click();
  await previewWorks();

  await button("Publish").click();
  await button("Publish again").waitFor({ timeout: 60_000 });
  // The text is written by a script, which `visit` wouldn't run, so a real browser opens the site.
  const browser = await chromium.launch({ executablePath: "/usr/bin/chromium", args: ["--no-sandbox"] });
  onTestFinished(() => browser.close());
  const visitor = await browser.newPage();
  await visitor.goto((await visit()).address);
  await visitor.getByText("High water at noon").waitFor();
  expect(await visitor.evaluate(() => getComputedStyle(document.body).color)).toBe("rgb(1, 2, 3)");
  // Repeated after the build, which must not have stopped or broken the running server.
  await previewWorks();
  // Neither the build nor the Preview counts as a change of the folder.
  expect(await hasChanged(dir)).toEqual({ changed: false });
});

test("a folder without a website publishes nothing, and its single site is found again until it is deleted", async () => {
  const { page } = app;
  const before = await person.account.listBrimlos();
  // Earlier tests left workspaces in the same account, so those listed at the start are filtered
  // out by id.
  const made = async () => (await person.account.listBrimlos()).filter(({ id }) => !before.some((other) => other.id === id));
  const dir = await openFolder("bakery", { "index.html": "Bread", "server.key": "" });
  await button("Publish").click();
  await page.getByText("Everybody could read server.key").waitFor();
  // The refused publication must not leave an empty workspace behind.
  expect(await made()).toEqual([]);
  rmSync(join(dir, "server.key"));
  await button("Publish").click();
  await button("Publish again").waitFor();
  const { address, text } = await visit();
  expect([address, text]).toEqual([expect.stringMatching(/\/\/bakery-[a-z0-9]{4}\.localhost/), "Bread"]);
  const [first, ...others] = await made();
  expect([first!.title, others]).toEqual(["bakery website", []]);

  const settings = join(app.home, "config/Velmo Test/Local Server Data/settings.json");
  // Takes the first label of the host name, such as "bakery-ab12" from "bakery-ab12.localhost".
  const slug = new URL(address).hostname.split(".")[0]!;
  writeFileSync(settings, JSON.stringify({ suspendedSites: { [slug]: "It sells no bread." } }));
  await button("Publish again").click();
  await page.getByText("It sells no bread.").waitFor();
  // Lifts the suspension again, since the folder is published once more below.
  writeFileSync(settings, "{}");

  const workspace = (await person.account.openBrimlo(first!.id)) as unknown as RpcStub<Workspace>;
  const { defaultBrimloId: site = 0 } = await workspace.getMetadata();
  // Renames the site through the account, without the app. The panel must later show the new
  // address.
  const { published } = await workspace.getBrimlo(site).publishSite("sourdough");
  // Changes in the site's workspace wouldn't be published: the workspace links back to the folder's task.
  const here = page.url();
  await goTo(page, `/workspace/${first!.id}`);
  await page.getByText("is published from a folder.").waitFor();
  await takeSizeScreenshots(page, "folder-workspace");
  await page.getByRole("link", { name: "open its task" }).click();
  await page.waitForURL(here);
  await page.getByRole("link", { name: "Open sourdough.localhost" }).waitFor();
  await workspace.deleteSelf();
  await button("Publish again").click();
  // With the workspace gone, publishing creates a site at another address, filled from the folder.
  await until(async () => expect((await visit()).address).not.toBe(published!.url));
  expect((await visit()).text).toBe("Bread");
});
