import { expect } from "vitest";
import type { VelmoDesktop } from "../app/bridge/channels.ts";
import { goTo, type Running, until } from "./launch.ts";

declare const velmoDesktop: VelmoDesktop;
type Page = Running["page"];

/** Lets the application into a folder as a person does. */
export async function pickFolder(app: Running, dir: string) {
  const picked = app.page.evaluate(() => velmoDesktop.local.pickFolder());
  const dialog = await app.dialog("Choose a project folder");
  await dialog.getByRole("textbox", { name: "Path" }).fill(dir);
  await dialog.getByRole("button", { name: "Use this folder" }).click();
  expect(await picked).toBe(dir);
}

/** A task in this folder, which Velmo made or the person chose. */
export const newTaskIn = (page: Page, folder: string) =>
  page.evaluate(async (directory) => {
    await velmoDesktop.local.start();
    const made = await velmoDesktop.local.call("POST", "/session", { directory }, {});
    return (made.data as { id: string }).id;
  }, folder);

/** A task in a new folder of this name. */
export async function newTask(page: Page, name: string) {
  const folder = (await page.evaluate((name) => velmoDesktop.local.newTaskFolder(name), name)) as string;
  return { id: await newTaskIn(page, folder), folder };
}

/** One that also has this name in the list of tasks. */
export async function newNamedTask(page: Page, title: string) {
  const task = await newTask(page, title);
  await page.evaluate(
    ([{ id, folder: directory }, title]) => velmoDesktop.local.call("PATCH", `/session/${id}`, { directory }, { title }),
    [task, title] as const,
  );
  return task;
}

/** Opens the page of a task, and gives its message box once it can be written in. */
export async function openPageOf(page: Page, id: string) {
  await goTo(page, `/local/${id}`);
  const box = page.getByRole("textbox", { name: "Message" });
  await until(async () => expect(await box.isEnabled()).toBe(true), 20_000);
  return box;
}

/** The same for a new one. */
export const openNewTask = async (page: Page, name: string) => openPageOf(page, (await newTask(page, name)).id);
