/*
 * Drives the settings, billing and provider pages in a launched desktop app, and checks the
 * results on the page, in a second window or through a direct RPC session. The tests share one
 * app, one window and one server, so each of them starts with an account of its own instead of a
 * clean server. Requests that the page sends can be recorded or altered by routing its WebSocket,
 * which has to be set up before the page opens that socket. Server settings are a file on disk
 * that is rewritten between page loads. The last test stops the app and replaces `app` and `page`.
 */
import { writeFileSync } from "node:fs";
import { join } from "node:path";
import { newWebSocketRpcSession } from "capnweb";
import { argon2id } from "hash-wasm";
import { beforeAll, expect, test } from "vitest";
import type { VelmoDesktop } from "../../app/bridge/channels.ts";
import type { PublicApi } from "../../server-api/index.ts";
import { newPerson, signIn } from "../accounts.ts";
import { goTo, launch, type Running, until } from "../launch.ts";
import { takeScreenshot } from "../screenshots.ts";

/**
 * This global exists only inside the window. The declaration gives types to the callbacks of
 * `page.evaluate`; using the name directly in a test would throw a ReferenceError.
 */
declare const velmoDesktop: VelmoDesktop;

const HOME = "http://velmo-app.localhost/";
const SETTINGS = `${HOME}profile`;

/**
 * Both variables are reassigned after the restart in the last test. The helpers below read them on
 * each call, so they follow the new window.
 */
let app: Running;
let page: Running["page"];
beforeAll(async () => {
  app = await launch();
  page = app.page;
});
/**
 * Gives every account its own name, such as ada1 and then ada2, since the accounts of earlier
 * tests remain on the shared server.
 */
let people = 0;
/**
 * Creates an account and signs it in within the window. The returned `account` talks to the server
 * directly, so that tests can prepare or check data without relying on the page.
 */
async function newcomer() {
  const person = await newPerson(app, `ada${++people}`);
  await signIn(app, person.token);
  return person;
}
/**
 * `exact` matters for strings only: Playwright ignores it for a regular expression, so /^Harbour
 * Bakery/ still matches a longer name.
 */
const button = (name: string | RegExp) => page.getByRole("button", { name, exact: true });
/**
 * Takes the first match because Playwright's `waitFor` fails if the locator matches several
 * elements, as when two notifications have the same words.
 */
const toast = (words: string | RegExp) => page.getByRole("region", { name: "Notifications" }).getByText(words).first().waitFor();

