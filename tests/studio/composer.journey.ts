import { mkdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import type { CDPSession, Page } from "playwright-core";
import { beforeAll, beforeEach, expect, test } from "vitest";
import { newPerson, signIn } from "../accounts.ts";
import { launch, newHome, type Running, until } from "../launch.ts";
import { chooseResource } from "../resource-choice.ts";
import { takeSizeScreenshots } from "../screenshots.ts";

const command = (id: string, name: string, providerLabel: string) => ({
  id,
  name,
  description: `Ask ${providerLabel}`,
  providerLabel,
  prompt: "Answer.",
});
const settings = {
  slashCommands: [command("a", "deploy", "North"), command("b", "deploy", "South"), command("c", "Translate", "North")],
};

let app: Running;
let page: Page;
let person: Awaited<ReturnType<typeof newPerson>>;
let devtools: CDPSession;
/** All messages from the page to the server. */
const requests: string[] = [];

beforeAll(async () => {
  const home = newHome();
  const data = join(home, "config/Velmo Test/Local Server Data");
  mkdirSync(data, { recursive: true });
  writeFileSync(join(data, "settings.json"), JSON.stringify(settings));
  app = await launch({ home });
  page = app.page;
  person = await newPerson(app, "ada");
  await signIn(app, person.token);
  devtools = await page.context().newCDPSession(page);
  await devtools.send("Network.enable");
  devtools.on("Network.webSocketFrameSent", ({ response }) => requests.push(response.payloadData));
});
beforeEach(async () => {
  await page.goto("http://velmo-app.localhost/gallery/composer");
  await box().click();
});

const box = () => page.getByRole("combobox", { name: "Message" });
const text = () => box().inputValue();
const press = (key: string) => page.keyboard.press(key);
const type = (words: string) => page.keyboard.type(words);
const insert = (words: string) => page.keyboard.insertText(words);
const toast = (words: string | RegExp) => page.getByLabel("Notifications").getByText(words).first().waitFor();
const send = () => page.getByRole("button", { name: "Send message" }).click();
const called = (method: string) => requests.filter((request) => request.includes(`"${method}"`)).length;
const choose = (files: Parameters<Page["setInputFiles"]>[1]) =>
  page.setInputFiles('input[type="file"]:not([webkitdirectory])', files);

const seen = new Set<string>();
/** The first message of the workspace that was created since the last call. */
const sentMessage = () =>
  until(async () => {
    const made = (await person.account.listBrimlos()).find(({ id }) => !seen.has(id));
    if (!made) throw new Error("No workspace was made.");
    const { messages } = await (await person.account.openBrimlo(made.id)).getChatHistory(0);
    if (!messages[0]) throw new Error("Nothing was sent.");
    seen.add(made.id);
    return messages[0];
  });

/** Connects an account through the service's page. */
async function connect(vendorId: string, name: string, expired = false) {
  const { url } = await person.account.connectAccount(vendorId);
  const form = new URLSearchParams({ name, allow: "https://drive.example/folders/:folder", ...(expired && { expired: "on" }) });
  await fetch(url, { method: "POST", body: form });
}

test("a pasted URL becomes a token, which the server receives as a connection", async () => {
  await connect("sample-drive", "ann@example.com");
  await connect("sample-drive", "old@example.com", true);
  await type("See https://drive.example/folders/plans now");
  for (let step = 0; step < 4; step++) await press("ArrowLeft");
  const picker = page.getByLabel("Connections");

  const popup = app.browser.contexts()[0]!.waitForEvent("page");
  await picker.getByRole("button", { name: /old@example.com.*Expired/ }).click();
  await (await popup).waitForURL(/gatekeeper\/connect/);
  await (await popup).close();

  // Tab selects the first account with valid credentials.
  await picker.getByRole("button", { name: /ann@example.com.*Tab/ }).waitFor();
  await press("Tab");
  await until(async () => expect(await text()).not.toContain("https://"));
  const whole = await text();
  const [, spacer, title] = /^See (\u2003\u2060\u00a0)(.+) now$/.exec(whole)!;

  // One arrow key moves over the whole token, and Backspace deletes all of it.
  await press("Home");
  for (let step = 0; step < 5; step++) await press("ArrowRight");
  await press("Backspace");
  expect(await text()).toBe("See now");
  await press("Control+z");
  expect(await text()).toBe(whole);
  // A click in the middle of a token sets the caret to its edge.
  const chip = (await page.locator(".composer-chip").boundingBox())!;
  await page.mouse.click(chip.x + chip.width * 0.7, chip.y + chip.height / 2);
  const caret = () => box().evaluate((element: HTMLTextAreaElement) => element.selectionStart);
  expect(await caret()).toBe(4 + spacer!.length + title!.length);
  // The same if a script sets the caret inside a token.
  await box().evaluate((element: HTMLTextAreaElement) => element.setSelectionRange(6, 6));
  await until(async () => expect(await caret()).toBe(4));

  await send();
  expect(await sentMessage()).toMatchObject({
    message: "See [0] now",
    capsules: [{ position: 4, length: 3, description: { title }, vendorId: "sample-drive" }],
  });
  await until(async () => expect(await text()).toBe(""));
});

test("a resource chosen by name is inserted at the caret, and typing continues after it", async () => {
  await connect("sample-drive", "eve@example.com");
  await type("See now");
  for (let step = 0; step < 3; step++) await press("ArrowLeft");
  await page.getByRole("button", { name: "Add resource" }).click();
  const dialog = page.getByRole("dialog");
  await page.getByPlaceholder("Search services, apps, data sources...").waitFor();
  await page.keyboard.type("drive folder");
  await dialog.getByRole("button", { name: /^Folder/ }).click();
  await dialog.getByRole("button", { name: "Use eve@example.com" }).click();
  await chooseResource(page, "recipes");
  await dialog.getByRole("button", { name: "Add connection" }).click();
  await dialog.waitFor({ state: "detached" });
  await until(async () => expect(await page.evaluate(() => document.activeElement?.ariaLabel)).toBe("Message"));
  await page.keyboard.type("right ");
  await until(async () => expect(await text()).toMatch(/^See \u2003\u2060\u00a0.*recipes right now$/));
});

test("the token layer is aligned with the text field, also when text wraps and scrolls", async () => {
  const addFormat = async (noun: string) => {
    await page.getByRole("button", { name: "Open chat options" }).click();
    await page.getByRole("menuitem", { name: noun, exact: true }).click();
  };
  for (const noun of ["Doc", "Sheet", "Diagram", "Building"]) {
    await insert("A fairly long line – with AVATAR, To. and “quotes” in it, that wraps somewhere near its end, then ");
    await addFormat(noun);
    await insert("and more.");
    await press("Shift+Enter");
    await insert("averyveryverylongwordthatdoesnotfit".repeat(4));
    await press("Shift+Enter");
  }
  for (const width of [900, 640]) {
    await page.setViewportSize({ width, height: 700 });
    for (const scrollTop of [0, 55, 10_000]) {
      const drift = await box().evaluate((element: HTMLTextAreaElement, scrollTop) => {
        element.scrollTop = scrollTop;
        element.dispatchEvent(new Event("scroll", { bubbles: true }));
        const area = element.getBoundingClientRect();
        const walker = document.createTreeWalker(document.querySelector(".composer-mirror")!, NodeFilter.SHOW_TEXT);
        const wrong: string[] = [];
        let [before, seen] = [0, 0];
        for (let node = walker.nextNode(); node; node = walker.nextNode()) {
          const { data } = node as Text;
          for (let at = 0; at < data.length; at++) {
            if (!/[\p{L}.,]/u.test(data[at]!)) continue;
            const range = document.createRange();
            range.setStart(node, at);
            range.setEnd(node, at + 1);
            const { left, top, width, height } = range.getBoundingClientRect();
            if (top < area.top + 14 || top + height > area.bottom) continue;
            const place = document.caretPositionFromPoint(left + width * 0.25, top + height / 2);
            seen++;
            if (place?.offset !== before + at) wrong.push(`${data.slice(at, at + 9)} ${before + at} ${place?.offset}`);
          }
          before += data.length;
        }
        return { seen: seen > 100, wrong };
      }, scrollTop);
      expect(drift).toEqual({ seen: true, wrong: [] });
    }
  }
  await page.setViewportSize({ width: 1000, height: 700 });
});

test("one very long word, as in pasted data, is shown immediately", async () => {
  const start = Date.now();
  await box().fill("a".repeat(200_000));
  // Measuring every line again would take 20 seconds.
  expect(Date.now() - start).toBeLessThan(10_000);
});

test("commands: an ambiguous name needs a choice, and an unknown one isn't sent", async () => {
  await type("/");
  const options = page.getByRole("option");
  // The command for compacting needs an existing chat.
  await until(async () => expect(await options.count()).toBe(6));
  await type("deploy");
  await until(async () => expect(await options.count()).toBe(2));
  await press("Enter");
  expect(await text()).toBe("/deploy");
  await press("ArrowDown");
  await press("Enter");
  expect(await text()).toBe("/deploy ");
  await press("Backspace");
  await press("Backspace");
  expect(await text()).toBe("");

  await type("/nothing at all");
  await press("Escape");
  await press("Enter");
  await toast("Choose a slash command");
  expect(await text()).toBe("/nothing at all");

  await box().fill("");
  await type("/translate this");
  await page.locator('.composer-chip[data-kind="command"]').waitFor();
  await press("Enter");
  expect(await sentMessage()).toMatchObject({ type: "slashCommand", request: { args: "this", id: { commandId: "c" } } });
  await box().fill("//help");
  await until(async () => {
    // Enter is ignored until the previous message has been confirmed.
    if ((await text()) === "//help") await press("Enter");
    expect(requests.some((request) => request.includes('"/help"'))).toBe(true);
  });
});

test("files: at most ten, images scaled down, private keys rejected, and kept when sending fails", async () => {
  const file = (name: string, content = name) => ({ name, mimeType: "text/plain", buffer: Buffer.from(content) });
  const tiles = page.getByRole("button", { name: /^Remove / });
  await choose(Array.from({ length: 12 }, (_, index) => file(`${index}.txt`)));
  await toast("Only the first 10 attachments were attached");
  expect(await tiles.count()).toBe(10);
  for (let left = 9; left > 0; left--) await tiles.first().click();

  await choose(file("id_rsa", "-----BEGIN OPENSSH PRIVATE KEY-----\nTOPSECRETFILE"));
  await toast("id_rsa holds a private key, so it was not attached.");
  await page.getByRole("alert").getByRole("button", { name: "Retry" }).click();
  await until(async () => expect(await page.getByText(/id_rsa couldn’t upload/).count()).toBe(1));
  await takeSizeScreenshots(page, "failed-file");
  await choose({ name: "IMG_1.heic", mimeType: "image/heic", buffer: Buffer.from("ftypheic") });
  await toast("IMG_1.heic was not attached");
  const picture = await page.evaluate(() => {
    const canvas = Object.assign(document.createElement("canvas"), { width: 2_000, height: 1_000 });
    canvas.getContext("2d")!.fillRect(0, 0, 900, 900);
    return canvas.toDataURL("image/png").split(",")[1]!;
  });
  const drawing = `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 9 9"><path d="M0 0h9v9z"/></svg>`;
  await choose([
    { name: "wide.png", mimeType: "image/png", buffer: Buffer.from(picture, "base64") },
    { name: "drawing.svg", mimeType: "image/svg+xml", buffer: Buffer.from(drawing) },
  ]);
  await until(async () => expect(await page.getByText("Uploading", { exact: true }).count()).toBe(0));

  await type("Look");
  await page.getByLabel("Sending fails").check();
  await send();
  await toast("Could not send the message");
  expect([await text(), await tiles.count()]).toEqual(["Look", 4]);
  const uploads = called("uploadChatAttachment");
  await page.getByLabel("Sending fails").uncheck();
  await send();
  await toast("Sent without 1 file that failed to upload");
  const { attachments } = (await sentMessage()) as { attachments: { id: string; name: string }[] };
  expect(attachments.map(({ name }) => name)).toEqual(["9.txt", "wide.png", "drawing.svg"]);
  // Bytes 16 to 23 of a PNG are its width and height.
  const workspace = await person.account.openBrimlo([...seen].at(-1)!);
  const sent = new DataView(Uint8Array.from(await workspace.getChatAttachmentContent(0, attachments[1]!.id)).buffer);
  expect([sent.getUint32(16), sent.getUint32(20)]).toEqual([1_568, 784]);
  expect([called("uploadChatAttachment"), await tiles.count()]).toEqual([uploads, 0]);
});

test("a folder attaches its readable files and names the others", async () => {
  const folder = join(app.home, "site");
  for (const [name, content] of Object.entries({
    "index.html": "<p>",
    "src/app.ts": "1",
    ".env": "KEY=1",
    "node_modules/x/index.js": "1",
    "node_modules/y/index.js": "1",
    "server.pem": "1",
  })) {
    mkdirSync(join(folder, name, ".."), { recursive: true });
    writeFileSync(join(folder, name), content);
  }
  await page.setInputFiles("input[webkitdirectory]", folder);
  await page.getByRole("group", { name: "Folder site" }).getByText("2 files ready").waitFor();
  await toast("Skipped 4 files in hidden, dependency or system folders, or holding credentials.");
  await page.getByRole("button", { name: "Remove folder site" }).click();
  await until(() => expect(called("deleteChatAttachment")).toBeGreaterThanOrEqual(2));
});

test("no request sends a private key to the server", async () => {
  const secret = `b3BlbnNzaC1rZXktdjEA${"TOPSECRET".repeat(20)}`;
  await page.evaluate((words) => navigator.clipboard.writeText(words), secret).catch(() => {});
  await box().fill(secret);
  // Long enough for suggestions to be requested.
  await page.waitForTimeout(700);
  await press("Enter");
  await toast("The message was not sent");
  expect(await text()).toBe(secret);
  expect(requests.filter((request) => request.includes("TOPSECRET"))).toEqual([]);
});

test("the keys for sending and for a new line", async () => {
  const written = () => page.locator("pre").innerText();
  await type("one");
  await press("Shift+Enter");
  await type("two");
  expect(await text()).toBe("one\ntwo");
  await press("Enter");
  await until(async () => expect(await written()).toContain("one\\ntwo"));

  // During an IME composition, Enter only ends the composition.
  await devtools.send("Input.imeSetComposition", { text: "にほ", selectionStart: 2, selectionEnd: 2 });
  await press("Enter");
  await devtools.send("Input.insertText", { text: "日本" });
  expect(await text()).toContain("日本");
  expect(await written()).not.toContain("日本");

  await page.evaluate(() => localStorage.setItem("velmo:prefs", JSON.stringify({ sendKey: "mod-enter" })));
  await box().fill("three");
  await press("Enter");
  expect(await text()).toBe("three\n");
  await press("Control+Enter");
  await until(async () => expect(await written()).toContain("three"));
  await page.evaluate(() => localStorage.removeItem("velmo:prefs"));

  await page.getByLabel("The agent works").check();
  await box().fill("four");
  await press("Enter");
  expect(await text()).toBe("four");
  await page.getByRole("button", { name: "Stop agent" }).click();
  await page.getByRole("button", { name: "Send message" }).waitFor();
});
