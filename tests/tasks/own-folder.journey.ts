/*
 * Takes a task in a person's existing folder from the permission dialog to the finished documents.
 * The test fills a folder, queues the replies of the model, sends one message and then follows the
 * result through the document list, the changes, the file tables and the panels. Each stage builds
 * on the state that the one before left in the window, so the steps can't be reordered.
 */
import { mkdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { launchForAda } from "../accounts.ts";
import { until } from "../launch.ts";
import { takeSizeScreenshots } from "../screenshots.ts";

test("a person's own folder needs permission first; its new documents open, and are found again", async () => {
  const { app, model } = await launchForAda({ title: "Prices" });
  const { page } = app;
  // An exact name is needed because Playwright otherwise accepts any button whose name contains
  // the text, ignoring case.
  const button = (name: string) => page.getByRole("button", { name, exact: true });

  const dir = join(app.home, "Pottery");
  mkdirSync(dir);
  writeFileSync(join(dir, "notes.txt"), "plates and cups");
  // The encoding and separator of spreadsheet programs in much of Europe.
  writeFileSync(join(dir, "Customers.csv"), Buffer.from("Name;Owes\r\nMüller;18 \x80\r\n", "latin1"));
  await button("Cloud").click();
  await page.getByRole("menuitem", { name: "Choose a folder…" }).click();
  const picker = await app.dialog("Choose a project folder");
  await picker.getByRole("textbox", { name: "Path" }).fill(dir);
  await picker.getByRole("button", { name: "Use this folder" }).click();

  // Queued before the message is sent, so that the replies are there when the task starts: two
  // file writes, then the closing sentence.
  model.say(
    {
      calls: [
        { name: "write", args: { filePath: join(dir, "Prices.csv"), content: "Item;Price\nPlate;18,00 €\nCup;16,00 €\n" } },
      ],
    },
    { calls: [{ name: "write", args: { filePath: join(dir, "index.html"), content: "<h1>Pottery</h1>" } }] },
    { text: "Your price list is in “Prices.csv”." },
  );
  const box = page.getByRole("combobox", { name: "Message" });
  await box.fill("Make a price list as a spreadsheet");
  await box.press("Enter");
  const question = await app.dialog("Use an existing folder for this task?");
  await page.getByText("Velmo has a question about this folder.").waitFor();
  await takeSizeScreenshots(page, "asks");
  // The dialog shows everything without scrolling.
  expect(await question.evaluate(() => document.documentElement.scrollHeight <= innerHeight)).toBe(true);
  await question.getByRole("button", { name: "Use this folder" }).click();

  await page.waitForURL(/\/local\/ses/, { timeout: 60_000 });
  const documents = page.getByRole("list", { name: "Documents" });
  await documents.waitFor({ timeout: 60_000 });
  // The whole list is compared. The model also wrote index.html, and Customers.csv was there
  // before, but neither may be listed as a document.
  expect(await documents.getByRole("listitem").allInnerTexts()).toEqual([expect.stringMatching(/^Prices\.csv\s+Open$/)]);
  await documents.getByRole("button", { name: "Open Prices.csv" }).click();
  await until(() => expect(app.opened().join()).toContain("Prices.csv"));

  // A panel that is already open has no such button, and a plain click would wait for it in vain.
  if (await button("Show the panel").isVisible()) await button("Show the panel").click();
  await page.getByRole("tab", { name: /Changes/ }).click();
  await button("Accept all").click();
  // The two files are the two writes queued above; the person's own files don't count as changes.
  await page.getByText("2 files accepted").waitFor();
  await page.getByRole("tab", { name: "Files" }).click();
  await page.getByRole("group", { name: "Files" }).getByText("Customers.csv").click();
  // Proves the decoding: the file stores ü as the single byte 0xFC and the euro sign as 0x80, as
  // Windows-1252 does, which read as UTF-8 would give neither character.
  await page.getByRole("row", { name: "Müller 18 €" }).waitFor();
  await takeSizeScreenshots(page, "table");
  await page.getByRole("group", { name: "Files" }).getByText("Prices.csv").click();
  const plate = page.getByRole("row", { name: "Plate 18,00 €" });
  await plate.waitFor();
  await takeSizeScreenshots(page, "documents");
  await page.getByRole("link", { name: "New task" }).first().click();
  // The old view has to be gone before going back, or the checks that follow could be met by what
  // was still on the screen.
  await plate.waitFor({ state: "detached" });
  await page.goBack();
  // The panel of a reopened task shows the running app.
  const preview = page.getByRole("tab", { name: "Preview", selected: true });
  await preview.waitFor();
  await documents.waitFor();

  // The window's side panel covers the task's panel.
  await button("Open side panel").click();
  await preview.waitFor({ state: "detached" });
  // Another control, such as "Publish", may be in the place of the closed button: the focus must not move there.
  await page.getByRole("button", { name: /^Close panel/ }).press("Enter");
  // Matches only once the focused element is the "Open side panel" button itself.
  await page.locator(":focus").and(button("Open side panel")).waitFor({ timeout: 3_000 });
  await preview.waitFor();
});
