/*
 * Uses a spreadsheet inside its frame as a person would, by clicks and keys, and compares two
 * views of it. `shown` reads the results in the rows of the page, while `typed` reads the stored
 * entries through `kept`, a connection beside the page. `kept` also plays the second writer. The
 * steps build on one another in one workbook, so their order matters.
 */
import type { RpcStub } from "capnweb";
import type { FrameLocator, Page } from "playwright-core";
import { beforeAll, expect, test } from "vitest";
import type { BrimloConnection, Workspace } from "../server-api/index.ts";
import { newPerson, signIn } from "./accounts.ts";
import { launch, until } from "./launch.ts";

let page: Page;
let sheet: FrameLocator;
let kept: BrimloConnection;
beforeAll(async () => {
  const app = await launch();
  const ada = await newPerson(app, "ada");
  const workspace = (await ada.account.newBrimloFromBlueprint("spreadsheet")) as unknown as RpcStub<Workspace>;
  const { id, defaultBrimloId } = await workspace.getMetadata();
  kept = (await (await workspace.getBrimlo(defaultBrimloId!)).connectToBrimlo()) as unknown as BrimloConnection;
  page = app.page;
  await signIn(app, ada.token);
  await page.goto(`http://velmo-app.localhost/workspace/${id}`);
  sheet = page.frameLocator('iframe[title="App UI"]');
});

type Workbook = {
  sheetOrder: string[];
  sheets: Record<string, { name: string }>;
  cells: Record<string, Record<string, { value: string }>>;
};
/**
 * Gives the raw entries by sheet name and place: the cell that `shown` gives as $13.50 is
 * =SUM(D1:D3) here.
 */
async function typed() {
  const { sheetOrder, sheets, cells } = (await kept.getDocument!()) as Workbook;
  return Object.fromEntries(
    sheetOrder.map((id) => [
      sheets[id]!.name,
      Object.fromEntries(Object.entries(cells[id]!).map(([place, { value }]) => [place, value])),
    ]),
  );
}
/** What the rows show, without the empty cells. */
const shown = () =>
  sheet.locator("tbody tr").evaluateAll((rows) =>
    rows
      .map((row) =>
        [...row.querySelectorAll("td")]
          .map((cell) => cell.textContent.trim())
          .filter(Boolean)
          .join(" "),
      )
      .filter(Boolean),
  );
/**
 * "D2" becomes row 2 and column 68 − 64 = 4. The heading row is number 0, so the row needs no
 * shift. One letter is read, so this reaches columns A to Z.
 */
const go = (place: string) =>
  sheet
    .getByRole("row")
    .nth(Number(place.slice(1)))
    .locator(`[aria-colindex="${place.charCodeAt(0) - 64}"]`)
    .click();
/** Types into one cell after the other. */
async function write(...cells: string[]) {
  // The keys go to whatever has the focus, so a cell must be chosen with `go` before; Tab enters
  // the text and moves one cell to the right.
  for (const text of cells) {
    await page.keyboard.type(text);
    await page.keyboard.press("Tab");
  }
}

test("people calculate in a sheet, change its rows and sheets, and take it back", async () => {
  await go("A1");
  await write("Rolls", "12", "$0.60", "=B1*C1");
  await go("A2");
  await write("Bread", "3", "$2.10");
  // A copied formula works with its new neighbours.
  await go("D1");
  await page.keyboard.press("Control+c");
  await page.keyboard.press("ArrowDown");
  // =B1*C1 arrives in D2 as =B2*C2, which gives 3 × 2.10 = 6.30.
  await page.keyboard.press("Control+v");
  await page.keyboard.press("ArrowDown");
  // While a formula waits for a value, a press names a cell.
  await page.keyboard.type("=SUM(");
  await go("D1");
  await page.keyboard.type(":");
  await go("D2");
  // The line break is typed as Enter and finishes the formula in D3: 7.20 + 6.30 = 13.50.
  await page.keyboard.type(")\n");
  await until(async () => expect(await shown()).toEqual(["Rolls 12 $0.60 $7.20", "Bread 3 $2.10 $6.30", "$13.50"]));

  await go("A2");
  await sheet.getByLabel("Rows and columns").click();
  await sheet.getByRole("button", { name: "Insert row above" }).click();
  await write("Cakes", "1", "$9", "=B2*C2");
  // The sum has moved from D3 to D4 and covers the new row too: 7.20 + 9 + 6.30 = 22.50.
  const rows = ["Rolls 12 $0.60 $7.20", "Cakes 1 $9 $9", "Bread 3 $2.10 $6.30", "$22.50"];
  await until(async () => expect(await shown()).toEqual(rows));

  await sheet.getByRole("button", { name: "Add a sheet" }).click();
  await go("A1");
  await page.keyboard.type("=Sheet1!D4*2\n");
  await sheet.getByRole("tab", { name: "Sheet1" }).click();
  await sheet.getByRole("tab", { name: "Sheet1" }).dblclick();
  // With a slash in its name the sheet has to be quoted in formulas, so the other sheet's
  // reference must be rewritten and not just renamed.
  await page.keyboard.type("Q1/Q2\n");
  await until(async () =>
    expect(await typed()).toMatchObject({ "Q1/Q2": { D4: "=SUM(D1:D3)" }, Sheet2: { A1: "='Q1/Q2'!D4*2" } }),
  );

  // Others write meanwhile, and one's own steps can still be taken back.
  await kept.writeSheet!({ sheet: "Q1/Q2", from: "A5", rows: [["From Ben"]] });
  await until(async () => expect(await shown()).toEqual([...rows, "From Ben"]));
  await go("A1");
  await page.keyboard.press("Control+a");
  await page.keyboard.press("Delete");
  // Waits until the deletion is in the document before it is undone. It took the other writer's
  // cell as well, so the undo must bring that back too.
  await until(async () => expect((await typed())["Q1/Q2"]).toEqual({}));
  await page.keyboard.press("Control+z");
  await until(async () => expect(await shown()).toEqual([...rows, "From Ben"]));
});
