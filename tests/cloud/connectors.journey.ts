/*
 * Drives the studio in a real browser through connecting outside services, adding resources to
 * chats, sharing a workspace whose data needs proof of access, and scheduling tasks. The tests
 * share one launched app, one page, one person and one model server, so sign-in, window size and
 * connected accounts carry over from test to test. Steps that aren't under test go through the
 * person's RPC account object or a form posted straight to the connect address, and the outcome is
 * then checked on the page. Where a click opens the service's own page, vendorPage turns that
 * click into a popup the test can operate.
 */
import { type RpcStub, RpcTarget } from "capnweb";
import { chromium, type Page } from "playwright-core";
import { beforeAll, expect, onTestFinished, test } from "vitest";
import { writeApp } from "../../local-server/testing.ts";
import type { Workspace, WorkspaceRole } from "../../server-api/index.ts";
import { launchForAda, newPerson, signIn } from "../accounts.ts";
import { goTo, type Running, until } from "../launch.ts";
import type { startModelServer } from "../model-server.ts";
import { chooseResource } from "../resource-choice.ts";

let app: Running;
let page: Page;
let person: Awaited<ReturnType<typeof newPerson>>;
let model: Awaited<ReturnType<typeof startModelServer>>;
beforeAll(async () => {
  ({ model, app, person } = await launchForAda());
  page = app.page;
});

/**
 * These helpers are functions because page has no value until beforeAll has run. The locators they
 * return are looked up again at each use, so they survive navigation.
 */
const load = (path: string) => page.goto(`http://velmo-app.localhost${path}`);
/**
 * A string must match the whole name; by default Playwright accepts a part of it, so "Connect"
 * would also find "Connect Document". Pass a regular expression where a part is enough.
 */
const button = (name: string | RegExp) => page.getByRole("button", { name, exact: typeof name === "string" });
const connected = () => page.getByRole("region", { name: "Connected" });
/** Returns the external page that the click opens. */
async function vendorPage(press: () => Promise<unknown>): Promise<Page> {
  // The wait must start before the click, or a popup that opens quickly would be missed. It
  // listens to the browser's first context, so the click has to happen in a page of that context.
  const opened = app.browser.contexts()[0]!.waitForEvent("page");
  await press();
  const popup = await opened;
  // A popup can be reported while it is still blank, so callers get it only after it has reached
  // the connect address.
  await popup.waitForURL(/gatekeeper\/connect/);
  return popup;
}
/**
 * Checks isClosed first, because a popup that is already closed sends no second close event and
 * the wait would run into its timeout.
 */
const gone = (popup: Page) => popup.isClosed() || popup.waitForEvent("close");

test("a service is connected on its own page, and its account gets more resources, is renewed and disconnected", async () => {
  await goTo(page, "/gatekeepers");
  // Cancelling changes nothing.
  let popup = await vendorPage(() => button("Connect Document").click());
  expect(await popup.getByRole("checkbox").count()).toBe(2);
  await popup.getByRole("button", { name: "Cancel" }).click();
  await gone(popup);

  popup = await vendorPage(() => button("Connect Document").click());
  await popup.getByLabel("Account").fill("ada@example.com");
  await popup.getByRole("button", { name: "Connect" }).click();
  await gone(popup);
  // The account appears without a reload, and only the requested resources are granted.
  await connected().getByText("ada@example.com").waitFor();
  // One button means that only Document is managed here; Folder is still offered for connecting,
  // as the next line checks.
  expect(await connected().getByRole("button").count()).toBe(1);
  await button("Connect Folder").waitFor();
  await button("Manage Document").click();
  const dialog = page.getByRole("dialog", { name: "Sample Drive" });
  // Document is already granted, so its switch is locked in this dialog. Turning on Folder alone
  // therefore gives "1 resource to add".
  expect(await dialog.getByRole("switch", { name: "Grant Document" }).isDisabled()).toBe(true);
  await dialog.getByRole("switch", { name: "Grant Folder" }).click();
  await dialog.getByText("1 resource to add").waitFor();
  popup = await vendorPage(() => dialog.getByRole("button", { name: "Continue to Sample Drive" }).click());
  // Makes the sample service hand out credentials that have already run out, which leads to the
  // renewal steps without any waiting.
  await popup.getByLabel(/expire at once/).check();
  await popup.getByRole("button", { name: "Allow" }).click();
  await gone(popup);
  await dialog.getByText("Credentials expired; reconnect from the Connectors page").waitFor();
  // A click fails when its locator matches several elements, so last() settles on one if the
  // dialog has more than one Close button.
  await dialog.getByRole("button", { name: "Close" }).last().click();

  await connected().getByText("Credentials expired").waitFor();
  popup = await vendorPage(() => connected().getByRole("button", { name: "Reconnect" }).click());
  await popup.getByRole("button", { name: "Allow" }).click();
  await connected().getByText("Credentials expired").waitFor({ state: "detached" });

  // Without a name this locator works only while the region holds a single button, so the step
  // also fails if Reconnect is still shown beside the other one.
  await connected().getByRole("button").click();
  await button(/ada@example.com/).click();
  await dialog.getByRole("button", { name: "Disconnect" }).click();
  await dialog.getByText("Disconnect Sample Drive? Apps using this will lose access.").waitFor();
  await dialog.getByRole("button", { name: "Yes, disconnect" }).click();
  await page.getByText("Not connected").waitFor();
});

