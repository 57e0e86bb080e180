/*
 * Runs the sharing features of one launched app from both ends: the page of whoever is signed in,
 * and RPC stubs that act directly for any of four accounts. What is done on one end is checked on
 * the other, so a test can remove a person in the dialog and then see that person's own call fail.
 * The workspace, the accounts and the page are set up once and shared, and roles, links and the
 * signed-in person carry over from test to test. A test that needs a certain starting state
 * therefore signs in and sets up access itself.
 */
import { writeFileSync } from "node:fs";
import { join } from "node:path";
import type { RpcStub } from "capnweb";
import { chromium } from "playwright-core";
import { beforeAll, expect, onTestFinished, test } from "vitest";
import { connectDrive } from "../../local-server/testing.ts";
import type { Workspace } from "../../server-api/index.ts";
import { newPerson, signIn } from "../accounts.ts";
import { goTo, launch, type Running, until } from "../launch.ts";
import { takeScreenshot, takeSizeScreenshots } from "../screenshots.ts";

type Person = Awaited<ReturnType<typeof newPerson>>;
/**
 * The tests pick people by index: 0 is ada, who owns the workspace, 1 is noor, 2 is tomas and 3 is
 * imani.
 */
const people: Person[] = [];
let app: Running;
let id: string;
let workspace: RpcStub<Workspace>;
beforeAll(async () => {
  app = await launch();
  // The accounts are created one after the other, because the order of the pushes decides which
  // index a name gets.
  for (const name of ["ada", "noor", "tomas", "imani"]) people.push(await newPerson(app, name));
  workspace = (await people[0]!.account.newBrimlo()) as unknown as RpcStub<Workspace>;
  await workspace.setTitle("Harbour Bakery");
  // Gives the workspace its app. The share dialog names it in the text about “App only” access,
  // which the first test waits for.
  await workspace.createBrimlo("Bread prices");
  ({ id } = await workspace.getMetadata());
  await signIn(app, people[0]!.token);
});

/**
 * Opens the workspace as the given person, with a share key if there is one, and makes a call on
 * the result before returning it. A refusal in either step rejects the whole promise, which is
 * what the tests for removed access expect.
 */
const opened = async (person: Person, key?: string) => {
  const there = (await person.account.openBrimlo(id, key)) as unknown as RpcStub<Workspace>;
  await there.getMetadata();
  return there;
};

