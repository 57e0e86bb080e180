import { expect } from "vitest";
import type { VelmoDesktop } from "../app/bridge/channels.ts";
import { goTo, type Running, until } from "./launch.ts";

declare const velmoDesktop: VelmoDesktop;
type Page = Running["page"];

/** Gives the application access to a folder through the folder dialog. */
export async function pickFolder(app: Running, dir: string) {
  const picked = app.page.evaluate(() => velmoDesktop.local.pickFolder());
  const dialog = await app.dialog("Choose a project folder");
  await dialog.getByRole("textbox", { name: "Path" }).fill(dir);
  await dialog.getByRole("button", { name: "Use this folder" }).click();
  expect(await picked).toBe(dir);
}

/** Creates a task in a folder that Velmo created or the person chose. */
export const newTaskIn = (page: Page, folder: string) =>
  page.evaluate(async (directory) => {
    await velmoDesktop.local.start();
    const made = await velmoDesktop.local.call("POST", "/session", { directory }, {});
    return (made.data as { id: string }).id;
  }, folder);

/** Creates a task in a new folder with this name. */
export async function newTask(page: Page, name: string) {
  const folder = (await page.evaluate((name) => velmoDesktop.local.newTaskFolder(name), name)) as string;
  return { id: await newTaskIn(page, folder), folder };
}

/** Creates a task that also has this title in the task list. */
export async function newNamedTask(page: Page, title: string) {
  const task = await newTask(page, title);
  await page.evaluate(
    ([{ id, folder: directory }, title]) => velmoDesktop.local.call("PATCH", `/session/${id}`, { directory }, { title }),
    [task, title] as const,
  );
  return task;
}

/** Opens a task's page, and returns its message field as soon as the field is editable. */
export async function openPageOf(page: Page, id: string) {
  await goTo(page, `/local/${id}`);
  const box = page.getByRole("textbox", { name: "Message" });
  await until(async () => expect(await box.isEnabled()).toBe(true), 20_000);
  return box;
}

/** The same for a new task. */
export const openNewTask = async (page: Page, name: string) => openPageOf(page, (await newTask(page, name)).id);