test("the person selects the resources of a service, and a blocked popup leaves the dialog open", async () => {
  await goTo(page, "/gatekeepers?connector=sample-drive");
  await button("Connect Sample Drive").click();
  const dialog = page.getByRole("dialog", { name: "Connect Sample Drive" });
  const goOn = dialog.getByRole("button", { name: "Continue to Sample Drive" });
  // Both switches start on, so one click each turns them off and leaves nothing selected.
  for (const name of ["Enable Folder", "Enable Document"]) await dialog.getByRole("switch", { name }).click();
  await dialog.getByText("Select at least one resource to continue.").waitFor();
  expect(await goOn.isDisabled()).toBe(true);
  await dialog.getByRole("switch", { name: "Enable Folder" }).click();
  await page.evaluate(() => {
    // The argument object is built before it is assigned, so realOpen receives the genuine
    // function. Returning null is how a browser answers window.open when it blocks a popup.
    Object.assign(window, { realOpen: window.open, open: () => null });
  });
  await goOn.click();
  await page.getByText("Pop-up blocked. Please allow pop-ups and try again.").waitFor();
  expect(await dialog.isVisible()).toBe(true);
  await page.evaluate(() => {
    // Without this the next vendorPage call would wait for a popup that can't open.
    window.open = (window as unknown as { realOpen: typeof window.open }).realOpen;
  });
  const popup = await vendorPage(() => goOn.click());
  // Only Folder was switched back on, so the service's page lists one address.
  expect(await popup.getByRole("checkbox", { name: /drive.example/ }).count()).toBe(1);
  await popup.close();
  await until(async () => expect(await dialog.isVisible()).toBe(false));
});