test("a workspace is shared with a person and by a link, and access is removed only from the selected people", async () => {
  const { page } = app;
  await goTo(page, `/workspace/${id}`);
  await page.getByRole("button", { name: "Share workspace" }).click();
  const dialog = page.getByRole("dialog", { name: "Share “Harbour Bakery”" });
  await dialog.getByText("With “App only” access, people see “Bread prices”, and can enter things there.").waitFor();
  const field = dialog.getByRole("searchbox", { name: "Username or email" });
  await field.fill("nobody");
  await field.press("Enter");
  await dialog.getByText("No account found for that username.").waitFor();
  await takeScreenshot(page, "unknown");
  // The rejected name stays in the field, so the person can correct it instead of typing it again.
  expect(await field.inputValue()).toBe("nobody");

  await dialog.getByRole("button", { name: "Access to grant" }).click();
  await page.getByRole("menuitemradio", { name: "Workspace" }).click();
  await field.fill("noor@example.com");
  await dialog.getByRole("button", { name: "Invite" }).click();
  await dialog.getByText("Added directly by ada").waitFor();
  await dialog.getByRole("button", { name: "Dismiss added collaborator" }).click();

  await dialog.getByRole("button", { name: "Create a share link" }).click();
  await page.keyboard.type("Kitchen team");
  await page.keyboard.press("Enter");
  const url = dialog.getByText("#share=");
  await dialog.getByText("This link works on this computer only.").waitFor();
  // The link is displayed as text, and the key is what follows the marker: “…#share=abc” gives
  // “abc”.
  const key = (await url.textContent())!.split("#share=")[1]!;
  // Tomas joins through the link. This makes him the one person whom the dialog later counts when
  // the link is revoked.
  await opened(people[2]!, key);

  // Waits until one of the buttons with this name has the keyboard focus. evaluateAll accepts no
  // match or several, so a button that isn't rendered yet gives false instead of an error about
  // the locator.
  const focused = (name: string | RegExp) =>
    until(async () =>
      expect(
        await dialog.getByRole("button", { name }).evaluateAll((all) => all.some((button) => button === document.activeElement)),
      ).toBe(true),
    );
  // Noor invites Imani: removing Noor would remove Imani, too.
  await (await opened(people[1]!)).addCollaborator("imani", "use");
  await dialog.getByRole("button", { name: "Remove noor" }).click();
  await dialog.getByText("1 other person loses access through noor. Keep anyone?").waitFor();
  await dialog.getByRole("checkbox", { name: "imani" }).check();
  // Names match by substring unless exact is set, so “Remove” alone would also find “Remove noor”.
  // Enter instead of a click keeps this path on the keyboard, for which the focus check below
  // matters.
  await dialog.getByRole("button", { name: "Remove", exact: true }).press("Enter");
  await page.getByText("Collaborator removed.").waitFor();
  // The focused button disappeared together with Noor's row, so the focus has to move to a
  // remaining one. Either of the two others will do.
  await focused(/^Remove (?:imani|tomas)$/);
  await expect(opened(people[1]!)).rejects.toThrow("access");
  // Imani was checked in the question, so she keeps her access although her inviter has lost it.
  await opened(people[3]!);

  await dialog.getByRole("button", { name: "Rename Kitchen team" }).click();
  await page.keyboard.type("Half a na");
  await page.keyboard.press("Escape");
  // The button still has the old name, which shows that Escape dropped “Half a na”.
  await focused("Rename Kitchen team");
  await page.keyboard.press("Enter");
  // Nothing clears the field first. The new name has to replace the old text, or the link would be
  // called something like “Kitchen teamBakers”.
  await page.keyboard.type("Bakers");
  await page.keyboard.press("Enter");
  await dialog.getByText("Joined through “Bakers”").waitFor();
  await dialog.getByRole("button", { name: "Revoke Bakers" }).click();
  await dialog.getByText("1 person loses access through this link. Keep anyone?").waitFor();
  // Escape closes only the question.
  await page.keyboard.press("Escape");
  await focused("Revoke Bakers");
  // Enter on the focused button asks the same question again, so the dialog behind it has stayed
  // open and usable.
  await page.keyboard.press("Enter");
  await dialog.getByText("1 person loses access through this link. Keep anyone?").waitFor();
  await dialog.getByRole("button", { name: "Revoke", exact: true }).click();
  await page.getByText("Share link revoked.").waitFor();
  // The locator is evaluated anew at each count, so it reaches 0 when the link's row has gone from
  // the dialog.
  await until(async () => expect(await url.count()).toBe(0));
  await expect(opened(people[2]!, key)).rejects.toThrow("Invalid or expired share key");

  // Noor comes back through a new link with the role “build”. Inviting her by name afterwards
  // meets a person who already has access, so the dialog offers a change of role instead of an
  // invitation.
  await opened(people[1]!, (await workspace.createShareLink("build")).key);
  await field.fill("noor");
  await dialog.getByRole("button", { name: "Access to grant" }).click();
  await page.getByRole("menuitemradio", { name: "App only" }).click();
  await field.press("Enter");
  await page.getByRole("button", { name: "Change to App only" }).click();
  const access = dialog.getByRole("button", { name: "Access of noor" });
  await access.getByText("App only").waitFor();
  await takeScreenshot(page, "people");
  await access.click();
  await takeScreenshot(page, "roles");
  await page.getByRole("menuitemradio", { name: "Workspace" }).click();
  await access.getByText("Workspace").waitFor();
  const hers = await opened(people[1]!);
  // Checks the role from Noor's side: “Workspace” in the menu is “build” in the metadata.
  expect(await hers.getMetadata()).toMatchObject({ role: "build" });

  // Noor connects a drive of her own and binds it to the default app. That app now depends on her,
  // which is what the warning about “Bread prices” is about.
  const connection = (await hers.newGatekeeper(await connectDrive(people[1]!.account), "https://drive.example/folders/recipes"))!;
  const { defaultBrimloId } = await hers.getMetadata();
  await (await hers.getBrimlo(defaultBrimloId!)).bindWithSuggestedName(await connection.getId());
  // The question is opened but not confirmed, so Noor still has access when this test ends.
  await dialog.getByRole("button", { name: "Remove noor" }).click();
  await dialog.getByText("“Bread prices” stops working until somebody else connects what this person connected.").waitFor();
  await takeScreenshot(page, "apps-stop");
  await workspace.removeGatekeeper(await connection.getId());
});

