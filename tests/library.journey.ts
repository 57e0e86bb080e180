import type { RpcStub } from "capnweb";
import { beforeAll, expect, test } from "vitest";
import type { Workspace } from "../server-api/index.ts";
import { newPerson, signIn } from "./accounts.ts";
import { launch, type Running, until } from "./launch.ts";

type Person = Awaited<ReturnType<typeof newPerson>>;
let app: Running;
let ada: Person;
let noor: Person;

async function make({ account }: Person, title: string, outputs: Record<string, "SITE" | null>) {
  const workspace = (await account.newBrimlo()) as unknown as RpcStub<Workspace>;
  for (const [name, kind] of Object.entries(outputs)) await workspace.createBrimlo(name, null, kind);
  await workspace.setTitle(title);
  return workspace;
}
const open = (path: string) => app.page.goto(`http://velmo-app.localhost${path}`);
const outputs = () => app.page.getByRole("list", { name: "Outputs" }).getByRole("listitem");
const shown = async (...titles: string[]) =>
  until(async () => expect((await outputs().getByRole("strong").allTextContents()).sort()).toEqual(titles.sort()));

beforeAll(async () => {
  app = await launch();
  [ada, noor] = [await newPerson(app, "ada"), await newPerson(app, "noor")];
  await make(ada, "Harbour Bakery", { "Bread orders": null, "Harbour site": "SITE" });
  await (await make(noor, "Finance", { "Quarterly review": null })).addCollaborator("ada", "use");
  await (await make(noor, "Kitchen", { "Kitchen rota": null })).addCollaborator("ada", "build");
  await signIn(app, ada.token);
});

test("the library finds outputs by kind, owner and words at once, and changes them in their workspaces", async () => {
  const { page } = app;
  await open("/outputs");
  await shown("Bread orders", "Harbour site", "Quarterly review", "Kitchen rota");
  await page.getByRole("tab", { name: "Apps" }).click();
  await page.getByRole("button", { name: "Yours and shared" }).click();
  // How many of each there are among the apps.
  await page.getByRole("menuitemradio", { name: "Created by you 1" }).waitFor();
  await page.getByRole("menuitemradio", { name: "Shared with you 2" }).click();
  await shown("Quarterly review", "Kitchen rota");
  expect(await page.getByRole("tab", { name: "Sites" }).getAttribute("title")).toBe("0");
  await page.getByLabel("Search files").fill("noor fin");
  await shown("Quarterly review");
  await outputs().getByRole("button", { name: "Output actions" }).click();
  await page.getByRole("menuitem", { name: "Open workspace" }).waitFor();
  expect(await page.getByRole("menuitem").allTextContents()).toEqual(["Open", "Open workspace"]);
  await page.keyboard.press("Escape");

  await page.getByLabel("Search files").fill("rota");
  await shown("Kitchen rota");
  await outputs().getByRole("button", { name: "Output actions" }).click();
  await page.getByRole("menuitem", { name: "Rename" }).click();
  await page.getByLabel("Name", { exact: true }).fill("Sunday rota");
  await page.keyboard.press("Enter");
  await shown("Sunday rota");
  const titles = async () => (await noor.account.listOutputs()).outputs.map(({ title }) => title);
  expect(await titles()).toContain("Sunday rota");
  await outputs().getByRole("button", { name: "Output actions" }).click();
  await page.getByRole("menuitem", { name: "Remove" }).click();
  await page.getByRole("alertdialog").getByRole("button", { name: "Remove" }).click();
  await page.getByText("No outputs match").waitFor();
  expect(await titles()).toEqual(["Quarterly review"]);

  await open("/outputs");
  await page.getByRole("link", { name: "Bread orders" }).click();
  await page.getByRole("heading", { name: "Harbour Bakery" }).waitFor();
});
