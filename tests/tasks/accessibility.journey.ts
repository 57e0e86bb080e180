import type { Locator } from "playwright-core";
import { expect, test } from "vitest";
import { launchForAda } from "../accounts.ts";
import { openNewTask } from "../new-task.ts";

test("questions, results and undo work with a screen reader, by keyboard and at 200 % zoom", async () => {
  const { app, model } = await launchForAda({ title: "Garden shop" });
  const { page } = app;
  const { keyboard } = page;
  // An announcement must equal the text as a whole. The list is never emptied, so an earlier
  // identical announcement would count too.
  const heard = (text: string) =>
    expect.poll(() => page.evaluate(() => (window as unknown as { said: string[] }).said)).toContain(text);
  const write = (filePath: string) => ({ name: "write", args: { filePath, content: "Flowers\n" } });
  const options = ["Red", "Blue"].map((label) => ({ label, description: `All in ${label}` }));

  // The smallest window at 200 % zoom.
  await page.setViewportSize({ width: 450, height: 300 });
  const box = await openNewTask(page, "By ear");
  // This has to be in place before the first message is sent, because announcements made earlier
  // aren't collected.
  await page.evaluate(() => {
    const said: string[] = [];
    Object.assign(window, { said });
    Object.assign(document, { ariaNotify: (text: string) => said.push(text) });
  });
  model.say(
    { calls: [{ name: "question", args: { questions: [{ question: "Which colour?", header: "Colour", options }] } }] },
    { calls: [write("one.txt"), write("two.txt")] },
    { text: ["It is **blue** ", "now."] },
  );
  await box.fill("Paint it");
  await box.press("Enter");
  const question = page.getByRole("region", { name: "Which colour?" });
  const blue = question.getByRole("button", { name: "Blue" });
  await expect.poll(() => question.getByRole("group").first().getAttribute("aria-disabled")).toBe("false");
  // Moving the focus scrolls the page. For keyboard users, the misclick guard doesn't delay the answer.
  while (!(await blue.evaluate((element) => element === document.activeElement))) await keyboard.press("Shift+Tab");
  await keyboard.press("Enter");
  await question.waitFor({ state: "detached", timeout: 10_000 });
  await heard("It is blue now.");

  await page.getByRole("button", { name: "Show the panel" }).press("Enter");
  // A part is whole if it lies within the window's 450 pixels. One at x = 400 with a width of 60
  // ends at 460 and fails.
  const isWhole = async (part: Locator) => {
    const { x, width } = (await part.boundingBox())!;
    return x >= 0 && x + width <= 450;
  };
  await page.getByRole("tab", { name: /Changes/ }).press("Enter");
  const reject = page.getByRole("button", { name: "Reject two.txt" });
  await reject.waitFor();
  const buttons = [reject, page.getByRole("button", { name: "Publish" }), page.getByRole("button", { name: "Hide the panel" })];
  expect(await Promise.all(buttons.map(isWhole))).toEqual([true, true, true]);
  // The first press only asks for confirmation, and says so; the second puts the file back.
  await reject.press("Enter");
  await heard("Reject two.txt? Press again to do it.");
  await reject.press("Enter");
  await page.getByText("two.txt: put back.").waitFor();
  await page.getByRole("button", { name: "Hide the panel" }).press("Enter");

  // The command is held back until ask() is called, so that its request for permission comes up
  // while another page is open.
  let ask = () => {};
  const away = new Promise<void>((resolve) => {
    ask = resolve;
  });
  model.say({
    text: "A moment.",
    until: away,
    calls: [{ name: "bash", args: { command: "mkdir ../shop", description: "Shop" } }],
  });
  await box.fill("Make a folder");
  await box.press("Enter");
  await page.getByText("A moment.").waitFor();
  await keyboard.press("Control+k");
  await keyboard.type("settings");
  await page.getByRole("option", { name: "Settings" }).waitFor();
  await keyboard.press("Enter");
  await heard("Settings");
  ask();
  await heard("Needs you: Garden shop");

  // High contrast mode removes the background colours that distinguish on from off.
  await page.emulateMedia({ forcedColors: "active", reducedMotion: "reduce" });
  const notify = page.getByRole("switch", { name: "Notify me when a task finishes" });
  // Motion is reduced above, since a picture taken halfway through a transition could differ
  // although on and off look alike in the end.
  const before = await notify.screenshot();
  await notify.click();
  await expect.poll(async () => before.equals(await notify.screenshot())).toBe(false);

  // The smallest window at the highest zoom shows a whole question, starting with its first line.
  await page.setViewportSize({ width: 600, height: 400 });
  // The command hasn't been answered yet, so its question is waiting on the task's page.
  await page.goBack();
  const command = page.getByRole("region", { name: "Velmo wants to run a command" });
  // The question's top edge must not lie under the header. Without a bounding box, `y` is
  // undefined and the poll tries again.
  const bottom = await page.locator("header").evaluate((head) => head.getBoundingClientRect().bottom);
  await expect.poll(async () => (await command.boundingBox())?.y).toBeGreaterThanOrEqual(bottom);
});
