import { mkdirSync, rmSync, writeFileSync } from "node:fs";
import { request } from "node:http";
import { dirname, join } from "node:path";
import { beforeAll, expect, test } from "vitest";
import type { VelmoDesktop } from "../app/bridge/channels.ts";
import { launchForAda } from "./accounts.ts";
import { type Running, until } from "./launch.ts";
import { engineOf, openTask } from "./running-engine.ts";

declare const velmoDesktop: VelmoDesktop;

let app: Running;
let person: Awaited<ReturnType<typeof launchForAda>>["person"];
const button = (name: string | RegExp) => app.page.getByRole("button", { name, exact: true });

beforeAll(async () => {
  ({ app, person } = await launchForAda());
  expect(await app.page.evaluate(() => velmoDesktop.local.start())).toEqual({ ok: true });
});

/** A task in a new folder of this name, with its panel open. */
async function openFolder(name: string, files: Record<string, string>) {
  const dir = join(app.home, name);
  for (const [path, text] of Object.entries(files)) {
    mkdirSync(dirname(join(dir, path)), { recursive: true });
    writeFileSync(join(dir, path), text);
  }
  const picked = app.page.evaluate(() => velmoDesktop.local.pickFolder());
  const dialog = await app.dialog("Choose a project folder");
  await dialog.getByRole("textbox", { name: "Path" }).fill(dir);
  await dialog.getByRole("button", { name: "Use this folder" }).click();
  expect(await picked).toBe(dir);
  const task = await openTask(engineOf(app), dir);
  await app.page.goto(`http://velmo-app.localhost/local/${task.id}`);
  await button("Show the panel").click();
  return dir;
}
/** What a visitor gets at the address of the folder's site. */
async function visit(path = "/") {
  const address = (await app.page.getByRole("link", { name: /^Open .+localhost/ }).getAttribute("href"))!;
  const { host, port } = new URL(address);
  const text = await new Promise<string>((resolve, reject) => {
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

test("a folder goes online at an address that it keeps, and what can't be published changes nothing there", async () => {
  const { page } = app;
  const dir = await openFolder("Tea & Co", { "index.html": "<h1>Green tea</h1>", "style.css": "h1{}" });
  await button("Publish").click();
  await page.getByText("Your site is live").waitFor();
  const first = await visit();
  expect(first).toMatchObject({ address: expect.stringContaining("//tea-co.localhost"), text: "<h1>Green tea</h1>" });

  writeFileSync(join(dir, "index.html"), "<h1>Black tea</h1>");
  await button("Publish again").click();
  await until(async () => expect(await visit()).toEqual({ ...first, text: "<h1>Black tea</h1>" }));

  await button("Publish again").waitFor();
  rmSync(join(dir, "index.html"));
  await button("Publish again").click();
  await page.getByText("No package.json or index.html found.").waitFor();
  expect(await visit()).toEqual({ ...first, text: "<h1>Black tea</h1>" });
  const workspaces = await person.account.listBrimlos();
  expect(workspaces.map(({ title }) => title)).toEqual(["Tea & Co website"]);
});