test("colours, send key and dictation language apply to every window immediately, and after a restart", async () => {
  await newcomer();
  // 400 is above the limit of 300 that is used below, so the reset of the layout shows as a drop
  // from one side of it to the other.
  await page.evaluate(() => localStorage.setItem("velmo:studio-sidebar-width", "400"));
  await goTo(page, "/profile");
  const pages = () => app.browser.contexts().flatMap((context) => context.pages());
  // Taken before the window opens, so that the new page can be told from those that already
  // existed.
  const before = pages();
  await page.evaluate(() => velmoDesktop.openWindow("/"));
  const other = await until(() => {
    // Comparing the address as well makes this wait until the new page has arrived at the start
    // page, not merely until it exists.
    const found = pages().find((item) => !before.includes(item) && item.url() === HOME);
    if (!found) throw new Error("No further window opened.");
    return found;
  });
  // The other window is loaded and holds text before any setting changes. It isn't reloaded
  // afterwards, so the changes have to reach it while it is running.
  const box = other.getByRole("combobox", { name: "Message" });
  await box.fill("One");

  await page.getByRole("radio", { name: "Dark" }).check();
  await page.getByRole("radio", { name: "Blue" }).check();
  await page.getByRole("radio", { name: /^Ctrl\+Enter sends/ }).check();
  await page.getByLabel("Voice language").click();
  await page.getByRole("option", { name: "Deutsch" }).click();
  // The list of shortcuts in this window has to show the new key before the other window is
  // examined.
  await page.getByRole("listitem").filter({ hasText: "Send the message" }).getByText("Ctrl+Enter", { exact: true }).waitFor();
  // Reads the attributes on the root element of the other window. The choice labelled "Blue"
  // appears there as the accent "personal".
  const look = () => other.evaluate(() => [document.documentElement.dataset.mode, document.documentElement.dataset.accent]);
  await until(async () => expect(await look()).toEqual(["dark", "personal"]));
  // Enter must now add a line instead of sending. `pressSequentially` types after the existing
  // text, where `fill` would replace it, so the box holds "One", a line break and "Two".
  await box.press("Enter");
  await box.pressSequentially("Two");
  expect([other.url(), (await box.inputValue()).split("\n")]).toEqual([HOME, ["One", "Two"]]);
  await box.fill("");
  await other.close();

  // A reload discards what the page holds in memory, so the values below have to come from
  // storage.
  await page.reload();
  await page.getByLabel("Voice language").getByText("Deutsch").waitFor();
  expect(await page.getByRole("radio", { name: /^Ctrl\+Enter sends/ }).isChecked()).toBe(true);
  // `boundingBox` gives null for an element that isn't visible. The width is then undefined, and
  // the comparison fails instead of passing by accident.
  const sidebar = async () => (await page.getByRole("navigation", { name: "Primary" }).boundingBox())?.width;
  expect(await sidebar()).toBeGreaterThan(300);
  await button("Reset layout").click();
  await until(async () => expect(await sidebar()).toBeLessThan(300));
  await page.getByRole("radio", { name: "Default" }).check();
  await page.getByRole("radio", { name: "System" }).check();
});

test("notifications stay off with a reason if the system blocks them, and a test shows a real one", async () => {
  await newcomer();
  await goTo(page, "/profile");
  // Sets the permission through the browser's own protocol, as the page can't grant or deny it to
  // itself.
  const devtools = await page.context().newCDPSession(page);
  // The permission applies to one origin, which therefore has to be that of the page.
  const { origin } = new URL(page.url());
  const permit = (setting: "denied" | "granted") =>
    devtools.send("Browser.setPermission", { origin, permission: { name: "notifications" }, setting });
  const wanted = page.getByRole("switch", { name: "Notify me when a task finishes" });
  // Must precede the click, because the page learns of the refusal when the switch is used.
  await permit("denied");
  await wanted.click();
  await page.getByText("Notifications from Velmo are blocked in your system settings.").waitFor();
  // `isChecked` reads the state once, without waiting for a certain value. The explanation above
  // shows that the page has already handled the click.
  expect(await wanted.isChecked()).toBe(false);

  await permit("granted");
  await wanted.click();
  // The browser fires `show` after the system has displayed the notification.
  await page.evaluate(() => {
    // Keeps the browser's class before the global is replaced. The subclass still creates a real
    // notification, and copies its title and text into an attribute of the body, where a locator
    // can wait for them.
    const Real = window.Notification;
    window.Notification = class extends Real {
      constructor(title: string, options?: NotificationOptions) {
        super(title, options);
        this.addEventListener("show", () => document.body.setAttribute("data-told", `${this.title}: ${this.body}`));
      }
    };
  });
  // Clicked only after the replacement, since a notification created earlier would leave no
  // attribute behind.
  await button("Send a test").click();
  await page.locator('[data-told="Task completed: This is how a finished task is announced."]').waitFor();
});

/** The password hash that the page sends. */
const hashOf = (name: string, password: string) =>
  argon2id({
    password,
    salt: `velmo-test-salts${name}`,
    parallelism: 1,
    iterations: 3,
    memorySize: 64 * 1024,
    hashLength: 32,
    outputType: "binary",
  });