test("a new connection has access only to what the person picks on the service's own page", async () => {
  const { url } = await person.account.connectAccount("sample-drive");
  const form = new URLSearchParams({ name: "ada@example.com", allow: "https://drive.example/documents/:document" });
  // Posting the form does what the person would do on the service's page, so no popup is needed.
  // The allow field holds an address pattern for documents, and a single document still has to be
  // picked below.
  await fetch(url, { method: "POST", body: form });
  // The low window leaves the dialog's body too little room, which the scroll check needs: a body
  // that fits couldn't reach a scrollTop of 40. The size stays in force for later tests on this
  // page.
  await page.setViewportSize({ width: 900, height: 600 });
  await load("/gallery/composer");
  await button("Add resource").click();
  const dialog = page.getByRole("dialog");
  await dialog.getByRole("button", { name: /^Sample Drive/ }).click();
  await dialog.getByRole("button", { name: /^Document/ }).click();
  const add = dialog.getByRole("button", { name: "Add connection" });
  // The same iframe is addressed in two ways: frame is the element in the outer page, for its
  // position and size, and picker reaches the content inside it.
  const frame = dialog.locator('iframe[title="Resource configurator"]');
  const picker = page.frameLocator('iframe[title="Resource configurator"]');
  await picker.getByText("Cardamom buns").waitFor();
  expect(await add.isDisabled()).toBe(true);

  // However tall the frame makes itself, it is clipped at the form's edge, and the buttons stay usable.
  const inside = await frame.elementHandle().then((element) => element!.contentFrame());
  const isCovered = () =>
    add.evaluate((element) => {
      const { left, top, width, height } = element.getBoundingClientRect();
      // Asks the browser which element is on top at the button's centre: a button 120 wide at left
      // 700 is probed at x 760. The hit may be a label or icon inside the button, hence closest. A
      // centre outside the window yields nothing and counts as covered.
      return document.elementFromPoint(left + width / 2, top + height / 2)?.closest("button") !== element;
    });
  expect(await isCovered()).toBe(false);
  // Scrolling over the frame scrolls the form by the normal distance.
  const { x, y } = (await frame.boundingBox())!;
  // The wheel acts on whatever is under the mouse, so the pointer is first put inside the frame.
  await page.mouse.move(x + 50, y + 10);
  await page.mouse.wheel(0, 40);
  // The until below would accept 40 as a passing value on the way to a larger one. The pause lets
  // scrolling finish, so a distance that was applied twice shows up as a failure.
  await page.waitForTimeout(500);
  await until(async () => expect(await page.locator(".ui-dialog-body").evaluate((body) => body.scrollTop)).toBe(40));
  await picker.getByText("Cardamom buns").click();
  await until(async () => expect(await add.isEnabled()).toBe(true));

  // A picker that starts a second handshake is disconnected, and can be opened again.
  await inside!.evaluate(() => {
    const { port2 } = new MessageChannel();
    window.parent.postMessage({ type: "handshake" }, "*", [port2]);
  });
  await dialog.getByText("Configurator is no longer available.").waitFor();
  await dialog.getByRole("button", { name: "Try again" }).click();
  await picker.getByText("Cardamom buns").click();
  await add.click();
  await dialog.waitFor({ state: "detached" });
  await until(async () => expect(await page.getByRole("combobox", { name: "Message" }).inputValue()).toContain("Cardamom buns"));

  // The dialog can be closed while the service's page doesn't answer.
  await button("Add resource").click();
  await dialog.getByRole("button", { name: /^Sample Drive/ }).click();
  await dialog.getByRole("button", { name: /^Document/ }).click();
  await chooseResource(page, "Cardamom buns");
  await until(async () => expect(await add.isEnabled()).toBe(true));
  // The dialog was closed and opened anew, so the frame held in inside is gone and its successor
  // must be fetched.
  const silent = await frame.elementHandle().then((element) => element!.contentFrame());
  await silent!.evaluate(() => {
    // Replaces the method only in the frame's own window. The studio's ports still send, but
    // nothing that the picker answers gets out, so the creation stays pending.
    MessagePort.prototype.postMessage = () => {};
  });
  await add.click();
  await dialog.getByText("Creating...").waitFor();
  await dialog.getByRole("button", { name: "Close" }).click();
  await dialog.waitFor({ state: "detached" });
  // Closing abandons a request that is still open, and this must not surface as an error to the
  // person.
  expect(await page.getByText(/Failed to create|RPC/).count()).toBe(0);
});

