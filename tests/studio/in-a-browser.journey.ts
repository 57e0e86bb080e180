/** The studio in an ordinary browser, with slow connections and small screens. */
import type { RpcStub } from "capnweb";
import { type Browser, chromium, type Locator } from "playwright-core";
import { afterAll, beforeAll, expect, onTestFinished, test } from "vitest";
import { writeApp } from "../../local-server/testing.ts";
import type { Workspace } from "../../server-api/index.ts";
import { newPerson } from "../accounts.ts";
import { launch, type Running, until } from "../launch.ts";
import { type ModelServer, startModelServer } from "../model-server.ts";
import { takeScreenshot } from "../screenshots.ts";
import { slowConnection } from "../slow-connection.ts";

/**
 * Default viewport of visit, used by the tests that don't pass PHONE.
 */
const WIDE = { width: 1280, height: 800 };
/**
 * Passing this to visit only narrows the page. Touch and mobile emulation come with its third
 * argument.
 */
const PHONE = { width: 360, height: 740 };

/**
 * The tests below share one server, one browser and two accounts. Workspaces created in one test
 * are still there in the next, so lookups go by title or id instead of by position.
 */
let model: ModelServer;
let app: Running;
let browser: Browser;
type Person = Awaited<ReturnType<typeof newPerson>>;
let ada: Person;
let noor: Person;
// The order matters: the address of the model server goes into the environment of the application,
// and accounts can only be created once the application runs.
beforeAll(async () => {
  model = await startModelServer({ title: "Pottery bookings" });
  app = await launch({ env: { VELMO_TEST_MODEL_URL: model.url } });
  browser = await chromium.launch({ executablePath: "/usr/bin/chromium", args: ["--no-sandbox"] });
  ada = await newPerson(app, "ada");
  noor = await newPerson(app, "noor");
});
// The browser is undefined if beforeAll failed before launching it. The optional call then keeps
// this hook from adding a second error.
afterAll(() => browser?.close());

/** Opens a page in its own browser context, with the person signed in. */
async function visit({ token }: { token: string }, viewport = WIDE, hasTouch = false) {
  // A new context has its own storage, so two visits by the same person behave like two separate
  // browsers. Mobile emulation follows the touch flag, which means that PHONE alone gives a narrow
  // desktop page.
  const context = await browser.newContext({ viewport, hasTouch, isMobile: hasTouch });
  // Registered with the running test, so the context is closed after a failure too. For the same
  // reason visit can't be called from beforeAll.
  onTestFinished(() => context.close());
  // Init scripts run before the scripts of the page, so the application finds the token on its
  // first load. The token is handed over as an argument because the function runs in the browser,
  // where variables of this module don't exist.
  await context.addInitScript((token) => localStorage.setItem("authToken", token), token);
  return context.newPage();
}

/** Waits until the element is neither clipped nor covered. */
const inSight = (part: Locator) =>
  until(async () => {
    const whole = await part.evaluate((element) => {
      const { left, right, top, bottom } = element.getBoundingClientRect();
      // The topmost element at the point must be the element itself or something inside it.
      // Outside the viewport elementFromPoint gives null, which contains answers with false, so a
      // part that lies off the screen fails as well.
      const seen = (x: number) => element.contains(document.elementFromPoint(x, (top + bottom) / 2));
      // Content wider than its box counts as clipped. The two probes lie 3 pixels inside the edges
      // at half height: an element from x = 20 to x = 120 is tested at 23 and 117.
      return element.scrollWidth <= element.clientWidth && seen(left + 3) && seen(right - 3);
    });
    // The second argument puts the locator into the failure message, which otherwise would only
    // say that false is not true.
    expect(whole, String(part)).toBe(true);
  });

test("a first message is answered although it was sent before the models had loaded", async () => {
  const page = await visit(ada);
  const line = await slowConnection(page);
  // The hold is in place before the page is opened, otherwise the list of models could arrive
  // before the message is sent. Calling tellModels lets the answer through.
  const tellModels = line.hold("listModels");
  await page.goto(app.server);
  const box = page.getByRole("combobox", { name: "Message" });
  await box.waitFor();
  // Automatic approval of an agent's changes exists only in the desktop application.
  expect(await page.getByRole("button", { name: "Approve for me" }).count()).toBe(0);
  await box.fill("Show who comes to our pottery classes");
  // The reply is prepared before the message goes out, so the model has it when the request comes.
  model.say({ text: "Who shall see it?" });
  await box.press("Enter");
  // A disabled button shows that the message was taken while the models are still held back.
  // Releasing them before this point would no longer test the early message.
  await until(async () => expect(await page.getByRole("button", { name: "Send" }).isDisabled()).toBe(true));
  tellModels();
  await page.getByText("Who shall see it?").waitFor();
});