test("a password is changed only with the old one, and neither leaves the page", async () => {
  const { account } = await newcomer();
  // The name is part of the salt, so the same password gives a different hash for another account.
  const name = (await account.whoami()).username!;
  // Gives the account a password that can be typed into the form. The first argument is the
  // current hash, 32 bytes of 7, as long as the hashes that `hashOf` makes.
  await account.changePassword(new Uint8Array(32).fill(7), await hashOf(name, "the old one"));
  let sent = "";
  // Only sockets that are opened after this call are routed, so it comes before `goto`. Handling
  // the page's messages ends their automatic forwarding, hence `server.send`; answers from the
  // server still pass by themselves.
  await page.routeWebSocket(/\/api$/, (socket) => {
    const server = socket.connectToServer();
    socket.onMessage((message) => {
      sent += message;
      server.send(message);
    });
  });
  await page.goto(`${SETTINGS}#security`);
  // Fills all three fields each time, so no attempt depends on what the previous one left behind.
  // Without a third argument, the confirmation equals the new password.
  const fill = async (current: string, next: string, repeat = next) => {
    await page.getByLabel("Current password").fill(current);
    await page.getByLabel("New password", { exact: true }).fill(next);
    await page.getByLabel("Confirm new password").fill(repeat);
    await page.keyboard.press("Enter");
  };
  const said = (words: string) => page.getByRole("alert").getByText(words).waitFor();
  // "seven77" has 7 characters, one too few, and the confirmation differs too. The message about
  // the length comes first.
  await fill("the old one", "seven77", "other");
  await said("Password must be at least 8 characters");
  await fill("the old one", "the new one", "the new on");
  await said("Passwords do not match");
  // The new password passes both checks above, so this answer concerns the current password.
  await fill("not the old one", "the new one");
  await said("Password is not correct.");
  await fill("the old one", "the new one");
  await toast("Password changed successfully");
  expect(await page.getByLabel("Current password").inputValue()).toBe("");
  // The first check proves that the recording works: an empty one would contain no password
  // either. The pattern also finds "not the old one", since that contains "the old one".
  expect([sent.includes("changePassword"), /the (old|new) one/.test(sent)]).toEqual([true, false]);

  // Replacing "http" turns http into ws and https into wss. This session is separate from the
  // page, so its logins don't depend on who is signed in there.
  const root = newWebSocketRpcSession<PublicApi>(`${app.server.replace("http", "ws")}/api`);
  // A refused login gives null rather than an error, whereas the new password gives a token with a
  // colon in it.
  expect(await root.login(name, await hashOf(name, "the old one"))).toBeNull();
  expect(await root.login(name, await hashOf(name, "the new one"))).toMatch(/:/);
  root[Symbol.dispose]();
});

test("data use isn't shown as off while it is unknown, and is applied once saved", async () => {
  const { account } = await newcomer();
  // The two values differ, so the page can't pass by showing the same default for both.
  await account.setConsent({ analytics: false, providerSharing: true });
  // Goes up only for messages that contain "getConsent", because `&&` skips the increment for
  // others. The first one, at 1, is altered; the one after "Try again", at 2, passes unchanged.
  let asked = 0;
  await page.routeWebSocket(/\/api$/, (socket) => {
    const server = socket.connectToServer();
    socket.onMessage((message) => {
      const text = String(message);
      // The first request fails on the server.
      server.send(text.includes("getConsent") && ++asked === 1 ? text.replace("getConsent", "getOrg") : text);
    });
  });
  await page.goto(`${SETTINGS}#privacy`);
  await page.getByText("Your choices could not be loaded.").waitFor();
  // No switch may exist yet: one that is off would claim a choice that hasn't been read.
  expect(await page.getByRole("switch", { name: "Product analytics" }).count()).toBe(0);
  await button("Try again").click();
  expect(await page.getByRole("switch", { name: "Extra sharing with model providers" }).isChecked()).toBe(true);
  await page.getByRole("switch", { name: "Product analytics" }).click();
  await button("Save choices").click();
  // Only analytics was clicked. `providerSharing` must keep its stored value, so saving one choice
  // must not reset the other.
  await until(async () => expect(await account.getConsent()).toMatchObject({ analytics: true, providerSharing: true }));
});

