/*
 * Drives the desktop app through the move of a project folder on disk and checks what survives it.
 * Each test starts the app with its own home folder, creates tasks in real folders, types into the
 * small page those folders hold, then copies the folders elsewhere and deletes the originals.
 * Reopening a task then lets the test name the new place through chooseMovedFolder, and fieldIn
 * reads the running page to see whether the typed text came along. The order matters: text has to
 * be typed before the move, and the old folder has to be gone before its task is reopened.
 */
import { cpSync, mkdirSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import type { VelmoDesktop } from "../../app/bridge/channels.ts";
import { launchForAda } from "../accounts.ts";
import { goTo, type Running, until } from "../launch.ts";
import { newTaskIn, pickFolder } from "../new-task.ts";
import { takeThemeScreenshots } from "../screenshots.ts";

declare const velmoDesktop: VelmoDesktop;

/**
 * The text is kept under the localStorage key "note" on each keystroke and read back at load.
 * Replacing "Note" by "Order" later changes the label alone, because replace is case-sensitive and
 * the script says "note", so the renamed page still reads the same key.
 */
const PAGE = `<input aria-label="Note"><script>
  const note = document.querySelector("input");
  note.value = localStorage.note ?? "";
  note.oninput = () => { localStorage.note = note.value; };
</script>`;

/** Waits for an app of the side panel that has a field with this label, and this value if one is given. Returns the field. */
const fieldIn = (app: Running, label: string, value?: string) =>
  until(async () => {
    for (const shown of await app.pagesOf("velmo-app-")) {
      const found = shown.getByRole("textbox", { name: label });
      // Counting first matters: count answers at once, while inputValue would wait for a field
      // that this app may not have. Comparing with undefined lets an empty string be asked for as
      // a value too.
      if ((await found.count()) && (value === undefined || (await found.inputValue()) === value)) return found;
    }
    throw new Error(`No app has the field "${label}"${value === undefined ? "" : ` with "${value}"`}.`);
  });

/**
 * Expects the page to show a task whose folder is gone, since only there can the first button be
 * found.
 */
async function chooseMovedFolder(app: Running, dir: string) {
  await app.page.getByRole("button", { name: "Choose where it is now…" }).click();
  const dialog = await app.dialog("Choose a project folder");
  await dialog.getByLabel("Path").fill(dir);
  await dialog.getByRole("button", { name: "Use this folder" }).click();
}

test("one answer is enough for all tasks of a moved parent folder; apps keep what was typed, and sites their URL", async () => {
  const { app } = await launchForAda();
  const { page } = app;
  const [before, after] = ["ann", "bob"].map((name) => join(mkdtempSync(join(app.home, `${name}-`)), "work")) as [string, string];
  const tasks: { id: string; name: string }[] = [];
  // Two tasks share "shop", so the single answer has to reach a second task of the same folder as
  // well as a task in a sibling folder. The recursive mkdirSync accepts that "shop" exists on the
  // second round.
  for (const name of ["shop", "shop", "bakery"]) {
    const dir = join(before, name);
    mkdirSync(dir, { recursive: true });
    writeFileSync(join(dir, "index.html"), PAGE);
    await pickFolder(app, dir);
    tasks.push({ id: await newTaskIn(page, dir), name });
  }
  const [shop, , bakery] = tasks;
  await goTo(page, `/local/${bakery!.id}`);
  await page.getByRole("button", { name: "Show the panel" }).click();
  await (await fieldIn(app, "Note")).fill("two rye loaves");
  const siteOf = (folder: string) =>
    page.evaluate((dir) => velmoDesktop.local.workspace.action({ type: "site:get", dir }), join(folder, "bakery"));
  const site = { workspaceId: "w1", brimloId: 1, url: "https://bakery.example" };
  await page.evaluate((site) => velmoDesktop.local.workspace.action({ type: "site:remember", site }), site);
  expect(await siteOf(before)).toEqual({ site });

  // Copy first, then delete: the old paths must be missing when a task is reopened.
  cpSync(before, after, { recursive: true });
  rmSync(before, { recursive: true });
  // Distinguishes the new page from the old one, which may still be open.
  writeFileSync(join(after, "bakery", "index.html"), PAGE.replace("Note", "Order"));
  await goTo(page, `/local/${shop!.id}`);
  await chooseMovedFolder(app, join(after, "shop"));
  await page.getByText("Choose where it is now…").waitFor({ state: "detached" });
  // Checks all three tasks through the app's local API. The bakery must now report work/bakery
  // under the new parent, although only work/shop was picked there.
  await until(async () => {
    for (const { id, name } of tasks) {
      const answer = await page.evaluate((id) => velmoDesktop.local.call("GET", `/session/${id}`), id);
      expect(answer).toMatchObject({ ok: true, data: { directory: join(after, name) } });
    }
  });
  await goTo(page, `/local/${bakery!.id}`);
  await until(async () => expect(await (await fieldIn(app, "Order")).inputValue()).toBe("two rye loaves"));
  // The person picked only the shop's folder.
  expect(await siteOf(after)).toEqual({ site, uncertain: true });
});

test("an app that has already run in its new folder can continue with what was typed in the old one", async () => {
  const { app } = await launchForAda();
  const { page } = app;
  const [before, after] = ["old", "new"].map((name) => join(mkdtempSync(join(app.home, `${name}-`)), "shop")) as [string, string];
  mkdirSync(before);
  writeFileSync(join(before, "index.html"), PAGE);
  await pickFolder(app, before);
  // The first task is for typing in the old folder; the second stays unopened until the folder has
  // moved.
  const [first, second] = [await newTaskIn(page, before), await newTaskIn(page, before)];
  await goTo(page, `/local/${first}`);
  await page.getByRole("button", { name: "Show the panel" }).click();
  await (await fieldIn(app, "Note")).fill("two rye loaves");

  cpSync(before, after, { recursive: true });
  rmSync(before, { recursive: true });
  writeFileSync(join(after, "index.html"), PAGE.replace("Note", "Order"));
  await pickFolder(app, after);
  await goTo(page, `/local/${await newTaskIn(page, after)}`);
  await page.getByRole("button", { name: "Show the panel" }).click();
  // Waiting for the new folder's app to show its field makes sure that it has run before the move
  // is answered, which is the situation the question below is about.
  await fieldIn(app, "Order", "");
  await goTo(page, `/local/${second}`);
  await chooseMovedFolder(app, after);
  const question = await app.dialog("Which data should the app continue with?");
  await takeThemeScreenshots(question, "which-data");
  await question.getByRole("button", { name: "Data from the old folder" }).click();
  await page.getByRole("button", { name: "Show the panel" }).click();
  await fieldIn(app, "Order", "two rye loaves");
});