test("the home pages have a model menu", async () => {
  const page = await visit(ada);
  // Each row has the path, the model shown at first and the model to change to. The two pages
  // start with different models, so each switches to the one the other began with.
  for (const [path, name, next] of [
    ["/", "Velmo Pro", "Velmo Fast"],
    ["/agent", "Velmo Fast", "Velmo Pro"],
  ] as const) {
    await page.goto(app.server + path);
    await page.getByRole("button", { name, exact: true }).click();
    // Dropping the slash gives "models-" for the home page and "models-agent" for the other one.
    await takeScreenshot(page, `models-${path.slice(1)}`);
    await page.getByRole("menuitemradio", { name: next, exact: true }).click();
    // The menu button is named after the current model, so its new name shows that the choice took
    // effect.
    await page.getByRole("button", { name: next, exact: true }).waitFor();
  }
});

test("a signed-out person is sent to the sign-in, also from pages that exist only in the application", async () => {
  // The helper visit would store a token, so this test makes a bare context of its own.
  const context = await browser.newContext();
  onTestFinished(() => context.close());
  const page = await context.newPage();
  const errors: string[] = [];
  // Attached before the first navigation, and the list is never emptied in the loop, so the check
  // at the end covers the loading of both pages.
  page.on("console", (message) => message.type() === "error" && errors.push(message.text()));
  for (const path of ["/profile", "/servers"]) {
    await page.goto(app.server + path);
    await page.getByRole("dialog").getByText("Sign in to open the page you asked for").waitFor();
  }
  // Pages are never rendered without permission, not even for a moment.
  expect(errors).toEqual([]);
});

test("a link with a format and a prompt fills in both", async () => {
  const page = await visit(ada);
  await page.goto(`${app.server}/?prompt=Our%20year&format=format.slides`);
  await page.getByRole("heading", { name: "Slides" }).waitFor();
  const box = page.getByRole("combobox", { name: "Message" });
  // The s flag lets the dot match line breaks, so the text of the format may span several lines.
  // The prompt has to come last.
  await until(async () => expect(await box.inputValue()).toMatch(/Slide.*Our year$/s));
  // Once used, the prompt is gone from the address, while the format stays in it.
  expect(page.url()).toBe(`${app.server}/?format=format.slides`);
  await box.fill("");
});

test("a workspace that was deleted elsewhere disappears from the list on any action", async () => {
  const workspace = (await ada.account.newBrimlo()) as unknown as RpcStub<Workspace>;
  await workspace.setTitle("Kiln plans");
  const page = await visit(ada);
  await page.goto(`${app.server}/explore`);
  const sidebar = page.getByRole("complementary", { name: "Primary" });
  // Without this wait, the final check for a detached link could pass because the list had not
  // loaded yet.
  await sidebar.getByRole("link", { name: "Kiln plans" }).waitFor();
  // Deleted through the account's own connection and not through the page, so the sidebar still
  // offers a workspace that is gone.
  await workspace.deleteSelf();
  await sidebar.getByRole("button", { name: "Options for Kiln plans" }).click();
  await page.getByRole("menuitem", { name: "Delete" }).click();
  await page.getByRole("dialog").getByRole("button", { name: "Delete" }).click();
  // The second deletion has to fail, and it is this failure that makes the entry disappear.
  await page.getByText("Failed to delete workspace").waitFor();
  await sidebar.getByRole("link", { name: "Kiln plans" }).waitFor({ state: "detached" });
});

test("a workspace is shared although the connection was lost in between", async () => {
  const workspace = (await ada.account.newBrimlo()) as unknown as RpcStub<Workspace>;
  await workspace.setTitle("Glazes");
  const page = await visit(ada);
  const line = await slowConnection(page);
  await page.goto(`${app.server}/explore`);
  await page.getByRole("button", { name: "Options for Glazes" }).click();
  await page.getByRole("menuitem", { name: "Share" }).click();
  const dialog = page.getByRole("dialog", { name: "Share “Glazes”" });
  await dialog.getByRole("button", { name: "Create a share link" }).click();
  await dialog.getByLabel("Share link name (optional)").fill("For the studio");
  const mend = line.cut();
  // The connection is restored only after the page has noticed the loss. Otherwise the
  // interruption could pass without any effect on the dialog.
  await page.getByText("Connection lost").waitFor();
  mend();
  await page.getByText("Connection lost").waitFor({ state: "detached" });
  const create = dialog.getByRole("button", { name: "Create link" });
  // A click may come too early after the reconnection, so the step is repeated. The button is
  // clicked again only while it is visible, and the short timeouts end a futile round after a
  // second or so.
  await until(async () => {
    if (await create.isVisible()) await create.click({ timeout: 1_000 });
    await dialog.getByText("Link ready").waitFor({ timeout: 1_000 });
  });
  // The array must match in length too, so this also proves that the repeated clicks created a
  // single link.
  expect(await workspace.listShareLinks()).toMatchObject([{ note: "For the studio" }]);
});

