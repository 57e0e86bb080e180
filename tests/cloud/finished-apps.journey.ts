/*
 * Checks how apps made from blueprints behave while people type, lose the connection, print, or
 * edit together. One server, one browser and Ada's account are shared, and tests stay apart
 * because they create their own workspaces and open pages in new browser contexts. Input goes
 * through real pages, while many checks also read the stored content over RPC, so screen and
 * storage are compared separately. Held, dropped and cut connections produce the moments between
 * sending and receiving. The last test kills the shared server while its pages are open.
 */
import type { RpcStub } from "capnweb";
import { type Browser, chromium, type Page } from "playwright-core";
import { afterAll, beforeAll, expect, onTestFinished, test } from "vitest";
import type { Workspace } from "../../server-api/index.ts";
import { newPerson } from "../accounts.ts";
import { killServer, launch, type Running, until } from "../launch.ts";
import { slowConnection } from "../slow-connection.ts";

/**
 * A locator is looked up again at each use, so this also works after a reload or after the app's
 * frame was replaced.
 */
const paper = (page: Page) => page.frameLocator('iframe[title="App UI"]').getByRole("textbox", { name: "Document" });
/** Clicks into the document after its first paint. Before that, Chromium may send the click to the page around the app's frame. */
async function clickPaper(page: Page) {
  // `buffered` also reports paints from before the observer existed. Without it, the promise would
  // stay pending if the first paint was already over.
  await paper(page).evaluate(
    () => new Promise<void>((painted) => new PerformanceObserver(() => painted()).observe({ type: "paint", buffered: true })),
  );
  await paper(page).click();
}
/** Sets the caret at the end of the line with this text. */
async function goTo(page: Page, line: string) {
  // Matches part of a line, so the text must occur in a single element. Playwright refuses to
  // click when several match.
  await paper(page).getByText(line).click();
  await page.keyboard.press("End");
}
async function write(page: Page, line: string, words: string) {
  await goTo(page, line);
  // The delay spreads the typing over time, so that a colleague's changes can arrive between two
  // letters.
  await page.keyboard.type(words, { delay: 40 });
}
/** Inserts text at once, as a single undo step. */
async function put(page: Page, line: string, words: string) {
  await goTo(page, line);
  await page.keyboard.insertText(words);
}

let app: Running;
let browser: Browser;
let ada: Awaited<ReturnType<typeof newPerson>>;
beforeAll(async () => {
  app = await launch();
  browser = await chromium.launch({ executablePath: "/usr/bin/chromium", args: ["--no-sandbox"] });
  ada = await newPerson(app, "ada");
});
// If the setup fails halfway, the later variables are still unset. The optional calls then clean
// up what was started and keep the first error visible.
afterAll(async () => {
  ada?.end();
  await browser?.close();
  await app?.stop();
});

/**
 * A context has its own storage, so two pages act like two separate browsers, even for the same
 * person. The init script runs before the page's own scripts, and again after a reload, so the
 * person is signed in from the start.
 */
async function newPage(token: string) {
  const context = await browser.newContext();
  context.setDefaultTimeout(60_000);
  await context.addInitScript((token) => localStorage.setItem("authToken", token), token);
  return context.newPage();
}
/**
 * The workspace belongs to Ada, so a test has to add anyone else as a collaborator. The returned
 * stub lets a test read and change the content behind the page's back.
 */
async function begin(template: string) {
  const workspace = (await ada.account.newBrimloFromBlueprint(template)) as unknown as RpcStub<Workspace>;
  const { id, defaultBrimloId } = await workspace.getMetadata();
  return { workspace, url: `${app.server}/workspace/${id}`, defaultBrimloId };
}