test("a shared workspace opens after the person has proved access to its data with an account of their own", async () => {
  const owner = await newPerson(app, "noor");
  const { url } = await owner.account.connectAccount("sample-tracker");
  // Resolves with the first account id that the subscription reports; later calls to add have no
  // effect on a settled promise. The subscription is started before the form is posted, and the id
  // is awaited only when the gatekeeper is created.
  const accountId = new Promise<string>((resolve) => {
    class Accounts extends RpcTarget {
      add(id: string) {
        resolve(id);
      }
      ready() {}
    }
    void owner.account.subscribeConnectedAccounts(new Accounts() as never);
  });
  await fetch(url, { method: "POST", body: new URLSearchParams({ name: "noor@example.com" }) });
  const workspace = await owner.account.newBrimlo();
  await workspace.setTitle("Bread plan");
  const gatekeeper = await workspace.newGatekeeper(await accountId, "https://tracker.example/harbour/projects/website");
  // The connection must be bound to an app here, because it is the use by an app that makes
  // members prove their access.
  await workspace.createBrimlo("Bread board").bindWithSuggestedName(await gatekeeper!.getId());
  await workspace.addCollaborator("ada", "build");
  const { id } = await workspace.getMetadata();

  await load(`/workspace/${id}`);
  const dialog = page.getByRole("dialog", { name: "Verify your access" });
  await dialog.getByText("tracker.example/harbour/projects/website").waitFor();
  expect(await dialog.getByRole("button", { name: "Verify and open" }).isDisabled()).toBe(true);
  // The dialog can open while the person types: the next space must not press a button.
  expect(await dialog.evaluate((element) => element === document.activeElement)).toBe(true);
  // Declining keeps the workspace shut and says why. Loading the address again brings the question
  // back.
  await page.keyboard.press("Escape");
  await page.getByText("you must choose connected accounts").waitFor();
  await load(`/workspace/${id}`);
  const popup = await vendorPage(() => dialog.getByRole("button", { name: "Connect" }).click());
  await popup.getByLabel("Account").fill("ada@example.com");
  await popup.getByRole("button", { name: "Connect" }).click();
  await dialog.getByText("Ready").waitFor();
  await dialog.getByRole("button", { name: "Verify and open" }).click();
  await page.getByRole("combobox", { name: "Message" }).waitFor();
  await signIn(app, owner.token);
  await goTo(page, `/workspace/${id}`);
  await button("Share workspace").click();
  await button("Remove the connection to Website").click();
  await button("Remove for all apps").click();
  await page.getByText("tracker.example").waitFor({ state: "detached" });
  // The page is shared by the whole file and was signed in as the owner for the removal, so it has
  // to be handed back to the first person before the next test.
  await signIn(app, person.token);
  owner.end();
});

/**
 * The app reads through a binding named after the document: "Spring launch plan" becomes
 * SPRING_LAUNCH_PLAN. Without that binding it answers "No plan yet", so the text on the board
 * tells which state a member is seeing.
 */
const READER = `import { DurableObject } from "cloudflare:workers";
export class Brimlo extends DurableObject {
  async plan() { return this.env.SPRING_LAUNCH_PLAN ? (await this.env.SPRING_LAUNCH_PLAN.read()).text : "No plan yet"; }
}`;
/**
 * Asks again every 300 ms, so the board follows a binding that comes or goes without a reload.
 */
const READER_PAGE = "setInterval(async () => (document.body.textContent = await brimlo.plan()), 300);";