test("unsent text of a chat that a colleague deletes moves to the next composer", async () => {
  const workspace = (await ada.account.newBrimlo()) as unknown as RpcStub<Workspace>;
  const { id } = await workspace.getMetadata();
  const chats = [await workspace.newChat("Prices", null), await workspace.newChat("Opening hours", null)];
  const page = await visit(ada);
  await page.goto(`${app.server}/workspace/${id}?chat=${chats[0]}`);
  const box = page.getByRole("combobox", { name: "Message" });
  // The chat has to be open before typing starts, so that the text belongs to it. The title may
  // occur in several places, hence the first match.
  await page.getByText("Prices").first().waitFor();
  await box.fill("Rye goes up by 20 cents");
  await workspace.deleteChat(chats[0]!);
  await page.getByText("What you were writing is in the message box.").waitFor();
  expect(await box.inputValue()).toBe("Rye goes up by 20 cents");

  // Also if the change happened while the page was closed.
  await page.goto(`${app.server}/workspace/${id}?chat=${chats[1]}`);
  await page.getByText("Opening hours").first().waitFor();
  await box.fill("Closed on Mondays");
  // Leaving the application closes its page but keeps the browser context, and with it whatever
  // the browser has stored.
  await page.goto("about:blank");
  await workspace.deleteChat(chats[1]!);
  await page.goto(`${app.server}/workspace/${id}?chat=${chats[1]}`);
  // The text of the deleted chat is put before the text that was already waiting in the next
  // composer, with an empty line between them.
  await until(async () => expect(await box.inputValue()).toBe("Closed on Mondays\n\nRye goes up by 20 cents"));
});

/** An order book whose page uses this word for the ordered item. */
const orderBook = (word: string) => ({
  "server.js": `import { DurableObject } from "cloudflare:workers";
export class Brimlo extends DurableObject {
  list() { return this.ctx.storage.kv.get("orders") ?? []; }
  add({ ${word} }) { this.ctx.storage.kv.put("orders", [...this.list(), ${word} ?? "nothing"]); }
}`,
  "client.js": `document.body.innerHTML = '<form><input aria-label="Order"><input type="checkbox" aria-label="Paid"><button>Add</button></form><p role="status"></p>';
const [form, input, said] = document.querySelectorAll("form, input, p");
form.onsubmit = async (event) => {
  event.preventDefault();
  try {
    await brimlo.add({ ${word}: input.value });
    input.value = "";
  } catch (error) { said.textContent = error.message; }
};`,
});