test("a guest sees only the app, and nothing after access was removed", async () => {
  const { page } = app;
  const { key } = await workspace.createShareLink("use");
  const settings = join(app.home, "config/Velmo Test/Local Server Data/settings.json");
  // Replaces the whole settings file while the app is running. The announcement has to show up
  // without a restart.
  writeFileSync(settings, JSON.stringify({ announcement: "Closed on Friday" }));
  await signIn(app, people[2]!.token);
  await page.goto(`http://velmo-app.localhost/workspace/${id}#share=${key}`);
  await page.getByRole("heading", { name: "Harbour Bakery" }).waitFor();
  await page.getByText("What you enter is there for everyone. Ask ada to change how this app works.").waitFor();
  await page.getByText("Closed on Friday").waitFor();
  await takeScreenshot(page, "guest");
  // count() doesn't wait, so it comes after the texts above have shown that the page is loaded.
  // Earlier it could be 0 just because nothing was rendered.
  expect(await page.getByRole("button", { name: "Share workspace" }).count()).toBe(0);
  // A link may open another app than the first one.
  const orders = await workspace.createBrimlo("Orders");
  // The address has no key this time: the access that Tomas got by opening the link is enough.
  await page.goto(`http://velmo-app.localhost/workspace/${id}?w=${await orders.getId()}`);
  await page.locator("[aria-current=page]", { hasText: "Orders" }).waitFor();
  await page.getByText("Closed on Friday").waitFor();
  await takeScreenshot(page, "guest-tabs");
  // This window is too narrow for the announcement. Its place is free for the tabs.
  await page.setViewportSize({ width: 940, height: 840 });
  await page.locator("header [aria-current=page]", { hasText: "Orders" }).waitFor();
  await page.setViewportSize({ width: 600, height: 840 });
  await page.getByRole("button", { name: "Open profile menu" }).waitFor();
  await takeScreenshot(page, "guest-narrow");
  await page.setViewportSize({ width: 1280, height: 840 });
  await page.getByRole("button", { name: "Bread prices" }).click();
  await page.locator("[aria-current=page]", { hasText: "Bread prices" }).waitFor();
  await page.getByRole("button", { name: "Orders" }).click();
  // The app is removed while the guest is looking at it, so the open page itself has to report
  // that.
  await orders.remove();
  await page.getByText("“Orders” is no longer there").waitFor();
  const { id: tomas } = await people[2]!.account.whoami();
  // Tomas now has access twice, by the link with “use” and directly with “build”. The open page
  // has to show the additional button without a reload.
  await workspace.addCollaborator("tomas", "build");
  await page.getByRole("button", { name: "Share workspace" }).waitFor();
  // This ends the direct access, and the button goes away. The same call two lines below ends what
  // the link had given him, and then the workspace itself disappears from the page.
  await workspace.removeCollaborator(tomas, []);
  await until(async () => expect(await page.getByRole("button", { name: "Share workspace" }).count()).toBe(0));
  await workspace.removeCollaborator(tomas, []);
  await page.getByRole("heading", { name: "Harbour Bakery" }).waitFor({ state: "detached" });
  await page.getByRole("heading", { name: /access/i }).waitFor();
  // Serves for both directions: the entry in the navigation has to go with the access and come
  // back with it.
  const listed = page.getByRole("navigation", { name: "Primary" }).getByRole("link", { name: "Harbour Bakery" });
  await listed.waitFor({ state: "detached" });
  await takeScreenshot(page, "removed");
  await workspace.addCollaborator("tomas", "use");
  await page.getByRole("button", { name: "Try again" }).click();
  await listed.waitFor();
});

