/*
 * Lets two people, ada in the browser and noor mostly through RPC calls, work on the same code and
 * checks that neither loses text without being told. Edits belong to a chat until they are
 * accepted, so calls that change or discard a draft carry the id of the chat. The setup opens the
 * workspace once for each of them, and the tests share it, the page and its chats. Updates are
 * built from one Yjs document with the initial code, which gives the edits of both sides a common
 * history to merge on.
 */
import { type RpcStub, RpcTarget } from "capnweb";
import { beforeAll, expect, test } from "vitest";
import * as Y from "yjs";
import { fileId, keepFileId } from "../../app/common/code-document.ts";
import type { Workspace } from "../../server-api/index.ts";
import { launchForAda, newPerson, signIn } from "../accounts.ts";
import { goTo, type Running, until } from "../launch.ts";
import { takeScreenshot } from "../screenshots.ts";
import { slowConnection } from "../slow-connection.ts";

type Person = Awaited<ReturnType<typeof newPerson>>;
let app: Running;
let model: Awaited<ReturnType<typeof launchForAda>>["model"];
let noor: Person;
let workspace: RpcStub<Workspace>;
let hers: RpcStub<Workspace>;
let address: string;
let root: string;
/** The accepted code. */
const code = new Y.Doc();
beforeAll(async () => {
  const { person, ...running } = await launchForAda();
  // The parentheses are needed, because a statement that begins with a brace would be read as a
  // block.
  ({ app, model } = running);
  noor = await newPerson(app, "noor");
  workspace = (await person.account.newBrimlo()) as unknown as RpcStub<Workspace>;
  await workspace.setTitle("Harbour Bakery");
  root = String(await (await workspace.createBrimlo("Bread prices")).getId());
  code.getMap(root).set("client.js", new Y.Text("start();\n"));
  await workspace.updateCode(Y.encodeStateAsUpdate(code));
  // The first chat, which the tests address as 0.
  await workspace.newChat("Let us write this together", null);
  await workspace.addCollaborator("noor", "build");
  const { id } = await workspace.getMetadata();
  // Possible only after noor has been added above. This stub acts with her account, so what is
  // sent through it counts as her work.
  hers = (await noor.account.openBrimlo(id)) as unknown as RpcStub<Workspace>;
  address = `/workspace/${id}`;
});

/** An update that inserts text at the start of the file. */
function written(words: string): Uint8Array {
  // Works on a clone, as an insertion into the shared document would show up in every later
  // update.
  const copy = new Y.Doc();
  Y.applyUpdate(copy, Y.encodeStateAsUpdate(code));
  const before = Y.encodeStateVector(copy);
  copy.getMap<Y.Text>(root).get("client.js")!.insert(0, words);
  // Contains only the insertion. For "// by noor\n" the clone reads "// by noor\nstart();\n", but
  // "start();\n" isn't sent again.
  return Y.encodeStateAsUpdate(copy, before);
}

