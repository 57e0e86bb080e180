/*
 * Plays several people's use of one guest-list app: Ada works in the browser, while ben writes to
 * the same app through his own RPC connection. Ada's chat turns get scripted model replies, so
 * each change to data or code is known in advance. The steps form one chain: the names expected at
 * a step follow from what was added, undone or accepted before it, so a step can't be moved or
 * dropped alone. Names that ben adds between Ada's steps create the cases where going back would
 * lose entries.
 */
import { expect, test } from "vitest";
import { writeApp } from "../../local-server/testing.ts";
import { connectAs, launchForAda, newPerson } from "../accounts.ts";
import { answer, goTo, until, withoutServer } from "../launch.ts";
import { takeThemeScreenshots } from "../screenshots.ts";

/**
 * The constructor runs whenever the object starts, hence "if not exists"; "more" is appended after
 * that statement and so runs once the new table is there. "remove" matches with "like", so the
 * pattern "%" deletes every name. "visit" also writes a counter, so merely opening the page
 * changes storage, but no names.
 */
const server = (table: string, more = "") => `import { DurableObject } from "cloudflare:workers";
export class Brimlo extends DurableObject {
  constructor(ctx, env) {
    super(ctx, env);
    this.sql = ctx.storage.sql;
    this.sql.exec("create table if not exists ${table} (name text)");${more}
  }
  visit() { this.ctx.storage.kv.put("visits", (this.ctx.storage.kv.get("visits") ?? 0) + 1); return this.list(); }
  list() { return this.sql.exec("select name from ${table} order by rowid").toArray().map(({ name }) => name); }
  add(name) { this.sql.exec("insert into ${table} values (?)", name); return this.list(); }
  remove(name) { this.sql.exec("delete from ${table} where name like ?", name); }
}`;
/**
 * The page asks for the list each second, which is how names added by others appear without a
 * reload. A failed poll is ignored and leaves the last list standing, so the page survives a
 * server outage and catches up afterwards.
 */
const PAGE = `document.body.innerHTML = '<style>body { font: 16px system-ui; padding: 32px }</style><h1>Guests</h1><form><input aria-label="Name"> <button>Add</button></form><ul></ul>';
const show = (names) => document.querySelector("ul").replaceChildren(...names.map((name) => Object.assign(document.createElement("li"), { textContent: name })));
document.querySelector("form").onsubmit = async (event) => {
  event.preventDefault();
  const box = document.querySelector("input");
  show(await brimlo.add(box.value));
  box.value = "";
};
brimlo.visit().then(show);
setInterval(() => brimlo.list().then(show, () => {}), 1_000);`;