test("the next list entry can be typed while one is being sent, and neither is lost", async () => {
  const page = await newPage(ada.token);
  const line = await slowConnection(page);
  await page.goto((await begin("expenses")).url);
  const list = page.frameLocator('iframe[title="App UI"]');
  const [what, amount, add] = [list.getByLabel("What for"), list.getByLabel("Amount"), list.getByRole("button", { name: "Add" })];
  const entries = () => list.getByRole("listitem").locator(".name").allTextContents();

  await what.click();
  await what.fill("Flour");
  await add.click();
  // The message stays until the person continues, also after the list has been refreshed.
  const missing = list.getByText("Fill in “Amount” first.");
  await missing.waitFor();
  await page.waitForTimeout(6_000);
  expect([await missing.isVisible(), await what.inputValue()]).toEqual([true, "Flour"]);

  await amount.fill("12.5");
  // Held before the click, so that the response to "Flour" arrives when the fields already contain
  // the next entry. Clearing them at that point would lose "Butter" and "3".
  const answer = line.hold("add");
  await add.click();
  await what.pressSequentially("Butter");
  await amount.fill("3");
  answer();
  await until(async () => expect(await entries()).toEqual(["Flour"]));
  expect([await what.inputValue(), await amount.inputValue()]).toEqual(["Butter", "3"]);

  // The server has the entry, but its response never arrives.
  const lost = line.hold("add");
  await add.click();
  await what.pressSequentially("Sugar");
  // The list shows new entries first. "Butter" appears here although the response to its own
  // request is still held.
  await until(async () => expect(await entries()).toEqual(["Butter", "Flour"]));
  await list.getByText("Not added yet: “Butter, 3”.").waitFor();
  // The connection is dropped before the response is released, so the page can't learn from it
  // that the entry was stored. "Butter" must still be listed once in the end, and "Sugar" must
  // stay in the field.
  line.drop();
  lost();
  await list.getByText("Not added yet").waitFor({ state: "detached" });
  expect([await what.inputValue(), await entries()]).toEqual(["Sugar", ["Butter", "Flour"]]);

  // An entry that was added offline appears later, even if the person has left the page.
  const mend = line.cut();
  await amount.fill("2");
  await add.click();
  await list.getByText("Not added yet: “Sugar, 2”.").waitFor();
  await page.getByRole("link", { name: "Workspaces", exact: true }).click();
  // The app's frame is gone before the connection returns, so the unsent entry has to outlive it.
  await page.locator('iframe[title="App UI"]').waitFor({ state: "detached" });
  mend();
  await page.goBack();
  await until(async () => expect(await entries()).toEqual(["Sugar", "Butter", "Flour"]));
});

test("an app is restored with the back/forward cache, and says so when the person left it with unsent input", async () => {
  const page = await newPage(ada.token);
  await page.goto((await begin("checklist")).url);
  const list = page.frameLocator('iframe[title="App UI"]');
  const [what, whole] = [list.getByLabel("To do"), list.locator("body")];
  await what.waitFor();
  // Tests can't inspect a page in the back/forward cache. This is the event that its app receives.
  await whole.evaluate(() => dispatchEvent(new PageTransitionEvent("pagehide", { persisted: true })));
  // After six seconds in this state, the app must still accept and send an entry.
  await page.waitForTimeout(6_000);
  await what.click();
  await what.fill("Bake");
  await what.press("Enter");
  await list.getByRole("listitem").getByText("Bake").waitFor();
  // `location` is that of the app's frame. The page around it stays, and can therefore show the
  // message.
  await whole.evaluate(() => location.assign("about:blank"));
  await page.getByText("It led to another page").waitFor();
});

