/*
 * Tests a spreadsheet app inside the workspace page, where it runs in an iframe. The person's part
 * is played with keys and clicks in that frame, while a direct connection to the app reads the
 * stored workbook and writes to it as an agent or colleague would. Expectations compare either the
 * stored text or the displayed cells, and wait for them because saving takes a moment. The
 * workbook is shared and its sheets stay from test to test, so most of the tests work in a sheet
 * of their own.
 */
import type { RpcStub } from "capnweb";
import { chromium, type FrameLocator, type Page } from "playwright-core";
import { beforeAll, expect, onTestFinished, test } from "vitest";
import type { Brimlo, BrimloConnection, Workspace } from "../../server-api/index.ts";
import { newPerson, signIn } from "../accounts.ts";
import { goTo, launch, until } from "../launch.ts";
import { takeScreenshot } from "../screenshots.ts";
import { subscribeToCopy, write as writeCode } from "../scripted-workspace.ts";
import { slowConnection } from "../slow-connection.ts";

let page: Page;
let sheet: FrameLocator;
let address: string;
let workspace: RpcStub<Workspace>;
let app: RpcStub<Brimlo>;
/**
 * The direct connection to the app. It doesn't depend on the page, so it also works while a page
 * is offline or showing something else.
 */
let kept: BrimloConnection;
beforeAll(async () => {
  const studio = await launch();
  const ada = await newPerson(studio, "ada");
  workspace = (await ada.account.newBrimloFromBlueprint("spreadsheet")) as unknown as RpcStub<Workspace>;
  const { id, defaultBrimloId } = await workspace.getMetadata();
  app = (await workspace.getBrimlo(defaultBrimloId!)) as unknown as RpcStub<Brimlo>;
  kept = (await app.connectToBrimlo()) as unknown as BrimloConnection;
  page = studio.page;
  await signIn(studio, ada.token);
  address = `http://velmo-app.localhost/workspace/${id}`;
  await goTo(page, `/workspace/${id}`);
  // A frame locator looks up the iframe anew for each action, so it stays valid after reloads and
  // navigation.
  sheet = page.frameLocator('iframe[title="App UI"]');
});

/**
 * The part of the stored document that the tests read. Cells are found by the sheet's id and then
 * by a place such as “B2”, and a value is the stored text, so a formula and not its result.
 */
type Workbook = {
  revision: number;
  sheetOrder: string[];
  sheets: Record<string, { name: string }>;
  cells: Record<string, Record<string, { value: string }>>;
};
/** Writes like an agent that has just read the workbook. */
async function writeAsAgent(asked: object) {
  const { revision } = (await kept.getDocument!()) as Workbook;
  // The revision tells the app which state the writer has seen. It comes after the spread, so it
  // wins over one in the argument.
  await kept.writeSheet!({ ...asked, revision });
}
/**
 * Returns the stored text by sheet name and place, for example { Sheet2: { A1: "=Sheet1!D4*2" } }.
 * An emptied sheet gives {}.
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
/** The displayed cells by row, without empty ones. */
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
 * Clicks a cell by its name. For “D2”, row 2 is right without subtracting 1, because row 0 is the
 * header, and “D” has the code 68, which gives column 4. This works for columns A to Z.
 */
const go = (place: string) =>
  sheet
    .getByRole("row")
    .nth(Number(place.slice(1)))
    .locator(`[aria-colindex="${place.charCodeAt(0) - 64}"]`)
    .click();
/** Types into consecutive cells. */
async function write(...cells: string[]) {
  // Tab confirms each text and moves one cell to the right, so the selection ends up after the
  // last cell written.
  for (const text of cells) {
    await page.keyboard.type(text);
    await page.keyboard.press("Tab");
  }
}