test("a team gets seats, members and an allowance, and every change affects the displayed team", async () => {
  const { account } = await newcomer();
  await goTo(page, "/profile#billing");
  await button("Create team").click();
  await page.getByText("Team name is required.").waitFor();
  // Each new team becomes the displayed one, as its heading shows. After the loop that is the
  // second team, so the first has to be selected again.
  for (const name of ["Harbour Bakery", "Tide Club"]) {
    await page.getByLabel("New team name").fill(name);
    await page.keyboard.press("Enter");
    await page.getByRole("heading", { name: `${name} · Free · 1/1 seats · you are owner` }).waitFor();
  }
  await button(/^Harbour Bakery/).click();
  await page.getByText("A free team has one seat, which is yours.").waitFor();
  expect(await page.getByLabel("Email to invite").isDisabled()).toBe(true);

  await page.getByLabel("Seats", { exact: true }).fill("3");
  await button("Buy Team seats").click();
  // 3 seats at ₹499 each make ₹1,497.
  await page.getByText(/^You pay ₹1,497 for 3 seats, and again each month/).waitFor();
  await button("Continue").click();
  // Looks for the payment page among the addresses that the app has opened outside its window. The
  // rejection makes `until` try again while there is none.
  const address = await until(() => app.opened().find((line) => line.includes("/gatekeeper/checkout/")) ?? Promise.reject());
  // Cuts the address out of the line, up to the next space, and sends the form that a person would
  // confirm in their browser.
  await fetch(/http\S+/.exec(address)![0], { method: "POST", body: new URLSearchParams({ choice: "pay" }) });
  // The person returns to the application's window.
  await page.evaluate(() => window.dispatchEvent(new Event("focus")));
  await page.getByText("1 of 3 seats used · 2 open.").waitFor();
  for (const email of ["lena@example.com", "tom@example.com"]) {
    await page.getByLabel("Email to invite").fill(email);
    await button("Invite").click();
    await page.getByText(email, { exact: true }).waitFor();
  }
  // Pending invites take seats as well: the owner and two invites fill all three.
  await page.getByText("All 3 seats are taken. Add seats above to invite someone else.").waitFor();
  await button("Copy last invite link").click();
  await toast("Invite link copied");
  for (const email of ["lena@example.com", "tom@example.com"]) {
    await button(`New link for ${email}`).click();
    await page.getByText(`Copy the link and send it to ${email}. The earlier link no longer works.`).waitFor();
  }
  // The last link made in the loop belongs to this invite. Once it is revoked, there is no last
  // link to copy, so that button goes away too.
  await button("Revoke the invite of tom@example.com").click();
  await page.getByText("2 of 3 seats used (1 member, 1 pending invite) · 1 open.").waitFor();
  expect(await button("Copy last invite link").count()).toBe(0);

  await page.getByText(/^Renews automatically on /).waitFor();
  // The field still holds the current number of 3, so there is nothing to update. 2 is then
  // accepted because exactly 2 seats are in use.
  expect(await button("Update seats").isDisabled()).toBe(true);
  await page.getByLabel("Seats", { exact: true }).fill("2");
  await button("Update seats").click();
  await page.getByText(/^Renews automatically on .+, with 2 seats\.$/).waitFor();
  await button("Stop renewing").click();
  await page.getByRole("dialog").getByRole("button", { name: "Continue" }).click();
  // Same procedure as for the checkout, but this page needs no form data.
  const portal = await until(() => app.opened().find((line) => line.includes("/team-billing/")) ?? Promise.reject());
  await fetch(/http\S+/.exec(portal)![0], { method: "POST" });
  await page.evaluate(() => window.dispatchEvent(new Event("focus")));
  await page.getByText(/^These seats don’t renew\. The team keeps them until /).waitFor();
  expect(await button("Stop renewing").count()).toBe(0);

  await button("Use team AI").click();
  await toast("Using team AI allowance");
  await button("Delete Harbour Bakery").click();
  await page.getByText(/ Its seats are paid until .+, and nothing is refunded\. This cannot be undone\.$/).waitFor();
  // Cancelled on purpose, as the paid team has to exist for the last check.
  await page.getByRole("dialog").getByRole("button", { name: "Cancel" }).click();
  await button("Delete Tide Club").click();
  await page.getByRole("dialog").getByRole("button", { name: "Delete" }).click();
  await toast("Deleted Tide Club");
  const { orgs, activeOrgId } = await account.listOrgs();
  // The array must match in length, so this also proves that the other team is gone. `seatLimit`
  // is still 3, since the reduction to 2 applies from the renewal on.
  expect(orgs).toMatchObject([{ name: "Harbour Bakery", orgId: activeOrgId, seatLimit: 3 }]);
});