test("a proposed connection doesn't block members from the apps, and needs no verification after it was discarded", async () => {
  const { url } = await person.account.connectAccount("sample-drive");
  const allow = "https://drive.example/documents/:document";
  await fetch(url, { method: "POST", body: new URLSearchParams({ name: "ada@example.com", allow }) });
  const workspace = (await person.account.newBrimlo()) as unknown as RpcStub<Workspace>;
  await workspace.setTitle("Harbour Bakery");
  const launchBoard = await writeApp(workspace, "Launch board", { "server.js": READER, "client.js": READER_PAGE });
  const chat = await workspace.newChat("Show the plan on the board", null);
  const { id } = await workspace.getMetadata();
  const browser = await chromium.launch({ executablePath: "/usr/bin/chromium", args: ["--no-sandbox"] });
  // Registered right after the launch, so the extra browser is closed even when a later step
  // fails.
  onTestFinished(() => browser.close());
  async function join(name: string, role: WorkspaceRole) {
    const { token, end } = await newPerson(app, name);
    end();
    await workspace.addCollaborator(name, role);
    const theirs = await (await browser.newContext({ viewport: { width: 1200, height: 760 } })).newPage();
    // Runs before the page's own scripts, so the first load already finds the token. It is passed
    // as an argument because the function runs in the browser, where this scope's variables don't
    // exist.
    await theirs.addInitScript((token) => localStorage.setItem("authToken", token), token);
    await theirs.goto(`${app.server}/workspace/${id}`);
    return theirs;
  }
  const board = (theirs: Page) => theirs.frameLocator('iframe[title="App UI"]');
  const question = (theirs: Page) => theirs.getByRole("dialog", { name: "Verify your access" });
  // The two roles are affected differently: "build" has the chat composer, while "use" is checked
  // here only through the app. The joins run one after the other.
  const [editor, guest] = [await join("imani", "build"), await join("lena", "use")];
  await board(guest).getByText("No plan yet").waitFor();
  const message = editor.getByRole("combobox", { name: "Message" });
  // The unsent draft is a probe: if the proposal reloaded or replaced the editor's page, the text
  // would be gone at the check further down.
  await message.fill("Half a sentence");

  await goTo(page, `/workspace/${id}?chat=${chat}`);
  await page.getByRole("tab", { name: "Connections" }).click();
  await button("Connect resource").first().click();
  const dialog = page.getByRole("dialog");
  await dialog.getByRole("button", { name: /^Sample Drive/ }).click();
  await dialog.getByRole("button", { name: /^Document/ }).click();
  // The two others are the members who joined above; the person adding the connection isn't
  // counted.
  await dialog.getByText("2 other people in this workspace will need an account of their own").waitFor();
  await chooseResource(page, "Spring launch plan");
  await dialog.getByRole("button", { name: "Add connection" }).click();
  await page.getByText("Referenced in code as: SPRING_LAUNCH_PLAN").waitFor();
  expect(await message.inputValue()).toBe("Half a sentence");

  // The app's data is now visible in the chat, which affects people who can see chats.
  await page.getByRole("tab", { name: "App" }).click();
  await board(page).getByText("the new shop window").waitFor();
  // Declining the chats removes the composer but leaves the app open. The editor's board still
  // says "No plan yet", while the person who proposed the connection already sees the document's
  // text.
  await question(editor).getByRole("button", { name: "Only use the apps" }).click();
  await board(editor).getByText("No plan yet").waitFor();
  expect(await message.count()).toBe(0);

  await button("Discard…").click();
  await button("Discard changes").click();
  // The composer returns by itself once the proposal is gone; nobody has to answer a dialog or
  // reload.
  await message.waitFor();
  expect(await question(guest).count()).toBe(0);

  // All members must verify their access while an accepted app uses the connection.
  const { gatekeeperId } = (await workspace.listPreApprovableActions())[0]!;
  // Binds directly through RPC, so the connection takes effect for everyone and not just as a
  // proposal in a chat. The returned name is needed to undo it.
  const name = await launchBoard.bindWithSuggestedName(gatekeeperId);
  for (const theirs of [editor, guest]) await question(theirs).getByRole("button", { name: "Cancel" }).waitFor();
  await launchBoard.unbind(name);
  await message.waitFor();
  await board(guest).getByText("No plan yet").waitFor();
});

test("a model and a configured agent can be connections, too", async () => {
  await load("/gallery/composer");
  await button("Add resource").click();
  const dialog = page.getByRole("dialog");
  await dialog.getByRole("button", { name: /^AI Model/ }).click();
  // After the service, the resource is chosen, and its name begins the same way. last() takes the
  // later of the matching buttons.
  await dialog
    .getByRole("button", { name: /^AI Model/ })
    .last()
    .click();
  await dialog.getByRole("button", { name: "Create connection" }).click();
  await dialog.waitFor({ state: "detached" });
  await until(async () => expect(await page.getByRole("combobox", { name: "Message" }).inputValue()).toContain("Velmo Pro"));
});