test("formulas, row and sheet operations, and undo work in a sheet", async () => {
  await go("A1");
  await write("Rolls", "12", "$0.60", "=B1*C1");
  await go("A2");
  await write("Bread", "3", "$2.10");
  // References in a copied formula are adjusted.
  await go("D1");
  await page.keyboard.press("Control+c");
  await page.keyboard.press("ArrowDown");
  await page.keyboard.press("Control+v");
  await page.keyboard.press("ArrowDown");
  // While a formula is being typed, a click inserts a reference to the cell.
  await page.keyboard.type("=SUM(");
  // This click adds D1 to the open formula and the next one D2, so the cell gets =SUM(D1:D2). The
  // “\n” that is typed at the end presses Enter.
  await go("D1");
  await page.keyboard.type(":");
  await go("D2");
  await page.keyboard.type(")\n");
  // 12 × 0.60 is 7.20, and the copied formula became =B2*C2, so 3 × 2.10 is 6.30. The results take
  // over the currency format of the prices.
  await until(async () => expect(await shown()).toEqual(["Rolls 12 $0.60 $7.20", "Bread 3 $2.10 $6.30", "$13.50"]));

  await go("A2");
  await sheet.getByLabel("Rows and columns").click();
  await sheet.getByRole("button", { name: "Insert row above" }).click();
  // Typing continues right after the insertion, so the selection has to be in the new row.
  await write("Cakes", "1", "$9", "=B2*C2");
  // The sum has to include the inserted row: 7.20 + 9.00 + 6.30 is 22.50.
  const rows = ["Rolls 12 $0.60 $7.20", "Cakes 1 $9 $9.00", "Bread 3 $2.10 $6.30", "$22.50"];
  await until(async () => expect(await shown()).toEqual(rows));

  await sheet.getByRole("button", { name: "Add a sheet" }).click();
  await go("A1");
  await page.keyboard.type("=Sheet1!D4*2\n");
  await sheet.getByRole("tab", { name: "Sheet1" }).click();
  await sheet.getByRole("tab", { name: "Sheet1" }).dblclick();
  // A name with a slash has to be quoted in references, so the formula in Sheet2 must be rewritten
  // and not just get the new name.
  await page.keyboard.type("Q1/Q2\n");
  await until(async () =>
    expect(await typed()).toMatchObject({ "Q1/Q2": { D4: "=SUM(D1:D3)" }, Sheet2: { A1: "='Q1/Q2'!D4*2" } }),
  );

  // The person's own steps can still be undone after edits by others.
  await writeAsAgent({ sheet: "Q1/Q2", from: "A5", rows: [["From Ben"]] });
  await until(async () => expect(await shown()).toEqual([...rows, "From Ben"]));
  await go("A1");
  await page.keyboard.press("Control+a");
  await page.keyboard.press("Delete");
  // This also deletes the row that Ben wrote. A single undo has to bring back his text along with
  // the person's own.
  await until(async () => expect((await typed())["Q1/Q2"]).toEqual({}));
  await page.keyboard.press("Control+z");
  await until(async () => expect(await shown()).toEqual([...rows, "From Ben"]));
});

test("during an IME composition, Enter accepts the word and leaves the field open", async () => {
  await sheet.getByRole("button", { name: "Add a sheet" }).click();
  // Playwright's keyboard has no IME compositions, so they are sent through the browser's
  // debugging protocol.
  const keyboard = await page.context().newCDPSession(page);
  // Plays one word as an input method does: the sounds appear as a composition, Enter picks the
  // word, and the word replaces the sounds. Key code 229 is what browsers report for a key that
  // the input method handles, so the app must not take this Enter for its own.
  async function compose(sounds: string, word: string) {
    await keyboard.send("Input.imeSetComposition", { text: sounds, selectionStart: sounds.length, selectionEnd: sounds.length });
    await keyboard.send("Input.dispatchKeyEvent", { type: "rawKeyDown", key: "Enter", windowsVirtualKeyCode: 229 });
    await keyboard.send("Input.insertText", { text: word });
  }
  await sheet.getByRole("tab", { selected: true }).dblclick();
  await compose("うりあげ", "売上");
  await compose("いちがつ", "一月");
  // Only this Enter is meant for the app. The tab's name contains both words, so the field was
  // still open after the first.
  await page.keyboard.press("Enter");
  await sheet.getByRole("tab", { name: "売上一月" }).waitFor();

  await go("A1");
  await compose("りんご", "林檎");
  await compose("みっつ", "三つ");
  await page.keyboard.press("Enter");
  // Digits typed in full width have to count as a number. The cell shows 12, and the formula below
  // can multiply it.
  await compose("12", "１２");
  await page.keyboard.press("Enter");
  await sheet.getByLabel("Content of the cell").click();
  // The formula arrives in full-width characters and in two parts. It has to work like =A2*2,
  // which gives 24.
  await compose("=", "＝Ａ２＊");
  await compose("2", "２");
  await page.keyboard.press("Enter");
  await until(async () => expect(await shown()).toEqual(["林檎三つ", "12", "24"]));
});

