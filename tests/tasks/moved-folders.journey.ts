import { cpSync, mkdirSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import type { VelmoDesktop } from "../../app/bridge/channels.ts";
import { launchForAda } from "../accounts.ts";
import { goTo, until } from "../launch.ts";
import { newTaskIn, pickFolder } from "../new-task.ts";

declare const velmoDesktop: VelmoDesktop;

const PAGE = `<input aria-label="Note"><script>
  const note = document.querySelector("input");
  note.value = localStorage.note ?? "";
  note.oninput = () => { localStorage.note = note.value; };
</script>`;

test("one answer is enough for all tasks of a moved parent folder; apps keep what was typed, and sites their URL", async () => {
  const { app } = await launchForAda();
  const { page } = app;
  const [before, after] = ["ann", "bob"].map((name) => join(mkdtempSync(join(app.home, `${name}-`)), "work")) as [string, string];
  const tasks: { id: string; name: string }[] = [];
  for (const name of ["shop", "shop", "bakery"]) {
    const dir = join(before, name);
    mkdirSync(dir, { recursive: true });
    writeFileSync(join(dir, "index.html"), PAGE);
    await pickFolder(app, dir);
    tasks.push({ id: await newTaskIn(page, dir), name });
  }
  const [shop, , bakery] = tasks;
  /** The field with this label in the app that the side panel shows. */
  const field = (label: string) =>
    until(async () => {
      for (const shown of await app.pagesOf("velmo-app-")) {
        const found = shown.getByRole("textbox", { name: label });
        if (await found.count()) return found;
      }
      throw new Error(`The app has no field "${label}".`);
    });
  await goTo(page, `/local/${bakery!.id}`);
  await page.getByRole("button", { name: "Show the panel" }).click();
  await (await field("Note")).fill("two rye loaves");
  const siteOf = (folder: string) =>
    page.evaluate((dir) => velmoDesktop.local.workspace.action({ type: "site:get", dir }), join(folder, "bakery"));
  const site = { workspaceId: "w1", brimloId: 1, url: "https://bakery.example" };
  await page.evaluate((site) => velmoDesktop.local.workspace.action({ type: "site:remember", site }), site);
  expect(await siteOf(before)).toEqual({ site });

  cpSync(before, after, { recursive: true });
  rmSync(before, { recursive: true });
  // Distinguishes the new page from the old one, which may still be open.
  writeFileSync(join(after, "bakery", "index.html"), PAGE.replace("Note", "Order"));
  await goTo(page, `/local/${shop!.id}`);
  await page.getByRole("button", { name: "Choose where it is now…" }).click();
  const dialog = await app.dialog("Choose a project folder");
  await dialog.getByLabel("Path").fill(join(after, "shop"));
  await dialog.getByRole("button", { name: "Use this folder" }).click();
  await page.getByText("Choose where it is now…").waitFor({ state: "detached" });
  await until(async () => {
    for (const { id, name } of tasks) {
      const answer = await page.evaluate((id) => velmoDesktop.local.call("GET", `/session/${id}`), id);
      expect(answer).toMatchObject({ ok: true, data: { directory: join(after, name) } });
    }
  });
  await goTo(page, `/local/${bakery!.id}`);
  await until(async () => expect(await (await field("Order")).inputValue()).toBe("two rye loaves"));
  expect(await siteOf(after)).toEqual({ site });
});
