/*
 * Drives the app in a browser and checks how code edits travel between the editor, the server and
 * other clients. One model server, app, account and workspace are set up first, and most tests
 * share them and the main page, so their order matters: the text that one test leaves in client.js
 * or notes.md is where the next one begins. A subscribed copy receives the accepted code over RPC,
 * which lets tests compare exact text, line endings included, without reading it off the screen.
 * Later tests open a second connection with a copy of their own.
 */
import { readFileSync } from "node:fs";
import { join } from "node:path";
import type { RpcStub } from "capnweb";
import { RpcTarget } from "capnweb";
import type { Page } from "playwright-core";
import { beforeAll, expect, test } from "vitest";
import * as Y from "yjs";
import { fileId, keepFileId } from "../../app/common/code-document.ts";
import type { CodeUpdate, Workspace } from "../../server-api/index.ts";
import { connectAs, newPerson, signIn } from "../accounts.ts";
import { goTo, launch, type Running, until, withoutServer } from "../launch.ts";
import { type ModelServer, startModelServer } from "../model-server.ts";
import { takeScreenshot } from "../screenshots.ts";
import { slowConnection } from "../slow-connection.ts";

/**
 * The 121 lines make up the middle of old.js. When the model later reduces that file to keep() and
 * end(), the diff must count exactly "-121".
 */
const LINES = Array.from({ length: 121 }, (_, at) => `// old line ${at + 1}`);
/**
 * notes.md uses CRLF on purpose, and it ends with a line break, so text typed at its very end
 * stands on a line of its own.
 */
const FILES = {
  "client.js": "document.body.textContent = 'Hello';\n",
  "notes.md": "First\r\nSecond\r\nThird\r\n",
  "old.js": `keep();\n${LINES.join("\n")}\nend();\n`,
};