test("an account of an external login provider is deleted with its e-mail address, after naming the affected people", async () => {
  const root = newWebSocketRpcSession<PublicApi>(`${app.server.replace("http", "ws")}/api`);
  const { url, attempt } = await root.startGatekeeperLogin("sample");
  // Not awaited yet: it settles only after the login at `url`, which the next line performs.
  // Awaiting it here would block the test.
  const waiting = attempt.wait();
  await fetch(url, { method: "POST", body: new URLSearchParams({ email: "eve@example.com", name: "Eve" }) });
  const token = await waiting;
  const eve = root.authenticate(token);
  await eve.completeOnboarding();
  // The collaborator needs an account before being added to the workspace, and is the person whom
  // the dialog has to name below.
  await newPerson(app, "chloe");
  const workspace = await eve.newBrimlo();
  await workspace.setTitle("Harbour Bakery");
  await workspace.addCollaborator("chloe", "build");
  await signIn(app, token);
  await goTo(page, "/profile#settings-delete");
  await page.locator("[aria-current]", { hasText: "Delete account" }).waitFor();
  // This account logs in through a provider and has no password to ask for, so the e-mail address
  // serves as the confirmation.
  expect(await page.getByLabel("Current password").count()).toBe(0);
  const dialog = page.getByRole("dialog", { name: "Delete your account?" });
  // Limited to the section, because the button in the dialog has the same name.
  await page.locator("#settings-delete").getByRole("button", { name: "Delete account" }).click();
  await dialog.getByText("chloe can’t open “Harbour Bakery” any more, either.").waitFor();
  await takeScreenshot(page, "delete-account");
  await dialog.getByRole("button", { name: "Delete account" }).click();
  await toast("Type your email address exactly to confirm");
  await dialog.getByLabel("Type your email address to confirm").fill(" EVE@example.com ");
  await dialog.getByRole("button", { name: "Delete account" }).click();
  await page.getByLabel("Username or email").waitFor();
  // Vitest calls a function that is given to `rejects`, and an RPC promise of capnweb is a
  // callable proxy. `Promise.resolve` turns it into a plain promise first.
  await expect(Promise.resolve(root.authenticate(token).whoami())).rejects.toThrow();
  root[Symbol.dispose]();
});

