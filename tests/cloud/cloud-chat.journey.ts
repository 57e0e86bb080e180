/*
 * Drives the chat of one signed-in person through creating, changing, testing and repairing small
 * apps, with a scripted model in place of a real one. The turns queued with model.say answer the
 * agent's requests in order; a turn can be a function of the request or be held open with a
 * promise, which lets a test act in the middle of an answer. The tests share one window and one
 * account, and several continue in the chat, with the data or the composer that the previous one
 * left. Their order therefore matters, although unused model turns are dropped before each test.
 */
import { beforeAll, beforeEach, expect, test } from "vitest";
import { connectAs, launchForAda, type newPerson } from "../accounts.ts";
import { goTo, killServer, type Running, until, withoutServer } from "../launch.ts";
import type { ModelServer } from "../model-server.ts";
import { chooseResource } from "../resource-choice.ts";
import { takeScreenshot } from "../screenshots.ts";
import { slowConnection } from "../slow-connection.ts";
import { showPart } from "../studio-part.ts";

/**
 * Lives in the page that showPart opens. The tests call it there, through evaluate, to let a
 * request succeed that was failing.
 */
declare const goWell: (what: string) => void;

/**
 * Bookings are in durable storage, so they outlast reloads of the page. Both methods return the
 * complete list, which the page shows as it is.
 */
const SERVER = `import { DurableObject } from "cloudflare:workers";
export class Brimlo extends DurableObject {
  list() { return this.ctx.storage.kv.get("bookings") ?? []; }
  book(name) { const all = [...this.list(), name]; this.ctx.storage.kv.put("bookings", all); return all; }
}`;
/**
 * The form is stored in a variable before the await because event.currentTarget is null once the
 * event has been dispatched. The names serve as React keys, so a test should book each name only
 * once.
 */
const PAGE = `import { useEffect, useState } from "react";
import { createRoot } from "react-dom/client";
function Bookings() {
  const [names, setNames] = useState([]);
  useEffect(() => { brimlo.list().then(setNames); }, []);
  return <main style={{ font: "16px system-ui", padding: 32 }}>
    <h1>Class bookings</h1>
    <form onSubmit={async (event) => { event.preventDefault(); const form = event.currentTarget; setNames(await brimlo.book(form.who.value)); form.reset(); }}>
      <input name="who" aria-label="Who" required /> <button>Add booking</button>
    </form>
    <ul>{names.map((name) => <li key={name}>{name}</li>)}</ul>
  </main>;
}
createRoot(document.body.appendChild(document.createElement("div"))).render(<Bookings />);`;

let model: ModelServer;
let app: Running;
let person: Awaited<ReturnType<typeof newPerson>>;
beforeAll(async () => {
  ({ model, app, person } = await launchForAda({ title: "Pottery bookings" }));
});
// Otherwise unused turns of a failed test would be the next test's answers.
beforeEach(() => model.reset());

const frame = () => app.page.frameLocator('iframe[title="App UI"]');
const box = () => app.page.getByRole("combobox", { name: "Message" });
/** Types into the app. The click is needed: without it, the focus returns to the message composer. */
async function enter(label: string, words: string) {
  await frame().getByLabel(label).click();
  await frame().getByLabel(label).fill(words);
}

/**
 * Polls, because the focus may return to the composer a moment after the action that a test has
 * just taken.
 */
const boxHasFocus = () =>
  until(async () => expect(await box().evaluate((element) => element === document.activeElement)).toBe(true));