test("a partly filled form survives an update of its app until the person agrees to lose it", async () => {
  const workspace = (await ada.account.newBrimlo()) as unknown as RpcStub<Workspace>;
  const { id } = await workspace.getMetadata();
  const orders = await writeApp(workspace, "Orders", orderBook("item"));
  await workspace.addCollaborator("noor", "use");
  // The same app is now reachable in two ways, inside the workspace and on its own site. An update
  // has to be announced in both.
  const { published } = await orders.publishSite("orders");
  // Three separate sessions of one person: the first uses the workspace, the other two the site.
  // The reader leaves the form empty, for comparison.
  const [colleague, customer, reader] = [await visit(noor, PHONE), await visit(noor, PHONE), await visit(noor, PHONE)];
  await colleague.goto(`${app.server}/workspace/${id}`);
  for (const visitor of [customer, reader]) await visitor.goto(published!.url);
  // The form is in page, while the notice and the question are in around. In the workspace the
  // form sits in an iframe of the surrounding page; on the site both are the same page.
  const pages = [
    { page: colleague.frameLocator('iframe[title="App UI"]'), around: colleague, stay: "Cancel" },
    { page: customer, around: customer, stay: "Stay on this page" },
  ];
  // The reader must have loaded the old version before the update. For the other two, filling in
  // the form ensures that.
  await reader.getByLabel("Order").waitFor();
  for (const { page } of pages) {
    await page.getByLabel("Order").fill("Twelve rolls");
    await page.getByLabel("Paid").check();
  }

  const files = Object.entries(orderBook("goods"));
  // The turns of the model in order: it reads both files, writes both with the new word, and then
  // gives its closing text.
  model.say(
    { calls: files.map(([filename]) => ({ name: "readFile", args: { filename } })) },
    { calls: files.map(([filename, content]) => ({ name: "writeFile", args: { filename, content } })) },
    { text: "They are goods now." },
  );
  const chat = await workspace.newChat("Call them goods", "velmo/pro");
  // Merging is reached only when the closing text is the last message, because a failed
  // expectation ends the round before it. The sequence of that message tells up to where the
  // changes are merged.
  await until(async () => {
    const last = (await workspace.getChatHistory(chat)).messages.at(-1)!;
    expect(last).toMatchObject({ message: "They are goods now." });
    await workspace.mergeChanges(chat, last.sequence);
  });

  // Matching by text accepts a part of a sentence, so this beginning suits whatever word follows.
  const notice = "There is a new version of this";
  await colleague.getByText(notice).waitFor();
  for (const { page, around, stay } of pages) {
    const order = page.getByLabel("Order");
    // The old page's call is refused. Its catch branch shows the error text in the status
    // paragraph and leaves the input as it was.
    await page.getByRole("button", { name: "Add" }).click();
    await page.getByText("There is a new version of this app.").waitFor();
    // The first round declines and the second agrees. The check at the start of the second round
    // proves that declining kept the text.
    for (const answer of [stay, "Load it"]) {
      expect(await order.inputValue()).toBe("Twelve rolls");
      await around.getByRole("button", { name: "Load it" }).click();
      const question = around.locator("dialog,[role=alertdialog]");
      await question.getByText("will be lost").waitFor();
      await question.getByRole("button", { name: answer }).click();
      // The next round clicks a button outside the question, which would be covered if the
      // question were still open.
      await question.waitFor({ state: "hidden" });
    }
    await around.getByText(notice).waitFor({ state: "detached" });
    await order.fill("Six rolls");
    await page.getByRole("button", { name: "Add" }).click();
    // The form empties its input only after the call has succeeded, so an empty field means that
    // the new version stored the order.
    await until(async () => expect(await order.inputValue()).toBe(""));
  }
  // No input would be lost here.
  await reader.getByRole("button", { name: "Add" }).click();
  // No question is answered between this click and the disappearance of the notice, since the form
  // is empty.
  await reader.getByRole("button", { name: "Load it" }).click();
  await reader.getByText(notice).waitFor({ state: "detached" });
  const stored = (await orders.connectToBrimlo()) as unknown as { list(): Promise<string[]> };
  // One order from the workspace and one from the site. Had an old page reached the new server
  // code, its item would not be found under goods, and "nothing" would be in the list.
  expect(await stored.list()).toEqual(["Six rolls", "Six rolls"]);
});

test("input during a lost connection arrives once, also after switching to another app", async () => {
  const workspace = (await ada.account.newBrimlo()) as unknown as RpcStub<Workspace>;
  const { id } = await workspace.getMetadata();
  const orders = await writeApp(workspace, "Orders", orderBook("item"));
  await workspace.createBrimlo("Shifts");
  await workspace.addCollaborator("noor", "use");
  const { published } = await orders.publishSite("tables");
  // Asks the app's server directly, so the result doesn't depend on what the pages show or on
  // their connections.
  const stored = async () => ((await orders.connectToBrimlo()) as unknown as { list(): Promise<string[]> }).list();
  const [colleague, guest] = [await visit(noor, PHONE), await visit(noor, PHONE)];
  const [hers, theirs] = [await slowConnection(colleague), await slowConnection(guest)];
  await colleague.goto(`${app.server}/workspace/${id}`);
  await guest.goto(published!.url);
  const frame = colleague.frameLocator('iframe[title="App UI"]');

  for (const [page, line, order] of [
    [frame, hers, "Window table"],
    [guest, theirs, "Last table"],
  ] as const) {
    // Holds back the response and not the call itself: the order is stored below while the answer
    // is still waiting.
    const answer = line.hold("add");
    await page.getByLabel("Order").fill(order);
    await page.getByRole("button", { name: "Add" }).click();
    await until(async () => expect(await stored()).toContain(order));
    // The order is stored, but its response is lost.
    if (page === guest) await guest.context().setOffline(true);
    // The line is cut before the held answer is released. In the opposite order the page would
    // receive the response and have nothing to recover.
    const mend = line.cut();
    answer();
    // The site and the workspace report the loss in different words.
    const told = page === guest ? "No connection. Stay on this page" : "Connection lost";
    await (page === guest ? guest : colleague).getByText(told).waitFor();
    mend();
    await guest.context().setOffline(false);
    // The input is emptied when the interrupted call finally returns, so the page did get a result
    // after the reconnection.
    await until(async () => expect(await page.getByLabel("Order").inputValue()).toBe(""));
  }

  // Now the line is cut before the order is sent, so the call has to wait in the browser while the
  // person moves on to another app.
  const mend = hers.cut();
  await colleague.getByText("Connection lost").waitFor();
  await frame.getByLabel("Order").fill("Garden table");
  await frame.getByRole("button", { name: "Add" }).click();
  await colleague.getByRole("button", { name: "Shifts" }).click();
  mend();
  // The exact list rules out repeats: a call simply sent again would have stored "Window table" or
  // "Last table" twice.
  await until(async () => expect(await stored()).toEqual(["Window table", "Last table", "Garden table"]));
});