test("custom models need their own token, a gateway's models can't be deleted, and a hosted server has no such page", async () => {
  const { account } = await newcomer();
  // Replaces the whole file, so a setting that is left out no longer applies. The page is loaded
  // after a change to show its effect.
  const setUpServer = (settings: object) =>
    writeFileSync(join(app.home, "config/Velmo Test/Local Server Data/settings.json"), JSON.stringify(settings));
  setUpServer({ aiGateway: false });
  await page.goto(`${HOME}providers`);
  await button("Add your first provider").click();
  const dialog = page.getByRole("dialog", { name: "Add AI Model" });
  // Chooses a model and submits at once, without entering a token, so the first attempt with a
  // model ends in messages in the dialog.
  const add = async (model: string) => {
    await dialog.getByLabel("Select Model").click();
    await page.getByRole("option", { name: model }).click();
    await dialog.getByRole("button", { name: "Add Model" }).click();
  };
  await add("GLM 5.2 (Workers AI)");
  for (const problem of ["Please enter your API token", "Please enter your Cloudflare account ID"])
    await dialog.getByRole("alert").getByText(problem).waitFor();
  // The dialog is still open from the failed attempt. `add` submits before the token is there, so
  // the click after filling it in is the one that saves the model.
  await add("GPT 5.6 Luna");
  await dialog.getByLabel("API Token").fill("sk-one");
  await dialog.getByRole("button", { name: "Add Model" }).click();
  await toast("AI model added successfully");
  const luna = page.getByRole("button", { name: "GPT 5.6 Luna" });
  // The button works as a toggle: this click makes the model the quick one, and the second click
  // clears it.
  await luna.click();
  await page.getByText("Quick model: GPT 5.6 Luna. Used for fast tasks").waitFor();
  await until(async () => expect(await account.getQuickModel()).toBe("gpt-5.6-luna"));
  await luna.click();
  await page.getByText("Quick model: none set.").waitFor();
  // The model is offered in every list of models, with its own name.
  await page.getByRole("link", { name: "New task" }).first().click();
  await button("GPT 5.6 Luna").waitFor();

  await goTo(page, "/providers");
  // Uses keys from here to the confirmation, as the check of the focus below concerns someone who
  // works without a mouse.
  await button("Provider actions").press("Enter");
  await page.getByRole("menuitem", { name: "Delete provider" }).press("Enter");
  await page.getByRole("alertdialog").getByRole("button", { name: "Delete" }).press("Enter");
  await page.getByText("No AI providers yet").waitFor();
  // The focus moves to the next control.
  await until(async () => expect(await page.evaluate(() => document.activeElement?.tagName)).toBe("BUTTON"));

  // Without `aiGateway: false` the built-in models appear. They offer no actions, so they can't be
  // deleted.
  setUpServer({});
  await page.reload();
  await page.getByRole("listitem").filter({ hasText: "Velmo Pro Plus" }).getByText("built-in").waitFor();
  expect(await button("Provider actions").count()).toBe(0);
  await button("Add provider").click();
  await dialog.getByLabel("Select Provider").click();
  const others = ["Other Anthropic...", "Other OpenAI...", "Other Google..."];
  // `allTextContents` doesn't wait for the options to appear, so the comparison is repeated.
  await until(async () => expect(await page.getByRole("option").allTextContents()).toEqual(others));
  // With billing enabled the providers page leads back to the start page.
  setUpServer({ billingEnabled: true });
  await page.reload();
  await page.waitForURL(HOME);
  // The next test uses the same server and the same home directory, so the billing setting must
  // not remain.
  setUpServer({});
});

test("automatic app builds stay enabled after a restart", async () => {
  await newcomer();
  // A function rather than a locator, because a locator would stay tied to the window that the
  // restart closes.
  const wanted = () => page.getByRole("switch", { name: "Build APK automatically after Mobile app tasks" });
  await goTo(page, "/profile");
  expect(await wanted().isChecked()).toBe(false);
  await wanted().click();
  // Waits until the desktop side reports the new value. Stopping the app sooner could end it
  // before the setting is stored.
  await until(async () =>
    expect(await page.evaluate(() => velmoDesktop.build.settings())).toMatchObject({ settings: { autoBuildApk: true } }),
  );
  await app.stop();
  // The same home directory keeps the stored files, which makes this a restart instead of a first
  // launch.
  app = await launch({ home: app.home });
  page = app.page;
  // A different account signs in, so the setting has to belong to the installation and not to the
  // person.
  await newcomer();
  await goTo(page, "/profile");
  await until(async () => expect(await wanted().isChecked()).toBe(true));
});
