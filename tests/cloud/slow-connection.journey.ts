/*
 * Checks that messages, tasks and files are neither lost nor sent twice when the connection fails
 * at an awkward moment. The tests control `line`, which holds back a response, drops the
 * connection or cuts it until mended, and count the calls in `model.work()` to see what reached
 * the server. They share one app, one page and one person, and several continue in the chat that
 * an earlier test left open, so they must run in order. Scripted answers are queued with
 * `model.say` before the message that uses them.
 */
import { beforeAll, beforeEach, expect, test } from "vitest";
import { launchForAda, type newPerson } from "../accounts.ts";
import { goTo, type Running, until } from "../launch.ts";
import type { ModelServer } from "../model-server.ts";
import { takeSizeScreenshots } from "../screenshots.ts";
import { slowConnection } from "../slow-connection.ts";

let model: ModelServer;
let app: Running;
let person: Awaited<ReturnType<typeof newPerson>>;
let line: Awaited<ReturnType<typeof slowConnection>>;
beforeAll(async () => {
  ({ model, app, person } = await launchForAda());
  line = await slowConnection(app.page);
  // The page loads again once `slowConnection` is set up, so the tests begin with a connection
  // made after that.
  await app.page.reload();
});
// The tests count the model's calls from zero, so calls left from an earlier test would break
// them.
beforeEach(() => model.reset());

/**
 * These are functions because `app` has no value until `beforeAll` has run.
 */
const box = () => app.page.getByRole("combobox", { name: "Message" });
const log = () => app.page.getByRole("log");
async function send(words: string) {
  await box().fill(words);
  await box().press("Enter");
}
const attach = (buffer: Buffer) =>
  app.page
    .locator('input[aria-label="Add files"]')
    .last()
    .setInputFiles([{ name: "plan.txt", mimeType: "text/plain", buffer }]);
/**
 * Expects exactly one tile in this state, so it suits a message with a single file.
 */
const attached = (state: string) =>
  until(async () => expect(await app.page.locator(`.composer-tile[data-state=${state}]`).count()).toBe(1));

/** Runs `act`, and drops the connection after the server has handled the call, but before its response arrives. */
async function losingResponse(method: string, act: () => Promise<unknown>) {
  // The hold has to be in place before `act`, or the response could slip through. One more call to
  // the model shows that the server has handled the request. Only then is the connection dropped,
  // and the response is released last, when it can't reach the page any more.
  const release = line.hold(method);
  const before = model.work().length;
  await act();
  await until(() => expect(model.work().length).toBe(before + 1));
  line.drop();
  release();
}

