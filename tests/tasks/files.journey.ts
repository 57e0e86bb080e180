/*
 * Tests the Files panel against a real folder: editing, conflicts with changes on disk, viewers,
 * search, tabs, the tree and the recovery of unsaved edits. The tests work the page like a person
 * and compare the result with the disk, while direct writes to the folder stand for another
 * program. One application, page and folder serve all tests, which run in order and build on what
 * the earlier ones left. For example, the edit of plan.txt that one test leaves unsaved is the
 * starting point of the next.
 */
import { existsSync, mkdirSync, readdirSync, readFileSync, renameSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import type { Page } from "playwright-core";
import { beforeAll, expect, test } from "vitest";
import type { VelmoDesktop } from "../../app/bridge/channels.ts";
import { newPerson, signIn } from "../accounts.ts";
import { launch, type Running, until } from "../launch.ts";
import { pickFolder } from "../new-task.ts";
import { engineOf, openTask } from "../running-engine.ts";

declare const velmoDesktop: VelmoDesktop;
let app: Running;
let page: Page;
let dir: string;
const write = (name: string, text: string) => writeFileSync(join(dir, name), text);
const read = (name: string) => readFileSync(join(dir, name), "utf8");
/**
 * `exact` applies to strings. A regular expression may match a part of the name, as the search
 * result below needs.
 */
const button = (name: string | RegExp) => page.getByRole("button", { name, exact: true });
/**
 * The page can hold hidden rows and editors as well, so `:visible` picks the ones that the person
 * sees.
 */
const row = (path: string) => page.locator(`[data-path="${path}"]:visible`);
const editor = () => page.locator(".cm-content:visible");
/**
 * The menu is named after the last part of the path: for `src/menu/tea.ts` it is "Actions for
 * tea.ts".
 */
async function choose(path: string, item: string) {
  await row(path).first().click({ button: "right" });
  await page
    .getByRole("menu", { name: `Actions for ${path.split("/").at(-1)}` })
    .getByRole("menuitem", { name: item })
    .click();
}
/**
 * Finds the new window by comparing the pages before and after, so the set has to be filled before
 * the window opens. The check of the address skips new pages that don't belong to the studio.
 */
async function openWindow(): Promise<Page> {
  const pages = () => app.browser.contexts().flatMap((context) => context.pages());
  const before = new Set(pages());
  await page.evaluate(() => velmoDesktop.openWindow("/"));
  return until(() => {
    const opened = pages().find((item) => !before.has(item) && item.url().startsWith(new URL("/", page.url()).href));
    // Throwing makes `until` look again.
    if (!opened) throw new Error("No second window opened.");
    return opened;
  });
}
/** Waits until the editor has the focus, as it had before the clicked button disappeared. */
const canWriteOn = () => page.locator(".cm-content:focus").waitFor();
/** Inserts text at the start of the open file. */
async function type(words: string) {
  // The click gives the editor the focus but puts the cursor wherever it lands, so Control+Home
  // has to follow.
  await editor().click();
  await page.keyboard.press("Control+Home");
  await page.keyboard.type(words);
}

/**
 * Long enough that their tabs don't fit beside each other, which the test of the tab bar relies
 * on.
 */
const LONG_NAMES = ["everything that we sell.txt", "opening hours in summer.txt", "people who asked.txt"];

/** One page with the text "Green tea". */
const PDF = `%PDF-1.4
1 0 obj <</Type /Catalog /Pages 2 0 R>> endobj
2 0 obj <</Type /Pages /Kids [3 0 R] /Count 1>> endobj
3 0 obj <</Type /Page /Parent 2 0 R /MediaBox [0 0 200 100] /Contents 4 0 R /Resources <</Font <</F1 5 0 R>>>>>> endobj
4 0 obj <</Length 42>> stream
BT /F1 24 Tf 20 40 Td (Green tea) Tj ET   
endstream endobj
5 0 obj <</Type /Font /Subtype /Type1 /BaseFont /Helvetica>> endobj
trailer <</Root 1 0 R>>
%%EOF`;

beforeAll(async () => {
  app = await launch();
  page = app.page;
  dir = join(app.home, "shop");
  mkdirSync(join(dir, "src/menu"), { recursive: true });
  // Windows line endings, which saving has to keep.
  write("notes.txt", "tea\r\ncake\r\n");
  write("README.md", "# The shop\n");
  for (const name of LONG_NAMES) write(name, "");
  // Zero bytes mark a file that isn't text. The viewer test and the test of a changed type both
  // depend on this.
  write("data.bin", "\0\0\0");
  write("offer.html", '<h1>Tea offer</h1><img alt="Leaves" src="https://example.com/leaves.png?text-of-the-page">');
  write("report.docx", "PK");
  write("menu.pdf", PDF);
  write("logo.svg", '<svg xmlns="http://www.w3.org/2000/svg" width="40" height="40"><circle r="20" cx="20" cy="20"/></svg>');
  write("src/menu/tea.ts", `${"// a line\n".repeat(200)}export const price = 42;\n`);
  const person = await newPerson(app, "ada");
  person.end();
  await signIn(app, person.token);
  await pickFolder(app, dir);
  await page.keyboard.press("Control+Shift+Backslash");
  await button("Open in the panel").click();
  await page.getByRole("menuitem", { name: "Files" }).click();
  await row("notes.txt").waitFor({ timeout: 60_000 });
});

test("a text keeps its line endings, and a newer version on disk is never overwritten without a question", async () => {
  await row("notes.txt").click();
  await type("green ");
  // Sends a paste event with its own data, so the clipboard of the computer isn't touched. The
  // pasted text has a plain line feed, but the saved file must have `\r\n` there too.
  await editor().evaluate((text) => {
    const clipboardData = new DataTransfer();
    clipboardData.setData("text/plain", "leaves\nblack ");
    text.dispatchEvent(new ClipboardEvent("paste", { clipboardData, bubbles: true, cancelable: true }));
  });
  // Nothing may reach the disk before the person saves.
  expect(read("notes.txt")).toBe("tea\r\ncake\r\n");
  await page.keyboard.press("Control+s");
  await until(() => expect(read("notes.txt")).toBe("green leaves\r\nblack tea\r\ncake\r\n"));

  // Shortcuts of the editor take precedence over the studio's.
  await type("gone\n");
  // After "gone" and a line break, the cursor is on the second line. The arrow takes it back to
  // "gone", the shortcut deletes that line, and "my " lands in front of "green leaves".
  await page.keyboard.press("ArrowUp");
  await page.keyboard.press("Control+Shift+k");
  await page.keyboard.type("my ");
  write("notes.txt", "somebody else's\n");
  // The change is detected on saving, or before that when the folder is scanned.
  await page.keyboard.press("Control+s");
  await page.getByText(/^This file (?:was )?changed on disk/).waitFor();
  // While the question is open, the other program's text stays on disk and there is no Save button
  // that could replace it.
  expect([read("notes.txt"), await button("Save").count()]).toEqual(["somebody else's\n", 0]);
  // This answers the question but writes nothing yet. The file changes with the Save that follows.
  await button("Keep my edits").click();
  await canWriteOn();
  await button("Save").click();
  await canWriteOn();
  await until(() => expect(read("notes.txt")).toBe("my green leaves\r\nblack tea\r\ncake\r\n"));

  await type("oops ");
  write("notes.txt", "theirs\n");
  await page.keyboard.press("Control+s");
  await button("Load the version on disk").click();
  // The text starts with "theirs", so the unsaved "oops " is gone as well.
  await until(async () => expect(await editor().innerText()).toMatch(/^theirs\n/));
  await canWriteOn();
});

test("typing right after choosing a file never changes another one, and the last chosen file is in front", async () => {
  const before = await editor().innerText();
  // Taken before the pause, because the click below goes by coordinates. A click on a locator
  // could wait for the editor and miss the moment that matters here.
  const { x, y } = (await editor().boundingBox())!;
  // Pauses the shell, which reads the files.
  app.process.kill("SIGSTOP");
  try {
    // The text of this file can't arrive while the shell is paused, so the click and the typing
    // fall into the time between choosing and showing it.
    await row(LONG_NAMES[0]!).click();
    await page.mouse.click(x + 60, y + 10);
    await page.keyboard.type("not for this one");
    await row("notes.txt").click();
  } finally {
    // Also runs after a failure: a shell that stays paused would block the later tests.
    app.process.kill("SIGCONT");
  }
  await page.getByRole("tab", { name: LONG_NAMES[0] }).waitFor();
  // The file chosen last has to be selected, no matter which of the two texts arrives first.
  await page.getByRole("tab", { name: "notes.txt", selected: true }).waitFor();
  // The typed words must not have landed in notes.txt, which was open during the pause.
  expect(await editor().innerText()).toBe(before);
});

test("each type of file has its own viewer", async () => {
  await row("README.md").click();
  await page.getByRole("heading", { name: "The shop" }).waitFor();
  // Markdown opens as a rendered page, without the "#". This button leads to the text itself.
  await button("Edit source").click();
  await until(async () => expect(await editor().innerText()).toContain("# The shop"));
  await row("logo.svg").click();
  // 40 is the width given in the SVG. An image that failed to load would report 0.
  await until(async () =>
    expect(await page.getByRole("img", { name: "logo.svg" }).evaluate((image: HTMLImageElement) => image.naturalWidth)).toBe(40),
  );
  const requested: string[] = [];
  // Listens before the file is opened, so that the first requests of the preview are recorded too.
  page.on("request", (request) => requested.push(request.url()));
  await row("offer.html").click();
  const offer = page.frameLocator('iframe[title="Preview of offer.html"]');
  await offer.getByRole("heading", { name: "Tea offer" }).waitFor();
  // The image is found by its alternative text, so it needn't have loaded. Waiting for it shows
  // that the preview has reached the tag, and only then does the empty list of requests mean
  // something.
  await offer.getByRole("img", { name: "Leaves" }).waitFor();
  expect(requested.filter((url) => url.includes("example.com"))).toEqual([]);
  await row("data.bin").click();
  await page.getByText("data.bin is not a text file, so it opens in the app your computer has for it.").waitFor();
  await row("report.docx").click();
  await button("Open with default app").click();
  await until(() => expect(app.opened().join()).toContain("report.docx"));
});

test("a PDF is rendered in the page", async () => {
  await row("menu.pdf").click();
  // The name contains the words of the page, so the text of the PDF has to be read as well as
  // drawn.
  const sheet = page.getByRole("img", { name: "Page 1 of 1: Green tea" });
  await sheet.waitFor();
  const isDrawn = (canvas: HTMLCanvasElement) =>
    canvas
      .getContext("2d")!
      .getImageData(0, 0, canvas.width, canvas.height)
      .data.some((value) => value < 90);
  // The name of the page can appear before its drawing is finished. `evaluate` sends the function
  // itself to the page, so it can't use variables from outside its body.
  await until(async () => expect(await sheet.evaluate(isDrawn as (canvas: Element) => boolean)).toBe(true));
});

test("a search result opens its line, and tabs follow renamed and deleted files", async () => {
  // Opens enough tabs to overflow the bar before the search adds another.
  for (const name of LONG_NAMES) await row(name).click();
  await page.getByRole("textbox", { name: "Search files" }).fill("price = 42");
  await button(/tea\.ts:201/).click();
  await until(async () => expect(await editor().innerText()).toContain("price = 42"));
  await button("Clear search").click();
  // The parent of the tab list is the element that scrolls, so its edges decide what is in view.
  const tabs = page.getByRole("tablist", { name: "Open files" }).locator("..");
  const place = (element: typeof tabs) => element.boundingBox().then((box) => [box!.x, box!.x + box!.width] as const);
  // Allows one pixel for fractional positions: in a bar from 100 to 500, a tab from 400 to 501
  // counts as visible and one from 400 to 502 doesn't.
  async function isInView(element: typeof tabs) {
    const [[left, right], [start, end]] = [await place(element), await place(tabs)];
    return left >= start - 1 && right <= end + 1;
  }
  for (const name of ["tea.ts", LONG_NAMES[0]!, "tea.ts"]) {
    // Clicks from within the page. Playwright's own click would first scroll the tab into view and
    // so hide a bar that doesn't do it.
    await page.getByRole("tab", { name }).evaluate((tab: HTMLElement) => tab.click());
    await until(async () => expect(await isInView(page.getByRole("tab", { name }))).toBe(true), 3_000);
  }

  // This unsaved edit is the reason for the warnings and the question that follow.
  await type("// mine\n");
  await row("src").click();
  await row("src/menu").click();
  // Renaming the folder would move the open file too, so it is refused until the edit is saved or
  // closed.
  await choose("src/menu", "Rename…");
  await page.getByText("Save or close tea.ts first: it has edits that are not saved.").waitFor();
  await page.keyboard.press("Escape");
  await choose("src/menu/tea.ts", "Delete…");
  await page.getByText(/Unsaved edits to tea\.ts are lost\./).waitFor();
  await page.getByRole("button", { name: "Cancel" }).click();
  await button("Close tea.ts").click();
  // With many tabs, the whole question is visible, and its safe answer has the focus.
  expect(await tabs.evaluate((row) => row.scrollWidth > row.clientWidth)).toBe(true);
  await until(async () => expect(await isInView(button("Keep"))).toBe(true), 3_000);
  const hasFocus = (name: string) => page.locator(":focus").and(button(name)).waitFor({ timeout: 3_000 });
  await hasFocus("Keep");
  await page.keyboard.press("Enter");
  // "Keep" closes the question and gives the focus back to the button that raised it, so the next
  // Enter asks again.
  await hasFocus("Close tea.ts");
  await page.keyboard.press("Enter");
  await button("Discard changes?").click();
  // The focused tab has been closed. The focus has to move to the tab that is selected now, or the
  // keyboard would lose its place.
  await until(async () => expect(await page.locator("[role=tab][aria-selected=true]:focus").count()).toBe(1), 3_000);
  await row("src/menu/tea.ts").click();
  await choose("src/menu/tea.ts", "Rename…");
  // Only the name is selected, so that the extension stays.
  const selection = () =>
    page.getByRole("textbox", { name: "New name" }).evaluate((field: HTMLInputElement) => field.selectionEnd);
  // The selection ends at 3, before ".ts", so typing "coffee" gives coffee.ts.
  await until(async () => expect(await selection()).toBe("tea".length), 3_000);
  await page.keyboard.type("coffee");
  await page.keyboard.press("Enter");
  await page.getByRole("tab", { name: "coffee.ts" }).waitFor();
  expect([existsSync(join(dir, "src/menu/tea.ts")), existsSync(join(dir, "src/menu/coffee.ts"))]).toEqual([false, true]);
  await choose("src", "Delete…");
  await page.getByRole("button", { name: "Delete", exact: true }).click();
  // Deleting the folder also has to close the tab of the file in it, which the next line checks.
  await row("src").waitFor({ state: "detached" });
  expect([existsSync(join(dir, "src")), await page.getByRole("tab", { name: "coffee.ts" }).count()]).toEqual([false, 0]);
});

test("a folder of many photos is one tab stop, in the order of their numbers", async () => {
  mkdirSync(join(dir, "photos"));
  // The numbers have no leading zeros. Sorted as plain text, Photo 10 would come before Photo 2.
  for (let number = 1; number <= 1_000; number++) write(`photos/Photo ${number}.jpg`, "");
  await button("Refresh files").click();
  const focused = (path: string) => page.locator(`[data-path="${path}"]:focus`).waitFor({ timeout: 5_000 });
  await row("photos").click();
  await row("photos/Photo 2.jpg").waitFor();
  const press = async (...keys: string[]) => {
    for (const key of keys) await page.keyboard.press(key);
  };
  // The folder is open, so the first key goes to Photo 1 and the second to the row below. With a
  // plain text order that would be Photo 10.
  await press("ArrowRight", "ArrowDown");
  await focused("photos/Photo 2.jpg");
  await press("End");
  await focused("report.docx");
  // README.md stands directly above report.docx, so capital letters don't affect the order.
  await press("ArrowUp");
  await focused("README.md");
  // The first row is the folder, although data.bin would come before it by name: folders precede
  // files.
  await press("Home");
  await focused("photos");
  // One Tab leaves the tree, however many rows are in it, and Shift+Tab returns to the row that
  // had the focus.
  await press("Tab");
  expect(await page.locator("[role=treeitem]:focus").count()).toBe(0);
  await press("Shift+Tab");
  await focused("photos");
  await press("ArrowRight");
  await focused("photos/Photo 1.jpg");
  // The first key goes from the photo to its folder and the second closes the folder, so the rows
  // of the photos disappear.
  await press("ArrowLeft", "ArrowLeft");
  await until(async () => expect(await row("photos/Photo 2.jpg").count()).toBe(0));
  rmSync(join(dir, "photos"), { recursive: true });
  await button("Refresh files").click();
  await row("photos").waitFor({ state: "detached" });
});

test("the Files tab of a task shows the same folder, including unsaved edits of other tabs", async () => {
  await row("notes.txt").click();
  // Stays unsaved on purpose, in front of the "theirs" that an earlier test loaded.
  await type("draft ");
  await page.keyboard.press("Control+Shift+Backslash");
  const task = await openTask(engineOf(app), dir);
  await page
    .getByRole("link", { name: /New task/ })
    .last()
    .waitFor();
  // Changes the address without loading the page again, so this test is about edits held by a
  // living page. `pushState` fires no event itself, so the page is told with a `popstate`.
  await page.evaluate((id) => {
    history.pushState(null, "", `/local/${id}`);
    dispatchEvent(new PopStateEvent("popstate"));
  }, task.id);
  await button("Show the panel").click();
  await page.getByRole("tab", { name: "Files" }).click();
  await until(async () => expect(await editor().innerText()).toMatch(/^draft theirs/));
  await row("notes.txt").getByRole("img", { name: "unsaved" }).waitFor();
});

test("unsaved edits survive a reload with their base version, and are encrypted on disk", async () => {
  write(".env", "KEY=\n");
  write("plan.txt", "monday\n");
  // A full load, which starts the page afresh before the edits of this test are made.
  await page.goto(new URL("/", page.url()).href);
  await page
    .getByRole("link", { name: /New task/ })
    .last()
    .waitFor();
  await page.keyboard.press("Control+Shift+Backslash");
  await row("plan.txt").click();
  await type("not ");
  await row(".env").click();
  await type("hunter2 ");
  // Both files change before the page can learn that the shell needs their old texts.
  write(".env", "KEY=1\n");
  write("plan.txt", "tuesday\n");
  await page.reload();
  await row("plan.txt").click();
  // The notice proves that the old text was kept with the edit. Without "monday" as its base, the
  // page couldn't tell that "tuesday" is a change by somebody else.
  await page.getByText(/^This file was changed on disk .* while you had unsaved edits\./).waitFor();
  // The edit still stands on the text it was made on, and the line below shows that the newer file
  // wasn't touched.
  await until(async () => expect(await editor().innerText()).toMatch(/^not monday/));
  expect(read("plan.txt")).toBe("tuesday\n");
  await row(".env").click();
  await until(async () => expect(await editor().innerText()).toMatch(/^hunter2 KEY=/));
  // The storage of the browser isn't encrypted, so the typed text must not appear there.
  expect(await page.evaluate(() => JSON.stringify({ ...localStorage, ...sessionStorage }))).not.toContain("hunter2");
  const kept = join(app.home, "config/Velmo Test/unsaved-edits.json");
  await until(() => expect(existsSync(kept)).toBe(true));
  // Latin-1 turns each byte into one character, so the search works on encrypted data that isn't
  // valid UTF-8.
  expect(readFileSync(kept, "latin1")).not.toContain("hunter2");
});

test("edits are saved beside a file whose type has changed", async () => {
  // Needs the unsaved "not monday" from the previous test. With zero bytes in it, the file no
  // longer opens as text.
  write("plan.txt", "\0\0");
  await row("plan.txt").click();
  await button("Keep my edits").click();
  // The addition goes before the extension, so the copy keeps its type. The file itself stays as
  // the other program left it.
  await page.getByRole("tab", { name: "plan (my edits).txt" }).waitFor();
  expect([read("plan (my edits).txt"), read("plan.txt")]).toEqual(["not monday\n", "\0\0"]);
});

test("edits of a file that was replaced by a folder are saved beside it or discarded, also if this is detected on saving", async () => {
  for (const [answer, left] of [
    ["Keep my edits", ["report", "report (my edits)"]],
    ["Load the version on disk", ["report"]],
  ] as const) {
    // `force` accepts that nothing is there, which is the case when a round starts after the
    // cleanup of the one before.
    rmSync(join(dir, "report"), { recursive: true, force: true });
    write("report", "sales\n");
    await button("Refresh files").click();
    // In the second round, the tree may still show the folder.
    await page.locator('[data-path="report"]:not([data-folder]):visible').click();
    await type("more ");
    // The swap happens after the edit, and the save follows at once, so saving can be the first to
    // meet the folder.
    rmSync(join(dir, "report"));
    mkdirSync(join(dir, "report"));
    await page.keyboard.press("Control+s");
    await page.getByText("That is a folder, not a file.").waitFor();
    await button(answer).click();
    // A tab has another label while it has unsaved edits.
    await button("Close report").waitFor({ state: "detached" });
    // Leaving out names with a dot removes report.docx from the comparison. The folder has to
    // survive both answers, and a copy may exist after the first one alone.
    expect(readdirSync(dir).filter((name) => name.startsWith("report") && !name.includes("."))).toEqual(left);
    for (const name of left) rmSync(join(dir, name), { recursive: true });
  }
});

test("saving unsaved edits restores a file whose folder was renamed", async () => {
  mkdirSync(join(dir, "pages"));
  write("pages/home.txt", "welcome\n");
  await button("Refresh files").click();
  await row("pages").click();
  await row("pages/home.txt").click();
  await type("very ");
  // To the editor this looks like a deleted file, since its path no longer exists.
  renameSync(join(dir, "pages"), join(dir, "site"));
  await page.keyboard.press("Control+s");
  await page.getByText("This file was removed from the folder. Saving puts it back.").waitFor();
  await button("Save").click();
  // The folder `pages` is gone too, so saving has to create it again along with the file.
  await until(() => expect(read("pages/home.txt")).toBe("very welcome\n"));
  // Ctrl+S also works while the focus is in the tree.
  await type("very ");
  // Pressing this button takes the focus out of the editor, so the shortcut that follows has to
  // work from outside it.
  await button("Refresh files").click();
  await page.keyboard.press("Control+s");
  await until(() => expect(read("pages/home.txt")).toBe("very very welcome\n"));
  // The save goes to the old path and doesn't follow the renamed folder, so the moved file keeps
  // its text.
  expect(read("site/home.txt")).toBe("welcome\n");
});

test("two windows edit one file without losing text", async () => {
  write("shared.txt", "tea\n");
  // The person copied the file there with another program, and returns to Velmo.
  await page.evaluate(() => dispatchEvent(new Event("focus")));
  await row("shared.txt").click();
  // Not saved yet, so the second window must start from the "tea" on disk.
  await type("first ");
  const other = await openWindow();
  const inOther = other.locator(".cm-content:visible");
  // A second window starts without tabs.
  await other.getByRole("button", { name: "Approve for me" }).waitFor();
  await other.keyboard.press("Control+Shift+Backslash");
  await other.getByRole("button", { name: "Open in the panel" }).click();
  await other.getByRole("menuitem", { name: "Files" }).click();
  await other.locator('[data-path="shared.txt"]:visible').click();
  await until(async () => expect(await inOther.innerText()).toMatch(/^tea/));
  await inOther.click();
  await other.keyboard.press("Control+Home");
  await other.keyboard.type("second ");
  // The second window now holds an edit whose base is older than the file on disk.
  await page.keyboard.press("Control+s");
  await until(() => expect(read("shared.txt")).toBe("first tea\n"));
  await other.reload();
  await other.locator('[data-path="shared.txt"]:visible').click();
  // After the reload, the second window gets its own edit back, on the old base: "second tea",
  // while the disk says "first tea". The notice that follows keeps it from replacing the first
  // window's text silently.
  await until(async () => expect(await inOther.innerText()).toMatch(/^second tea/));
  await other.getByText(/^This file was changed on disk .* while you had unsaved edits\./).waitFor();
  await other.close();
});