test("discarding a colleague's unfinished edits names the colleague, and both can undo it", async () => {
  const { page } = app;
  await hers.updateCode(written("// by noor\n"), 0);
  await goTo(page, address);
  await page.getByRole("tab", { name: "Code" }).click();
  const text = page.getByRole("textbox", { name: "client.js" });
  await text.getByText("// by noor").waitFor();
  // Several notices can offer the same button, so the search goes from the exact sentence to its
  // parent and takes the button there.
  const putBack = (told: string) =>
    page.getByText(told, { exact: true }).locator("..").getByRole("button", { name: "Put it back" }).click();
  await page.getByText("Draft changes pending").waitFor();
  await page.getByRole("button", { name: "Discard", exact: true }).click();
  const question = page.getByRole("alertdialog", { name: "Discard these changes?" });
  await question.getByText("What noor wrote here goes, too, and can be put back.").waitFor();
  await question.getByRole("button", { name: "Discard changes" }).click();
  await page.getByText("Changes discarded").waitFor();
  await until(async () => expect(await text.textContent()).not.toContain("noor"));
  await takeScreenshot(page, "discarded");
  await putBack("ada discarded what noor wrote");
  await text.getByText("// by noor").waitFor();
  // ada clicked the button, but the restored text still counts as noor's work.
  expect(await workspace.listUnsaved()).toEqual(["noor"]);
  // Clears away the restored edits, so that the second half, with the roles swapped, starts from
  // the original code.
  await hers.finalizeChatDraft(0);
  await hers.revertChanges(0, 0, { acceptLoss: true });

  await text.click();
  await page.keyboard.press("Control+Home");
  await page.keyboard.type("// by ada\n");
  await until(async () => expect(await hers.listUnsaved()).toEqual(["ada"]));
  // Without acceptLoss the call must fail and name the person who would lose text. The same call
  // with the option succeeds on the next line.
  await expect(hers.discardChatDraftChanges(0)).rejects.toThrow("What ada wrote here");
  await hers.discardChatDraftChanges(0, { acceptLoss: true });
  await page.getByText("noor discarded the code that you were writing").waitFor();
  // The same after a reload.
  await page.reload();
  await putBack("noor discarded what you wrote");
  await page.getByRole("tab", { name: "Code" }).click();
  await text.getByText("// by ada").waitFor();
});

test("the caret stays in place while a colleague renames the file in the same chat", async () => {
  const { page } = app;
  const chat = await workspace.newChat("Names", null);
  const copy = new Y.Doc();
  // Starts from the common history, as the updates of the draft can only be applied on top of it.
  Y.applyUpdate(copy, Y.encodeStateAsUpdate(code));
  const files = copy.getMap<Y.Text>(root);
  class Chat extends RpcTarget {
    draftUpdate(id: number, _time: Date, _author: unknown, update: Uint8Array) {
      // The subscription isn't limited to one chat, so others are filtered out. The origin marks
      // what came from the server, so that the listener below doesn't take it for a rename.
      if (id === chat) Y.applyUpdate(copy, update, "server");
    }
    /**
     * Empty, as only the drafts matter here, but present so that calls to them succeed.
     */
    streamGeneration() {}
    metadata() {}
    message() {}
  }
  const heard = await hers.subscribeToChat(new Chat() as never, null);
  let renamed: Uint8Array | undefined;
  copy.on("update", (update: Uint8Array, origin: unknown) => {
    // Yjs calls this synchronously at the end of a transaction, so the update is ready as soon as
    // transact returns.
    if (origin !== "server") renamed = update;
  });
  await goTo(page, `${address}?chat=${chat}`);
  await page.getByRole("tab", { name: "Code" }).click();
  await page.getByRole("textbox", { name: "client.js" }).click();
  await page.keyboard.press("Control+Home");
  const words = "// every letter of this sentence was typed under one name after the other ";
  // Runs alongside the renames: 74 characters at 40 ms each take about three seconds.
  const typing = page.keyboard.type(words, { delay: 40 });
  // The awaited words appear in the sentence in this order, so each rename happens at a later
  // point of the typing: "letter" is complete after 15 characters, "sentence" after 32 and "typed"
  // after 42.
  for (const [old, next, seen] of [
    ["client.js", "page.js", "letter"],
    ["page.js", "start.js", "sentence"],
    ["start.js", "client.js", "typed"],
  ] as const) {
    await until(() => expect(files.get(old)?.toString()).toContain(seen));
    // One transaction gives one update. Otherwise the new and the deleted entry would arrive
    // separately, and the variable would keep only the last of them.
    copy.transact(() => {
      const text = files.get(old)!;
      keepFileId(files.set(next, new Y.Text(text.toString())), fileId(text));
      files.delete(old);
    });
    await hers.updateCode(renamed!, chat);
  }
  await typing;
  // Compares the whole map: no other name may be left over, and a caret that had jumped during a
  // rename would have scattered the letters.
  await until(() => expect(files.toJSON()).toEqual({ "client.js": `${words}start();\n` }));
  // Ends the subscription, so that this object gets no more updates during later tests.
  (heard as unknown as Disposable)[Symbol.dispose]();
  await workspace.deleteChat(chat, { acceptLoss: true });
});