test("a share link gives a new person access, in an ordinary browser, too", async () => {
  const { key } = await workspace.createShareLink("build");
  const browser = await chromium.launch({ executablePath: "/usr/bin/chromium", args: ["--no-sandbox"] });
  onTestFinished(() => browser.close());
  const stranger = await browser.newPage();
  await stranger.goto(`${app.server}/workspace/${id}#share=${key}`);
  const invitation = stranger.getByText("Sign in to open “Harbour Bakery”, which ada shared with you");
  await invitation.waitFor();
  // The invitation has to survive a reload, although this visitor has no account yet that could
  // remember it.
  await stranger.reload();
  await invitation.waitFor();
  const page = await browser.newPage({ viewport: { width: 1200, height: 760 } });
  // The script runs before the page's own scripts, so the token is already there on the first
  // load. newPage on the browser opens a separate context, so nothing is shared with the
  // stranger's page.
  await page.addInitScript((token) => localStorage.setItem("authToken", token), people[3]!.token);
  await page.goto(`${app.server}/workspace/${id}#share=${key}`);
  await page.getByRole("button", { name: "Share workspace" }).waitFor();
  // After the link has been used, its key is gone from the address.
  expect(page.url()).toBe(`${app.server}/workspace/${id}`);
});

/** Signs out, and opens a received link through the search. */
async function openAsGuest(link: string) {
  const { page } = app;
  await page.getByRole("button", { name: "Open profile menu" }).click();
  await page.getByRole("menuitem", { name: "Sign out" }).click();
  await page.getByLabel("Username or email").waitFor();
  // Escape leaves the sign-in form, so that the search can be used without an account.
  await page.keyboard.press("Escape");
  await page.getByRole("button", { name: "Search", exact: true }).click();
  await page.getByLabel("Link", { exact: true }).fill(link);
  await takeSizeScreenshots(page, "guest-search");
  await page.keyboard.press("Enter");
}

test("an invitation opened while signed out leads through the sign-up to the team, which the new person joins with a click", async () => {
  const { page } = app;
  const { account } = people[0]!;
  const { orgId } = await account.createOrg("Harbour Bakery");
  const { url: seats } = await account.createOrgCheckoutSession(orgId, 2);
  // Posts the choice directly to the checkout address. The seats are paid for before the
  // invitation is made.
  await fetch(seats, { method: "POST", body: new URLSearchParams({ choice: "pay" }) });
  const { inviteUrl } = await account.inviteToOrg(orgId, "lena@example.com", "member");
  await openAsGuest(inviteUrl);
  await page
    .getByText("invites you to the team Harbour Bakery. To join, sign in or create an account with the address lena@example.com.")
    .waitFor();
  await page.getByRole("button", { name: "Sign up" }).click();
  await page.getByLabel("Username").fill("lena");
  // The address comes from the invitation, which names it as the one to join with.
  expect(await page.getByLabel("Email").inputValue()).toBe("lena@example.com");
  await page.getByLabel("Password", { exact: true }).fill("a long password");
  await page.getByLabel("Confirm Password").fill("a long password");
  await page.getByRole("button", { name: "Create account" }).click();
  await page.getByRole("button", { name: "Next" }).click();
  await page.getByRole("button", { name: "Let's build" }).click();
  // The invitation was opened before the account existed. It has to come back after the sign-up
  // and the two introductory steps.
  await page.getByText("You join as lena (lena@example.com).").waitFor();
  await page.getByRole("button", { name: "Join", exact: true }).click();
  await page.getByText("Joined Harbour Bakery").waitFor();
  await page.getByRole("button", { name: "Open profile menu" }).click();
  await page.getByRole("menuitemradio", { name: "Harbour Bakery", checked: true }).waitFor();
});

