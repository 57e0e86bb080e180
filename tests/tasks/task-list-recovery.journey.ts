/*
 * Clears the task list in the page's storage and blocks the engine's store, then checks that a new
 * launch reports the problem and that "Try again" brings the task back once the store is in place.
 */
import { renameSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { newPerson, signIn } from "../accounts.ts";
import { launch } from "../launch.ts";
import { newNamedTask } from "../new-task.ts";

test("a lost task list is restored from the engine, or the sidebar says why not", async () => {
  let app = await launch();
  const { home } = app;
  await signIn(app, (await newPerson(app, "ada")).token);
  await newNamedTask(app.page, "Opening hours");
  const task = () => app.page.getByRole("link", { name: "Opening hours" });
  await task().waitFor();
  // Chromium starts with an empty storage if it can't open its files on a full disk.
  await app.page.evaluate(() => localStorage.clear());
  await app.stop();
  const store = join(home, "config/Velmo Test/agent-store");
  renameSync(store, `${store}-away`);
  // An empty file takes the store's place for the second launch, while the real one waits under
  // the "-away" name.
  writeFileSync(store, "");

  app = await launch({ home });
  const problem = app.page.getByText("Your tasks on this computer didn’t load.");
  await problem.waitFor();
  rmSync(store);
  renameSync(`${store}-away`, store);
  await problem.getByRole("button", { name: "Try again" }).click();
  await task().waitFor();
  expect(await problem.count()).toBe(0);
});