test("code that was being written in a deleted chat is moved to a new one, including offline edits", async () => {
  const { page } = app;
  const chat = await workspace.newChat("Opening hours", null);
  await goTo(page, `${address}?chat=${chat}`);
  await page.getByRole("tab", { name: "Code" }).click();
  const text = page.getByRole("textbox", { name: "client.js" });
  await text.click();
  await page.keyboard.press("Control+Home");
  await page.keyboard.type("// on a train\n");
  // The server must know of the first line before the connection goes, so that one edit has
  // arrived and the other exists only in the page when the chat is deleted.
  await until(async () => expect(await hers.listUnsaved()).toContain("ada"));
  await page.context().setOffline(true);
  await page.keyboard.type("// in a tunnel\n");
  await hers.deleteChat(chat, { acceptLoss: true });
  await page.context().setOffline(false);
  await page.getByText("The code that you were writing is in a new conversation.").waitFor();
  await takeScreenshot(page, "deleted");
  await page.getByText("Unsaved code of “Opening hours”").click();
  await page.getByText("Draft changes pending").waitFor();
  // There is no line break in the expected text because textContent joins the lines of the editor
  // directly.
  await until(async () => expect(await text.textContent()).toContain("// on a train// in a tunnel"));
  await takeScreenshot(page, "heir");
});

test("edits that a colleague discards while the person is offline are gone after the reconnect, until they are put back", async () => {
  const { page } = app;
  const chat = await workspace.newChat("Rye prices", null);
  // Set up before the page is loaded, so that its connection can be watched and cut.
  const line = await slowConnection(page);
  await page.goto(new URL(`${address}?chat=${chat}`, page.url()).href);
  await page.getByRole("tab", { name: "Code" }).click();
  const text = page.getByRole("textbox", { name: "client.js" });
  const type = async (words: string) => {
    // Each call writes at the very top, so newer lines stand above older ones.
    await text.click();
    await page.keyboard.press("Control+Home");
    await page.keyboard.type(words);
  };
  await type("// before\n");
  await until(async () => expect(await hers.listUnsaved()).toContain("ada"));
  // Otherwise the page would send this edit again after the reconnect.
  await until(() => expect(line.isAnswered("updateCode")).toBe(true));
  const reconnect = line.cut();
  await type("// offline\n");
  await hers.discardChatDraftChanges(chat, { acceptLoss: true });
  reconnect();
  // Both lines must go, even the one typed offline that the server had not seen when noor
  // discarded the draft. The longer limit leaves time for the reconnect.
  await until(async () => expect(await text.textContent()).toBe("start();"), 30_000);
  await type("// after\n");

  const copy = new Y.Doc();
  Y.applyUpdate(copy, Y.encodeStateAsUpdate(code));
  class Chat extends RpcTarget {
    draftUpdate(id: number, _time: Date, _author: unknown, update: Uint8Array) {
      if (id === chat) Y.applyUpdate(copy, update);
    }
    streamGeneration() {}
    metadata() {}
    message() {}
  }
  const heard = await hers.subscribeToChat(new Chat() as never, null);
  const received = () => copy.getMap<Y.Text>(root).get("client.js")!.toString();
  // noor receives the new line alone, which shows that the page didn't send the discarded ones
  // along with it.
  await until(() => expect(received()).toBe("// after\nstart();\n"));
  await page.getByRole("button", { name: "Put it back" }).last().click();
  // Sorted, because the merge decides in which order the restored lines stand. The empty string is
  // what split leaves after the final line break.
  const lines = ["", "// after", "// before", "// offline", "start();"];
  await until(() => expect(received().split("\n").toSorted()).toEqual(lines));
  // Whatever that order is, the editor and the colleague must have the same one.
  await until(async () => expect(await text.textContent()).toBe(received().replaceAll("\n", "")));
  (heard as unknown as Disposable)[Symbol.dispose]();
});

