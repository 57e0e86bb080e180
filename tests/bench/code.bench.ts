/*
 * Measures the CPU time of typing into a large shared file in the studio's code editor, against a
 * bare editor with the same text. The setup writes the file through the API, signs in, opens it,
 * and then adds the bare editor to the same page. Both measurements therefore read the same main
 * thread and have to run one at a time.
 */
import type { RpcStub } from "capnweb";
import type { CDPSession } from "playwright-core";
import { beforeAll, test } from "vitest";
import * as Y from "yjs";
import type { Workspace } from "../../server-api/index.ts";
import { newPerson, signIn } from "../accounts.ts";
import { compare } from "../benchmark.ts";
import { launch, type Running } from "../launch.ts";
import { showPart } from "../studio-part.ts";

declare const showBareEditor: (text: string) => void;

const KEYS = 60;
const text = Array.from({ length: 10_000 }, (_, at) => `const value${at} = compute(index, ${at}); // the next step\n`).join("");
let app: Running;
let devtools: CDPSession;

beforeAll(async () => {
  app = await launch();
  const person = await newPerson(app, "ada");
  const workspace = (await person.account.newBrimlo()) as unknown as RpcStub<Workspace>;
  const made = await workspace.createBrimlo("Large");
  const code = new Y.Doc();
  // The app's files are in a map named after its id, by file name, as shared texts. The whole
  // document is sent as one update.
  code.getMap(String(await made.getId())).set("large.js", new Y.Text(text));
  await workspace.updateCode(Y.encodeStateAsUpdate(code));
  const { id } = await workspace.getMetadata();
  // Only the connection of the setup ends here; the token is still used to sign in.
  person.end();
  await signIn(app, person.token);
  await app.page.goto(`http://velmo-app.localhost/workspace/${id}`);
  await app.page.getByRole("tab", { name: "Code" }).click();
  await app.page.getByRole("textbox", { name: "large.js" }).waitFor();
  await showPart(app.page, "bare-editor");
  await app.page.evaluate((text) => showBareEditor(text), text);
  devtools = await app.page.context().newCDPSession(app.page);
  // Counts the thread's CPU time instead of elapsed time, so pauses between keys cost nothing.
  await devtools.send("Performance.enable", { timeDomain: "threadTicks" });
}, 200_000);

/** CPU time in seconds of the page's main thread while typing in this editor. */
async function typeIn(name: string) {
  // The metric grows from the start, so only the difference between two readings says something.
  const worked = async () => {
    const { metrics } = await devtools.send("Performance.getMetrics");
    return metrics.find((metric) => metric.name === "TaskDuration")!.value;
  };
  await app.page.getByRole("textbox", { name }).focus();
  // Lets the work that follows the focus finish before the first reading.
  await app.page.waitForTimeout(1_500);
  const before = await worked();
  // The letters stay in the text, so each round leaves the file 60 characters longer.
  for (let key = 0; key < KEYS; key++) {
    await app.page.keyboard.press("a");
    await app.page.waitForTimeout(20);
  }
  return (await worked()) - before;
}

test("a key press in the code editor", () =>
  compare({
    name: "A key pressed in a shared file of 10,000 lines, against the bare editor with the same text",
    limit: 1.5,
    rounds: 7,
    bare: () => typeIn("Bare editor"),
    ours: () => typeIn("large.js"),
  }));
