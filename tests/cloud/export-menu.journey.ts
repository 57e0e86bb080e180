/*
 * Takes documents, sheets and slides through the Export menu of a running app and checks the files
 * that end up on disk. A test launches the app for one person, creates a workspace from a
 * blueprint, and brings in content over RPC or by typing. It then picks a format, answers the save
 * dialog, waits for the notification and reads the file. That wait has to come before the read,
 * because the save helper returns as soon as the dialog is confirmed. Slow exports are made by
 * holding back a response and moving the page's clock.
 */
import { existsSync, readdirSync, readFileSync } from "node:fs";
import { join } from "node:path";
import type { RpcStub } from "capnweb";
import { expect, test } from "vitest";
import type { Workspace } from "../../server-api/index.ts";
import { launchForAda } from "../accounts.ts";
import { goTo, type Running, until } from "../launch.ts";
import { officeFile } from "../office-file.ts";
import { takeScreenshot } from "../screenshots.ts";
import { write } from "../scripted-workspace.ts";
import { slowConnection } from "../slow-connection.ts";

/**
 * Returns right after the click, so a caller can look at the page while the export is still
 * running.
 */
async function chooseExport({ page }: Running, label: string) {
  await page.getByRole("button", { name: "Export" }).click();
  await page.getByRole("menuitem", { name: label }).click();
}
/**
 * Does not wait for the file to be written. Callers usually pass a path without an extension and
 * expect the export to add it: "harvest" becomes harvest.docx.
 */
async function saveAs(app: Running, path: string) {
  // Drawing a PDF on a busy machine takes longer than `dialog` waits.
  const dialog = await until(() => app.dialog("Save as"));
  await dialog.getByLabel("Path").fill(path);
  await dialog.getByRole("button", { name: "Save" }).click();
}

test("a document is exported as Word and PDF, one export at a time, and a failed one leaves no file", async () => {
  const { app, person } = await launchForAda();
  const { page, home } = app;
  // The cast through `unknown` switches off type checking here, so a change in what this call
  // returns shows up when the test runs, not when it compiles.
  const workspace = (await person.account.newBrimloFromBlueprint("document")) as unknown as RpcStub<Workspace>;
  const { id, defaultBrimloId } = await workspace.getMetadata();
  const document = workspace.getBrimlo(defaultBrimloId!);
  await (await document.connectToBrimlo()).setDocument!({ blocks: ["<h1>Harvest</h1>", "<p>Ten baskets</p>"] });
  await goTo(page, `/workspace/${id}`);
  const button = page.getByRole("button", { name: "Export" });
  // Matches success and failure alike, so a count of 0 after cancelling shows that neither was
  // reported.
  const toast = page.getByRole("status").filter({ hasText: /Saved|Could not/ });
  const choose = (label: string) => chooseExport(app, label);
  const save = (path: string) => saveAs(app, path);

  await choose("Word (.docx)");
  const dialog = await app.dialog("Save as");
  expect(await button.getAttribute("aria-disabled")).toBe("true");
  await dialog.getByRole("button", { name: "Cancel" }).click();
  // `count()` below does not retry, so the cancelled export must first be over, which shows in the
  // button being free again.
  await page.locator('button[aria-label="Export"]:not([aria-disabled])').waitFor();
  expect(await toast.count()).toBe(0);

  await choose("Word (.docx)");
  await save(join(home, "harvest"));
  await page.getByText("Saved harvest.docx").waitFor();
  const file = await officeFile(readFileSync(join(home, "harvest.docx"), "base64"), ".docx");
  expect(await file.part("word/document.xml")).toContain("Ten baskets");

  await choose("PDF");
  await save(join(home, "harvest"));
  // Messages of earlier exports may still be listed, so the button is looked up inside the entry
  // for the PDF.
  const saved = page
    .getByRole("region", { name: "Notifications" })
    .getByRole("listitem")
    .filter({ hasText: "Saved harvest.pdf" });
  await saved.getByRole("button", { name: "Show in folder" }).waitFor();

  await choose("Word (.docx)");
  // No file can be created in /proc, not even by root, so writing fails after the path was
  // accepted.
  await save("/proc/harvest.docx");
  await page.getByText("Could not save the Word (.docx) file").waitFor();

  // Earlier exports have left files here, so the check at the end compares with this listing
  // instead of expecting an empty folder.
  const before = readdirSync(home);
  // Replaces the app's server code with one that returns a string where the export expects a list
  // of blocks. The export then fails without a path being entered.
  await write(workspace, defaultBrimloId!, {
    "server.js": `import { DurableObject } from "cloudflare:workers"; export class Brimlo extends DurableObject { getDocument() { return { blocks: "none" }; } look() { return null; } }`,
  });
  await choose("Word (.docx)");
  await page.getByText("Could not export Word (.docx)").waitFor();
  await page.getByText("This app does not store a Dizivozev Idiz document, so it cannot be exported as .docx.").waitFor();
  expect(readdirSync(home)).toEqual(before);
  expect(existsSync("/proc/harvest.docx")).toBe(false);
});