test("the caret stays in a list while Velmo edits the document", async () => {
  const page = await newPage(ada.token);
  const { workspace, url, defaultBrimloId } = await begin("document");
  const document = await (await workspace.getBrimlo(defaultBrimloId!)).connectToBrimlo();
  const read = async () => (await document.getDocument!()) as { revision: number; blocks: { html: string }[] };
  // Compares the stored blocks, with differences in spaces and direction evened out. `replace`
  // with a string changes the first match only, so a second `dir` attribute in a block would make
  // the comparison fail.
  const haveBlocks = (...blocks: string[]) =>
    until(async () =>
      expect((await read()).blocks.map(({ html }) => html.replaceAll("&nbsp;", " ").replace(' dir="auto"', ""))).toEqual(blocks),
    );
  await page.goto(url);
  const list = page.frameLocator('iframe[title="App UI"]').getByRole("button", { name: "List", exact: true });
  await clickPaper(page);
  await page.keyboard.type("Offer\nBread");
  await list.click();
  await page.keyboard.type(" of rye\nRolls\nCakes");
  await haveBlocks("<p>Offer</p>", "<ul><li>Bread of rye</li><li>Rolls</li><li>Cakes</li></ul>");
  await goTo(page, "Rolls");
  // Switching the list off for the middle item splits it into three blocks: a list, a paragraph
  // and a list. The caret must stay behind "Rolls", where " 0.60" is typed next.
  await list.click();
  await page.keyboard.type(" 0.60");
  const blocks = ["<ul><li>Bread of rye</li></ul>", "<p>Rolls 0.60</p>", "<ul><li>Cakes</li></ul>"];
  await haveBlocks("<p>Offer</p>", ...blocks);

  // Read before " each" is typed, so the save below is based on older text. Its blocks still say
  // "Rolls 0.60", and the result must nevertheless be "Rolls 0.60 each, warm": the new first
  // paragraph is merged with what the person typed.
  const { revision } = await read();
  await document.previewDraft!({ blocks: ["<p>Our offer</p>"] });
  await page.frameLocator('iframe[title="App UI"]').getByText("Velmo is writing…").waitFor();
  await page.keyboard.type(" each");
  await document.setDocument!({ revision, blocks: ["<p>Our offer</p>", ...blocks] });
  await paper(page).getByText("Our offer").waitFor();
  await page.keyboard.type(", warm");
  await haveBlocks("<p>Our offer</p>", ...blocks.with(1, "<p>Rolls 0.60 each, warm</p>"));

  await page.keyboard.press("Control+a");
  // The selection mixes paragraphs and list items. After two clicks, all four lines must be plain
  // paragraphs.
  await list.click();
  await list.click();
  await haveBlocks("<p>Our offer</p>", "<p>Bread of rye</p>", "<p>Rolls 0.60 each, warm</p>", "<p>Cakes</p>");
});

test("a document shows tasks, numbered lists and hidden text correctly", async () => {
  const page = await newPage(ada.token);
  const { workspace, url, defaultBrimloId } = await begin("document");
  const document = await (await workspace.getBrimlo(defaultBrimloId!)).connectToBrimlo();
  const tasks = '<ul><li><input type="checkbox" checked> Sorted</li><li><input type="checkbox">Packed</li></ul>';
  // With letters as numbering, the value 5 is shown as E.
  const list = '<ol><li>Crops<ol type="A"><li value="5">Rye</li></ol></li></ol>';
  await document.setDocument!({ blocks: [tasks, list, "<p hidden>Draft</p>"] });
  await page.goto(url);
  await paper(page).getByText("☑ Sorted").waitFor();
  await paper(page).getByText("☐ Packed").waitFor();
  const rye = paper(page).getByText("Rye", { exact: true });
  expect(await rye.evaluate((item: HTMLLIElement) => [item.value, getComputedStyle(item).listStyleType])).toEqual([
    5,
    "upper-alpha",
  ]);
  expect(await paper(page).getByText("Draft").isVisible()).toBe(false);
  // The next item continues the numbering.
  await write(page, "Rye", "\nOats");
  // Pressing Enter must not copy the value to the new item. Without one the browser counts on from
  // 5 to 6, while a copy would number both items E.
  expect(await paper(page).getByText("Oats").getAttribute("value")).toBe(null);
  expect(await rye.getAttribute("value")).toBe("5");

  // Printed without the page around the app.
  await page.pdf();
  await page.getByText("To print all of it, press Ctrl+P.").waitFor();
  await page.emulateMedia({ media: "print" });
  // Both bottom corners must belong to the app's frame, so it covers the full width in print. For
  // the outer document, `elementFromPoint` returns the frame element and not what is inside it.
  const corners = await page.evaluate(() =>
    [1, innerWidth - 1].map((x) => globalThis.document.elementFromPoint(x, innerHeight - 1)?.getAttribute("title")),
  );
  expect(corners).toEqual(["App UI", "App UI"]);
});

