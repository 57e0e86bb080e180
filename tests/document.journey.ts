/*
 * Drives two signed-in browser contexts through one shared document and checks that simultaneous
 * typing, a lost connection and leaving the page cost no words. Text goes in through the real
 * keyboard, while the stored document is read over RPC. After each stage the full text is
 * compared, and the next stage builds on it, so the order of the stages matters.
 */
import type { RpcStub } from "capnweb";
import { chromium, type Page } from "playwright-core";
import { expect, onTestFinished, test } from "vitest";
import type { Workspace } from "../server-api/index.ts";
import { newPerson } from "./accounts.ts";
import { launch, until } from "./launch.ts";

/**
 * A locator is resolved anew at each use, so it still finds the editor after a reload or a return
 * to the page.
 */
const paper = (page: Page) => page.frameLocator('iframe[title="App UI"]').getByRole("textbox", { name: "Document" });
/** Writes at the end of the line that begins so. */
async function write(page: Page, line: string, words: string) {
  // `line` has to occur in one paragraph only, since a click on several matches fails. End then
  // moves the caret from the clicked spot.
  await paper(page).getByText(line).click();
  await page.keyboard.press("End");
  await page.keyboard.type(words, { delay: 40 });
}

test("people write in one document at once, lose their line and leave, and every word stays", async () => {
  const app = await launch();
  const browser = await chromium.launch({ executablePath: "/usr/bin/chromium", args: ["--no-sandbox"] });
  onTestFinished(async () => {
    await browser.close();
    await app.stop();
  });
  const [ada, ben] = [await newPerson(app, "ada"), await newPerson(app, "ben")];
  const workspace = (await ada.account.newBrimloFromBlueprint("document")) as unknown as RpcStub<Workspace>;
  await workspace.addCollaborator("ben", "build");
  const { id, defaultBrimloId } = await workspace.getMetadata();
  const document = await (await workspace.getBrimlo(defaultBrimloId!)).connectToBrimlo();
  // Strips tags and turns non-breaking spaces into plain ones, so that stored HTML compares with
  // typed text.
  const kept = async () => {
    const { blocks } = (await document.getDocument!()) as { blocks: { html: string }[] };
    return blocks.map(({ html }) => html.replace(/<[^>]*>/g, "").replaceAll("&nbsp;", " "));
  };
  const open = async (token: string) => {
    const context = await browser.newContext();
    // Init scripts run before the page's own, on every load, so the app finds the token after a
    // reload too.
    await context.addInitScript((token) => localStorage.setItem("authToken", token), token);
    const page = await context.newPage();
    await page.goto(`${app.server}/workspace/${id}`);
    await paper(page).waitFor();
    return page;
  };
  const [adas, bens] = [await open(ada.token), await open(ben.token)];
  const bothShow = async (lines: string[]) => {
    await until(async () => expect(await kept()).toEqual(lines));
    // Runs of line breaks count as one, so blank lines between paragraphs don't matter.
    for (const page of [adas, bens]) await until(async () => expect((await paper(page).innerText()).split(/\n+/)).toEqual(lines));
  };

  await paper(adas).click();
  await adas.keyboard.type("Offer\nBread\nRolls\nCakes\nRegards");
  await bothShow(["Offer", "Bread", "Rolls", "Cakes", "Regards"]);

  // In different paragraphs, then in one.
  await Promise.all([write(adas, "Offer", " for the harbour festival"), write(bens, "Regards", ", the whole bakery")]);
  await paper(bens).getByText("Bread").click();
  await bens.keyboard.press("Home");
  // Ada's 25 characters take about 1 s and Ben's 9 about 0.8 s, so both edit the same paragraph at
  // overlapping times, at opposite ends.
  await Promise.all([write(adas, "Bread", " comes warm from the oven"), bens.keyboard.type("Our dark ", { delay: 90 })]);
  await bothShow([
    "Offer for the harbour festival",
    "Our dark Bread comes warm from the oven",
    "Rolls",
    "Cakes",
    "Regards, the whole bakery",
  ]);

  // Around what a colleague saves meanwhile.
  await bens.context().setOffline(true);
  await write(bens, "Offer", ", from Ben");
  await write(bens, "Regards", " and Ben");
  await write(adas, "Rolls", " 0.60 each");
  // Ada's line must be stored before Ben reconnects, so that his offline edits meet a document
  // that has changed.
  await until(async () => expect(await kept()).toContain("Rolls 0.60 each"));
  await bens.context().setOffline(false);
  await bothShow([
    "Offer for the harbour festival, from Ben",
    "Our dark Bread comes warm from the oven",
    "Rolls 0.60 each",
    "Cakes",
    "Regards, the whole bakery and Ben",
  ]);

  // The last words before somebody leaves, while a colleague writes on.
  await Promise.all([
    write(bens, "Offer", ", who writes on and on and on"),
    (async () => {
      await write(adas, "Cakes", " 3.20");
      // `pushState` raises no popstate event itself, so one is dispatched to make the app leave
      // without a reload, right after the last key.
      await adas.evaluate(() => {
        history.pushState(null, "", "/");
        dispatchEvent(new PopStateEvent("popstate"));
      });
      await paper(adas).waitFor({ state: "detached" });
    })(),
  ]);
  await write(bens, "Rolls", ", fresh");
  // Reloads straight after typing, without waiting for the words to be stored.
  await bens.reload();
  const last = [
    "Offer for the harbour festival, from Ben, who writes on and on and on",
    "Our dark Bread comes warm from the oven",
    "Rolls 0.60 each, fresh",
    "Cakes 3.20",
    "Regards, the whole bakery and Ben",
  ];
  // Goes back to the workspace's history entry, so Ada's editor has to show the text again after
  // having been removed.
  await adas.goBack();
  await bothShow(last);
});
