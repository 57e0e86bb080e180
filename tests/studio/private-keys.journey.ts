import { existsSync, readdirSync, readFileSync, statSync } from "node:fs";
import { join } from "node:path";
import type { Page } from "playwright-core";
import ssh2 from "ssh2";
import { beforeAll, beforeEach, expect, test } from "vitest";
import type { VelmoDesktop } from "../../app/bridge/channels.ts";
import { launchForAda, type newPerson } from "../accounts.ts";
import { type Running, until } from "../launch.ts";
import type { ModelServer } from "../model-server.ts";
import { openNewTask } from "../new-task.ts";

declare const velmoDesktop: VelmoDesktop;

let model: ModelServer;
let app: Running;
let person: Awaited<ReturnType<typeof newPerson>>;

beforeAll(async () => {
  ({ model, app, person } = await launchForAda());
});
beforeEach(() => model.reset());

/** Generates a key. The library sometimes returns one that can't be parsed: try again then. */
function newKey(): string {
  const key = ssh2.utils.generateKeyPairSync("ed25519").private.trim();
  return ssh2.utils.parseKey(key) instanceof Error ? newKey() : key;
}
/** A line that is unique to this key. */
const secretOf = (key: string) => key.split("\n").at(-3) as string;
const keyFile = (name: string) => join(app.home, ".ssh", name);
const servers = () => app.page.evaluate(() => velmoDesktop.remote.list());

/** Files that the run has written and that contain the secret, except in the person's SSH folder. */
function findsOutside(secret: string): string[] {
  const files = readdirSync(app.home, { recursive: true, withFileTypes: true }).filter((entry) => entry.isFile());
  const paths = files.map(({ parentPath, name }) => join(parentPath, name)).filter((path) => !path.startsWith(keyFile("")));
  const found = paths.filter((path) => existsSync(path) && readFileSync(path).includes(secret));
  return app.output().includes(secret) ? [...found, "output"] : found;
}

/** Presses the key that closes the window. The window may close before the key is released. */
async function leave(window: Page, key: string) {
  await window.keyboard.press(key).catch(() => {});
  await until(() => expect(window.isClosed()).toBe(true));
}

test("a private key in a message on the home page stays on this computer, and the server receives only its server's name", async () => {
  const key = newKey();
  model.say({ text: "Signed in." });
  const box = app.page.getByRole("combobox", { name: "Message" });
  await box.fill(`Look at ssh -p 2222 deploy@shop.example.com\n${key}\nand restart it`);
  await box.press("Enter");
  await app.page.getByText("Signed in.").waitFor();

  const words = 'Look at ssh -p 2222 deploy@shop.example.com\n[SSH_KEY_SAVED: alias="shop.example.com"]\nand restart it';
  const [workspace] = await person.account.listBrimlos();
  const { messages } = await (await person.account.openBrimlo(workspace!.id)).getChatHistory(0);
  expect(JSON.stringify(messages[0])).toContain(JSON.stringify(words).slice(1, -1));
  expect(JSON.stringify(model.requests)).toContain("SSH_KEY_SAVED");
  expect(JSON.stringify(model.requests)).not.toContain(secretOf(key));

  const file = keyFile("velmo_shop.example.com");
  expect(readFileSync(file, "utf8")).toBe(`${key}\n`);
  expect(statSync(file).mode & 0o777).toBe(0o600);
  expect(await servers()).toMatchObject([
    { name: "shop.example.com", port: 2222, username: "deploy", auth: { type: "auto", keyPath: file } },
  ]);
  expect(findsOutside(secretOf(key))).toEqual([]);
});

test("a private key in a task's message asks for its server until the answer is valid", async () => {
  const { page } = app;
  const box = await openNewTask(page, "Blog");
  const key = newKey();
  const written = `Here is the key of my blog:\n${key}`;
  await box.fill(written);

  await box.press("Enter");
  const told = page.waitForEvent("dialog");
  await leave(await app.prompt(), "Escape");
  const alert = await told;
  expect(alert.message()).toContain("No server was chosen for the key");
  await alert.accept();
  expect(await box.inputValue()).toBe(written);
  expect(existsSync(keyFile("velmo_blog"))).toBe(false);

  model.say({ text: "I have it." });
  await box.press("Enter");
  const first = await app.prompt();
  const save = first.getByRole("button", { name: "Save" });
  expect(await first.getByLabel("Port").inputValue()).toBe("22");
  await first.getByLabel("Name", { exact: true }).fill("blog");
  await first.getByLabel("Address").fill("blog.example.com");
  expect(await save.isDisabled()).toBe(true);
  await first.getByLabel("User name").fill("ada");
  await first.getByLabel("Port").fill("many");
  await leave(first, "Enter");
  const second = await app.prompt();
  await second.getByRole("alert").getByText("The port must be a number from 1 to 65535.").waitFor();
  expect(await second.getByLabel("Address").inputValue()).toBe("blog.example.com");
  await second.getByLabel("Port").fill("2200");
  await leave(second, "Enter");

  await page.getByText("I have it.").waitFor({ timeout: 40_000 });
  expect(model.work().at(-1)?.said).toContain('Here is the key of my blog:\n[SSH_KEY_SAVED: alias="blog"]');
  expect(JSON.stringify(model.requests)).not.toContain(secretOf(key));
  expect(statSync(keyFile("velmo_blog")).mode & 0o777).toBe(0o600);
  expect((await servers()).at(-1)).toMatchObject({ name: "blog", host: "blog.example.com", port: 2200, username: "ada" });

  const [forShop, forBlog] = [newKey(), newKey()];
  model.say({ text: "I have both." });
  await box.fill(`Here is the key for shop.example.com: ${forShop} and this one is for blog: ${forBlog}`);
  await box.press("Enter");
  await page.getByText("I have both.").waitFor({ timeout: 40_000 });
  const signIns = (await servers()).map(({ name, auth }) => [name, readFileSync(auth.keyPath as string, "utf8").trim()]);
  expect(signIns).toEqual([
    ["shop.example.com", forShop],
    ["blog", forBlog],
  ]);
  for (const pasted of [key, forShop, forBlog]) expect(findsOutside(secretOf(pasted))).toEqual([]);
});

test("a private key and a password that are typed as answers to the agent's question aren't sent to it", async () => {
  const { page } = app;
  const box = await openNewTask(page, "Letters");
  const key = newKey();
  const questions = ["Which server?", "Anything else?"].map((question) => ({ question, header: "Server", options: [] }));
  model.say({ calls: [{ name: "question", args: { questions } }] }, { text: "I can sign in." });
  await box.fill("Publish my letters");
  await box.press("Enter");
  const typed = (question: string) => page.getByRole("textbox", { name: `Your own answer: ${question}` });
  // A text field removes the line breaks of a pasted text.
  await typed("Which server?").fill(`ssh ada@letters.example.com ${key.replaceAll("\n", "")}`);
  await typed("Anything else?").fill("The password is Tr0ub4dor&3");
  const asked = page.waitForEvent("dialog");
  await typed("Anything else?").press("Enter");
  const warning = await asked;
  expect(warning.message()).toContain("looks like it includes a password");
  await warning.dismiss();
  await typed("Anything else?").fill("No");
  await typed("Anything else?").press("Enter");
  await page.getByText("I can sign in.").waitFor({ timeout: 40_000 });
  const sent = JSON.stringify(model.requests);
  expect(sent).toContain("SSH_KEY_SAVED");
  for (const secret of [secretOf(key), "Tr0ub4dor"]) expect(sent).not.toContain(secret);
  expect(findsOutside(secretOf(key))).toEqual([]);
});