test("no line of a document breaks between an amount and its currency, also while a person types", async () => {
  const page = await newPage(ada.token);
  const { workspace, url, defaultBrimloId } = await begin("document");
  const document = await (await workspace.getBrimlo(defaultBrimloId!)).connectToBrimlo();
  // The spaces are ordinary ones here. The two paragraphs must get non-breaking spaces, and the
  // preformatted block must keep its text unchanged.
  await document.setDocument!({ blocks: ["<p>Oak table 1.250 €</p>", "<pre>price = 5 €</pre>", "<p>Total €50</p>"] });
  await page.goto(url);
  await goTo(page, "Total");
  // Moves the caret from the end of "€50" to just behind the sign, one step for each digit. Typing
  // " 1" there makes "€ 150", with a space that must become non-breaking.
  for (const _digit of "50") await page.keyboard.press("ArrowLeft");
  await page.keyboard.type(" 1", { delay: 40 });
  await write(page, "Oak table", ", chairs 90 € each");
  const text = () => paper(page).evaluate((element) => [...element.children].map(({ textContent }) => textContent));
  expect(await text()).toEqual(["Oak table 1.250\u00a0€, chairs 90\u00a0€ each", "price = 5 €", "Total €\u00a0150"]);
  // The page has been checked already. The stored document follows later, and contains the space
  // as an entity.
  await until(async () => {
    const { blocks } = (await document.getDocument!()) as { blocks: { html: string }[] };
    expect(blocks[0]!.html).toBe("<p>Oak table 1.250&nbsp;€, chairs 90&nbsp;€ each</p>");
  });
});

test("Ctrl+P prints all pages of a document, with the latest text, wherever the focus is", async () => {
  const page = await newPage(ada.token);
  const { workspace, url, defaultBrimloId } = await begin("document");
  const document = await (await workspace.getBrimlo(defaultBrimloId!)).connectToBrimlo();
  // Each heading starts a new page, so the printed document must have three.
  await document.setDocument!({
    blocks: ["Offer", "Prices", "Terms"].map((words) => `<h2 style="break-before: page">${words}</h2>`),
  });
  await page.goto(url);
  // Returns the HTML of the print copy. An earlier copy may still be in the page, so this retries
  // until the expected words are in it.
  const printed = async (words: string) => {
    await page.keyboard.press("Control+p");
    return until(async () => {
      const copy = await page.locator("iframe[srcdoc]").getAttribute("srcdoc");
      expect(copy).toContain(words);
      return copy!;
    });
  };
  await paper(page).getByText("Terms").waitFor();
  // Moves the focus out of the app's frame, so the shortcut first reaches the page around it.
  await page.getByLabel("Message", { exact: true }).click();
  await printed("Terms</h2>");
  await put(page, "Terms", " of payment");
  const sheet = await page.context().newPage();
  // The closing tag matters: the first copy ends in "Terms</h2>" and can't be mistaken for the one
  // with the latest text.
  await sheet.setContent(await printed("Terms of payment</h2>"));
  // The word boundary leaves out "/Type /Pages", the node that groups pages. Latin-1 turns each
  // byte into one character, so binary parts of the PDF do no harm.
  expect((await sheet.pdf()).toString("latin1").match(/\/Type \/Page\b/g)).toHaveLength(3);
});