/** The accepted code, as another device of the person receives it. */
class Copy extends RpcTarget {
  /**
   * Private, but the static helpers below can still read it because they belong to the class. As
   * statics they also stay off the instance that is handed to the server.
   */
  #document = new Y.Doc();
  /**
   * The name of the Yjs map that holds the files, which is the id of the app. It has to be set
   * before a helper is used, or the helper looks in a different map.
   */
  root = "";
  update({ update }: CodeUpdate) {
    Y.applyUpdate(this.#document, update);
  }
  /**
   * Does nothing, but has to exist so that the subscription can call it.
   */
  ready() {}
  /** An update that renames a file, or deletes it. */
  static without(copy: Copy, name: string, next?: string) {
    // Remembers the state before the change, so that the returned update carries the change and
    // not the whole document again.
    const before = Y.encodeStateVector(copy.#document);
    const files = copy.#document.getMap<Y.Text>(copy.root);
    const text = files.get(name)!;
    // A Yjs text can't be moved to another key, so a rename is a new text with the same characters
    // that takes over the id of the old one. This has to happen before the delete, while the old
    // text can still be read.
    if (next) keepFileId(files.set(next, new Y.Text(text.toString())), fileId(text));
    files.delete(name);
    // The copy itself has changed by now, before the server knows of it. A test that needs the old
    // list of names must read it before this call, and a deleted file that shows up in the copy
    // again can only have come back from the server.
    return Y.encodeStateAsUpdate(copy.#document, before);
  }
  /**
   * Sorted, so that two lists can be compared whatever order the files were added in.
   */
  static names = (copy: Copy) => [...copy.#document.getMap(copy.root).keys()].sort();
  /**
   * Gives undefined for a file that doesn't exist, so a waiting test fails its comparison and
   * tries again instead of crashing.
   */
  static text = (copy: Copy, name: string) => copy.#document.getMap(copy.root).get(name)?.toString();
}

let model: ModelServer;
let app: Running;
let person: Awaited<ReturnType<typeof newPerson>>;
let address: string;
let workspace: RpcStub<Workspace>;
const copy = new Copy();
beforeAll(async () => {
  // The model server comes first because the app gets its URL through the environment at launch.
  model = await startModelServer({ title: "A greeting" });
  app = await launch({ env: { VELMO_TEST_MODEL_URL: model.url } });
  person = await newPerson(app, "ada");
  workspace = (await person.account.newBrimlo()) as unknown as RpcStub<Workspace>;
  const made = await workspace.createBrimlo("Greeting");
  // Set before the subscription and before the files are written, as both the updates and the
  // helpers depend on this map name.
  copy.root = String(await made.getId());
  const code = new Y.Doc();
  for (const [name, text] of Object.entries(FILES)) code.getMap(copy.root).set(name, new Y.Text(text));
  await workspace.updateCode(Y.encodeStateAsUpdate(code));
  await workspace.subscribeToCode(copy as never, 0);
  address = `http://velmo-app.localhost/workspace/${(await workspace.getMetadata()).id}`;
  await signIn(app, person.token);
  await goTo(app.page, new URL(address).pathname);
});

const file = (page: Page, name: string) => page.getByRole("navigation", { name: "Files" }).getByTitle(name, { exact: true });
const editor = (page: Page, name: string) => page.getByRole("textbox", { name, exact: true });
async function openFile(page: Page, name: string) {
  await page.getByRole("tab", { name: "Code" }).click();
  await file(page, name).click();
  // The click puts the focus in the editor, but the caret lands wherever the mouse hits. Tests
  // that care about the position press Control+Home or Control+End afterwards.
  await editor(page, name).click();
  return editor(page, name);
}

/** A promise that the test resolves, to pause the model. */
function gate() {
  // A placeholder until the promise is built. The promise runs its function at once, so the real
  // resolver is already in place when the object below is returned.
  let open = () => {};
  const opened = new Promise<void>((resolve) => {
    open = resolve;
  });
  return { opened, open };
}

/** The controls that are covered while a toast is shown. */
const coveredByMessages = (page: Page) =>
  page.evaluate(() => {
    // Takes the first toast apart from the rest to find out whether there is one at all. Without a
    // toast the result is a message instead of an empty list, so a check for "nothing is covered"
    // can't pass just because the toast has gone.
    const [message, ...others] = [...document.querySelectorAll(".ui-toast")].map((toast) => toast.getBoundingClientRect());
    if (!message) return ["there is no message"];
    return [...document.querySelectorAll<HTMLElement>("a, button, input")]
      .filter((control) => {
        const { left, right, top, bottom, width } = control.getBoundingClientRect();
        // Two boxes overlap if they do so on both axes. The comparisons are strict, so touching
        // edges don't count: a control from 100 to 200 and a toast from 200 to 300 fail at right >
        // box.left, as 200 is not greater than 200.
        const meets = (box: DOMRect) => left < box.right && right > box.left && top < box.bottom && bottom > box.top;
        // Controls without a width aren't rendered, and those inside the toasts naturally lie
        // under them, so neither kind is reported.
        return width && !control.closest(".ui-toasts") && [message, ...others].some(meets);
      })
      .map((control) => control.ariaLabel ?? control.textContent);
  });

test("text typed in one window appears in the other, also in files with CRLF line endings", async () => {
  const { page } = app;
  const other = await page.context().newPage();
  await other.goto(address);
  await openFile(other, "notes.md");
  // Leaves this window's caret at the end of the file. The other window then inserts text further
  // up, and "Last" must still arrive at the end.
  await other.keyboard.press("Control+End");
  await openFile(page, "notes.md");
  await takeScreenshot(page, "code");
  await page.keyboard.press("Control+Home");
  await page.keyboard.press("End");
  await page.keyboard.type(" line");
  await page.keyboard.press("Enter");
  await page.keyboard.type("New");
  await editor(other, "notes.md").getByText("New").waitFor();
  await other.keyboard.type("Last");
  // The Enter key must have produced "\r\n" like the rest of the file. A bare "\n" after "First
  // line" would fail here although both editors would look right.
  await until(() => expect(Copy.text(copy, "notes.md")).toBe("First line\r\nNew\r\nSecond\r\nThird\r\nLast"));
  await editor(page, "notes.md").getByText("Last").waitFor();

  // Each file has its own undo history.
  await openFile(page, "client.js");
  // Nothing was typed in client.js, so this must change nothing. If the history were shared, it
  // would undo the typing in notes.md or alter this file, which the check of client.js below would
  // notice.
  await page.keyboard.press("Control+z");
  await openFile(page, "notes.md");
  // Slow typing creates several undo steps.
  await until(async () => {
    await page.keyboard.press("Control+z");
    expect(Copy.text(copy, "notes.md")).toBe("First\r\nSecond\r\nThird\r\nLast");
  });
  expect(Copy.text(copy, "client.js")).toBe(FILES["client.js"]);
  await other.close();
});

test("an image among the files is shown and downloaded as an image", async () => {
  const { page } = app;
  const pixel = "iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg==";
  const code = new Y.Doc();
  // Images are kept among the code as text that holds a data URL.
  code.getMap(copy.root).set("logo.png", new Y.Text(`data:image/png;base64,${pixel}`));
  await workspace.updateCode(Y.encodeStateAsUpdate(code));
  await page.getByRole("tab", { name: "Code" }).click();
  await file(page, "logo.png").click();
  const image = page.getByRole("img", { name: "logo.png" });
  // The element is there before the picture is decoded, and naturalWidth is 0 until then. Reaching
  // 1 shows that the browser could really read it.
  await until(async () => expect(await image.evaluate((img: HTMLImageElement) => img.naturalWidth)).toBe(1));
  await takeScreenshot(page, "image");
  await page.getByRole("button", { name: "Download logo.png" }).last().click();
  // Compares the bytes on disk with the encoded image, so a download that contained the text of
  // the data URL would fail. Reading throws while the file isn't there yet, and that only leads to
  // another attempt.
  await until(() => expect(readFileSync(join(app.home, "Downloads/logo.png"), "base64")).toBe(pixel));
  // Uses the document that added the image, since a fresh one would have no entry to delete. The
  // removal also keeps the list of files as the next test expects it.
  code.getMap(copy.root).delete("logo.png");
  await workspace.updateCode(Y.encodeStateAsUpdate(code));
  await file(page, "logo.png").waitFor({ state: "detached" });
});

test("a chat's code changes are shown while they are written, and as a diff, and can be edited before they are accepted", async () => {
  const { page } = app;
  const watched = gate();
  const greeting = `${"// A longer greeting for everybody who comes by.\n".repeat(8)}document.body.textContent = 'Good morning';\n`;
  // The script for the model, one entry per turn: it reads both files, writes client.js and pauses
  // there until the gate opens, changes two more files, and ends with a sentence.
  model.say(
    { calls: ["client.js", "old.js"].map((filename) => ({ name: "readFile", args: { filename } })) },
    { calls: [{ name: "writeFile", args: { filename: "client.js", content: greeting } }], callsUntil: watched.opened },
    {
      calls: [
        { name: "writeFile", args: { filename: "old.js", content: "keep();\nend();\n" } },
        { name: "writeFile", args: { filename: "new.js", content: "one();\ntwo();\n" } },
      ],
    },
    { text: "It says good morning now." },
  );
  const box = page.getByRole("combobox", { name: "Message" });
  await box.fill("Greet people in the morning");
  await box.press("Enter");
  await page.getByRole("heading", { name: "Reviewing changes in client.js" }).waitFor();
  await page.getByRole("img", { name: "client.js is being edited" }).waitFor();
  expect(await page.getByRole("button", { name: "New file" }).isDisabled()).toBe(true);
  await takeScreenshot(page, "streaming");
  await editor(page, "client.js").click();
  // These keys must be ignored while the model writes the file. The exact comparison after the
  // acceptance would reveal them.
  await page.keyboard.type("not now");
  // A file that the person opened stays open, and so does the editor in which they type.
  await file(page, "notes.md").click();
  watched.open();
  await page.getByText("It says good morning now.").waitFor();
  await page.getByRole("heading", { name: "Editing changes in notes.md" }).waitFor();
  await page.getByText("Unchanged", { exact: true }).waitFor();

  await file(page, "new.js").click();
  await page.getByText("Added", { exact: true }).waitFor();
  const statuses = () =>
    page.locator("nav[aria-label=Files] [data-status]").evaluateAll((rows) => rows.map((row) => row.getAttribute("data-status")));
  // The rows are client.js, new.js, notes.md and old.js, in this order.
  expect(await statuses()).toEqual(["modified", "added", "unchanged", "modified"]);
  await file(page, "old.js").click();
  // The old file has 123 lines and the new one keeps the first and the last, which leaves 121
  // deleted.
  await page.getByText("-121", { exact: true }).waitFor();
  await takeScreenshot(page, "collapsed");
  await page.getByRole("button", { name: "Show 25 hidden deleted lines" }).click();
  await page.getByText("// old line 60", { exact: true }).waitFor();

  await openFile(page, "client.js");
  await page.keyboard.press("Control+Home");
  await page.keyboard.type("// mine\n");
  await takeScreenshot(page, "stacked");
  const split = page.getByRole("button", { name: "Use split diff layout" });
  // The window is too narrow for two columns at this point. After it has been widened and the chat
  // hidden, the split layout is active without a click on the button.
  expect(await split.isDisabled()).toBe(true);
  await page.setViewportSize({ width: 1800, height: 840 });
  await page.getByRole("button", { name: "Maximize preview (hide chat)" }).click();
  await page.getByLabel("client.js, as accepted").getByText("Hello").waitFor();
  expect(await split.getAttribute("aria-pressed")).toBe("true");
  await takeScreenshot(page, "split");
  await page.getByRole("button", { name: "Show chat beside the preview" }).click();
  // Back to the former size, as the following tests use the same page.
  await page.setViewportSize({ width: 1280, height: 840 });

  // Neither the model's changes nor the person's own line may reach the accepted code before the
  // button is clicked.
  expect(Copy.text(copy, "client.js")).toBe(FILES["client.js"]);
  await page.getByRole("button", { name: "Accept changes" }).click();
  await page.getByText("Changes accepted").waitFor();
  await until(() => expect(Copy.text(copy, "client.js")).toBe(`// mine\n${greeting}`));
  await page.getByText("Unchanged", { exact: true }).waitFor();
});

test("typing keeps its order while an agent writes other files", async () => {
  const { page } = app;
  // The first gate holds the model back after its opening sentence, so that "to" is typed before
  // it uses a tool. The second holds it in the middle of writing long.txt.
  const [begun, watched] = [gate(), gate()];
  const write = { name: "writeFile", args: { filename: "long.txt", content: "One line more.\n".repeat(20) } };
  model.say(
    { text: "I look around first.", until: begun.opened, calls: [{ name: "readFile", args: { filename: "notes.md" } }] },
    { calls: [write], callsUntil: watched.opened },
    { text: "It is written." },
  );
  const box = page.getByRole("combobox", { name: "Message" });
  await box.fill("Write another file");
  await box.press("Enter");
  await page.getByText("I look around first.").waitFor();
  await openFile(page, "notes.md");
  await page.keyboard.press("Control+Home");
  await page.keyboard.type("to");
  begun.open();
  await page.getByRole("heading", { name: "Reviewing changes in notes.md" }).waitFor();
  watched.open();
  await page.getByText("It is written.").waitFor();
  await page.getByRole("heading", { name: "Editing changes in notes.md" }).waitFor();
  // The caret isn't placed again, so it must have stayed behind "to" while the editor was blocked
  // for review. Had it jumped to the start, the file would begin with "dayto" instead of "today".
  await page.keyboard.type("day");
  await page.getByRole("button", { name: "Accept changes" }).click();
  await until(() => expect(Copy.text(copy, "notes.md")).toMatch(/^todayFirst\r\n/));
});

test("edits made while the server is unreachable are saved after the reconnect, also by the next page", async () => {
  const { page } = app;
  // Taken before the outage, as the expected text is this one with the unsaved line in front.
  const before = Copy.text(copy, "client.js");
  await goTo(page, `${new URL(address).pathname}?chat=all`);
  await openFile(page, "client.js");
  await page.keyboard.press("Control+Home");
  await withoutServer(app, async () => {
    await page.keyboard.type("// unsaved\n");
    await page.getByText("Connection issue - changes will be saved when connection is restored").waitFor();
  });
  // Discards all that the page holds in memory, so the edit has to come from what the browser has
  // stored.
  await page.reload();
  await page.getByRole("tab", { name: "Code" }).waitFor({ timeout: 60_000 });
  const again = await connectAs(app, person.token);
  // A new copy on a new connection starts out empty, so all that it shows was sent by the server
  // after the outage.
  const saved = new Copy();
  saved.root = copy.root;
  const opened = again.account.openBrimlo(address.split("/").at(-1)!) as unknown as RpcStub<Workspace>;
  await opened.subscribeToCode(saved as never, 0);
  await until(() => expect(Copy.text(saved, "client.js")).toBe(`// unsaved\n${before}`));
  again.end();
});

test("unsent edits of one window are left to it by other windows, and sent by them after it has closed", async () => {
  const context = app.page.context();
  const [writer, other] = [await context.newPage(), await context.newPage()];
  let sent = 0;
  // Registered before the page loads, as a socket that is opened earlier would not be counted.
  other.on("websocket", (socket) =>
    socket.on("framesent", ({ payload }) => {
      if (String(payload).includes('"updateCode"')) sent++;
    }),
  );
  const line = await slowConnection(writer);
  for (const page of [other, writer]) {
    await page.goto(`${address}?chat=all`);
    await openFile(page, "client.js");
  }
  // Both windows belong to one browser context and share localStorage, so this window can see what
  // the writer has stored there.
  const kept = () =>
    other.evaluate(() =>
      Object.keys(localStorage).flatMap((key) => (key.startsWith("velmo:unsent-code:") ? localStorage[key] : [])),
    );
  await writer.keyboard.press("Control+Home");
  // Further edits wait for the response to the first one.
  line.hold("updateCode");
  await writer.keyboard.type("// one");
  await until(async () => expect(await kept()).toHaveLength(1));
  const [first] = await kept();
  await writer.keyboard.type(" two\n");
  // The second edit can't be sent while the first has no response, so it has to be added to the
  // stored entry, which grows.
  await until(async () => expect((await kept())[0].length).toBeGreaterThan(first.length));
  // The other window has neither sent the edit nor shown it, as the writer is still open and
  // responsible for it.
  expect([sent, await editor(other, "client.js").getByText("// one two").count()]).toEqual([0, 0]);
  await writer.close();
  await editor(other, "client.js").getByText("// one two").waitFor();
  // Once the edits have been delivered, the entry must go, or a later page would send them again.
  await until(async () => expect(await kept()).toEqual([]));
  await other.close();
});

test("typing continues while another person renames or deletes the file, without lost characters; only edits that are too large are rejected", async () => {
  const { page } = app;
  const again = await connectAs(app, person.token);
  const opened = again.account.openBrimlo(address.split("/").at(-1)!) as unknown as RpcStub<Workspace>;
  const saved = new Copy();
  saved.root = copy.root;
  await opened.subscribeToCode(saved as never, 0);
  await openFile(page, "client.js");
  await page.keyboard.press("Control+End");
  const words = "// every letter of this sentence was typed while the file had one name after the other";
  // Not awaited, so the renames happen during the typing. The 86 characters take about five
  // seconds at 60 ms each.
  const typing = page.keyboard.type(words, { delay: 60 });
  for (const [old, next] of [
    ["client.js", "page.js"],
    ["page.js", "start.js"],
    ["start.js", "client.js"],
  ] as const) {
    // Without the m flag, $ matches only at the very end of the text. Comments on earlier lines
    // therefore don't count, only the sentence that is being typed.
    await until(() => expect(Copy.text(saved, old)).toMatch(/\/\/ .*\w$/));
    await opened.updateCode(Copy.without(saved, old, next));
    await editor(page, next).waitFor();
  }
  await typing;
  await until(() => expect(Copy.text(saved, "client.js")).toContain(words));

  // A slow connection, and a colleague who deletes the file while the person types.
  await slowConnection(page, 80);
  // The page has to load again so that its connection goes through the slow line.
  await page.reload();
  await openFile(page, "client.js");
  await page.keyboard.press("Control+End");
  const sentence = " and all of this one while somebody deleted it";
  const writing = page.keyboard.type(sentence, { delay: 60 });
  await until(() => expect(Copy.text(saved, "client.js")).toMatch(/ and all/));
  // Must come before the deletion, which removes the file from this copy at once.
  const names = Copy.names(saved);
  await opened.updateCode(Copy.without(saved, "client.js"));
  await writing;
  await until(() => expect(Copy.text(saved, "client.js")).toContain(words + sentence));
  await until(async () => expect(await editor(page, "client.js").textContent()).toContain(words + sentence));
  // The typing has to bring back the same file and not leave a second one under another name.
  expect(Copy.names(saved)).toEqual(names);

  const before = Copy.text(saved, "client.js")!;
  await editor(page, "client.js").evaluate((field) => {
    const clipboardData = new DataTransfer();
    // Six characters three million times make 18 million, far more than an edit may contain. The
    // event is built by hand because no keyboard input could deliver this much.
    clipboardData.setData("text/plain", "1,2,3\n".repeat(3_000_000));
    field.dispatchEvent(new ClipboardEvent("paste", { clipboardData, bubbles: true, cancelable: true }));
  });
  await page.getByText("That doesn’t fit into the code").waitFor();
  await takeScreenshot(page, "too-large");
  await page.keyboard.type(" And on.");
  // The equality proves two things: nothing of the rejected text was kept, and the caret is still
  // at the end, where typing continues.
  await until(() => expect(Copy.text(saved, "client.js")).toBe(`${before} And on.`));
  again.end();
});

test("files are created, renamed and deleted, and a file that another person deleted can be restored", async () => {
  const { page } = app;
  const again = await connectAs(app, person.token);
  // Not awaited, as capnweb lets calls be made on the promise of a result. The test gets a
  // workspace of its own, because it needs one with a single file.
  const other = again.account.newBrimlo() as unknown as RpcStub<Workspace>;
  const root = String(await (await other.createBrimlo("Files")).getId());
  const code = new Y.Doc();
  const files = code.getMap<Y.Text>(root);
  files.set("index.html", new Y.Text("<p>Hello</p>"));
  await other.updateCode(Y.encodeStateAsUpdate(code));
  await goTo(page, `/workspace/${(await other.getMetadata()).id}`);
  await page.getByRole("tab", { name: "Code" }).click();
  const said = (text: string) => page.getByRole("region", { name: "Notifications" }).getByText(text, { exact: true }).waitFor();
  const act = async (name: string, item: string) => {
    await file(page, name).hover();
    await page.getByRole("button", { name: `Actions for ${name}` }).click();
    await page.getByRole("menuitem", { name: item }).click();
  };

  await act("index.html", "Delete");
  await said("Cannot delete the last remaining file");
  // A toast stays while it contains the focus.
  await page.getByRole("region", { name: "Notifications" }).getByRole("button", { name: "Dismiss" }).last().focus();
  const size = await page.evaluate(() => ({ width: innerWidth, height: innerHeight }));
  for (const [width, height] of [
    [900, 600],
    [1280, 840],
  ] as const) {
    await page.setViewportSize({ width, height });
    // Retried, since the layout needs a moment to settle after the resize.
    await until(async () => expect(await coveredByMessages(page)).toEqual([]));
  }
  await page.setViewportSize(size);
  await page.getByRole("button", { name: "New file" }).click();
  const name = page.getByRole("textbox", { name: "Filename" });
  // Names are trimmed before they are checked: a single space counts as empty, " index.html "
  // collides with the existing file, and " lib/a.js " is created without its spaces.
  for (const [typed, answer] of [
    [" ", "Filename cannot be empty"],
    [" index.html ", "A file with this name already exists"],
    [" lib/a.js ", "Created file: lib/a.js"],
  ] as const) {
    await name.fill(typed);
    await name.press("Enter");
    await said(answer);
  }
  await editor(page, "lib/a.js").fill("one();");
  await act("lib/a.js", "Rename");
  // The keys go to whatever has the focus, so the field for the name must have it first.
  await page.locator("input:focus").waitFor();
  // Replaces the name but not the extension: "lib/b" is typed and the file is called "lib/b.js".
  await page.keyboard.type("lib/b");
  await page.keyboard.press("Enter");
  await said("Renamed file: lib/a.js → lib/b.js");
  // After the rename the focus belongs on the row of the file, so that a person can go on with the
  // keyboard.
  await expect.poll(() => page.evaluate(() => (document.activeElement as HTMLElement).title)).toBe("lib/b.js");

  const taken = new Copy();
  taken.root = root;
  await other.subscribeToCode(taken as never, 0);
  // The copy must have received the file before it can produce an update that deletes it.
  await until(() => expect(Copy.text(taken, "lib/b.js")).toBe("one();"));
  await other.updateCode(Copy.without(taken, "lib/b.js"));
  // Names ada, because the second connection is signed in to the same account as the page.
  await page.getByText("ada removed lib/b.js. This is its last text.").waitFor();
  await takeScreenshot(page, "removed");
  await page.getByRole("button", { name: "Put it back" }).click();
  // The copy dropped the file when it made the update, so finding the text here means that the
  // server sent it again.
  await until(() => expect(Copy.text(taken, "lib/b.js")).toBe("one();"));
  // A person who continues to type can restore the file, too.
  await editor(page, "lib/b.js").click();
  await page.keyboard.press("Control+End");
  await other.updateCode(Copy.without(taken, "lib/b.js"));
  await page.getByText("ada removed lib/b.js. This is its last text.").waitFor();
  await page.keyboard.type(" two();", { delay: 30 });
  await until(() => expect(Copy.text(taken, "lib/b.js")).toBe("one(); two();"));
  await act("lib/b.js", "Delete");
  await page.getByRole("button", { name: "Delete", exact: true }).click();
  await said("Deleted file: lib/b.js");
  await editor(page, "index.html").waitFor();
  again.end();
});