test("numbers are never truncated to other numbers, a row shows all its text, and copied cells are a table", async () => {
  // The first columns are made too narrow for their content. 12345 turns into ### because fewer
  // digits would be another number, while 10/3 may lose decimals. The cell with 3,0 goes with
  // decimal commas in the results, such as 6,00.
  await kept.writeSheet!({
    sheet: "Fits",
    rows: [
      ["12345", "=10/3", "2026-03-05 14:30"],
      ["A sentence of several lines", "one\ntwo"],
      ["3,0", "=A3*2"],
    ],
    formats: { A2: { wrap: true } },
    colWidths: { 0: 40, 1: 60 },
  });
  await sheet.getByRole("tab", { name: "Fits" }).click();
  await until(async () =>
    expect(await shown()).toEqual([
      expect.stringMatching(/^### 3,3+ 2026-03-05 14:30$/),
      "A sentence of several lines one\ntwo",
      "3,0 6,00",
    ]),
  );
  await takeScreenshot(page, "sheet-fits");
  for (const name of [/^A sentence/, /^one/]) {
    const cell = sheet.getByRole("cell", { name });
    // No text is cut off at the bottom, neither in the cell that wraps nor in the one with a line
    // break.
    expect(await cell.evaluate(({ scrollHeight, clientHeight }) => scrollHeight <= clientHeight)).toBe(true);
  }
  await go("A1");
  await page.keyboard.press("Control+a");
  const copied = await sheet.getByRole("textbox", { name: /^A1/ }).evaluate((field) => {
    // The copy event brings its own DataTransfer, which the app fills. The test can read the HTML
    // from it without using the system clipboard.
    const clipboardData = new DataTransfer();
    field.dispatchEvent(new ClipboardEvent("copy", { clipboardData, bubbles: true, cancelable: true }));
    return clipboardData.getData("text/html");
  });
  // The copy contains what the cell displays, 6,00, and not its formula.
  expect(copied).toContain("<tr><td>3,0</td><td>6,00</td>");
});

test("sums, formulas and pasted files with decimal commas are correct, and a paste is one undo step", async () => {
  // Mixes numbers with text on purpose. The number 1.234 is stored as “1,234” in this sheet with
  // decimal commas, while the text “1.234” stays as it is and means 1234. The null leaves B2
  // empty.
  await writeAsAgent({
    sheet: "Kasse",
    rows: [
      ["1.250,00", 1.234, "1.234", 2, "=AVERAGE(D1:D2)"],
      ["1.234", null, "=C1*2", 3, "=E1*1000"],
    ],
    formats: { E2: { nf: "number" } },
  });
  const cells = async () => (await typed()).Kasse;
  await sheet.getByRole("tab", { name: "Kasse" }).click();
  await go("A3");
  // A formula may be typed with a German function name, semicolons and a decimal comma. It is
  // stored in one notation, as =SUM(A1:A2,0.5).
  await page.keyboard.type("=SUMME(A1:A2;0,5)");
  const others = { B1: "1,234", C1: "1.234", C2: "=C1*2", D1: "2", D2: "3", E1: "=AVERAGE(D1:D2)", E2: "=E1*1000" };
  const before = { A1: "1.250,00", A2: "1.234", A3: "=SUM(A1:A2,0.5)", ...others };
  await until(async () => expect(await cells()).toEqual(before));
  // The field is still open.
  expect(await sheet.getByRole("textbox", { name: /^A3/ }).inputValue()).toBe("=SUMME(A1:A2;0,5)");
  await page.keyboard.press("Enter");
  // With the point as a thousands separator, 1250 + 1234 + 0,5 is 2.484,50, and C1*2 is 2.468,00.
  // The average of 2 and 3 is 2,5, and a thousand times that is 2.500,00.
  await until(async () => expect(await shown()).toEqual(["1.250,00 1,234 1.234 2 2,5", "1.234 2.468,00 3 2.500,00", "2.484,50"]));

  // Sends a paste event with plain text to the field of the selected cell, which must be in column
  // A. The text is passed as an argument because the callback runs in the browser and can't see
  // the test's variables.
  const paste = (text: string) =>
    sheet.getByRole("textbox", { name: /^A\d/ }).evaluate((field, text) => {
      const clipboardData = new DataTransfer();
      clipboardData.setData("text/plain", text);
      field.dispatchEvent(new ClipboardEvent("paste", { clipboardData, bubbles: true, cancelable: true }));
    }, text);
  // Each pasted text is listed with the cells it has to add. Semicolons, commas and tabs can
  // separate columns, but a comma must not do so in prices, sentences or formulas. Quotes keep a
  // semicolon inside a cell, and the line break at the end adds no row.
  const pasted: [text: string, cells: object][] = [
    [
      'Ware;Preis;Summe\r\n"Brot; dunkel";2,50;"=RUNDEN(B5;1)"\r\n',
      { A4: "Ware", B4: "Preis", C4: "Summe", A5: "Brot; dunkel", B5: "2,50", C5: "=ROUND(B5,1)" },
    ],
    ["Item,Price\nBread,2.50", { A4: "Item", B4: "Price", A5: "Bread", B5: "2.50" }],
    ["Ware\tPreis\nBrot, dunkel\t2,50", { A4: "Ware", B4: "Preis", A5: "Brot, dunkel", B5: "2,50" }],
    ["12,50\n9,90 €", { A4: "12,50", A5: "9,90 €" }],
    ["12,- €\n15,- €", { A4: "12,- €", A5: "15,- €" }],
    ["Dear Ada, thanks\nDear Ben, bye", { A4: "Dear Ada, thanks", A5: "Dear Ben, bye" }],
    ["=SUMME(A1;A2)\n=SUMME(A1;B1)", { A4: "=SUM(A1,A2)", A5: "=SUM(A1,B1)" }],
  ];
  for (const [text, found] of pasted) {
    await go("A4");
    await paste(text);
    await until(async () => expect(await cells()).toEqual({ ...before, ...found }));
    // One undo has to remove the whole paste. It also restores the state from which the next text
    // starts.
    await page.keyboard.press("Control+z");
    await until(async () => expect(await cells()).toEqual(before));
  }

  // Other people write decimal points: no number changes its value, and the sheet keeps its format.
  await writeAsAgent({ sheet: "Kasse", from: "F1", rows: [["12.5"], ["1.234"], ["7.25"], ["0.5"], ["0.75"]] });
  await until(async () =>
    expect(await shown()).toEqual([
      "1.250,00 1,234 1.234 2 2,5 12.5",
      "1.234 2.468,00 3 2.500,00 1.234",
      "2.484,50 7.25",
      "0.5",
      "0.75",
    ]),
  );
  // An additional digit doesn't change how a number is read.
  await go("F1");
  await page.keyboard.press("F2");
  // F2 opens the cell with its text, so 12.5 becomes 12.525. Read with a thousands separator that
  // would be 12525, but the doubled value of 25,05 shows that the point is still a decimal one.
  await write("25", "=F1*2");
  await until(async () => expect((await shown())[0]).toBe("1.250,00 1,234 1.234 2 2,5 12.525 25,05"));
});

test("a sheet shows how it read an ambiguous value, and one click changes that", async () => {
  await writeAsAgent({ sheet: "Neu", rows: [["1.1"], ["1.2"], ["2.1"]] });
  // As text, “1.250” could be 1.25 or 1250. The app refuses to guess for an agent and asks for a
  // real number.
  await expect(writeAsAgent({ sheet: "Neu", from: "D1", rows: [["1.250"]] })).rejects.toThrow("Give numbers as such");
  await sheet.getByRole("tab", { name: "Neu" }).click();
  const says = (text: string) => sheet.getByRole("status").getByText(text, { exact: true }).waitFor();
  await go("B1");
  await page.keyboard.type("1.250\n2.300\n");
  // Enter has already moved the selection on, but the status still speaks about the value that was
  // just entered.
  await says("2.300 is 2.3");
  await takeScreenshot(page, "sheet-reading");
  await sheet.getByRole("button", { name: "Make it 2300" }).click();
  await says("2.300 is 2300");
  await go("B1");
  // The click was made for 2.300, but it also changes how the value typed before it is read.
  await says("1.250 is 1250");
  // The chosen number format now applies to what this person types.
  await go("B3");
  await page.keyboard.type("3.400\n");
  await says("3.400 is 3400");
  await page.keyboard.type("=SUM(B1:B3)\n");
  // 1250 + 2300 + 3400 is 6.950,00. Column A keeps its decimal points.
  await until(async () => expect(await shown()).toEqual(["1.1 1.250", "1.2 2.300", "2.1 3.400", "6.950,00"]));

  await go("C1");
  await page.keyboard.type("3/5/2026\n");
  await says("3/5/2026 is 5 Mar 2026");
  await sheet.getByRole("button", { name: "Make it 3 May 2026" }).click();
  await go("C2");
  // After the choice above, dates are read with the day first: from 3 May to 4 May is 1 day. With
  // the month first it would be 31 days, from 5 March to 5 April.
  await write("4/5/2026", "=C2-C1");
  await until(async () => expect((await shown())[1]).toBe("1.2 2.300 4/5/2026 1"));
  // For an agent the date is ambiguous, so it stays text.
  await writeAsAgent({ sheet: "Neu", from: "C4", rows: [["6/5/2026"]] });
  await go("C4");
  await says("6/5/2026 is text");
  await sheet.getByRole("button", { name: "Make it 6 May 2026" }).click();
  await says("6/5/2026 is 6 May 2026");
  await go("C3");
  await page.keyboard.type("(1)\n");
  await says("(1) is -1");
  await sheet.getByRole("button", { name: "Make it text" }).click();
  await says("(1) is text");
  // Undo takes back the choice and not the entry, so (1) counts as -1 again.
  await page.keyboard.press("Control+z");
  await go("C3");
  await says("(1) is -1");
});

test("typed text is saved without Enter, and never over newer text of another person", async () => {
  const cells = async () => (await typed()).Notes;
  const agentWrites = (from: string, text: string) => writeAsAgent({ sheet: "Notes", from, rows: [[text]] });
  await agentWrites("A1", "1000");
  await sheet.getByRole("tab", { name: "Notes" }).click();
  // The field is named after the selected cell, so this locator follows the selection within
  // column A.
  const field = sheet.getByRole("textbox", { name: /^A\d/ });

  // The change arrives while the field is still open.
  await go("A2");
  await page.keyboard.type("Party");
  await until(async () => expect(await cells()).toEqual({ A1: "1000", A2: "Party" }));
  // Moves the focus to the surrounding page, out of the frame. Leaving the field must not save
  // “Party” again over what the agent writes next.
  await page.getByRole("combobox", { name: "Message" }).click();
  await agentWrites("A2", "Item");
  await until(async () => expect(await field.inputValue()).toBe("Item"));
  await go("A1");
  // Opens the cell without changing it. When the field is left, the old 1000 must not overwrite
  // the agent's 1250.
  await page.keyboard.press("F2");
  await agentWrites("A1", "1250");
  await page.getByRole("combobox", { name: "Message" }).click();
  await until(async () => expect(await field.inputValue()).toBe("1250"));

  // Escape reverts only the person's own text, even if it was already saved several times.
  await field.click();
  await page.keyboard.press("End");
  await page.keyboard.type(" or");
  await until(async () => expect(await cells()).toEqual({ A1: "1250 or", A2: "Item" }));
  await page.getByRole("combobox", { name: "Message" }).click();
  await field.click();
  await page.keyboard.press("End");
  await page.keyboard.type(" so");
  await until(async () => expect(await cells()).toEqual({ A1: "1250 or so", A2: "Item" }));
  // The text goes back past the saved “1250 or” to “1250”, which is what the other person wrote.
  await page.keyboard.press("Escape");
  await until(async () => expect(await cells()).toEqual({ A1: "1250", A2: "Item" }));

  // Typing into a cell is one undo step, even with a pause.
  await go("A2");
  await page.keyboard.type("Thing");
  await until(async () => expect(await cells()).toEqual({ A1: "1250", A2: "Thing" }));
  await page.keyboard.type("s\n");
  await until(async () => expect(await cells()).toEqual({ A1: "1250", A2: "Things" }));
  // A colleague has formatted the cell since.
  const isBold = (name: string) =>
    until(async () => expect(await sheet.getByRole("cell", { name, exact: true }).getAttribute("style")).toContain("700"));
  await writeAsAgent({ sheet: "Notes", formats: { A2: { b: true } } });
  await isBold("Things");
  // Undo goes from “Things” straight to “Item”, without stopping at the saved “Thing”. It restores
  // the text only, so the colleague's bold type stays.
  await page.keyboard.press("Control+z");
  await until(async () => expect(await cells()).toEqual({ A1: "1250", A2: "Item" }));
  await isBold("Item");

  await go("A2");
  await page.keyboard.type("Thing");
  // Leaves the sheet while the field is still open. What was typed has to be saved on the way out.
  await page.getByRole("link", { name: "Library" }).click();
  await until(async () => expect(await cells()).toEqual({ A1: "1250", A2: "Thing" }));
});

test("offline input is saved after the reconnect, also if the person has left the page", async () => {
  // A second page in the same browser context shares the sign-in. Its connection can be cut while
  // the first page and the direct connection stay online.
  const train = await page.context().newPage();
  const line = await slowConnection(train);
  await train.goto(address);
  const hers = train.frameLocator('iframe[title="App UI"]');
  await hers.getByRole("button", { name: "Add a sheet" }).click();
  await hers.getByRole("status").getByText("Saved").waitFor();
  // Taken after “Saved”, so it contains the new sheet and can be compared with the state during
  // the interruption.
  const before = await typed();
  const goOn = line.cut();
  await train.keyboard.type("Ticket\n12,50 €\n");
  await hers.getByText("Not saved yet. Saving…").waitFor();
  // Goes to another view within the app. The page itself stays open and must hold on to the
  // unsaved input.
  await train.getByRole("link", { name: "Library" }).click();
  await hers.getByRole("table").waitFor({ state: "detached" });
  // Gives a write that gets through in spite of the cut time to arrive. Without the pause, the
  // comparison could pass too early.
  await train.waitForTimeout(3_000);
  expect(await typed()).toEqual(before);
  goOn();
  // Looks through the sheets by content, because the app chose the name of the new one.
  await until(async () => expect(Object.values(await typed())).toContainEqual({ A1: "Ticket", A2: "12,50 €" }));
  await train.close();
});

test("visitors of a published sheet see no tools, and can't change it", async () => {
  await writeAsAgent({ rows: [["Rye loaf"]] });
  const { published } = await app.publishSite("prices");
  const browser = await chromium.launch({ executablePath: "/usr/bin/chromium", args: ["--no-sandbox"] });
  onTestFinished(() => browser.close());
  const visitor = await browser.newPage({ viewport: { width: 900, height: 600 } });
  await visitor.goto(published!.url);
  await visitor.getByRole("cell", { name: "Rye loaf" }).click();
  await takeScreenshot(visitor, "visitor-sheet");
  expect(await visitor.getByRole("toolbar").count()).toBe(0);
  const before = await typed();
  // In an editable sheet these keys would select everything, delete it and enter an “x”. The cell
  // clicked above gives them a target.
  for (const key of ["Control+a", "Delete", "x", "Enter"]) await visitor.keyboard.press(key);
  await visitor.reload();
  await visitor.getByRole("cell", { name: "Rye loaf" }).waitFor();
  expect(await typed()).toEqual(before);
});

test("input that a sheet rejects after its code was changed is offered to its author", async () => {
  await page.context().grantPermissions(["clipboard-read", "clipboard-write"]);
  await page.goto(address);
  // The field stays open from here on, because an open field keeps the page from loading the new
  // version by itself.
  await go("C9");
  await page.keyboard.type("Spelt");
  await until(async () => expect(JSON.stringify(await typed())).toContain("Spelt"));
  const id = await app.getId();
  const { document } = await subscribeToCopy(workspace);
  // The current server code is kept and gets just a comment at the end. It counts as changed but
  // behaves as before.
  const server = document.getMap(String(id)).get("server.js");
  // Together: a page that finds only new server code continues with it, and one without open fields loads the new version by itself.
  await writeCode(workspace, id, { "style.css": "td { color: red }", "server.js": `${server}// Ours.\n` });
  await page.getByText("There is a new version of this app.").first().waitFor();
  // Continues in the open field, so the first cell would become “Spelt loaf” and the one below
  // “Buns”. The outdated page can no longer save either of them.
  await page.keyboard.type(" loaf\nBuns\n");
  await sheet.getByText("Not saved yet: There is a new version of this app.").waitFor();
  await page.getByRole("button", { name: "Load it" }).click();
  // Loading the new version gives up the open input, so a dialog asks for confirmation first.
  await page.getByRole("alertdialog").getByRole("button", { name: "Load it" }).click();
  await page.getByText("They couldn't be saved: “Spelt loaf Buns”").waitFor();
  await takeScreenshot(page, "sheet-left-words");
  await page.getByRole("button", { name: "Copy them" }).click();
  await page.getByText("Copied").waitFor();
  // The message shows the words on one line, but the copy has one line for each cell, ready to be
  // pasted back.
  expect(await page.evaluate(() => navigator.clipboard.readText())).toBe("Spelt loaf\nBuns");
  // The sheet still has the text that was saved before the code changed.
  await sheet.getByRole("cell", { name: "Spelt", exact: true }).waitFor();
});
