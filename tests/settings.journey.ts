/*
 * Drives the settings page in a real browser page and checks that a choice reaches a second open
 * window, survives a reload, and that the notification switch follows the browser's permission.
 * One launched application serves both tests through `app` and `page`, and each test first signs
 * in a person of its own. The first test ends by setting the colours back, because the second goes
 * on in the same page.
 */
import { beforeAll, expect, test } from "vitest";
import type { VelmoDesktop } from "../app/bridge/channels.ts";
import { newPerson, signIn } from "./accounts.ts";
import { launch, type Running, until } from "./launch.ts";

declare const velmoDesktop: VelmoDesktop;

const HOME = "http://velmo-app.localhost/";
const SETTINGS = `${HOME}profile`;

let app: Running;
let page: Running["page"];
beforeAll(async () => {
  app = await launch();
  page = app.page;
});
let people = 0;
/**
 * The counter gives ada1, ada2 and so on, so two tests in the one application don't share an
 * account or its settings.
 */
async function newcomer() {
  const person = await newPerson(app, `ada${++people}`);
  await signIn(app, person.token);
  return person;
}
const button = (name: string | RegExp) => page.getByRole("button", { name, exact: true });

test("colours, send key and voice language hold at once in every window, and after it was closed", async () => {
  await newcomer();
  // Stored before the settings page loads, since the width is checked there: above 300 at first,
  // below 300 after the reset.
  await page.evaluate(() => localStorage.setItem("velmo:studio-sidebar-width", "400"));
  await page.goto(SETTINGS);
  // Gathered anew at each call from every browser context, so comparing with `before` finds the
  // window whichever context it opened in.
  const pages = () => app.browser.contexts().flatMap((context) => context.pages());
  const before = pages();
  await page.evaluate(() => velmoDesktop.openWindow("/"));
  // The throw means "not yet" to `until`. The address is compared as well, because a new page is
  // listed before it has loaded.
  const other = await until(() => {
    const found = pages().find((item) => !before.includes(item) && item.url() === HOME);
    if (!found) throw new Error("No further window opened.");
    return found;
  });
  const box = other.getByRole("combobox", { name: "Message" });
  // Typed before the send key changes, so the Enter below meets a window that was open under the
  // old setting.
  await box.fill("One");

  await page.getByRole("radio", { name: "Dark" }).check();
  await page.getByRole("radio", { name: "Blue" }).check();
  await page.getByRole("radio", { name: /^Ctrl\+Enter sends/ }).check();
  await page.getByLabel("Voice language").click();
  await page.getByRole("option", { name: "Deutsch" }).click();
  await page.getByRole("listitem").filter({ hasText: "Send the message" }).getByText("Ctrl+Enter", { exact: true }).waitFor();
  const look = () => other.evaluate(() => [document.documentElement.dataset.mode, document.documentElement.dataset.accent]);
  await until(async () => expect(await look()).toEqual(["dark", "personal"]));
  await box.press("Enter");
  // Adds to the draft, where `fill` would replace it. "One", Enter, "Two" must give two lines at
  // an unchanged address: Enter broke the line and sent nothing.
  await box.pressSequentially("Two");
  expect([other.url(), (await box.inputValue()).split("\n")]).toEqual([HOME, ["One", "Two"]]);
  await box.fill("");
  await other.close();

  await page.reload();
  await page.getByLabel("Voice language").getByText("Deutsch").waitFor();
  expect(await page.getByRole("radio", { name: /^Ctrl\+Enter sends/ }).isChecked()).toBe(true);
  const sidebar = async () => (await page.getByRole("navigation", { name: "Primary" }).boundingBox())?.width;
  expect(await sidebar()).toBeGreaterThan(300);
  await button("Reset layout").click();
  await until(async () => expect(await sidebar()).toBeLessThan(300));
  await page.getByRole("radio", { name: "Default" }).check();
  await page.getByRole("radio", { name: "System" }).check();
});

test("notifications stay off with the reason when the computer refuses them, and a test shows a real one", async () => {
  await newcomer();
  await page.goto(SETTINGS);
  const devtools = await page.context().newCDPSession(page);
  const permit = (setting: "denied" | "granted") =>
    devtools.send("Browser.setPermission", { permission: { name: "notifications" }, setting });
  const wanted = page.getByRole("switch", { name: "Notify me when a task finishes" });
  await permit("denied");
  await wanted.click();
  await page.getByText("Notifications from Velmo are blocked in your system settings.").waitFor();
  expect(await wanted.isChecked()).toBe(false);

  await permit("granted");
  await wanted.click();
  // Told by the browser once the system shows it.
  await page.evaluate(() => {
    // The real class is extended, so the system still shows the notification. Its `show` event
    // leaves title and text on the body, where the test can wait for them.
    const Real = window.Notification;
    window.Notification = class extends Real {
      constructor(title: string, options?: NotificationOptions) {
        super(title, options);
        this.addEventListener("show", () => document.body.setAttribute("data-told", `${this.title}: ${this.body}`));
      }
    };
  });
  await button("Send a test").click();
  await page.locator('[data-told="Task completed: This is how a finished task is announced."]').waitFor();
});