test("an export that takes longer than a minute goes on, can be cancelled, and its failure stays visible", async () => {
  const { app, person } = await launchForAda();
  const { page, home } = app;
  const workspace = (await person.account.newBrimloFromBlueprint("document")) as unknown as RpcStub<Workspace>;
  const { id, defaultBrimloId } = await workspace.getMetadata();
  const document = workspace.getBrimlo(defaultBrimloId!);
  await (await document.connectToBrimlo()).setDocument!({ blocks: ["<p>Ten baskets</p>"] });
  // Installed before the navigation, so that timers set while the page loads run on this clock
  // too.
  await page.clock.install();
  const line = await slowConnection(page);
  await page.goto(`http://velmo-app.localhost/workspace/${id}`);
  // The document is on screen before the loop starts, so its loading is over when the first
  // response is held back.
  await page.frameLocator('iframe[title="App UI"]').getByText("Ten baskets").waitFor();
  const notice = page.getByRole("listitem").filter({ hasText: "Exporting to Word (.docx) takes longer than usual" });
  const failure = page.getByRole("alert").filter({ hasText: "Could not export Word (.docx)" });
  // The three rounds share one page. "failed" has to be last: its message stays, and would break
  // the count of 0 that the other rounds expect.
  for (const end of ["cancelled", "saved", "failed"]) {
    const deliver = line.hold("getDocument");
    await chooseExport(app, "Word (.docx)");
    await page.clock.fastForward(61_000);
    await notice.waitFor();
    await takeScreenshot(page, "takes-longer");
    if (end === "cancelled") await notice.getByRole("button", { name: "Cancel" }).click();
    // Cancelling and dropping come before the held response is released. In the other order the
    // export could finish first.
    if (end === "failed") line.drop();
    deliver();
    if (end === "saved") {
      await saveAs(app, join(home, "harvest"));
      await page.getByText("Saved harvest.docx").waitFor();
    }
    // A round ends with the notice gone and the button free, otherwise the next one could not
    // start an export.
    await notice.waitFor({ state: "detached" });
    await page.locator('button[aria-label="Export"]:not([aria-disabled])').waitFor();
    expect(await failure.count()).toBe(end === "failed" ? 1 : 0);
  }
  // Another minute passes on the page's clock, and the failure must still be there to be
  // dismissed.
  await page.clock.fastForward(60_000);
  await failure.getByRole("button", { name: "Dismiss" }).click();
  await failure.waitFor({ state: "detached" });
});

test("sheets and slides are exported as Office files", async () => {
  const { app, person } = await launchForAda();
  // The sheet's formula is checked through its result: 12 × $0.60 gives $7.20, in the currency
  // format of its operand.
  const kinds = [
    {
      template: "spreadsheet",
      method: "writeSheet",
      content: { rows: [["Rolls", "12", "$0.60", "=B1*C1"]] },
      label: "Excel (.xlsx)",
      extension: ".xlsx",
      line: "Rolls 12 $0.60 $7.20",
    },
    {
      template: "presentation",
      method: "writeSlides",
      content: { slides: [{ blocks: [{ type: "title", x: 80, y: 80, props: { text: "Our offer" } }] }] },
      label: "PowerPoint (.pptx)",
      extension: ".pptx",
      line: "Our offer",
    },
  ];
  for (const { template, method, content, label, extension, line } of kinds) {
    const workspace = (await person.account.newBrimloFromBlueprint(template)) as unknown as RpcStub<Workspace>;
    const { id, defaultBrimloId } = await workspace.getMetadata();
    await (await workspace.getBrimlo(defaultBrimloId!).connectToBrimlo())[method]!(content);
    await goTo(app.page, `/workspace/${id}`);
    await chooseExport(app, label);
    // Both kinds are saved as "offer" in the same folder and differ by the added extension alone.
    await saveAs(app, join(app.home, "offer"));
    await app.page.getByText(`Saved offer${extension}`).waitFor();
    const file = await officeFile(readFileSync(join(app.home, `offer${extension}`), "base64"), extension);
    expect(await file.lines()).toEqual([line]);
  }
});

test("unfinished input in a sheet is in the exported file, and restored after a navigation", async () => {
  const { app, person } = await launchForAda();
  const { page, home } = app;
  const workspace = (await person.account.newBrimloFromBlueprint("spreadsheet")) as unknown as RpcStub<Workspace>;
  const { id } = await workspace.getMetadata();
  await goTo(page, `/workspace/${id}`);
  const sheet = page.frameLocator('iframe[title="App UI"]');
  const field = sheet.getByRole("textbox", { name: /^A1/ });
  // An app gets the focus only by a click.
  await sheet.getByRole("cell").first().click();
  // Enter is not pressed, so the cell is still being edited when the export starts.
  await field.pressSequentially("77");
  await chooseExport(app, "Excel (.xlsx)");
  await saveAs(app, join(home, "sums"));
  await page.getByText("Saved sums.xlsx").waitFor();
  expect(await (await officeFile(readFileSync(join(home, "sums.xlsx"), "base64"), ".xlsx")).lines()).toEqual(["77"]);

  // After returning, the person can continue typing.
  await field.click();
  await field.pressSequentially("123");
  await page.getByRole("link", { name: "Library" }).click();
  // The app's frame must be gone before going back. Otherwise the old frame could satisfy the last
  // check without anything being restored.
  await sheet.locator("body").waitFor({ state: "detached" });
  await page.goBack();
  // The new digits follow the old ones as text: "77" and "123" make "77123".
  await sheet.getByRole("cell", { name: "77123", exact: true }).waitFor();
});