test("on a phone, an app that was just created opens, with a way back to the chat", async () => {
  const workspace = (await ada.account.newBrimlo()) as unknown as RpcStub<Workspace>;
  await writeApp(workspace, "Menu", { "client.js": "document.body.append('Herring');" });
  const { id } = await workspace.getMetadata();
  // Touch is switched on because tap needs a context that supports it.
  const page = await visit(ada, PHONE, true);
  await page.goto(`${app.server}/workspace/${id}`);
  // A locator is looked up anew on each use, so this one also serves for the second app.
  const leave = page.getByRole("button", { name: "Exit full screen" });
  await leave.tap();
  await page.getByRole("button", { name: "Close app pane" }).tap();
  const content = "document.body.append('Who works when?');";
  // The workspace already has one app, so the file is written with the name of the app it belongs
  // to.
  model.say(
    { calls: [{ name: "createBrimlo", args: { title: "Shifts", format: "app" } }] },
    { calls: [{ name: "writeFile", args: { brimlo: "Shifts", filename: "client.js", content } }] },
    { text: "Everybody enters their own." },
  );
  await page.getByRole("combobox", { name: "Message" }).fill("A plan of our shifts");
  await page.getByRole("button", { name: "Send message" }).tap();
  // Nothing is tapped between sending the message and this wait: the new app has to open by
  // itself, in full screen.
  await page.getByRole("dialog", { name: "App full screen" }).frameLocator("iframe").getByText("Who works when?").waitFor();
  await leave.tap();
  await page.getByRole("button", { name: "Close app pane" }).tap();
  await page.getByText("Everybody enters their own.").waitFor();
});

test("on a phone, both apps of a workspace can be distinguished and selected", async () => {
  const workspace = (await ada.account.newBrimlo()) as unknown as RpcStub<Workspace>;
  await workspace.setTitle("Harbour Bakery");
  await workspace.createBrimlo("Shopping list");
  await workspace.createBrimlo("Price book");
  const { id } = await workspace.getMetadata();
  await workspace.addCollaborator("noor", "use");
  // The owner and a colleague who may only use the apps are both checked, as their pages may
  // differ.
  for (const person of [ada, noor]) {
    const page = await visit(person, PHONE);
    await page.goto(`${app.server}/workspace/${id}`);
    const apps = page.getByRole("navigation", { name: "Apps" });
    await inSight(apps.getByRole("button", { name: "Shopping list" }));
    await inSight(apps.getByRole("button", { name: "Price book" }));
  }
});

test("on a phone, a page's header shows its title and all controls", async () => {
  // Only non-empty lists have a search field.
  const workspace = (await ada.account.newBrimlo()) as unknown as RpcStub<Workspace>;
  await workspace.setTitle("Harbour Bakery");
  const page = await visit(ada, PHONE);
  // The locators in the last column are created before any page is open. They are resolved in
  // inSight, after the navigation of their own round.
  for (const [path, title, search, more] of [
    ["workspaces", "Workspaces", "Search workspaces", page.getByRole("link", { name: "Create workspace" })],
    ["gatekeepers", "Connectors", "Search connectors", page.getByRole("button", { name: "Manage connectors" })],
    ["explore", "Explore", "Search blueprints", page.getByRole("button", { name: "List view" })],
  ] as const) {
    await page.goto(`${app.server}/${path}`);
    await inSight(page.getByRole("heading", { name: title, exact: true }));
    await inSight(page.getByRole("searchbox", { name: search }));
    await inSight(more);
  }
});
