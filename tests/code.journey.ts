/*
 * Tests the code editor with real typing in browser windows and compares the result with what the
 * server passes on. One workspace with three files is set up for all tests, and `copy` subscribes
 * to its code like a further device. The tests build on each other: the second expects "client.js"
 * as the first left it, unchanged.
 */
import { mkdirSync } from "node:fs";
import { join } from "node:path";
import type { RpcStub } from "capnweb";
import { RpcTarget } from "capnweb";
import type { Page } from "playwright-core";
import { afterAll, beforeAll, expect, test } from "vitest";
import * as Y from "yjs";
import type { CodeUpdate, Workspace } from "../server-api/index.ts";
import { connectAs, newPerson, signIn } from "./accounts.ts";
import { killServer, launch, type Running, until } from "./launch.ts";
import { type ModelServer, startModelServer } from "./model-server.ts";

const LINES = Array.from({ length: 121 }, (_, at) => `// old line ${at + 1}`);
/**
 * "notes.md" has Windows line ends and "client.js" has plain ones, so edits must keep the kind
 * that the file already uses.
 */
const FILES = {
  "client.js": "document.body.textContent = 'Hello';\n",
  "notes.md": "First\r\nSecond\r\nThird\r\n",
  "old.js": `keep();\n${LINES.join("\n")}\nend();\n`,
};

/** The accepted code, as another device of the person has it. */
class Copy extends RpcTarget {
  #document = new Y.Doc();
  /**
   * The key of the app's map in the shared document. It has to be set before `text` can find a
   * file.
   */
  root = "";
  update({ update }: CodeUpdate) {
    Y.applyUpdate(this.#document, update);
  }
  ready() {}
  /**
   * Being static, it is not among the methods that the other side can call on the instance. It
   * gives undefined while a file has not arrived, so callers retry with `until`.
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
  model = await startModelServer({ title: "A greeting" });
  app = await launch({ env: { VELMO_TEST_MODEL_URL: model.url } });
  person = await newPerson(app, "ada");
  workspace = (await person.account.newBrimlo()) as unknown as RpcStub<Workspace>;
  const made = await workspace.createBrimlo("Greeting");
  copy.root = String(await made.getId());
  const code = new Y.Doc();
  // The shared document holds one map per app, under the app's id, with a `Y.Text` for each file
  // name.
  for (const [name, text] of Object.entries(FILES)) code.getMap(copy.root).set(name, new Y.Text(text));
  await workspace.updateCode(Y.encodeStateAsUpdate(code));
  await workspace.subscribeToCode(copy as never, 0);
  address = `http://velmo-app.localhost/workspace/${(await workspace.getMetadata()).id}`;
  await signIn(app, person.token);
  await app.page.goto(address);
});
afterAll(async () => {
  // `afterAll` also runs when the setup failed halfway, so any of these may still be undefined.
  person?.end();
  await app?.stop();
  await model?.close();
});

/** With VELMO_LOOK naming a folder, every screen on the way is kept there as a picture. */
async function look(name: string, page = app.page) {
  const folder = process.env.VELMO_LOOK;
  if (!folder) return;
  mkdirSync(folder, { recursive: true });
  await page.waitForTimeout(600);
  await page.screenshot({ path: join(folder, `${name}.png`) });
}

const file = (page: Page, name: string) => page.getByRole("navigation", { name: "Files" }).getByTitle(name, { exact: true });
const editor = (page: Page, name: string) => page.getByRole("textbox", { name, exact: true });
async function openFile(page: Page, name: string) {
  await page.getByRole("tab", { name: "Code" }).click();
  await file(page, name).click();
  // Clicking into the text gives it the focus, which the `keyboard` calls of the tests rely on.
  await editor(page, name).click();
  return editor(page, name);
}

test("what is typed in one window appears in the other, also between the line ends of Windows", async () => {
  const { page } = app;
  const other = await page.context().newPage();
  await other.goto(address);
  await openFile(other, "notes.md");
  // The cursor is put at the end before the first window edits. "Last" must still land there after
  // text was inserted further up.
  await other.keyboard.press("Control+End");
  await openFile(page, "notes.md");
  await look("code");
  await page.keyboard.press("Control+Home");
  await page.keyboard.press("End");
  await page.keyboard.type(" line");
  await page.keyboard.press("Enter");
  await page.keyboard.type("New");
  await editor(other, "notes.md").getByText("New").waitFor();
  await other.keyboard.type("Last");
  await until(() => expect(Copy.text(copy, "notes.md")).toBe("First line\r\nNew\r\nSecond\r\nThird\r\nLast"));
  await editor(page, "notes.md").getByText("Last").waitFor();

  // Each file has a way back of its own.
  await openFile(page, "client.js");
  // Nothing was typed in "client.js", so undoing here must change neither this file nor
  // "notes.md".
  await page.keyboard.press("Control+z");
  await openFile(page, "notes.md");
  await page.keyboard.press("Control+z");
  // The undo takes back " line", the line break and "New", but keeps "Last", which came from the
  // other window.
  await until(() => expect(Copy.text(copy, "notes.md")).toBe("First\r\nSecond\r\nThird\r\nLast"));
  expect(Copy.text(copy, "client.js")).toBe(FILES["client.js"]);
  await other.close();
});

test("what is written while the server is away is saved when it is back", async () => {
  const { page } = app;
  await openFile(page, "client.js");
  await page.keyboard.press("Control+Home");
  // The server has to be gone before the typing starts, so that the text exists in this window
  // alone until the connection is back.
  killServer(app);
  await page.keyboard.type("// unsaved\n");
  const banner = page.getByText("Connection issue - changes will be saved when connection is restored");
  await banner.waitFor();
  await banner.waitFor({ state: "hidden", timeout: 60_000 });
  const again = await connectAs(app, person.token);
  // An empty copy on a new connection receives what the server has, so it can't show text that
  // merely stayed in the window.
  const saved = new Copy();
  saved.root = copy.root;
  const opened = again.account.openBrimlo(address.split("/").at(-1)!) as unknown as RpcStub<Workspace>;
  await opened.subscribeToCode(saved as never, 0);
  await until(() => expect(Copy.text(saved, "client.js")).toBe(`// unsaved\n${FILES["client.js"]}`));
  again.end();
});