// The paths are functions because this table is built before beforeAll has run. A plain template
// string would contain “undefined” instead of the workspace's id.
test.each([
  ["the home page", () => "/"],
  ["the page of that workspace, which the person couldn't open so far", () => `/workspace/${id}`],
  ["the page of another workspace", () => "/workspace/another"],
])("a pasted share link opens its workspace from %s", async (_name, from) => {
  const { page } = app;
  // Noor has to start without access in each of the three runs, since the run before has just let
  // her in. Adding her first gives the removal an entry to work on.
  await workspace.addCollaborator("noor", "use");
  await workspace.removeCollaborator((await people[1]!.account.whoami()).id, []);
  await signIn(app, people[1]!.token);
  await goTo(page, from());
  await page.getByRole("button", { name: "Open profile menu" }).waitFor();
  if (from() !== "/") await page.getByRole("heading", { name: /access|not found/ }).waitFor();
  const { key } = await workspace.createShareLink("build");
  await page.keyboard.press("Control+k");
  await page.getByRole("dialog", { name: "Command palette" }).waitFor();
  // insertText puts the whole link in with one input event and no key presses, which is closer to
  // a paste than typing is.
  await page.keyboard.insertText(`${app.server}/workspace/${id}#share=${key}`);
  await page.getByRole("option", { name: "Open this link" }).waitFor();
  await page.keyboard.press("Enter");
  await page.getByRole("button", { name: "Share workspace" }).waitFor();
  await until(() => expect(page.url()).not.toContain(key));
});

test("a copy of a chat is shared by a link, which people without an account read in the application", async () => {
  const { page } = app;
  const button = (name: string) => page.getByRole("button", { name, exact: true });
  const settings = join(app.home, "config/Velmo Test/Local Server Data/settings.json");
  // Replaces the settings of the earlier test, announcement included. The link created below has
  // to begin with this public address.
  writeFileSync(settings, JSON.stringify({ publicUrl: "https://velmo.example" }));
  // Not awaited: calls can be made on the promise of an RPC result. The new workspace has a chat
  // but no app, which leads to the hint that people see nothing here yet.
  const plan = people[0]!.account.newBrimlo();
  const chat = await plan.newChat("The plan for spring", null);
  await signIn(app, people[0]!.token);
  await goTo(page, `/workspace/${(await plan.getMetadata()).id}?chat=${chat}`);
  await button("Share workspace").click();
  await page.getByText("people see nothing here yet, because this workspace has no app").waitFor();
  await takeSizeScreenshots(page, "no-app");
  await button("Choose “Workspace”").click();
  await page.getByText("people see nothing here yet").waitFor({ state: "detached" });
  await page.keyboard.press("Escape");

  await button("Share a copy").click();
  await takeSizeScreenshots(page, "share-chat");
  await button("Create link").click();
  await page.getByText("It opens in the Velmo app. In a browser, it leads to the app’s download page.").waitFor();
  await takeSizeScreenshots(page, "shared-chat");
  await button("Turn off link").click();
  // Creates the link a second time after turning it off, so the one read below is the new one.
  await button("Create link").click();
  const link = await page.getByLabel("Link", { exact: true }).inputValue();
  expect(link).toMatch(/^https:\/\/velmo\.example\/share\/./);
  await button("Done").click();
  await openAsGuest(link);
  await page.getByRole("article").getByRole("listitem").getByText("The plan for spring").waitFor();
});
