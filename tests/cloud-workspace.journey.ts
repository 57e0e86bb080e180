/*
 * Runs a small counter app inside a workspace and checks that it is isolated, keeps its state and
 * reports what can't be opened. The setup builds the workspace through the account's RPC
 * interface, writes the app's code as a Yjs update and then signs the window in. The tests share
 * that window and run in order: the second expects the text that the first typed into the app. The
 * last two navigate to other addresses and need only the running application.
 */
import type { RpcStub } from "capnweb";
import { RpcTarget } from "capnweb";
import { afterAll, beforeAll, expect, test } from "vitest";
import * as Y from "yjs";
import type { CodeUpdate, Workspace } from "../server-api/index.ts";
import { newPerson, signIn } from "./accounts.ts";
import { killServer, launch, type Running, until } from "./launch.ts";

/**
 * The sum is in durable storage and not in a field of the object, so it continues from 1 to 2
 * after the server was killed.
 */
const SERVER = `import { DurableObject } from "cloudflare:workers";
export class Brimlo extends DurableObject {
  add(count) {
    const sum = (this.ctx.storage.kv.get("sum") ?? 0) + count;
    this.ctx.storage.kv.put("sum", sum);
    return sum;
  }
}`;
/**
 * Besides the form, the page tries what an app must not be able to do and writes the outcome into
 * #tried. The iframes are counted in a timer after the fetch has settled. If the fetch succeeded,
 * "no network" would be missing from the list.
 */
const PAGE = `
document.body.innerHTML = '<form><input aria-label="Name"><button>Add one</button></form><output></output><p id="tried"></p>';
const output = document.querySelector("output");
document.querySelector("form").onsubmit = async (event) => {
  event.preventDefault();
  output.textContent = "Sum " + (await brimlo.add(1));
};
const tried = [typeof RTCPeerConnection, window.open("https://example.com")];
const inner = document.body.appendChild(document.createElement("iframe"));
inner.srcdoc = "<p>inside</p>";
fetch("http://127.0.0.1:1/").catch(() => tried.push("no network")).then(() => setTimeout(() => {
  document.getElementById("tried").textContent = JSON.stringify([...tried, document.querySelectorAll("iframe").length]);
}));
`;

/**
 * A subscriber that ignores what it is told. It extends RpcTarget so that capnweb passes it by
 * reference and the other side can call its methods.
 */
class Nothing extends RpcTarget {
  update(_update: CodeUpdate) {}
  ready() {}
}

/** Writes an app's files as a person would in the code view. */
async function writeCode(workspace: RpcStub<Workspace>, appId: number, files: Record<string, string>) {
  // The document has one map per app, under the app's id as a string, which maps file names to
  // texts. Encoding the state of this new document gives one update with just these files.
  const code = new Y.Doc();
  for (const [name, text] of Object.entries(files)) code.getMap(String(appId)).set(name, new Y.Text(text));
  await workspace.subscribeToCode(new Nothing() as never, 0);
  await workspace.updateCode(Y.encodeStateAsUpdate(code));
}

let app: Running;
let id: string;
let person: Awaited<ReturnType<typeof newPerson>>;
beforeAll(async () => {
  app = await launch();
  person = await newPerson(app, "ada");
  const workspace = (await person.account.newBrimlo()) as unknown as RpcStub<Workspace>;
  await workspace.setTitle("Kiln House");
  const made = await workspace.createBrimlo("Counter");
  await writeCode(workspace, await made.getId(), { "server.js": SERVER, "client.js": PAGE });
  ({ id } = await workspace.getMetadata());
  await signIn(app, person.token);
});
// If the setup failed early, person or app is still undefined, and the cleanup must not hide that
// failure with one of its own.
afterAll(async () => {
  person?.end();
  await app?.stop();
});

const frame = () => app.page.frameLocator('iframe[title="App UI"]');

test("a workspace opens with its app running, shut in, and what is typed there outlives the server's end", async () => {
  const { page } = app;
  await page.goto(`http://velmo-app.localhost/workspace/${id}`);
  await page.getByRole("heading", { name: "Kiln House" }).waitFor();
  await frame().getByRole("button", { name: "Add one" }).click();
  await frame().getByText("Sum 1").waitFor();
  // In order: RTCPeerConnection doesn't exist, window.open returned null, the fetch was refused,
  // and the iframe that the page added is gone.
  await frame().locator("#tried", { hasText: '["undefined",null,"no network",0]' }).waitFor();
  await frame().getByLabel("Name").fill("half a name");

  // The field must keep its text while the server comes back, which shows that the app's page
  // wasn't loaded again. The server's restart explains the long timeout.
  killServer(app);
  await frame().getByRole("button", { name: "Add one" }).click();
  await frame().getByText("Sum 2").waitFor({ timeout: 60_000 });
  expect(await frame().getByLabel("Name").inputValue()).toBe("half a name");
});

test("the pane is closed, full, and as the person left it", async () => {
  const { page } = app;
  // Going full screen must not reload the iframe either, or the half-typed name would be lost.
  await page.getByRole("button", { name: "Enter full screen" }).click();
  await page.getByRole("dialog", { name: "App full screen" }).waitFor();
  expect(await frame().getByLabel("Name").inputValue()).toBe("half a name");
  await frame().getByLabel("Name").press("Escape");
  await page.getByRole("button", { name: "Close app pane" }).click();
  await page.getByRole("complementary", { name: "Outputs" }).getByRole("button", { name: "Counter", exact: true }).waitFor();
  await page.reload();
  await page.getByRole("complementary", { name: "Outputs" }).getByRole("button", { name: "Counter", exact: true }).click();
  // The sum may be absent after the reload, so the form's button counts as well. Both can match at
  // once, and first() keeps Playwright from rejecting two matches.
  await frame()
    .getByText("Sum")
    .or(frame().getByRole("button", { name: "Add one" }))
    .first()
    .waitFor();
});

test("what can't be opened says why", async () => {
  const { page } = app;
  await page.goto("http://velmo-app.localhost/workspace/nothing-here");
  await page.getByRole("heading", { name: "Workspace not found" }).waitFor();
  expect(await page.getByRole("button", { name: "Try again" }).count()).toBe(0);
  await page.goto(`http://velmo-app.localhost/workspace/${id}#share=wrong`);
  await until(() => expect(page.url()).not.toContain("share"));
});

test("the page that apps are written into stays blank when it is opened by itself", async () => {
  const { page } = app;
  await page.goto("http://velmo-app.localhost/brimlo-frame.html");
  // The page hears its own message, so the message did arrive. No paragraph may come of it within
  // 300 ms. The origin "null" means that the page has an opaque origin even when opened directly.
  const found = await page.evaluate(async () => {
    const heard: unknown[] = [];
    addEventListener("message", ({ data }) => heard.push(data.type));
    postMessage({ type: "velmo-frame-html", html: "<p>mine</p>" }, "*");
    await new Promise((resolve) => setTimeout(resolve, 300));
    return { heard, elements: document.querySelectorAll("p").length, origin: self.origin };
  });
  expect(found).toEqual({ heard: ["velmo-frame-html"], elements: 0, origin: "null" });
});