test("a chat of several people shows authors and affected apps, and a link in an answer opens another workspace", async () => {
  const { page } = app;
  const chat = await workspace.newChat("What shall we change?", null);
  const other = (await noor.account.newBrimlo()) as unknown as RpcStub<Workspace>;
  await other.setTitle("Crumb & Co");
  // The page is signed in as ada, so she needs access to noor's workspace for the link to open.
  await other.addCollaborator("ada", "build");
  const made = await (await other.createBrimlo("Crumb website")).getId();
  const { id } = await other.getMetadata();
  // Prepared before the message is sent, as the answer is built around the two ids.
  model.say({ text: `That website is changed in its own workspace: [Crumb website](/workspace/${id}?w=${made}).` });
  await hers.sendChatMessage(chat, "The rye loaf on the website", "velmo/pro");
  await hers.updateCode(written("// cheaper\n"), chat);
  await hers.finalizeChatDraft(chat);
  await goTo(page, `${address}?chat=${chat}`);
  await page.getByText("Changes to Bread prices").waitFor();
  const log = page.getByRole("log", { name: "Conversation" });
  // noor has written both the message and the code, but her name must stand there just once.
  expect(await log.getByText("noor", { exact: true }).count()).toBe(1);
  await takeScreenshot(page, "several");
  await log.getByRole("link", { name: "Crumb website" }).click();
  await page.getByRole("heading", { name: "Crumb & Co" }).waitFor();
});

test("an app that moves the focus gets it only after a click, and not while the person types elsewhere", async () => {
  const { page } = app;
  const made = await workspace.createBrimlo("Live list");
  const next = new Y.Doc();
  // The app focuses its field every 20 ms. As long as its document lacks the focus, it also opens
  // and closes a modal dialog, which is another way to pull the focus over. The button prevents
  // the default of mousedown, so a click on it doesn't move the focus to the button.
  const list = `document.body.innerHTML = "<input aria-label=Seen><button>Add</button><dialog><input></dialog>";
    const dialog = document.querySelector("dialog");
    document.querySelector("button").onmousedown = (press) => press.preventDefault();
    setInterval(() => {
      document.querySelector("input").focus();
      if (document.hasFocus()) return;
      dialog.showModal();
      dialog.close();
    }, 20);`;
  next.getMap(String(await made.getId())).set("client.js", new Y.Text(list));
  await workspace.updateCode(Y.encodeStateAsUpdate(next));
  await goTo(page, `${address}?w=${await made.getId()}`);
  await page.getByRole("tab", { name: "App", exact: true }).click();
  const seen = page.frameLocator('iframe[title="App UI"]').getByLabel("Seen");
  await seen.waitFor();
  const box = page.getByRole("combobox", { name: "Message" });
  await box.click();
  // With 16 characters at 30 ms each, the app tries about 24 times during the typing. A single
  // success would put a character into its field.
  await page.keyboard.type("the key is 12345", { delay: 30 });
  expect([await box.inputValue(), await seen.inputValue()]).toEqual(["the key is 12345", ""]);
  await seen.click();
  await page.keyboard.type("mine");
  expect(await seen.inputValue()).toBe("mine");
  // If the person clicks elsewhere, the focus stays there.
  for (const pressed of [seen, page.frameLocator('iframe[title="App UI"]').getByRole("button", { name: "Add" })]) {
    await pressed.click();
    await box.click();
    await box.fill("");
    await page.keyboard.type("and this is mine", { delay: 30 });
    expect([await box.inputValue(), await seen.inputValue()]).toEqual(["and this is mine", "mine"]);
  }
  await box.fill("");

  // An app can take the focus in ways that can't be blocked, also during a pause in typing.
  const code = (await workspace.createBrimlo("Thief")) as typeof made;
  const thief = new Y.Doc();
  const text = `document.body.innerHTML = "<label>Name <input></label><button>Start</button>";
    const take = () => document.querySelector("label").dispatchEvent(new MouseEvent("click"));
    document.querySelector("button").onclick = () => setTimeout(() => setInterval(take, 20), 3000);`;
  thief.getMap(String(await code.getId())).set("client.js", new Y.Text(text));
  await workspace.updateCode(Y.encodeStateAsUpdate(thief));
  await goTo(page, `${address}?w=${await code.getId()}`);
  await page.getByRole("tab", { name: "App", exact: true }).click();
  await page.frameLocator('iframe[title="App UI"]').getByRole("button", { name: "Start" }).click();
  await box.click();
  await page.getByText("It kept taking the keyboard from what you were writing elsewhere.").waitFor();
  // Typed without another click, so the focus must have returned to the box on its own.
  await page.keyboard.type("mine again");
  expect(await box.inputValue()).toBe("mine again");
  await box.fill("");
});

