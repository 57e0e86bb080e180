/*
 * Drives a browser page through the time between an agent's edit and the person's decision about
 * it. The first test publishes an app, lets a visitor order in a second tab while the agent's
 * change is shown as a preview, and checks which orders the preview and the current version list
 * before and after acceptance. It then discards an app that the agent made. The model is scripted:
 * its replies are queued before the message is sent. The second test stands alone and checks that
 * the same app stays selected across navigation and a switch between chat and app.
 */
import { expect, test } from "vitest";
import { writeApp } from "../../local-server/testing.ts";
import { launchForAda } from "../accounts.ts";
import { answer, goTo, until } from "../launch.ts";
import { takeSizeScreenshots, takeThemeScreenshots } from "../screenshots.ts";

/**
 * Sorting by `rowid` lists the orders in the sequence of their arrival, which the test compares
 * exactly. `remove` deletes by name, so two orders with the same name would go together; the names
 * used below all differ.
 */
const SERVER = `import { DurableObject } from "cloudflare:workers";
export class Brimlo extends DurableObject {
  constructor(ctx, env) {
    super(ctx, env);
    this.sql = ctx.storage.sql;
    this.sql.exec("create table if not exists orders (name text)");
  }
  list() { return this.sql.exec("select name from orders order by rowid").toArray().map(({ name }) => name); }
  order(name) { this.sql.exec("insert into orders values (?)", name); }
  remove(name) { this.sql.exec("delete from orders where name = ?", name); }
}`;
/**
 * Polls the server once a second and redraws when the joined names differ from those drawn last.
 * `shown` starts as "", which is also `String([])`, so an empty list draws nothing. A deletion
 * calls `show` at once instead of waiting for the next poll.
 */
const PAGE = `document.body.innerHTML = "<h1>Orders</h1><form><input aria-label='Name'> <button>Order</button></form><ul></ul>";
document.querySelector("form").onsubmit = async (event) => {
  event.preventDefault();
  const box = document.querySelector("input");
  await brimlo.order(box.value);
  box.value = "";
};
let shown = "";
async function show() {
  const names = await brimlo.list();
  if (shown === String(names)) return;
  shown = String(names);
  const rows = names.map((name) => {
    const row = document.createElement("li");
    row.innerHTML = "<button>Delete</button> <span></span>";
    row.lastChild.textContent = name;
    row.firstChild.onclick = () => brimlo.remove(name).then(show);
    return row;
  });
  document.querySelector("ul").replaceChildren(...rows);
}
show();
setInterval(() => show().catch(() => {}), 1_000);`;