test("a request in the cloud creates an app that runs beside its chat", async () => {
  const { page } = app;
  const place = page.getByRole("button", { name: /^(Cloud|This PC|New folder)/ });
  // The button is labelled with the current choice, so the menu is opened only if the cloud isn't
  // chosen yet.
  if (!(await place.textContent())?.includes("Cloud")) {
    await place.click();
    await page.getByRole("menuitemradio", { name: /Cloud/ }).click();
  }
  let checked = "";
  // The Promise constructor runs its callback at once, so goOn is already the real resolve
  // function when it is called below. The empty function only gives the variable a first value.
  let goOn = () => {};
  const watched = new Promise<void>((resolve) => {
    goOn = resolve;
  });
  let write = () => {};
  const written = new Promise<void>((resolve) => {
    write = resolve;
  });
  // Four requests of one answer: create the app, write its two files, try it out, and finish. The
  // last turn is a function because it reads the result of verifyApp, which exists only when that
  // request arrives.
  model.say(
    {
      reasoning: "A list of names is enough.",
      text: "I'll make a booking board.",
      calls: [{ name: "createBrimlo", args: { title: "Class bookings" } }],
    },
    {
      calls: [
        { name: "writeFile", args: { filename: "server.js", content: SERVER } },
        { name: "writeFile", args: { filename: "client.jsx", content: PAGE } },
      ],
      // Holds the tool call while its code is being streamed.
      callsUntil: written,
    },
    { calls: [{ name: "verifyApp", args: {} }] },
    (request) => {
      checked = request.results.at(-1) ?? "";
      return { text: "Nearly there. ", until: watched };
    },
  );
  await box().fill("Show who comes to our pottery classes");
  await box().press("Enter");
  await page.waitForURL(/\/workspace\//);
  await page.getByText("I'll make a booking board.").waitFor();
  await page.getByRole("tab", { name: "Code", selected: true }).waitFor();
  // The files are still being streamed until this call, so the Code tab was seen selected during
  // the writing and not after it.
  write();
  await page.getByText("Nearly there.").waitFor();
  expect(checked).toMatch(/Add booking/);
  // The trial run left no data behind.
  expect(await frame().getByRole("listitem").count()).toBe(0);
  await takeScreenshot(page, "1-working");
  // Lets the answer end. Up to here it was held after "Nearly there.", so the count of list items
  // and the screenshot belong to an agent at work.
  goOn();
  await page.getByRole("button", { name: "Regenerate response" }).waitFor();
  await page.getByRole("button", { name: "Wrote 2 files" }).waitFor();
  await enter("Who", "Ines");
  await frame().getByRole("button", { name: "Add booking" }).click();
  await frame().getByRole("listitem").filter({ hasText: "Ines" }).waitFor();
  await takeScreenshot(page, "2-running");

  // Regenerating would delete the app that the answer created.
  await page.getByRole("button", { name: "Regenerate response" }).click();
  // The question is accepted as a plain dialog or as an alert dialog.
  const question = page
    .getByRole("dialog", { name: "Answer again?" })
    .or(page.getByRole("alertdialog", { name: "Answer again?" }));
  await question.getByText("“Class bookings”").waitFor();
  await question.getByRole("button", { name: "Cancel" }).click();
  // Reloaded right after typing, so the draft must already be stored. The composer is filled some
  // time after the page has loaded, hence the polling.
  await box().fill("Half a thought");
  await page.reload();
  await until(async () => expect(await box().inputValue()).toBe("Half a thought"));
  await frame().getByRole("listitem").filter({ hasText: "Ines" }).waitFor();
});

test("the agent's changes are accepted while the app is running, and undone", async () => {
  const { page } = app;
  // Typed but not submitted. If accepting the changes reloaded the app, this text would be gone.
  await enter("Who", "half a name");
  await page.getByRole("button", { name: "Accept changes" }).click();
  // The name may appear with or without a capital. With first(), two matches are no error either.
  await page.getByText("Ada accepted changes").or(page.getByText("ada accepted changes")).first().waitFor();
  await page.getByText(/^Changes to /).waitFor({ state: "detached" });
  await page.getByRole("region", { name: "Class bookings" }).getByText("Draft").waitFor({ state: "detached" });
  expect(await frame().getByLabel("Who").inputValue()).toBe("half a name");
  await frame().getByText("Ines").waitFor();

  // After an undo, the changes are proposed in the chat again, with the entered data, also after a reload.
  const undo = page.getByRole("button", { name: "Undo", exact: true });
  await undo.click();
  await page.getByText("Until then, nobody else has “Class bookings”.").waitFor();
  await page.getByRole("dialog").getByRole("button", { name: "Undo", exact: true }).click();
  await page.getByText("undid accepted changes").waitFor();
  await takeScreenshot(page, "3-undone");
  await page.reload();
  await page.getByText("undid accepted changes").waitFor();
  await frame().getByText("Ines").waitFor();
  // The undone acceptance can't be undone twice, and its answer can't be regenerated. Accepting
  // again brings the Undo button back.
  expect(await undo.count()).toBe(0);
  await page.getByRole("button", { name: "Can't regenerate", disabled: true }).waitFor();
  await page.getByRole("button", { name: "Accept changes" }).click();
  await undo.waitFor();
  await frame().getByText("Ines").waitFor();

  // The editFile call has an empty list of edits next to old and new. Whatever its result, the
  // next turn writes the whole file, in which the heading is the one place where "Class bookings"
  // occurs.
  model.say(
    { calls: [{ name: "editFile", args: { filename: "client.jsx", edits: [], old: "Class bookings", new: "Pottery" } }] },
    { calls: [{ name: "writeFile", args: { filename: "client.jsx", content: PAGE.replace("Class bookings", "Pottery") } }] },
    { text: "Renamed." },
  );
  await box().fill("Call it Pottery");
  await box().press("Enter");
  await page.getByText("Renamed.").waitFor();
  await frame().getByRole("heading", { name: "Pottery" }).waitFor();
  // Entered into the proposed version. Ines was booked before it, so after the discard Ines must
  // still be there and Noor must not.
  await enter("Who", "Noor");
  await frame().getByRole("button", { name: "Add booking" }).click();
  await frame().getByText("Noor").waitFor();
  await page.getByRole("button", { name: "Discard…" }).click();
  await page.getByText("What was entered in this version of “Class bookings” is set aside").waitFor();
  await takeScreenshot(page, "4-discard");
  await page.getByRole("button", { name: "Discard changes", exact: true }).click();
  await frame().getByRole("heading", { name: "Class bookings" }).waitFor();
  await frame().getByText("Ines").waitFor();
  expect(await frame().getByText("Noor").count()).toBe(0);
});

test("an answer is regenerated after Stop, and after its changes were accepted, which preserves the code", async () => {
  const { page } = app;
  const log = page.getByRole("log");
  // Resolved by the second request of the answer, which the agent makes after createBrimlo has
  // returned. That turn never ends, so the answer can end only through Stop.
  const created = Promise.withResolvers<void>();
  model.say({ calls: [{ name: "createBrimlo", args: { title: "Rules" } }] }, () => {
    created.resolve();
    return { until: new Promise(() => {}) };
  });
  await box().fill("Write down the rules");
  await box().press("Enter");
  // Stopping any earlier could come before the app exists, and then there would be no changes to
  // discard.
  await created.promise;
  await page.getByRole("button", { name: "Stop agent" }).click();
  // The answer has no text yet.
  await log.getByRole("button", { name: "Discard changes from this response (deletes app “Rules”)" }).waitFor();
  await log.getByRole("button", { name: /^Rules/ }).waitFor();
  await takeScreenshot(page, "5-stopped");
  model.say({ calls: [{ name: "writeFile", args: { filename: "rules.md", content: "Bring an apron." } }] }, { text: "Noted." });
  await log.getByRole("button", { name: "Regenerate response" }).click();
  await page.getByRole("button", { name: "Answer again" }).click();
  await log.getByText("Noted.").waitFor();
  await page.getByRole("button", { name: "Accept changes" }).click();
  await page.getByText(/^Changes to /).waitFor({ state: "detached" });
  model.say({ text: "They are in rules.md." });
  // No question is confirmed this time, in contrast to the regeneration above: the changes are
  // accepted, and the new answer doesn't delete them.
  await page.getByRole("button", { name: "Regenerate response" }).click();
  await log.getByText("They are in rules.md.").waitFor();
  expect(await log.getByText("Noted.").count()).toBe(0);
  // The request for the new answer must list the accepted file but not contain the answer that is
  // being replaced.
  const request = JSON.stringify(model.requests.at(-1));
  expect(request).toContain("rules.md (1 lines)");
  expect(request).not.toContain("Noted.");
}, 60_000);

test("a message written while the server is unreachable is sent once after the reconnect", async () => {
  const { page } = app;
  // Set up before the reload, so that the reloaded page makes its connection through this line.
  const line = await slowConnection(page);
  await page.reload();
  model.say({ text: "Eight places are left." });
  await box().fill("The password is Rosebud7!");
  const mend = line.cut();
  killServer(app);
  // Queued messages are stored on disk, where passwords must not be.
  await box().press("Enter");
  // The message with the password is refused and not queued. It stays in the composer for the
  // person to send later and must not appear in localStorage.
  await page.getByText(/Send this again once/).waitFor();
  expect(await box().inputValue()).toBe("The password is Rosebud7!");
  expect(await page.evaluate(() => JSON.stringify(localStorage))).not.toContain("Rosebud7");
  await box().fill("How many places are left?");
  await box().press("Enter");
  // An ordinary message does leave the composer while there is no connection, as it is now queued.
  await until(async () => expect(await box().inputValue()).toBe(""));
  mend();
  await page.getByText("Eight places are left.").waitFor({ timeout: 60_000 });
  expect(await page.getByRole("log").getByText("How many places are left?").count()).toBe(1);
  // Requests for a chat title can quote the same message, so they are left out of the count. One
  // remaining request shows that the reconnect didn't send the message twice.
  expect(model.requests.filter(({ isTitle, said }) => !isTitle && said.includes("How many places")).length).toBe(1);
  expect(await box().inputValue()).toBe("");
});

test("a queued message that is cancelled returns to the composer, unless another window has just sent it", async () => {
  const { page } = app;
  await withoutServer(app, async () => {
    await page.getByText("Connection lost").waitFor();
    // With true, the other window has sent the message, and cancelling must not bring it back as a
    // second copy. With false, that window gives up and the text returns to the composer.
    for (const isSent of [true, false]) {
      await box().fill("Is there a kiln?");
      await box().press("Enter");
      const cancel = page.getByText("Waiting to send").locator("..").getByRole("button", { name: "Cancel" });
      await cancel.waitFor();
      // Plays the other window: it takes the Web Lock named after the queued message and keeps it.
      // The returned handle refers to a function in the page that ends the sending when the test
      // calls it.
      const sender = await page.evaluateHandle(async (isSent) => {
        const key = Object.keys(localStorage).find((name) => name.startsWith("velmo:queued-message:"))!;
        const sending = Promise.withResolvers<void>();
        // Waits until the lock has been granted. Otherwise the click on Cancel could get the lock
        // first, and there would be no conflict to test.
        await new Promise<void>((begun) => {
          void navigator.locks.request(key, () => {
            begun();
            return sending.promise;
          });
        });
        return () => {
          // Removed while the lock is still held, so whoever waits for the lock finds the message
          // gone.
          if (isSent) localStorage.removeItem(key);
          sending.resolve();
          // Requests that already wait for the lock get it first.
          return navigator.locks.request(key, () => {});
        };
      }, isSent);
      await cancel.click();
      await cancel.waitFor({ state: "detached" });
      // The queue entry has left the screen, but the outcome is open as long as the lock is held,
      // so the text must not be back yet.
      expect(await box().inputValue()).toBe("");
      await sender.evaluate((end) => end());
      await until(async () => expect(await box().inputValue()).toBe(isSent ? "" : "Is there a kiln?"));
    }
  });
  await page.getByText("Connection lost").waitFor({ state: "detached" });
  // The last round put its text back into the composer, and the tests that follow share that
  // composer.
  await box().fill("");
});

test("a message that is too long stays in the composer", async () => {
  // Five characters 40,001 times make 200,005. The composer must keep all of them, including the
  // space at the end.
  const long = "word ".repeat(40_001);
  await box().fill(long);
  await box().press("Enter");
  await app.page.getByText("Message too long").waitFor();
  expect(await box().inputValue()).toBe(long);
  await box().fill("");
});

test("an earlier prompt is edited, and an answer is regenerated", async () => {
  const { page } = app;
  const log = page.getByRole("log");
  model.say({ text: "Seven, now." });
  // This draft and the file below belong to the next message. Editing an earlier prompt sets them
  // aside, and they must neither be sent with the edit nor be lost.
  await box().fill("Half a thought");
  const list = { name: "places.txt", mimeType: "text/plain", buffer: Buffer.from("Eight") };
  await page.locator('input[aria-label="Add files"]').last().setInputFiles([list]);
  // The file has to be ready before the edit begins, so that there is an attachment to set aside.
  await until(async () => expect(await page.locator(".composer-tile[data-state=ready]").count()).toBe(1));
  await log.getByText("How many places are left?").hover();
  await log.getByRole("button", { name: "Edit prompt" }).last().click();
  expect(await box().inputValue()).toBe("How many places are left?");
  await box().fill("And today?");
  await box().press("Enter");
  await log.getByText("Seven, now.").waitFor();
  await until(async () => expect(await box().inputValue()).toBe("Half a thought"));
  expect(await log.getByText("places.txt").count()).toBe(0);
  await page.getByRole("button", { name: "Remove places.txt" }).click();
  // Sending the edited prompt replaces what followed it, so the old answer disappears from the
  // chat.
  await until(async () => expect(await log.getByText("Eight places are left.").count()).toBe(0));
  model.say({ text: "Still seven." });
  await page.getByRole("button", { name: "Regenerate response" }).click();
  await log.getByText("Still seven.").waitFor();
  await until(async () => expect(await log.getByText("Seven, now.").count()).toBe(0));
  await log.getByText("And today?").hover();
  await log.getByRole("button", { name: "Edit prompt" }).last().click();
  // The draft and the edit of the earlier message survive a reload.
  await page.reload();
  // The edit was opened but not changed, so after the reload only the draft is there. A changed
  // edit is treated differently, as the next steps show.
  await until(async () => expect(await box().inputValue()).toBe("Half a thought"));
  await log.getByText("And today?").hover();
  await log.getByRole("button", { name: "Edit prompt" }).last().click();
  await box().fill("And tomorrow?");
  await page.getByRole("link", { name: "New task" }).click();
  await page.getByRole("heading", { level: 1 }).first().waitFor();
  await page.goBack();
  // An edit that was changed and then left by navigation is added to the draft after a blank line,
  // so neither text replaces the other.
  const both = "Half a thought\n\nAnd tomorrow?";
  await until(async () => expect(await box().inputValue()).toBe(both));
  await log.getByText("And today?").hover();
  await log.getByRole("button", { name: "Edit prompt" }).last().click();
  // Choosing Edit prompt again starts over from "And today?". The text typed here isn't lost:
  // after the reload it stands behind the other two, separated by another blank line.
  await box().fill("And on Monday?");
  await log.getByRole("button", { name: "Edit prompt" }).last().click();
  await until(async () => expect(await box().inputValue()).toBe("And today?"));
  await page.reload();
  await until(async () => expect(await box().inputValue()).toBe(`${both}\n\nAnd on Monday?`));
});

test("suggested follow-up prompts are shown once, after the chat, while an earlier prompt is edited", async () => {
  const { page } = app;
  const log = page.getByRole("log");
  await box().fill("");
  const suggestions = [{ label: "By weekday", prompt: "Show them by weekday" }];
  // The second turn is meant for the prompt that the suggestion sends. The suggestNext call must
  // therefore end the first answer without a further request, which would use that turn up.
  model.say({ text: "Twelve.", calls: [{ name: "suggestNext", args: { suggestions } }] }, { text: "Four on each day." });
  await box().fill("How many came?");
  await box().press("Enter");
  const proposed = page.getByRole("button", { name: "By weekday" });
  await proposed.waitFor();
  await log.getByText("How many came?").hover();
  await log.getByRole("button", { name: "Edit prompt" }).last().click();
  await box().fill("How many came in May?");
  // A double click must send the prompt once. The edit that is open at the same time stays in the
  // composer and doesn't change the earlier prompt.
  await proposed.dblclick();
  await log.getByText("Four on each day.").waitFor();
  expect(await log.getByText("Show them by weekday").count()).toBe(1);
  expect(await log.getByText("How many came?").count()).toBe(1);
  expect(await box().inputValue()).toBe("How many came in May?");

  // Escape closes the popup, then discards the edit, which can be undone.
  const rewritten = "How many came in May? https://";
  // The address is typed key by key because the popup with the connections reacts to typing. The
  // first Escape leaves the text as it is, and only the second one empties the composer.
  await box().press("End");
  await box().pressSequentially(" https://");
  await page.getByRole("region", { name: "Connections" }).waitFor();
  await box().press("Escape");
  expect(await box().inputValue()).toBe(rewritten);
  await box().press("Escape");
  await until(async () => expect(await box().inputValue()).toBe(""));
  await box().press("ControlOrMeta+z");
  expect(await box().inputValue()).toBe(rewritten);
  await box().fill("");
});

test("an agent gets the connection that it requests, and changes something there only with the person's approval", async () => {
  const { page } = app;
  // A second session of the same person, used to set up the account outside the window and then
  // ended.
  const another = await connectAs(app, person.token);
  const { url } = await another.account.connectAccount("sample-drive");
  another.end();
  const allow = "https://drive.example/documents/:document";
  // Submits the form of the sample service as a browser would; URLSearchParams makes the body
  // form-encoded.
  await fetch(url, { method: "POST", body: new URLSearchParams({ name: "ada@example.com", allow }) });
  // The connection is addressed by the name of the resource that setUp chooses below, so the two
  // have to match.
  const change = { connection: "Cardamom buns", method: "replaceText", input: { text: "Less sugar" } };
  model.say(
    {
      calls: [
        { name: "requestConnection", args: { vendorId: "sample-drive", resource: "Document", reason: "To mend the recipe." } },
      ],
    },
    { calls: [{ name: "useConnection", args: change }] },
    { text: "Mended." },
  );
  await box().fill("Use less sugar");
  await box().press("Enter");

  const request = page.getByRole("region", { name: "Connect Sample Drive" });
  await request.getByText("To mend the recipe.").waitFor();
  await takeScreenshot(page, "3-connection-request");
  const dialog = page.getByRole("dialog");
  async function setUp() {
    await request.getByRole("button", { name: "Set up" }).click();
    await chooseResource(page, "Cardamom buns");
    await dialog.getByRole("button", { name: "Add connection" }).click();
  }
  // The server creates the connection but fails to give it to the agent: the request stays open, and nothing is duplicated.
  let accept = "acceptNothing";
  // Rewrites what the page sends to the server; the replies pass through unchanged. The variable
  // is read for each message. While it holds "acceptNothing", the server is asked for that method
  // instead, and after it is set back, the replacement changes nothing.
  await page.routeWebSocket(/\/api$/, (socket) => {
    const server = socket.connectToServer();
    socket.onMessage((text) => server.send(String(text).replace("acceptConnectionRequest", accept)));
  });
  // A route applies only to sockets that are opened after it was added, so the page has to connect
  // again.
  await page.reload();
  await setUp();
  await page.getByText("Failed to add connection").waitFor();
  await dialog.waitFor({ state: "hidden" });
  accept = "acceptConnectionRequest";
  // The same steps succeed now, on the request that stayed open after the failure.
  await setUp();

  // The agent's replaceText call is waiting here. "Mended." can appear only after the approval has
  // let the call go through.
  await page.getByRole("button", { name: "Activity, 1 to review" }).click();
  const activity = page.getByRole("dialog", { name: "Activity" });
  await activity.getByText("Less sugar").waitFor();
  await takeScreenshot(page, "4-activity");
  await activity.getByRole("button", { name: "Approve", exact: true }).click();
  await activity.getByText("Nothing to review").waitFor();
  await activity.getByRole("tab", { name: "Auto-approval" }).click();
  await activity.getByRole("switch", { name: "Enable auto-approval for Replace the document’s text" }).click();
  await activity.getByText("Applied without asking").waitFor();
  await takeScreenshot(page, "5-rules");
  await activity.getByRole("tab", { name: "History" }).click();
  await activity.getByText("Approved").waitFor();
  await takeScreenshot(page, "6-history");
  await activity.getByRole("button", { name: "Close activity" }).click();
  await page.getByText("Mended.").waitFor();
});

test("a table of ten thousand rows and a photo are passed to an app unchanged, and the chat continues", async () => {
  const { page } = app;
  // While no rows are kept, count fails, and the page asks for the count only once, when it loads.
  // The heading with the number can therefore appear only if the page is loaded again after
  // executeCode.
  const server = `import { DurableObject } from "cloudflare:workers";
export class Brimlo extends DurableObject {
  keep(rows) { this.ctx.storage.kv.put("rows", rows); }
  count() { return this.ctx.storage.kv.get("rows").length; }
}`;
  const client = `import photo from "./shop.png";
document.body.innerHTML = "<h1>" + (await brimlo.count()) + " customers</h1><img alt='Our shop'>";
document.querySelector("img").src = photo;`;
  model.say(
    {
      calls: [
        { name: "createBrimlo", args: { title: "Customers" } },
        { name: "writeFile", args: { filename: "server.js", brimlo: "Customers", content: server } },
        { name: "writeFile", args: { filename: "shop.png", brimlo: "Customers", attached: "shop.png" } },
        { name: "writeFile", args: { filename: "client.js", brimlo: "Customers", content: client } },
      ],
    },
    {
      calls: [
        {
          name: "executeCode",
          args: { brimlo: "Customers", code: 'await brimlo.keep((await readAttached("customers.csv")).split("\\n"))' },
        },
      ],
    },
    { text: "All are in." },
    { text: "You are welcome." },
  );
  // There is no header row and no line break at the end, so splitting the file gives exactly
  // 10,000 rows, the number that the heading must show.
  const rows = Array.from({ length: 10_000 }, (_, index) => `Customer ${index},Main Street ${index}`);
  await goTo(page, "/");
  // The screenshot serves as a real photo. Its width of 1,280 pixels is compared with the decoded
  // image in the app below.
  const photo = await page.screenshot();
  await page
    .locator('input[aria-label="Add files"]')
    .last()
    .setInputFiles([
      { name: "customers.csv", mimeType: "text/csv", buffer: Buffer.from(rows.join("\n")) },
      { name: "shop.png", mimeType: "image/png", buffer: photo },
    ]);
  // Both files must be ready before the message is sent, or the agent couldn't read them.
  await until(async () => expect(await page.locator(".composer-tile[data-state=ready]").count()).toBe(2));
  await box().fill("Put our customers into an app, with the photo");
  await box().press("Enter");
  await page.getByText("All are in.").waitFor();
  // The app was open before the data arrived.
  await frame().getByRole("heading", { name: "10000 customers" }).waitFor();
  await page.getByRole("button", { name: "Accept changes" }).click();
  await page.getByText("accepted changes").first().waitFor();
  // naturalWidth is 0 until the image has been loaded and decoded, so a damaged file would never
  // reach the expected width.
  const width = () =>
    frame()
      .getByAltText("Our shop")
      .evaluate((image: HTMLImageElement) => image.naturalWidth);
  await until(async () => expect(await width()).toBe(1_280));
  await takeScreenshot(page, "6-attached");
  await box().fill("Thanks");
  await box().press("Enter");
  await page.getByText("You are welcome.").waitFor();
});

test("a returning person continues their last conversation, and starts another only when they want to", async () => {
  const { page } = app;
  const chat = page.getByRole("region", { name: "Chat" });
  // Without the query, the address names the workspace but no particular chat, so the application
  // has to choose the last conversation itself.
  const workspace = page.url().replace(/\?.*/, "");
  // Attached but never sent. After the person returns, the file itself is gone, and the chat names
  // it so that it can be added again.
  const plan = { name: "plan.txt", mimeType: "text/plain", buffer: Buffer.from("Sow in May") };
  await page.locator('input[aria-label="Add files"]').last().setInputFiles([plan]);
  await page.getByRole("button", { name: "Remove plan.txt" }).waitFor();
  await goTo(page, "/");
  await page.goto(workspace);
  await page.getByText("You are welcome.").waitFor();
  await page.getByText("Attached files are not kept. Add them again: plan.txt").waitFor();
  model.say({ text: "Of the same list." }, { text: "A clean start." });
  await box().fill("How many begin with A?");
  await box().press("Enter");
  await page.getByText("Of the same list.").waitFor();
  // The request must carry the earlier messages, as the conversation continues. The new
  // conversation below must not carry them.
  expect(JSON.stringify(model.work().at(-1)!.body.messages)).toContain("All are in.");

  await chat.getByRole("button", { name: "New conversation" }).click();
  await chat.getByRole("heading", { name: "New conversation" }).waitFor();
  await takeScreenshot(page, "8-new-conversation");
  await box().fill("Something else");
  await box().press("Enter");
  await page.getByText("A clean start.").waitFor();
  expect(JSON.stringify(model.work().at(-1)!.body.messages)).not.toContain("All are in.");
  await takeScreenshot(page, "9-second-conversation");
  await chat.getByRole("button", { name: "Back to conversations" }).click();
  await until(async () => expect(await chat.getByRole("region", { name: "Today" }).getByRole("listitem").count()).toBe(2));
  // The chat list has its own URL.
  await page.reload();
  await chat.getByRole("region", { name: "Today" }).waitFor();
});

test("an answer that arrives while another page is open marks the chat in the list until it is opened", async () => {
  const { page } = app;
  // Leaves the list of chats, which the previous test ended on, by dropping the query from its
  // address.
  await page.goto(page.url().replace(/\?.*/, ""));
  let goOn = () => {};
  // Holds the answer open, so that it can be completed while another page is shown. The mark in
  // the list changes from "Working" to "New answer" in that time.
  model.say({
    text: "Counting. ",
    until: new Promise<void>((resolve) => {
      goOn = resolve;
    }),
  });
  await box().fill("Count them again");
  await box().press("Enter");
  await page.getByText("Counting.").waitFor();
  const tasks = page.getByRole("navigation", { name: "Primary" });
  await tasks.getByRole("link", { name: "New task" }).click();
  await tasks.getByRole("img", { name: "Working" }).waitFor();
  goOn();
  const mark = tasks.getByRole("img", { name: "New answer" });
  await mark.waitFor();
  // Opens the chat through its mark, which counts as having seen the answer and removes the mark.
  await mark.click();
  await mark.waitFor({ state: "detached" });
  await page.getByText("Counting.").waitFor();
});

test("the scroll position in a long chat is kept while earlier messages load", async () => {
  const { page } = app;
  const another = await connectAs(app, person.token);
  const workspace = await another.account.newBrimlo();
  const chat = await workspace.newChat("Message 0", null);
  // Each message is awaited before the next, so the numbers follow the order in the chat, from 0
  // to 79.
  for (let number = 1; number < 80; number++) await workspace.sendChatMessage(chat, `Message ${number}`, null);
  const address = `/workspace/${(await workspace.getMetadata()).id}`;
  another.end();
  await goTo(page, address);
  const log = page.getByRole("log");
  await log.getByText("Message 79").waitFor();
  const reading = log.locator("[data-message-sequence]").first();
  // Remembers the oldest loaded message by its sequence number. Once earlier messages are loaded,
  // first() would match another one.
  const read = await reading.getAttribute("data-message-sequence");
  await page.locator("[data-transcript]").evaluate((element) => {
    element.scrollTop = 0;
  });
  await log.getByText("Message 0", { exact: true }).waitFor({ state: "attached" });
  const list = (await page.locator("[data-transcript]").boundingBox())!;
  // The message that was at the top before the loading must still be within 100 pixels of the
  // list's top, although Message 0 and others were inserted above it.
  const place = await log.locator(`[data-message-sequence="${read}"]`).boundingBox();
  expect(Math.abs(place!.y - list.y)).toBeLessThan(100);

  // A link to an early message opens the chat at that message.
  await goTo(page, "/");
  await goTo(page, `${address}?chat=${chat}&m=5`);
  // The top edge of Message 5 has to lie inside the visible part of the list. It is polled because
  // the messages load and the list scrolls after the navigation.
  await until(async () => {
    const { y } = (await log.getByText("Message 5", { exact: true }).boundingBox())!;
    expect(y > list.y && y < list.y + list.height).toBe(true);
  });
});

test("an app that hangs during the agent's test doesn't affect the one on screen", async () => {
  const { page } = app;
  // The click handler never returns, so the page stops answering once the agent's test presses the
  // button.
  const client = `document.body.innerHTML = '<input aria-label="Note"><button>Add note</button>';
document.querySelector("button").onclick = () => { for (;;); };`;
  let goOn = () => {};
  const written = new Promise<void>((resolve) => {
    goOn = resolve;
  });
  // The third turn waits until the person has begun to type, so the agent's test starts while the
  // visible app is in use. The last turn never ends, which is why the agent is stopped below.
  model.say(
    { calls: [{ name: "createBrimlo", args: { title: "Notes" } }] },
    { calls: [{ name: "writeFile", args: { filename: "client.js", brimlo: "Notes", content: client } }] },
    async () => {
      await written;
      return { calls: [{ name: "verifyApp", args: { brimlo: "Notes" } }] };
    },
    { text: "There is a loop in it.", until: new Promise(() => {}) },
  );
  await goTo(page, "/");
  await box().fill("A place for notes");
  await box().press("Enter");
  await page.getByRole("tab", { name: "App", exact: true }).click();
  await enter("Note", "half a ");
  goOn();
  await until(async () => {
    // A page stuck in the loop never answers evaluate, so the timer wins the race with undefined.
    // A page that still works gives "answers", and the check is repeated.
    const tried = await (await page.locator('iframe[title="App check"]').elementHandle())!.contentFrame();
    const answer = await Promise.race([tried!.evaluate(() => "answers"), page.waitForTimeout(2_000)]);
    expect(answer).toBeUndefined();
  });
  // Typed while the agent's copy hangs. The short timeout makes the test fail if the app on screen
  // is blocked too.
  await frame().getByLabel("Note").pressSequentially("thought", { timeout: 5_000 });
  expect(await frame().getByLabel("Note").inputValue()).toBe("half a thought");
  await page.getByText("There is a loop in it.").waitFor();
  // The agent is told which button it pressed, and that no answer came, so it can look for the
  // loop.
  expect(model.work().at(-1)!.results[0]).toMatch(
    /not checked: Pressing "Add note" after filling in note left it without an answer/,
  );
  await page.getByRole("button", { name: "Stop agent" }).click();
  await boxHasFocus();
});

test("an app that only logs an error fails the agent's test", async () => {
  const { page } = app;
  // The page says "Saved" and catches the error, so on screen it looks like a success. Only
  // console.error reveals the failure.
  const client = `document.body.innerHTML = "<button>Add name</button><p>";
document.querySelector("button").onclick = () => {
  document.querySelector("p").textContent = "Saved";
  try { null.names.push(""); } catch (error) { console.error("Not saved:", error, { tries: 1 }); }
};`;
  model.say(
    { calls: [{ name: "createBrimlo", args: { title: "Names" } }] },
    { calls: [{ name: "writeFile", args: { filename: "client.js", brimlo: "Names", content: client } }] },
    { calls: [{ name: "verifyApp", args: { brimlo: "Names" } }] },
    { text: "It can't save names." },
  );
  await goTo(page, "/");
  await box().fill("A list of names");
  await box().press("Enter");
  await page.getByText("It can't save names.").waitFor();
  // The report joins all arguments of console.error: the text, the error's message and the object
  // as JSON.
  const error = /Pressing "Add name" raised errors in the page: Not saved: Cannot read properties of null .* \{"tries":1\}/;
  expect(model.work().at(-1)!.results[0]).toMatch(error);
});

test("an app that doesn't start is repaired after one click, and a repeated error is listed once", async () => {
  const { page } = app;
  // Names no app, in contrast to the earlier tests, so the call depends on which app the agent is
  // working on.
  const write = (content: string) => ({ calls: [{ name: "writeFile", args: { filename: "client.js", content } }] });
  // The first three turns make an app whose code can't be parsed. The other two answer the click
  // on the repair button, with an app that starts but throws an error every 50 ms.
  model.say(
    { calls: [{ name: "createBrimlo", args: { title: "Rota" } }] },
    write("document.body.textContent = ;"),
    { text: "Made." },
    write('document.body.textContent = "Monday: Ines"; setInterval(() => { throw new Error("No clock"); }, 50);'),
    { text: "It starts now." },
  );
  await goTo(page, "/");
  await box().fill("A rota");
  await box().press("Enter");
  await page.getByRole("button", { name: "Send 1 captured error to chat" }).waitFor();
  await takeScreenshot(page, "10-repair");
  await page.getByRole("button", { name: "Have it repaired" }).click();
  await page.getByText("It starts now.").waitFor();
  // The click alone has to send the syntax error to the agent, as the person typed nothing.
  expect(model.work().at(-1)!.said).toContain('Unexpected ";"');
  await frame().getByText("Monday: Ines").waitFor();
  // Time for about ten of the repeated errors. The button must still speak of one.
  await page.waitForTimeout(500);
  const captured = page.getByRole("button", { name: "Send 1 captured error to chat" });
  // Shows the error's position, but not the app's whole code.
  await captured.hover();
  // The end of the pattern directly after the position makes sure that no source code follows it.
  await page
    .getByText(/No clock\s+at app\.js:\d+:\d+$/)
    .first()
    .waitFor();
  await page.getByRole("button", { name: "Discard…" }).click();
  await page.getByRole("button", { name: "Discard changes", exact: true }).click();
  await page.getByText("Pending changes discarded").waitFor();
  await boxHasFocus();
});

test("a chat keeps its model, and a command stays at its place in the text", async () => {
  const { page } = app;
  model.say({ text: "Eight classes." });
  const { account } = await connectAs(app, person.token);
  const workspace = await account.newBrimlo();
  // The model is chosen here, when the chat is created, and not in the window. The window has to
  // show it, and the later message has to use it too.
  await workspace.newChat("How many classes are there?", "velmo/fast");
  const { id } = await workspace.getMetadata();
  await goTo(page, `/workspace/${id}?chat=0`);
  await page.getByText("Eight classes.").waitFor();
  await page.getByRole("button", { name: "Model: Velmo Fast" }).waitFor();
  model.say({ text: "Here is a plan." });
  // Typed key by key, so that the command is recognised as it would be for a person. It must stay
  // between "please" and the rest of the sentence.
  await box().pressSequentially("please /plan the summer party");
  await box().press("Enter");
  await page.getByText("Here is a plan.").waitFor();
  await page.getByRole("log").getByText("please /plan the summer party", { exact: true }).waitFor();
  expect(model.work().at(-1)?.body.model).toBe("velmo/fast");
  await takeScreenshot(page, "7-command");
});

test("feedback on answers is requested only if analytics are configured and allowed", async () => {
  const { page } = app;
  const feedback = page.getByRole("region", { name: "Answer feedback" });
  const answered = async (words: string) => {
    // The next answer is the third since the last request for feedback.
    await page.evaluate(() => localStorage.setItem("velmo:answer-feedback", '{"finished":2}'));
    model.say({ text: words });
    await box().fill("And on Sunday?");
    await box().press("Enter");
    await page.getByText(words).waitFor();
    // Until the answer is complete, the button belongs to the previous one.
    await until(async () => expect(await page.getByRole("button", { name: "Regenerate response" }).isEnabled()).toBe(true));
  };
  const sent: Record<string, unknown>[] = [];
  // Answers in place of the analytics service, so nothing leaves the test. The request goes to
  // another origin, and without this header the browser would treat it as failed.
  await page.route("https://us.i.posthog.com/**", (route) => {
    sent.push(route.request().postDataJSON());
    return route.fulfill({ status: 200, headers: { "access-control-allow-origin": "*" }, body: "{}" });
  });
  // Consent alone isn't enough: the page has no analytics key yet, so the first answer must not
  // bring up the question.
  await (await connectAs(app, person.token)).account.setConsent({ analytics: true, providerSharing: false });
  await page.reload();
  await answered("Closed on Sunday.");
  expect(await feedback.count()).toBe(0);

  // Set after the reload, which would have restored the page's own value. Now both conditions are
  // met, and the next answer asks for feedback.
  await page.evaluate(() => document.querySelector("meta[name=studio-analytics]")?.setAttribute("content", "phc_test"));
  await answered("Open from nine on Sunday.");
  await feedback.getByRole("button", { name: "No" }).click();
  await feedback.getByLabel("Feedback comment (optional)").fill("It said so before.");
  await takeScreenshot(page, "feedback");
  await feedback.getByRole("button", { name: "Send" }).click();
  await page.getByText("Thanks for the feedback.").waitFor();
  // Exactly one event, which says that there is a comment but doesn't contain it.
  expect(sent).toEqual([
    expect.objectContaining({
      event: "answer_feedback",
      properties: expect.objectContaining({ rating: "not_helpful", has_comment: true }),
    }),
  ]);
  // "on Sunday" occurs in the question and in both answers, so this covers the chat's text as well
  // as the comment.
  for (const text of ["It said so before.", "on Sunday"]) expect(JSON.stringify(sent)).not.toContain(text);
});

test("activity that can't be loaded isn't shown as empty, and the loaded part is shown", async () => {
  const { page } = app;
  // The part starts with a failing load, and the retry below succeeds.
  await showPart(page, "activity");
  const activity = page.getByRole("dialog", { name: "Activity" });
  await activity.getByRole("tab", { name: "Needs review" }).click();
  await activity.getByText("Activity couldn’t be loaded.").waitFor();
  expect(await activity.getByText("Nothing to review").count()).toBe(0);
  await activity.getByRole("button", { name: "Try again" }).click();

  // If the server rejects a rule, the question stays open. After it succeeds, no other question offers the rule.
  const always = activity.getByRole("button", { name: "Always approve" });
  // Two waiting actions offer the same rule. Once it is set from the first, both buttons must
  // disappear.
  await until(async () => expect(await always.count()).toBe(2));
  await always.first().click();
  const question = page.getByRole("dialog", { name: "Always approve “Write a document”?" });
  const confirm = question.getByRole("button", { name: "Always approve" });
  // Begins to listen before the click, or the message could be logged before anyone waits for it.
  const refused = page.waitForEvent("console", (message) => message.text().includes("Failed to enable auto-approval"));
  await confirm.click();
  await refused;
  await page.evaluate(() => goWell("rule"));
  await confirm.click();
  await question.waitFor({ state: "hidden" });
  await until(async () => expect(await always.count()).toBe(0));

  // One part of the rules fails to load here. The existing rule must still be shown, together with
  // a notice that something is missing.
  await activity.getByRole("tab", { name: "Auto-approval" }).click();
  await activity.getByText("Some auto-approval options could not be loaded.").waitFor();
  await activity.getByRole("switch", { name: "Disable auto-approval for Write a document" }).waitFor();
  await takeScreenshot(page, "partial-rules");
  await page.evaluate(() => goWell("offers"));
  await activity.getByRole("button", { name: "Retry" }).click();
  await activity.getByRole("heading", { name: "Recipes" }).waitFor();
  expect(await activity.getByText("could not be loaded").count()).toBe(0);
});

test("templates that can't be listed are not shown as an empty list", async () => {
  const { page } = app;
  await showPart(page, "templates");
  const templates = page.getByRole("dialog", { name: "Templates" });
  await templates.getByText("The blueprints couldn’t be loaded.").waitFor();
  expect(await templates.getByText("No blueprints yet.").count()).toBe(0);
  // The list really is empty, which the page may say only after a load that succeeded.
  await templates.getByRole("button", { name: "Try again" }).click();
  await templates.getByText("No blueprints yet.").waitFor();

  // A template of a document doesn't include its text.
  await templates.getByRole("button", { name: "Create template" }).click();
  await page.getByText("It begins empty: your text stays here.").waitFor();
});