test("pasted cells become a table that Tab moves through, and images that can't be loaded are reported", async () => {
  const page = await newPage(ada.token);
  const { workspace, url, defaultBrimloId } = await begin("document");
  const document = await (await workspace.getBrimlo(defaultBrimloId!)).connectToBrimlo();
  const html = async () =>
    ((await document.getDocument!()) as { blocks: { html: string }[] }).blocks.map(({ html }) => html).join();
  await page.goto(url);
  await clickPaper(page);
  // The clipboard offers the cells both as HTML and as a picture. The table must be taken, while
  // the linked image in the paragraph is left out and reported.
  await paper(page).evaluate((paper) => {
    const clipboardData = new DataTransfer();
    const cells = "<table><tr><th>Rolls</th><td align='right'>0.60</td></tr></table>";
    clipboardData.setData("text/html", `${cells}<p>Ours<img src="https://example.com/rolls.png"></p>`);
    clipboardData.items.add(new File(["a picture of the cells"], "image.png", { type: "image/png" }));
    paper.dispatchEvent(new ClipboardEvent("paste", { clipboardData, bubbles: true, cancelable: true }));
  });
  const app = page.frameLocator('iframe[title="App UI"]');
  await app.getByText("Pictures were left out.").waitFor();
  // This is the last cell, so Tab has to add a row. "Bread" and "2.10" fill it, and Shift+Tab
  // returns to the end of "Bread", where " of rye" is added.
  await paper(page).getByText("0.60").click();
  for (const words of ["Bread", "2.10"]) {
    await page.keyboard.press("Tab");
    await page.keyboard.type(words);
  }
  await page.keyboard.press("Shift+Tab");
  await page.keyboard.type(" of rye");
  // The new row takes over the kinds of cell above it: a header first, then a cell aligned to the
  // right.
  await until(async () =>
    expect(await html()).toContain('0.60</td></tr><tr><th>Bread of rye</th><td align="right">2.10</td></tr></tbody></table>'),
  );

  const choose = (name: string, mimeType: string, text: string) =>
    app.locator("input[type=file]").setInputFiles({ name, mimeType, buffer: Buffer.from(text) });
  await choose("scan.tiff", "image/tiff", "II*");
  await app.getByText("This picture can't be read. Save it as JPEG or PNG.").waitFor();
  await choose("plan.svg", "image/svg+xml", '<svg xmlns="http://www.w3.org/2000/svg" width="40" height="20"/>');
  // The vector image is stored as PNG data, with the file name without its extension as the
  // alternative text.
  await until(async () => expect(await html()).toMatch(/<img src="data:image\/png[^>]* alt="plan"/));
  // Separate paragraphs: several images in one paragraph would exceed the size limit.
  await goTo(page, "Ours");
  for (const name of ["first", "second"]) {
    await choose(`${name}.svg`, "image/svg+xml", '<svg xmlns="http://www.w3.org/2000/svg" width="40" height="20"/>');
    await until(async () => expect(await html()).toContain(`alt="${name}"`));
  }
  expect(await html()).toMatch(/<p>Ours<img [^>]*alt="first"><\/p>,<p><img [^>]*alt="second"><\/p>/);
});

/**
 * Gives each run of the last test a new name, ben1, then ben2, so that a repeated run on the same
 * server doesn't ask for one that is taken.
 */
let tries = 0;
test("a value stays with its row while a colleague inserts rows and undoes that", async () => {
  const { workspace, url, defaultBrimloId } = await begin("spreadsheet");
  const kept = await (await workspace.getBrimlo(defaultBrimloId!)).connectToBrimlo();
  // The formula in A4 shows Émile's number. It has to keep following that cell while rows are
  // inserted above it.
  const rows = [["Zoë", "1"], ["Émile", "4"], ["Clara", "3"], ["=B2"]];
  await kept.writeSheet!({ rows });
  const [adas, bens] = [await newPage(ada.token), await newPage(ada.token)];
  const sheetOf = (page: Page) => page.frameLocator('iframe[title="App UI"]');
  const marks = (page: Page) =>
    sheetOf(page)
      .locator("tbody tr")
      .evaluateAll((all) =>
        all.map((row) =>
          [...row.querySelectorAll("td")]
            .map((cell) => cell.textContent)
            .join(" ")
            .trim(),
        ),
      );
  const bothShow = async (...lines: string[]) => {
    // The table may have more rows than a test names, so only the first ones are compared.
    for (const page of [adas, bens]) await until(async () => expect((await marks(page)).slice(0, lines.length)).toEqual(lines));
  };
  const insertAbove = async (name: string) => {
    await sheetOf(adas).getByRole("cell", { name, exact: true }).click();
    await sheetOf(adas).getByLabel("Rows and columns").click();
    await sheetOf(adas).getByRole("button", { name: "Insert row above" }).click();
  };
  for (const page of [adas, bens]) await page.goto(url);
  // Two cells show 4: Émile's number and the formula. The first one is the number.
  await sheetOf(bens).getByRole("cell", { name: "4", exact: true }).first().click();

  // The cell is first selected, then being edited.
  await insertAbove("Émile");
  await bothShow("Zoë 1", "", "Émile 4", "Clara 3", "4");
  // Ben's cell has moved from row 2 to row 3. His input must replace Émile's 4 there, and is
  // visible to Ada before he presses Enter.
  await bens.keyboard.type("6");
  await bothShow("Zoë 1", "", "Émile 6", "Clara 3", "6");
  await insertAbove("Zoë");
  await bothShow("", "Zoë 1", "", "Émile 6", "Clara 3", "6");
  // Ben was still editing when the next row was inserted. The dash must continue his "6" in the
  // moved cell, and Enter then takes him down to Clara's.
  await bens.keyboard.type("-\n");
  await bothShow("", "Zoë 1", "", "Émile 6-", "Clara 3", "6-");

  // Kept for a write further down, when this revision is out of date.
  const read = (await kept.getDocument!()) as { revision: number };
  await bens.context().setOffline(true);
  await bens.keyboard.type("2\n");
  // While Ben's "2" for Clara is still unsent, her row moves down by one. Once he is online again
  // it must arrive in her row, not in Max's, which has taken the old position.
  await insertAbove("Clara");
  for (const key of ["M", "a", "x", "Tab", "5", "Enter"]) await adas.keyboard.press(key);
  await until(async () => expect((await marks(adas))[4]).toBe("Max 5"));
  await bens.context().setOffline(false);
  await bothShow("", "Zoë 1", "", "Émile 6-", "Max 5", "Clara 2", "6-");
  // In the revision that was read, B5 was Clara's number, but now it is Max's. The write must be
  // refused, with an error that mentions `getDocument`.
  await expect(kept.writeSheet!({ from: "B5", rows: [["1"]], revision: read.revision })).rejects.toThrow("getDocument");

  // Ada's undo affects only her own text and rows.
  for (let step = 0; step < 5; step++) await adas.keyboard.press("Control+z");
  // Five undo steps take back Ada's three inserted rows, "Max" and "5". Ben's "6-" and "2" stay.
  await bothShow("Zoë 1", "Émile 6-", "Clara 2", "6-");
  expect(await kept.getDocument!()).toMatchObject({ cells: { 1: { B2: { value: "6-" }, A4: { value: "=B2" } } } });
});

test("several people edit one document, go offline and leave, without losing text", async () => {
  const name = `ben${++tries}`;
  const ben = await newPerson(app, name);
  // Registered at once, so that Ben's session also ends when the test fails.
  onTestFinished(() => ben.end());
  const { workspace, url, defaultBrimloId } = await begin("document");
  await workspace.addCollaborator(name, "build");
  const document = await (await workspace.getBrimlo(defaultBrimloId!)).connectToBrimlo();
  // Reads the stored text without its markup, one string for each block.
  const kept = async () => {
    const { blocks } = (await document.getDocument!()) as { blocks: { html: string }[] };
    return blocks.map(({ html }) => html.replace(/<[^>]*>/g, "").replaceAll("&nbsp;", " "));
  };
  const [adas, bens] = [await newPage(ada.token), await newPage(ben.token)];
  // Only Ada's responses can be held back. Ben is disconnected through his browser context
  // instead.
  const line = await slowConnection(adas);
  for (const page of [adas, bens]) {
    await page.goto(url);
    await paper(page).waitFor();
  }
  const pagesShow = async (lines: string[]) => {
    for (const page of [adas, bens]) await until(async () => expect((await paper(page).innerText()).split(/\n+/)).toEqual(lines));
  };
  // Waits for storage first, then for both screens, so that the next step starts from the same
  // text everywhere.
  const bothShow = async (lines: string[]) => {
    await until(async () => expect(await kept()).toEqual(lines));
    await pagesShow(lines);
  };

  // The caret stays in its line while changes arrive around it.
  await clickPaper(adas);
  await adas.keyboard.type("Rolls");
  await until(async () => expect(await kept()).toEqual(["Rolls"]));
  const { revision } = (await document.getDocument!()) as { revision: number };
  // Adds a paragraph above the caret and a word before it in the same line. A caret kept as a
  // plain offset of 5 would now be behind "Small", and " of rye" would land in the middle of the
  // line.
  await document.setDocument!({ revision, blocks: ["<p>Offer</p>", "<p>Small Rolls</p>"] });
  await paper(adas).getByText("Offer").waitFor();
  await adas.keyboard.type(" of rye");
  await bothShow(["Offer", "Small Rolls of rye"]);

  await adas.keyboard.press("Control+a");
  await adas.keyboard.type("Offer\nBread\nRolls\nCakes\nRegards");
  await bothShow(["Offer", "Bread", "Rolls", "Cakes", "Regards"]);

  // Both write in different paragraphs, then in the same one.
  await Promise.all([write(adas, "Offer", " for the harbour festival"), write(bens, "Regards", ", the whole bakery")]);
  await paper(bens).getByText("Bread").click();
  await bens.keyboard.press("Home");
  // Ada adds to the end of the line while Ben types at its start. The different delays interleave
  // their letters, and both phrases must stay in one piece.
  await Promise.all([write(adas, "Bread", " comes warm from the"), bens.keyboard.type("Our dark ", { delay: 90 })]);
  await bothShow([
    "Offer for the harbour festival",
    "Our dark Bread comes warm from the",
    "Rolls",
    "Cakes",
    "Regards, the whole bakery",
  ]);

  // Ctrl+Z undoes the person's own text in one place, but not what a colleague has written before it since.
  const haveLine = async (line: string) => {
    await until(async () => expect(await kept()).toContain(line));
    // Both pages must have the line before anyone continues. An undo before that would not meet
    // the colleague's change.
    for (const page of [adas, bens]) await paper(page).getByText(line, { exact: true }).waitFor();
  };
  await put(adas, "Our dark", " oven");
  await put(adas, "Rolls", " of rye");
  await haveLine("Rolls of rye");
  await paper(bens).getByText("Rolls").click();
  await bens.keyboard.press("Home");
  await bens.keyboard.insertText("Small ");
  await haveLine("Small Rolls of rye");
  // Takes back " of rye", Ada's latest step. "Small " is newer and stands before it in the line,
  // but it belongs to Ben's history.
  await adas.keyboard.press("Control+z");
  await haveLine("Small Rolls");
  await adas.keyboard.press("Control+Shift+z");
  await haveLine("Small Rolls of rye");
  await adas.keyboard.press("Control+z");
  await bens.keyboard.press("Control+z");
  await haveLine("Rolls");

  // The caret stays in place when the line becomes a heading, or a word italic.
  await put(bens, "Cakes", " with");
  await goTo(adas, "Cakes with");
  const tools = adas.frameLocator('iframe[title="App UI"]');
  await tools.getByLabel("Paragraph style").selectOption("Heading 2");
  await paper(bens).getByRole("heading", { name: "Cakes with" }).waitFor();
  // Ben's caret was behind "with" when Ada made the line a heading. The text must continue there,
  // in the new element.
  await bens.keyboard.insertText(" ber");
  await haveLine("Cakes with ber");
  await adas.keyboard.press("Home");
  // Selects the first word, so that the italic markup changes the line in front of Ben's caret.
  // "ries" must still complete "berries".
  await adas.keyboard.press("Control+Shift+ArrowRight");
  await tools.getByRole("button", { name: "Italic" }).click();
  await paper(bens).locator("i").waitFor();
  await bens.keyboard.insertText("ries");
  await until(async () => expect(await kept()).toContain("Cakes with berries"));
  // Ben undoes "ries", " ber" and " with", and Ada the italic and the heading. What remains is
  // "Cakes" as a plain paragraph.
  for (const page of [bens, bens, bens, adas, adas]) await page.keyboard.press("Control+z");
  await haveLine("Cakes");
  await paper(bens).getByRole("heading").waitFor({ state: "detached" });

  // Offline edits are merged with what a colleague saves in the meantime.
  await bens.context().setOffline(true);
  await write(bens, "Offer", ", from Ben");
  await write(bens, "Regards", " and Ben");
  await write(adas, "Rolls", " 0.60 each");
  // Ada's text must be stored before Ben reconnects, so that his edits meet a newer document.
  await until(async () => expect(await kept()).toContain("Rolls 0.60 each"));
  await bens.context().setOffline(false);
  await bothShow([
    "Offer for the harbour festival, from Ben",
    "Our dark Bread comes warm from the oven",
    "Rolls 0.60 each",
    "Cakes",
    "Regards, the whole bakery and Ben",
  ]);

  // Leaves without loading a new page. `pushState` fires no `popstate` event, so one is sent by
  // hand to make the page follow the new address.
  const leave = async (page: Page) => {
    await page.evaluate(() => {
      history.pushState(null, "", "/");
      dispatchEvent(new PopStateEvent("popstate"));
    });
    await paper(page).waitFor({ state: "detached" });
  };

  // The last text before the person leaves the page, while a colleague continues to write.
  await Promise.all([
    write(bens, "Offer", ", who writes on and on and on"),
    (async () => {
      await write(adas, "Cakes", " 3.20");
      await leave(adas);
    })(),
  ]);
  await write(bens, "Rolls", ", fresh");
  // The reload discards what the page holds in memory, so ", fresh" must come back from outside
  // it.
  await bens.reload();
  // The last line is not written yet. It is added below, on a page that has not received the
  // document.
  const last = [
    "Offer for the harbour festival, from Ben, who writes on and on and on",
    "Our dark Bread comes warm from the oven",
    "Rolls 0.60 each, fresh",
    "Cakes 3.20",
    "Regards, the whole bakery and Ben",
    "Open on Sunday",
  ];
  // Text that is written, and left, before the page has received the document.
  const release = line.hold("look");
  await adas.goBack();
  await clickPaper(adas);
  await adas.keyboard.type("Open on Sunday");
  await leave(adas);
  // Released after Ada has left, so her line has to survive both the missing document and the
  // closed editor.
  release();
  await adas.goBack();
  await bothShow(last);

  // The server is killed before it has responded, but it has stored the text.
  const answer = line.hold("save");
  await put(adas, "Rolls", ", and w");
  // The text is stored, but the page can't know that while the response is held. "arm" is typed
  // after this and is not part of that save.
  await until(async () => expect(await kept()).toContain("Rolls 0.60 each, fresh, and w"));
  await adas.keyboard.type("arm");
  await tools.getByText("Not saved yet. Saving…").waitFor();
  killServer(app);
  // Dropped before the release, so the response is lost. The page must then send the rest without
  // writing ", and w" twice or losing "arm".
  line.drop();
  answer();
  // Asks the two pages only, as the stub used for reading the stored text was opened before the
  // server was killed.
  await pagesShow(last.with(2, "Rolls 0.60 each, fresh, and warm"));
});