test("an automation starts with the scheduler, whose app runs in a frame that the person controls", async () => {
  await load("/automations");
  await button(/^Trigger/).click();
  await button("Get started").click();
  // The pattern is anchored at both ends and stops at a comma: the composer holds the beginning of
  // a sentence that the person completes.
  await until(async () =>
    expect(await page.getByRole("combobox", { name: "Message" }).inputValue()).toMatch(/^Set this up as a .*GitHub repository,$/),
  );
  expect(await person.account.listAddableGatekeepers()).toEqual([]);

  await goTo(page, "/automations");
  await page.getByRole("link", { name: "View scheduled tasks" }).click();
  const frame = page.locator('iframe[title="Gatekeeper app"]');
  const inside = page.frameLocator('iframe[title="Gatekeeper app"]');
  await inside.getByText("Nothing is scheduled yet.").waitFor();
  // Reads the inline style on the frame's root element, not the media query, so it shows the
  // scheme that was set on the document.
  const scheme = () => inside.locator(":root").evaluate((root) => (root as HTMLElement).style.colorScheme);
  expect(await scheme()).toBe("light");
  await page.emulateMedia({ colorScheme: "dark" });
  await until(async () => expect(await scheme()).toBe("dark"));
  await page.emulateMedia({ colorScheme: "light" });

  await inside.getByRole("button", { name: "Full window" }).click();
  // The frame fills the window when its width equals the page's inner width, for example 900 of
  // 900 after the size set in an earlier test.
  const isFull = async () => (await frame.boundingBox())!.width === (await page.evaluate(() => innerWidth));
  await until(async () => expect(await isFull()).toBe(true));
  await button("Exit full window").click();
  await until(async () => expect(await isFull()).toBe(false));

  // Errors in the frame are reported to the studio.
  const guest = (await frame.elementHandle().then((element) => element!.contentFrame()))!;
  const told = page.waitForEvent("console", (message) => message.text().includes("frame:Scheduled Tasks"));
  // The timer moves the rejection out of this evaluate call. It then goes unhandled inside the
  // frame, which is the case to be reported, and doesn't fail the call itself.
  await guest.evaluate(() => void setTimeout(() => Promise.reject(new Error("No such thing"))));
  expect((await told).text()).toContain("A sandboxed page failed");

  // An app that reloads itself is disconnected.
  await guest.evaluate(() => location.reload());
  await page.getByText("This app stopped working.").waitFor();
  await button("Open it again").click();
  // The inside locator finds the reopened frame by its title, whereas guest still refers to the
  // one that was disconnected.
  await inside.getByRole("button", { name: "New task" }).click();
  await until(async () =>
    expect(await page.getByRole("combobox", { name: "Message" }).inputValue()).toMatch(/every day at 9 AM,$/),
  );
  await goTo(page, "/gatekeepers/unknown");
  await page.getByText("This app isn’t available on your account.").waitFor();
});

test("an agent schedules a task with the person's approval, and the scheduler's app shows it immediately", async () => {
  await person.account.provisionAmbientAccount("scheduler");
  const input = { title: "Weekly numbers", prompt: "Collect the numbers", time: "09:00", days: "monday" };
  const args = { connection: "Scheduled Tasks", method: "schedule", input };
  // The replies are queued before the chat starts, as the first message already calls for one. The
  // first reply asks for the tool call, and the second is the answer once that call has gone
  // through.
  model.say({ calls: [{ name: "useConnection", args }] }, { text: "Every Monday at nine." });
  const workspace = await person.account.newBrimlo();
  await workspace.newChat("Every Monday, collect the numbers", "velmo/pro");
  const { id } = await workspace.getMetadata();
  await goTo(page, `/workspace/${id}?chat=0`);
  await page.getByText("Schedule “Weekly numbers”").first().waitFor();
  await button("Approve").click();
  await page.getByText("Every Monday at nine.").waitFor();

  await goTo(page, "/gatekeepers/scheduler");
  const inside = page.frameLocator('iframe[title="Gatekeeper app"]');
  // The date after "Next" depends on the day of the run, so only the fixed beginning is matched.
  await inside.getByText(/^Every Monday at 09:00 · Next: /).waitFor();
  await inside.getByRole("button", { name: "Pause: Weekly numbers" }).click();
  await inside.getByText("Every Monday at 09:00 · Paused").waitFor();
  // The name joins the chat's opening message and the task's title. A click inside the frame has
  // to move the outer page to the workspace.
  await inside.getByRole("button", { name: "Every Monday, collect the numbers: Weekly numbers" }).click();
  await page.waitForURL(`**/workspace/${id}`);
});