test("a shared guest list over a week: each name is there or can be restored, and the page says which version it shows", async () => {
  const { model, app, person } = await launchForAda();
  const { page } = app;
  const workspace = await person.account.newBrimlo();
  await workspace.setTitle("Summer party");
  const { id } = await workspace.getMetadata();
  const guests = await writeApp(workspace as never, "Guests", { "server.js": server("guests"), "client.js": PAGE });
  const appId = await guests.getId();
  const ben = await newPerson(app, "ben");
  await workspace.addCollaborator("ben", "use");
  // Connects anew at each call, so no call goes through a stub that was obtained before an accept
  // or an undo. It needs the collaborator entry made just above.
  const his = async () => (await (await connectAs(app, ben.token)).account.openBrimlo(id)).getBrimlo(appId).connectToBrimlo();

  const shown = page.frameLocator('iframe[title="App UI"]').getByRole("listitem");
  // Compares the whole list in order, so an extra name fails too; without arguments it expects an
  // empty list. The texts are read without waiting, hence the retry.
  const shows = (...names: string[]) => until(async () => expect(await shown.allTextContents()).toEqual(names));
  const chat = page.getByRole("region", { name: "Chat" });
  // Earlier turns can keep buttons of the same name in the chat; the last one belongs to the
  // newest change.
  const press = (name: string) => chat.getByRole("button", { name, exact: true }).last().click();
  // The two replies, first the tool calls and then the text, are queued before the message is
  // sent, because sending is what makes the server ask the model. The closing text contains the
  // message, so a message must not be repeated: the wait would find the earlier turn's text.
  const ask = async (said: string, ...calls: { name: string; args: Record<string, unknown> }[]) => {
    model.say({ calls }, { text: `Done: ${said}.` });
    await chat.getByRole("combobox", { name: "Message" }).fill(said);
    await chat.getByRole("combobox", { name: "Message" }).press("Enter");
    await chat.getByText(`Done: ${said}.`).waitFor();
  };
  const question = page.getByRole("alertdialog").or(page.getByRole("dialog"));

  await (await his()).add!("Mira");
  await goTo(page, `/workspace/${id}`);
  await shows("Mira");
  await page.getByText("Current version. Everyone here uses it").waitFor();

  // A misunderstanding: the agent deletes all entries.
  const summary = "Took those who cancelled off the list";
  // The summary speaks of some guests, but "%" matches all names, so the list becomes empty.
  await ask("Remove who cancelled", { name: "executeCode", args: { summary, code: 'await brimlo.remove("%")' } });
  await chat.getByRole("button", { name: summary, exact: true }).waitFor();
  await shows();
  await takeThemeScreenshots(page, "1-changed");
  await press("Undo");
  await shows("Mira");
  await press("Bring them back");
  await shows();
  // Jonas is added after the removal. Undo returns to the list with only Mira and would drop him,
  // so this time it has to ask and name him.
  await (await his()).add!("Jonas");
  await press("Undo");
  await question.getByText("“Jonas”").waitFor();
  await takeThemeScreenshots(page, "1-question");
  await answer(question.getByRole("button", { name: "Undo", exact: true }));
  await shows("Mira");
  // This returns to the state that the undo replaced, which is Jonas alone and not the empty list
  // from before he was added.
  await press("Bring them back");
  await shows("Jonas");

  // The new version stores the names in another table and drops the old one. Other people continue with the old table.
  const moved = server("people", '\n    this.sql.exec("drop table if exists guests");');
  await ask("Call them people", { name: "readFile", args: { filename: "server.js" } });
  await ask("Yes, people", { name: "writeFile", args: { filename: "server.js", content: moved } });
  await page.getByText("Preview of your changes. Others still use the current version").waitFor();
  // The preview reads the new table "people", which has no rows yet. Its "drop table" must not
  // reach the data of the current version, where Leah is added next.
  await shows();
  await takeThemeScreenshots(page, "2-preview");
  await (await his()).add!("Leah");
  await press("Accept changes");
  await page.getByText("Current version. Everyone here uses it").waitFor();
  // After the accept, ben's connection reaches the new version, so Noor lands in "people", while
  // Jonas and Leah remain with the old version.
  await (await his()).add!("Noor");
  await withoutServer(app, () => page.getByText("Connection lost").waitFor());
  await page.getByText("Connection lost").waitFor({ state: "detached" });
  await chat.getByRole("button", { name: "Undo", exact: true }).last().click();
  await takeThemeScreenshots(page, "3-undo");
  await answer(question.getByRole("button", { name: "Undo", exact: true }));
  await page.getByText("Preview of your changes. Others still use the current version").waitFor();
  // The undo turns the new version into a preview again, with its own entry Noor; ben is back on
  // the old table.
  await shows("Noor");
  expect(await (await his()).visit!()).toEqual(["Jonas", "Leah"]);

  // Both versions were used: the person chooses one, and can still restore the entries of the other.
  await (await his()).add!("Ida");
  await press("Accept changes");
  await question.getByText("ask Velmo to enter it again").waitFor();
  await takeThemeScreenshots(page, "4-both");
  await answer(question.getByRole("button", { name: "Accept changes" }));
  await chat.getByText("Other entries of “Guests” are set aside").waitFor();
  // Noor was only ever written to the new version's table, so seeing the name again shows that its
  // entries were kept.
  await press("Bring them back");
  await question.getByText("set aside, under “Earlier entries”").waitFor();
  await answer(question.getByRole("button", { name: "Bring them back" }));
  await shows("Noor");
  await takeThemeScreenshots(page, "5-back");
  await press("Undo");
  await answer(question.getByRole("button", { name: "Undo", exact: true }));
  await page.getByText("Preview of your changes.").waitFor();
  expect(await (await his()).visit!()).toEqual(["Jonas", "Leah", "Ida"]);

  // The app's own history lists the removed entries, whatever happened to the chat.
  await page.getByRole("button", { name: "Earlier entries" }).click();
  const earlier = page.getByRole("dialog", { name: "Earlier entries" });
  await earlier.getByText("“Mira”").first().waitFor();
  await takeThemeScreenshots(page, "6-earlier");
  await page.setViewportSize({ width: 900, height: 600 });
  await takeThemeScreenshots(page, "6-earlier-small");
  // More than one earlier state can mention Mira; the first match in the dialog is taken.
  await earlier
    .getByRole("button", { name: /^Bring them back: .*“Mira”/ })
    .first()
    .click();
  await question.getByText("“Ida”").waitFor();
  await takeThemeScreenshots(page, "7-question");
  // The dialog with the earlier entries is still open, and its buttons also begin with "Bring them
  // back", so the search is limited to the alert dialog.
  await answer(page.getByRole("alertdialog").getByRole("button", { name: "Bring them back" }));
  await page.getByText("These entries are back").waitFor();
  // Restoring replaces the list and doesn't merge: Jonas, Leah and Ida are gone from it.
  expect(await (await his()).visit!()).toEqual(["Mira"]);
});