test("a task, a message and a new answer begin once if only the server's response is lost", async () => {
  const { page } = app;
  model.say({ text: "One." }, { text: "Two." }, { text: "Three." });
  const place = page.getByRole("button", { name: /^(Cloud|This PC|New folder)/ });
  if (!(await place.textContent())?.includes("Cloud")) {
    await place.click();
    await page.getByRole("menuitemradio", { name: /Cloud/ }).click();
  }
  await attach(Buffer.alloc(200_000, "Eight places. "));
  await attached("ready");
  await losingResponse("newChat", () => send("Yes"));
  await page.waitForURL(/\/workspace\//);
  await log().getByText("One.").waitFor();
  await log().getByText("plan.txt").waitFor();

  // The chat already contains a message with the same text.
  await losingResponse("sendChatMessage", () => send("Yes"));
  await log().getByText("Two.").waitFor();
  await losingResponse("retryAgent", () => page.getByRole("button", { name: "Regenerate response" }).click());
  await log().getByText("Three.").waitFor();
  await until(async () => expect(await page.getByText("Connection lost").count()).toBe(0));
  // Both messages say "Yes", so a repeated send would show up as a third. "Two." must be gone
  // because the new answer replaces it.
  expect(await log().getByText("Yes", { exact: true }).count()).toBe(2);
  expect(await log().getByText("Two.").count()).toBe(0);
  expect(model.work()).toHaveLength(3);
  expect(await person.account.listBrimlos()).toHaveLength(1);
});

test("a task that was started before a reload isn't started again, unless it was deleted or the person writes another one", async () => {
  const { page } = app;
  const { account } = person;
  // `tasks` is how much longer the list of workspaces is afterwards. Deleting gives 1 because the
  // first task's workspace is gone when the second is added. A changed file also gives 1, although
  // the model is called twice, because the workspace is used again.
  const cases = [
    { tasks: 1 },
    { hasFile: true, tasks: 1 },
    // The second task uses the workspace that has the first one's file.
    { hasFile: true, change: "file", tasks: 1 },
    { change: "edit", tasks: 2 },
    { change: "write anew", tasks: 2 },
    { change: "delete", tasks: 1 },
  ];
  for (const { hasFile, change, tasks } of cases) {
    const attachPlan = async (content = "Eight places.") => {
      if (!hasFile) return;
      await attach(Buffer.from(content));
      await attached("ready");
    };
    model.say({ text: "The first plan." }, { text: "The second plan." });
    const before = await account.listBrimlos();
    await goTo(page, "/");
    // The response is held across the reload. The server has started the task, but the page that
    // asked for it never learns that, and the new page finds just the stored draft.
    const release = line.hold("newChat");
    await attachPlan();
    await send("Plan the spring");
    await until(() => expect(model.work()).toHaveLength(1));
    await page.reload();
    release();
    // The message box can't know that the task has started.
    await until(async () => expect(await box().inputValue()).toBe("Plan the spring"));
    // The text returns after the reload, but the file has to be attached again. Passing undefined
    // selects the default content, so that the file is the same as before.
    await attachPlan(change === "file" ? "Nine places." : undefined);
    if (change === "edit") await box().fill("Plan the autumn");
    if (change === "write anew") {
      // Emptying the box makes this a new task, even though the same words follow.
      await box().fill("");
      await box().fill("Plan the spring");
    }
    // Takes the first entry of the list to be the task that has just started.
    if (change === "delete") await (await account.openBrimlo((await account.listBrimlos())[0]!.id)).deleteSelf();
    await box().press("Enter");
    // Without a change the page must open the first task and show its answer, with no second call
    // to the model.
    await log()
      .getByText(change ? "The second plan." : "The first plan.")
      .waitFor();
    expect(await account.listBrimlos()).toHaveLength(before.length + tasks);
    expect(model.work()).toHaveLength(change ? 2 : 1);
    // `beforeEach` runs once for the whole test, so each round has to clear the model's calls
    // itself.
    model.reset();
  }
});

test("a new task can be started after its unused workspace was deleted, and after its stored draft was damaged", async () => {
  const { page } = app;
  /** Removes the choices from the stored draft, and returns the draft's key. */
  const damageDraft = () =>
    page.evaluate((): string => {
      const name = Object.keys(sessionStorage).find((name) => name.startsWith("velmo:task-in-hand:"))!;
      const draft = JSON.parse(sessionStorage.getItem(name)!);
      sessionStorage.setItem(name, JSON.stringify({ ...draft, chosen: {} }));
      return draft.key;
    });
  await goTo(page, "/");
  await box().fill("Plan the summer");
  // The draft is stored while the person types, so there is one to damage by now. The reload then
  // makes the page start from the damaged draft.
  await damageDraft();
  await page.reload();
  await box().fill("Plan the summer");
  await attach(Buffer.from("Eight places."));
  await attached("ready");
  // Asking for a workspace with the draft's own key gives the test the one that the page's draft
  // refers to. Once it is deleted, the first attempt must fail visibly, and attaching the file
  // again must be enough to recover.
  await (await person.account.newBrimlo(await damageDraft())).deleteSelf();
  await box().press("Enter");
  await page.getByText(/Could not start the task|Failed to create workspace/).waitFor();
  await page.getByRole("button", { name: "Remove plan.txt" }).click();
  await attach(Buffer.from("Eight places."));
  await attached("ready");
  model.say({ text: "The summer plan." });
  await box().press("Enter");
  await log().getByText("The summer plan.").waitFor();
});

test("a message that was being sent during a reload arrives once, and the same text can be sent again", async () => {
  const { page } = app;
  model.say({ text: "Gladly." }, { text: "Once more." });
  const release = line.hold("sendChatMessage");
  await send("Go on");
  await until(() => expect(model.work()).toHaveLength(1));
  await page.reload();
  // After the reload the page knows that a message was being sent, but not whether the server has
  // it. It has to find out before it may send again, which is why the model's calls stay at one.
  await page.getByText("Checking whether it arrived").waitFor();
  release();
  await page.getByText("Checking whether it arrived").waitFor({ state: "detached" });
  await log().getByText("Gladly.").waitFor();
  expect(await box().inputValue()).toBe("");
  expect(model.work()).toHaveLength(1);
  await send("Go on");
  await log().getByText("Once more.").waitFor();
  expect(await log().getByText("Go on", { exact: true }).count()).toBe(2);
});

test("a message stays in the same box while its page is closed: a file that isn't sent yet, and one message that is being sent", async () => {
  const { page } = app;
  // Leaves the chat through a link and comes back through the browser's history, without an
  // explicit reload.
  const visitHome = async () => {
    await page.getByRole("link", { name: "New task" }).click();
    await page.getByRole("heading", { level: 1 }).first().waitFor();
    await page.goBack();
    await log().waitFor();
  };
  await attach(Buffer.alloc(200_000, "Eight places. "));
  await visitHome();
  await attached("ready");
  model.say({ text: "Noted." });
  const release = line.hold("sendChatMessage");
  await send("Keep this plan");
  await until(() => expect(model.work()).toHaveLength(1));
  await visitHome();
  release();
  await log().getByText("Noted.").waitFor();
  await until(async () => expect(await box().inputValue()).toBe(""));
  expect(await log().getByText("Keep this plan").count()).toBe(1);
  expect(await log().getByText("plan.txt").count()).toBe(1);
  expect(await page.locator(".composer-tile").count()).toBe(0);

  // A new chat opens when its response arrives, unless the person is on another page by then.
  const { pathname, search } = new URL(page.url());
  // The draft is deleted once the response has arrived.
  const draftsLeft = () => page.evaluate(() => Object.keys(sessionStorage).filter((key) => /chat-draft.*:new$/.test(key)));
  // In the first round the person is back in the workspace when the response arrives, and the new
  // chat opens. In the second they are still on the start page and must stay there.
  for (const returns of [true, false]) {
    model.reset();
    const release = line.hold("newChat");
    await page.getByRole("button", { name: "New conversation" }).click();
    await send("And another one");
    await until(() => expect(model.work()).toHaveLength(1));
    await page.getByRole("link", { name: "New task" }).click();
    await page.getByRole("heading", { level: 1 }).first().waitFor();
    if (returns) {
      await page.goBack();
      await until(async () => expect(await box().inputValue()).toBe("And another one"));
    }
    release();
    if (returns) await log().getByText("And another one").waitFor();
    // An empty list shows that the page has dealt with the response. Without this wait, the
    // address could be checked before an unwanted jump happens.
    await until(async () => expect(await draftsLeft()).toEqual([]));
    expect(new URL(page.url()).pathname).toBe(returns ? pathname : "/");
  }
  // The next test edits "Keep this plan", so the chat that contains it has to be open again.
  await goTo(page, pathname + search);
});

test("an edited message isn't sent before its file has loaded, and can't be cancelled while it is being sent", async () => {
  const { page } = app;
  const startEditing = async () => {
    await log().getByText("Keep this plan").hover();
    await log().getByRole("button", { name: "Edit prompt" }).last().click();
    await until(async () => expect(await box().inputValue()).toBe("Keep this plan"));
  };
  const cancel = page.getByRole("button", { name: "Cancel" });
  // While the file's content is held back, pressing Enter must be refused with a notice, but
  // Cancel still works and empties the box.
  const releaseFile = line.hold("getChatAttachmentContent");
  await startEditing();
  await box().press("Enter");
  await page.getByText("Please wait for attachment uploads to finish").waitFor();
  await cancel.click();
  expect(await box().inputValue()).toBe("");
  await startEditing();
  releaseFile();
  await attached("ready");

  model.say({ text: "Noted again." });
  const release = line.hold("rewindChat");
  await send("Keep this better plan");
  await cancel.waitFor({ state: "detached" });
  // The edit is already on its way, so removing the file now must not take it out of the message:
  // "plan 2.txt" is expected in the log below.
  await page.getByRole("button", { name: "Remove plan 2.txt" }).click();
  release();
  await log().getByText("Noted again.").waitFor();
  expect(await log().getByText("plan 2.txt").count()).toBe(1);
  expect(await log().getByText("Keep this plan").count()).toBe(0);
});

test("a message that was written without a connection is sent although its chat isn't open any more, but not after an hour", async () => {
  const { page } = app;
  const address = new URL(page.url());
  const openChat = () => goTo(page, `${address.pathname}${address.search}`);
  const waitAnHour = () =>
    page.evaluate(() => {
      const key = Object.keys(localStorage).find((name) => name.startsWith("velmo:queued-message:"))!;
      const queued = JSON.parse(localStorage.getItem(key)!);
      // Moves the time of the queued message back by 3,700,000 ms, 100 seconds more than an hour.
      localStorage.setItem(key, JSON.stringify({ ...queued, at: queued.at - 3_700_000 }));
    });
  // The first message goes out as soon as the connection is back, although the start page is open.
  // The second is too old by then, so its text returns to the box and the model's calls stay at
  // one.
  for (const isLate of [false, true]) {
    model.say({ text: "Of course." });
    const mend = line.cut();
    await page.getByText("Connection lost").waitFor();
    await send("Is it open?");
    await page.getByText("Waiting to send").waitFor();
    await goTo(page, "/");
    if (isLate) await waitAnHour();
    mend();
    if (isLate) await page.getByText("There was no connection for too long").waitFor();
    else await until(() => expect(model.work()).toHaveLength(1));
    await openChat();
    await until(async () => expect(await box().inputValue()).toBe(isLate ? "Is it open?" : ""));
    await log().getByText("Of course.").waitFor();
    expect(await log().getByText("Is it open?").count()).toBe(1);
  }
  expect(model.work()).toHaveLength(1);

  // This message arrives, but its response is lost.
  const release = line.hold("sendChatMessage");
  // Sends the text that the late round left in the box. It uses the answer that was queued for
  // that round.
  await box().press("Enter");
  await until(() => expect(model.work()).toHaveLength(2));
  const mend = line.cut();
  release();
  await page.getByText("Checking whether it arrived").waitFor();
  await goTo(page, "/");
  // The page can't tell whether this message arrived, and after an hour it gives the text back
  // instead of sending it again. The log still shows two, because the server did have it.
  await waitAnHour();
  mend();
  await page.getByText("There was no connection for too long").waitFor();
  await openChat();
  await until(async () => expect(await box().inputValue()).toBe("Is it open?"));
  await takeSizeScreenshots(page, "late");
  expect(await log().getByText("Is it open?").count()).toBe(2);
  expect(model.work()).toHaveLength(2);
  // The box is shared with the next test, which would otherwise start with this text.
  await box().fill("");
});

test("Stop takes effect as soon as the connection is back, and a question without an answer can be retried", async () => {
  const { page } = app;
  // The first answer waits for a promise that never resolves, so it can end only by being stopped.
  model.say({ until: new Promise(() => {}) }, { text: "Here it is." });
  await send("Write a long text");
  await until(() => expect(model.work()).toHaveLength(1));
  const stop = page.getByRole("button", { name: "Stop agent" });
  await stop.waitFor();
  const mend = line.cut();
  await stop.click();
  await page.getByRole("button", { name: "Stopping…" }).waitFor();
  await takeSizeScreenshots(page, "stopping");
  mend();
  // Stop was clicked while the connection was cut. The call ending unfinished shows that the
  // request took effect after the mend.
  expect(await model.work()[0]!.finished).toBe(false);
  await page.getByText("This message has no answer.").waitFor();
  await takeSizeScreenshots(page, "unanswered");
  await page.getByRole("button", { name: "Retry" }).click();
  await log().getByText("Here it is.").waitFor();
});

test("without a connection, Stop doesn't end a newer answer, and a message that was written to a deleted chat isn't lost", async () => {
  const { page } = app;
  const workspace = await person.account.openBrimlo(new URL(page.url()).pathname.split("/")[2]!);
  const chatId = Number(new URL(page.url()).searchParams.get("chat"));
  // The second answer stays open until `resolve` is called, which leaves time to see whether the
  // delayed Stop ends it.
  const { promise, resolve } = Promise.withResolvers<void>();
  model.say({ until: new Promise(() => {}) }, { text: "Both are done.", until: promise });
  const release = line.hold("sendChatMessage");
  await send("Write an even longer text");
  await until(() => expect(model.work()).toHaveLength(1));
  const stop = page.getByRole("button", { name: "Stop agent" });
  await stop.waitFor();
  let mend = line.cut();
  release();
  // The server has the message, but the page can't know that.
  await page.getByText("Checking whether it arrived").waitFor();
  // A message that may have arrived can't be taken back, so no Cancel is offered.
  expect(await page.getByRole("button", { name: "Cancel" }).count()).toBe(0);
  await takeSizeScreenshots(page, "tried");
  await stop.click();
  // This message bypasses the page and starts a newer answer while the page is cut off. The Stop
  // clicked before belongs to the older answer, so after the mend the page shows a notice and
  // "Both are done." must still arrive.
  await workspace.sendChatMessage(chatId, "Write two texts", "velmo/pro");
  await until(() => expect(model.work()).toHaveLength(2));
  mend();
  await page.getByText("A newer message arrived in this chat").waitFor();
  await takeSizeScreenshots(page, "newer");
  resolve();
  await log().getByText("Both are done.").waitFor();
  await stop.waitFor({ state: "detached" });

  mend = line.cut();
  await page.getByText("Connection lost").waitFor();
  await page.getByRole("button", { name: "Regenerate response" }).click();
  await page.getByText("Reconnecting… Try again once the connection is back.").waitFor();
  await send("And a third one");
  await page.getByText("Waiting to send").waitFor();
  // The chat disappears while a message to it waits in the page. After the mend there is nowhere
  // to send it, so the text has to return to the box.
  await workspace.deleteChat(chatId, { acceptLoss: true });
  mend();
  await page.getByText("Your message couldn’t be sent").waitFor();
  await until(async () => expect(await box().inputValue()).toBe("And a third one"));
  await takeSizeScreenshots(page, "returned");
  await box().fill("");
});

test("a chat with images opens before they have loaded, and a lost connection doesn't stop the loading", async () => {
  const { page } = app;
  const photo = await page.evaluate(() => {
    const canvas = Object.assign(document.createElement("canvas"), { width: 300, height: 200 });
    const context = canvas.getContext("2d")!;
    const noise = context.createImageData(300, 200);
    // Random noise hardly compresses, so 300 × 200 pixels with three colour values stay near
    // 180,000 bytes. Each fourth byte is the opacity, kept at 255.
    for (let at = 0; at < noise.data.length; at++) noise.data[at] = at % 4 === 3 ? 255 : Math.random() * 255;
    context.putImageData(noise, 0, 0);
    return canvas.toDataURL("image/png").split(",")[1]!;
  });
  const workspace = await person.account.newBrimlo();
  const content = Buffer.from(photo, "base64");
  const file = await workspace.uploadChatAttachment({ mimeType: "image/png", content, name: "kiln.png" });
  await workspace.newChat("Our kiln", null, null, [file]);
  const release = line.hold("getChatAttachmentContent");
  await goTo(page, `/workspace/${(await workspace.getMetadata()).id}?chat=0`);
  await log().getByText("Our kiln").waitFor();
  await log().getByText("Loading image…").waitFor();
  // The connection drops while the image's content is held back, so the page has to ask for it
  // again.
  line.drop();
  release();
  // `naturalWidth` is 0 until an image has loaded, so 300 proves that the real picture arrived.
  const widthOf = (image: HTMLImageElement) => image.naturalWidth;
  const tile = log().getByRole("button", { name: "Preview kiln.png" });
  await until(async () => expect(await tile.locator("img").evaluate(widthOf)).toBe(300));
  await tile.click();
  const preview = page.getByRole("dialog").getByRole("img", { name: "kiln.png" });
  await until(async () => expect(await preview.evaluate(widthOf)).toBe(300));
  await takeSizeScreenshots(page, "preview");
});

test("if a chat is deleted while an earlier message is edited, the chat's draft and its file move to the box for a new chat", async () => {
  const { page } = app;
  const workspace = await person.account.newBrimlo();
  await workspace.newChat("Our oven", null);
  await goTo(page, `/workspace/${(await workspace.getMetadata()).id}?chat=0`);
  // This draft is set aside when the editing starts, and the box shows the old message instead.
  await box().fill("Half a thought");
  await attach(Buffer.from("Eight places."));
  await attached("ready");
  await log().getByText("Our oven").hover();
  await log().getByRole("button", { name: "Edit prompt" }).click();
  await until(async () => expect(await box().inputValue()).toBe("Our oven"));
  // The edited message goes with its chat, but the draft and its file must come back in the box
  // for a new chat.
  await workspace.deleteChat(0);
  await until(async () => expect(await box().inputValue()).toBe("Half a thought"));
  await attached("ready");
});
