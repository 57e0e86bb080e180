/*
 * Runs one task from start to undo, with a scripted model that works on a lab server through the
 * application. The lab and the model server start first, because the application is launched with
 * the model's address and finds the lab's host key in its known_hosts. The test plays the person
 * and answers the approval dialog and the password window while the engine works through the
 * scripted replies. It then checks the requests that reached the model, the file itself and the
 * activity records, which supply the backup for the undo.
 */
import { mkdirSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { beforeAll, expect, test } from "vitest";
import type { VelmoDesktop } from "../../app/bridge/channels.ts";
import { REMOTE_TOOLS } from "../../app/remote/agent-tools/tool-definitions.ts";
import { newPerson, signIn } from "../accounts.ts";
import { copyBuild, goTo, launch, type Running, until } from "../launch.ts";
import { type ModelServer, startModelServer } from "../model-server.ts";
import { engineOf, openTask } from "../running-engine.ts";
import { PASSWORD, type ServerLab, startServerLab } from "../server-lab.ts";

declare const velmoDesktop: VelmoDesktop;

let lab: ServerLab;
let model: ModelServer;
let app: Running;
beforeAll(async () => {
  [lab, model] = await Promise.all([startServerLab(), startModelServer()]);
  app = await launch({ build: await copyBuild(), env: { VELMO_TEST_MODEL_URL: model.url, SSH_AUTH_SOCK: "" } });
  mkdirSync(join(app.home, ".ssh"), { mode: 0o700 });
  // With the host key on record, the dialog awaited later is the approval of the connection and
  // not a question about the server's identity. The brackets are the known_hosts form for an
  // address with its own port.
  writeFileSync(join(app.home, ".ssh/known_hosts"), `[127.0.0.1]:${lab.port} ${lab.hostKey()}\n`);
  const ada = await newPerson(app, "ada");
  ada.end();
  await signIn(app, ada.token);
});

const TOOLS = REMOTE_TOOLS.map(({ name }) => name);

test("the agent connects with the person's approval and changes a file, and the person undoes the change", async () => {
  const page = join(lab.home("any"), "index.html");
  writeFileSync(page, "<h1>Hello</h1>\n", { mode: 0o666 });
  const on = { host: "shop" };
  const call = (tool: string, args: object) => ({ calls: [{ name: `velmo_remote_${tool}`, args: { ...args } }] });
  const command = `ssh -p ${lab.port} any@127.0.0.1`;
  // One reply is used for each request of the model. The exec command writes to both output
  // streams and exits with 3, so a single result shows whether the text, the error text and the
  // code arrive.
  model.say(
    call("connect", { connection: command, sign_in: "password", name: "shop" }),
    call("exec", { ...on, command: "cat index.html; echo $USER >&2; exit 3" }),
    call("edit", { ...on, path: "index.html", old_string: "Hello", new_string: "Welcome" }),
    { text: "Done." },
  );
  const folder = (await app.page.evaluate(() => velmoDesktop.local.newTaskFolder("Opening hours"))) as string;
  await app.page.evaluate(() => velmoDesktop.local.start());
  const { id, say } = await openTask(engineOf(app), folder);
  await say(`Make the page on ${command} say Welcome.`);

  // The engine may start slowly.
  await until(() => expect(model.work()).not.toHaveLength(0), 60_000);
  const question = await app.dialog(/Connect to any@127\.0\.0\.1/);
  await question.getByRole("button", { name: "Connect", exact: true }).click();
  const passwordWindow = await app.prompt(60_000);
  await passwordWindow.getByLabel("Password", { exact: true }).fill(PASSWORD);
  // Enter can close the window before the key press has finished, so an error from the press is
  // ignored.
  await passwordWindow.keyboard.press("Enter").catch(() => {});

  await until(() => expect(model.work()).toHaveLength(4), 60_000);
  // Each request carries the result of the call before it. The first therefore has no result and
  // shows the tools on offer, and the fourth holds the result of the edit.
  const [first, connected, ran, edited] = model.work();
  const lent = first!.tools.flatMap((name) => (name.startsWith("velmo_remote_") ? [name.slice("velmo_remote_".length)] : []));
  expect(lent.sort()).toEqual(TOOLS.sort());
  expect(connected!.results[0]).toMatch(/^Connected to shop \(any@127\.0\.0\.1:\d+\) as any on Linux .*## System/s);
  expect(ran!.results[0]).toMatch(/^Exit code 3, .*<h1>Hello<\/h1>.*--- stderr ---\nany/s);
  expect(edited!.results[0]).toContain("-<h1>Hello</h1>\n+<h1>Welcome</h1>");
  expect(JSON.stringify(model.requests.map(({ body }) => body))).not.toContain(PASSWORD);
  expect(readFileSync(page, "utf8")).toBe("<h1>Welcome</h1>\n");

  const records = await app.page.evaluate(() => velmoDesktop.remote.activity());
  await goTo(app.page, `/local/${id}`);
  await app.page.getByRole("button", { name: "Show the panel" }).click();
  await app.page.getByRole("tab", { name: /^Changes/ }).click();
  // The edit happened on the server, so the task's local folder stays unchanged and the panel
  // leads to Servers instead.
  await app.page.getByText("No changes in this folder.").waitFor();
  await app.page.getByRole("link", { name: "Open Servers" }).click();
  await app.page.getByRole("region", { name: "Recent activity" }).getByRole("button", { name: "Undo" }).waitFor();
  // The edit was the last call, so its record is expected at the end of the list.
  const { backupId } = records.at(-1) as { backupId: string };
  expect(await app.page.evaluate((id) => velmoDesktop.remote.undo(id), backupId)).toEqual({ ok: true });
  expect(readFileSync(page, "utf8")).toBe("<h1>Hello</h1>\n");
});
