import { mkdirSync, writeFileSync } from "node:fs";
import { writeFile } from "node:fs/promises";
import { join } from "node:path";
import { expect, test } from "vitest";
import type { VelmoDesktop } from "../../app/bridge/channels.ts";
import { launchForAda } from "../accounts.ts";
import { compare } from "../benchmark.ts";
import { pickFolder } from "../new-task.ts";
import { engineOf, openTask } from "../running-engine.ts";

declare const velmoDesktop: VelmoDesktop;

test("publishing a folder", async () => {
  const { app } = await launchForAda();
  const { page } = app;
  const [dir, copy] = [join(app.home, "shop"), join(app.home, "copy")];
  for (const folder of [dir, copy]) mkdirSync(folder);
  const text = "<p>Tea, by weight or by the cup.</p>\n".repeat(28);
  const names = ["index.html", ...Array.from({ length: 1_999 }, (_, n) => `page-${n}.html`)];
  for (const name of names) writeFileSync(join(dir, name), text);
  // Link all files: publishing asks about files that no page links to.
  writeFileSync(join(dir, names[0]!), names.map((name) => `<a href="${name}">Tea</a>`).join("\n"));

  await pickFolder(app, dir);
  expect(await page.evaluate(() => velmoDesktop.local.start())).toEqual({ ok: true });
  const task = await openTask(engineOf(app), dir);
  await page.goto(`http://velmo-app.localhost/local/${task.id}`);
  await page.getByRole("button", { name: "Show the panel" }).click();
  await page.getByRole("button", { name: "Publish", exact: true }).click();

  const again = page.getByRole("button", { name: "Publish again", exact: true });
  await compare({
    name: "Publishing 2,000 small files, against writing them to the disk one by one",
    limit: 5,
    rounds: 5,
    async bare() {
      const begin = performance.now();
      for (const name of names) await writeFile(join(copy, name), text);
      return performance.now() - begin;
    },
    async ours() {
      await again.waitFor();
      // Measured inside the page, so that the test's polling doesn't slow it down.
      return again.evaluate(async (button) => {
        const begin = performance.now();
        const isBusy = () => button.ariaBusy === "true";
        const turns = (busy: boolean) =>
          new Promise<void>((resolve) => {
            const look = () => (isBusy() === busy ? resolve() : setTimeout(look, 5));
            look();
          });
        (button as HTMLElement).click();
        await turns(true);
        await turns(false);
        return performance.now() - begin;
      });
    },
  });
}, 120_000);