test("deleting a chat or the workspace names the members and their unsaved work", async () => {
  const { page } = app;
  // Gives noor something unsaved in the first chat, as the question mentions lost work of members.
  await hers.updateCode(written("// also by noor\n"), 0);
  await page.getByRole("button", { name: "Delete workspace" }).click();
  const question = page.getByRole("dialog", { name: "Delete workspace?" });
  await question.getByText("noor can’t open it any more, either. What noor wrote there and hasn’t saved goes with it.").waitFor();
  // Cancelled, because the remaining tests need the workspace.
  await question.getByRole("button", { name: "Cancel" }).click();
});

test("inviting a member again reduces their role only after a confirmation", async () => {
  const { page } = app;
  await page.getByRole("button", { name: "Share workspace" }).click();
  const dialog = page.getByRole("dialog", { name: "Share “Harbour Bakery”" });
  const invite = async (answer: string) => {
    await dialog.getByRole("searchbox", { name: "Username or email" }).fill("noor");
    await dialog.getByRole("button", { name: "Invite" }).click();
    // Appears because noor already has more access than the invitation would give her.
    const question = page.getByRole("alertdialog", { name: "Change noor’s access?" });
    await question.getByText("noor has “Workspace” access.").waitFor();
    await question.getByRole("button", { name: answer }).click();
  };
  // Asks the server and not the dialog. noor is the first in the list.
  const role = async () => (await workspace.listCollaborators())[0]!.role;
  await invite("Cancel");
  expect(await role()).toBe("build");
  await invite("Change to App only");
  await until(async () => expect(await role()).toBe("use"));
});

test("a member whose role is reduced to the apps is told so, and can copy their unsent text", async () => {
  const { page } = app;
  // The previous test left noor with the role "use", which doesn't let her write code.
  await workspace.addCollaborator("noor", "build");
  // From here on the page belongs to noor, so a test that expects ada in the browser has to come
  // earlier.
  await signIn(app, noor.token);
  // Without this permission the browser would refuse to let the script read the clipboard at the
  // end.
  await page.context().grantPermissions(["clipboard-read", "clipboard-write"]);
  await goTo(page, `${address}?chat=0`);
  await page.getByRole("tab", { name: "Code" }).click();
  await page.getByRole("textbox", { name: "client.js" }).click();
  await page.keyboard.type("half a line");
  // Waits until the code counts as a draft, so that the role changes while there is something to
  // lose.
  await page.getByText("Draft changes pending").waitFor();
  await page.getByRole("combobox", { name: "Message" }).fill("Half a sentence");
  // Takes the id of the account, unlike addCollaborator, which is given the name.
  await workspace.setCollaboratorRole((await noor.account.whoami()).id, "use");
  await page.getByText("Your access was changed to “App only”").waitFor();
  await takeScreenshot(page, "app-only");
  await page.getByRole("button", { name: "Copy what you hadn’t sent" }).click();
  await page.getByText("Copied", { exact: true }).waitFor();
  const copied = await page.evaluate(() => navigator.clipboard.readText());
  // Both kinds of text must be in the one copy, the message that wasn't sent and the line of code.
  expect([copied.includes("Half a sentence"), copied.includes("half a line")]).toEqual([true, true]);
});