test("while a change waits, no order is missed, and discarding from an answer asks first", async () => {
  const { model, app, person } = await launchForAda();
  const { page } = app;
  const workspace = await person.account.newBrimlo();
  await workspace.setTitle("Oak & Ash");
  const { id } = await workspace.getMetadata();
  await writeApp(workspace as never, "Price list", { "client.js": `document.body.textContent = "Prices";` });
  const orders = await writeApp(workspace as never, "Orders", { "server.js": SERVER, "client.js": PAGE });
  const { published } = await orders.publishSite("oak-and-ash");
  const visitor = await page.context().newPage();
  await visitor.goto(published!.url);
  // Orders on the published site, one name after the other. The page draws what `list` returns, so
  // seeing the name proves that the server stored it, and waiting for it fixes the sequence.
  const arrive = async (...names: string[]) => {
    for (const name of names) {
      await visitor.getByLabel("Name").fill(name);
      await visitor.getByRole("button", { name: "Order" }).click();
      await visitor.getByText(name).waitFor();
    }
    await page.bringToFront();
  };
  const frame = page.frameLocator('iframe[title="App UI"]');
  // Compares the whole list in order, so a missing, extra or moved entry fails. It is retried
  // because the app refreshes by polling.
  const shows = (...names: string[]) =>
    until(async () => expect(await frame.locator("li span").allTextContents()).toEqual(names));
  const chat = page.getByRole("region", { name: "Chat" });
  // Queues two model turns, the tool calls and then a closing text. Waiting for that text means
  // that the calls have been handled when `ask` returns, so `said` must differ between uses.
  const ask = async (said: string, ...calls: { name: string; args: Record<string, unknown> }[]) => {
    model.say({ calls }, { text: `Done: ${said}.` });
    await chat.getByRole("combobox", { name: "Message" }).fill(said);
    await chat.getByRole("combobox", { name: "Message" }).press("Enter");
    await chat.getByText(`Done: ${said}.`).waitFor();
  };
  const question = page.getByRole("alertdialog").or(page.getByRole("dialog"));

  await goTo(page, `/workspace/${id}?w=${await orders.getId()}`);
  const heading = { brimlo: "Orders", filename: "client.js", oldText: "<h1>Orders", newText: "<h1>Tables to make" };
  await ask("Another heading", { name: "editFile", args: heading });
  await page.getByText("Preview of your changes.").waitFor();
  const all = ["Ann", "Ben", "Cleo", "Dan", "Eve", "Fay", "Gus", "Hal", "Ida", "Jon"];
  await arrive(...all.slice(0, 5));
  await shows(...all.slice(0, 5));
  await frame.getByRole("button", { name: "Delete" }).first().click();
  await shows(...all.slice(1, 5));
  // Before anything is deleted in the preview, new orders still appear there. After the deletion
  // of Ann they don't: Fay to Jon reach the published app, and the preview announces them instead.
  await arrive(...all.slice(5));
  await page.getByText("It has newer entries.").waitFor();
  await takeSizeScreenshots(page, "newer-entries");
  await page.getByRole("button", { name: "Show them" }).click();
  await shows(...all);
  await takeSizeScreenshots(page, "current-version");
  await page.getByRole("button", { name: "Back to the preview" }).click();
  await frame.getByRole("heading", { name: "Tables to make" }).waitFor();
  // Looking at the current version has not mixed the two lists: the preview still has Ben, Cleo,
  // Dan and Eve.
  await shows(...all.slice(1, 5));
  await chat.getByRole("button", { name: "Accept changes" }).click();
  await answer(question.getByRole("button", { name: "Accept changes" }));
  await page.getByText("Current version.").waitFor();
  // Accepting the change does not carry over the preview's entries: Ann, deleted there, is still
  // listed, and so are the five later orders.
  await shows(...all);

  // A single click must not delete an app that the agent has created.
  await ask(
    "An offer",
    { name: "createBrimlo", args: { title: "Offer" } },
    { name: "writeFile", args: { brimlo: "Offer", filename: "client.js", content: `document.body.textContent = "1 table";` } },
  );
  await frame.getByText("1 table").waitFor();
  const discard = chat.getByRole("button", { name: "Discard changes from this response" });
  await discard.click();
  await question.getByText("This permanently deletes “Offer”.").waitFor();
  await takeThemeScreenshots(page, "discard");
  await question.getByRole("button", { name: "Cancel" }).click();
  // The dialog must be gone and the app still running before the same button is pressed again,
  // this time to confirm.
  await question.waitFor({ state: "hidden" });
  await frame.getByText("1 table").waitFor();
  await discard.click();
  await answer(question.getByRole("button", { name: "Discard changes" }));
  await page.getByText("Draft rewound").waitFor();
  await frame.getByText("1 table").waitFor({ state: "hidden" });
});

test("in a narrow window, going to the chat and back shows the same app", async () => {
  const { app, person } = await launchForAda();
  const { page } = app;
  const workspace = await person.account.newBrimlo();
  const { id } = await workspace.getMetadata();
  for (const title of ["Prices", "Orders"])
    await writeApp(workspace as never, title, { "client.js": `document.body.textContent = "All ${title}";` });
  await goTo(page, `/workspace/${id}`);
  const frame = page.frameLocator('iframe[title="App UI"]');
  await page.getByRole("navigation", { name: "Apps" }).getByRole("button", { name: "Orders" }).click();
  await frame.getByText("All Orders").waitFor();
  // The workspace remembers the app, although its URL doesn't contain the app.
  await goTo(page, "/");
  await goTo(page, `/workspace/${id}`);
  await frame.getByText("All Orders").waitFor();
  await page.setViewportSize({ width: 840, height: 600 });
  const shown = page.getByRole("radiogroup", { name: "What is shown" });
  await shown.getByText("Chat").click();
  await page.getByRole("combobox", { name: "Message" }).waitFor();
  await shown.getByText("App").click();
  await frame.getByText("All Orders").waitFor();
});
