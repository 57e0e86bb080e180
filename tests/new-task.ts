import { expect } from "vitest";
import type { VelmoDesktop } from "../app/bridge/channels.ts";
import { type Running, until } from "./launch.ts";

declare const velmoDesktop: VelmoDesktop;
type Page = Running["page"];

/** A task in a new folder of this name. */
export const newTask = (page: Page, name: string) =>
  page.evaluate(async (name) => {
    await velmoDesktop.local.start();
    const folder = (await velmoDesktop.local.newTaskFolder(name)) as string;
    const made = await velmoDesktop.local.call("POST", "/session", { directory: folder }, {});
    return { id: (made.data as { id: string }).id, folder };
  }, name);

/** One that also has this name in the list of tasks. */
export async function newNamedTask(page: Page, title: string) {
  const { id, folder: directory } = await newTask(page, title);
  const named = [id, directory, title] as const;
  await page.evaluate(
    ([id, directory, title]) => velmoDesktop.local.call("PATCH", `/session/${id}`, { directory }, { title }),
    named,
  );
  return id;
}

/** Opens the page of such a task, and gives its message box. */
export async function openNewTask(page: Page, name: string) {
  await page.goto(`http://velmo-app.localhost/local/${(await newTask(page, name)).id}`);
  const box = page.getByRole("textbox", { name: "Message" });
  await until(async () => expect(await box.isEnabled()).toBe(true), 20_000);
  return box;
}
