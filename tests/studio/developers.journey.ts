/*
 * Drives the app and its site in a real browser through three journeys: an API key from creation
 * to revocation, a shared chat opened by a stranger, and the startups' guide. Each test launches
 * its own app; the first two use launchForAda for an account and a scripted model, while the third
 * needs just a server and a separate Chromium. Model replies are queued before the request that
 * uses them. State that settles late is polled with until or waitFor, and a plain expect reads
 * what must already hold.
 */
import { spawn } from "node:child_process";
import { mkdtempSync } from "node:fs";
import { join } from "node:path";
import { chromium } from "playwright-core";
import { expect, onTestFinished, test } from "vitest";
import { launchForAda } from "../accounts.ts";
import { goTo, launch, until } from "../launch.ts";
import { slowConnection } from "../slow-connection.ts";

const HOME = "http://velmo-app.localhost/";
const SAMPLE = join(import.meta.dirname, "../../site/developers/samples/support-triage/triage.mjs");

test("an API key from the settings runs the sample until it is revoked", async () => {
  const { app, model } = await launchForAda();
  const { page } = app;
  const button = (name: string) => page.getByRole("button", { name, exact: true });
  await goTo(page, "/profile#api-keys");
  await page.getByRole("heading", { name: "API keys" }).waitFor();
  // The address must scroll to the form. With precision -3, closeTo accepts a difference below
  // 1000 / 2 = 500, so y may lie between -300 and 700.
  await until(async () => expect(await page.getByLabel("New key").boundingBox()).toMatchObject({ y: expect.closeTo(200, -3) }));
  await page.getByLabel("New key").fill("Laptop");
  await button("Create key").click();
  const secret = await page.getByText(/^velmo-key-\w{32}$/).innerText();
  await button("I've saved my key").click();
  const list = page.getByRole("list", { name: "API keys" });
  // The list shows just the ends of the key: the 10 characters of "velmo-key-" with the next 4,
  // then the last 4. Once this entry is there, the full key must be gone from the page.
  await list.getByText(`${secret.slice(0, 14)}…${secret.slice(-4)}`).waitFor();
  expect(await page.getByText(secret).count()).toBe(0);

  const runSample = async () => {
    const env = { ...process.env, VELMO_API_KEY: secret, VELMO_BASE_URL: `${app.server}/api/v1` };
    const child = spawn(process.execPath, [SAMPLE], { cwd: mkdtempSync(join(app.home, "sample-")), env });
    let said = "";
    for (const stream of [child.stdout, child.stderr]) stream.on("data", (chunk) => (said += chunk));
    // "close" comes after both output streams have ended, so said is complete here; "exit" could
    // come earlier.
    const status = await new Promise((resolve) => child.once("close", resolve));
    return { status, said };
  };
  const args = { category: "bug", urgency: "high", mood: "upset", summary: "Needs help", reply: "We look into it." };
  // One tool call for each of the five tickets counted below. The second run gets no replies,
  // since it must stop at the revoked key.
  model.say(...Array.from({ length: 5 }, () => ({ calls: [{ name: "file_ticket", args }] })));
  expect(await runSample()).toEqual({ status: 0, said: expect.stringContaining("5 urgent. Replies drafted for 5 of 5.") });

  await button("Revoke Laptop").click();
  await button("Revoke key").click();
  await page.getByText("Revoked Laptop").first().waitFor();
  expect(await runSample()).toEqual({ status: 1, said: expect.stringContaining("Stopped: Invalid API key.") });
});

test("a shared chat is readable without an account, and stays visible offline", async () => {
  const { app, model, person } = await launchForAda();
  const { page } = app;
  const workspace = person.account.newBrimlo();
  // 16 characters × 9 = 144 in one line, wider than the phone viewport set below.
  const code = "const price = 5;".repeat(9);
  model.say({
    text: `Tea costs $5 or $6. <script>steal()</script>It’s ~hot~ ~~cold~~, [see](https://tea.example/).\n\n\`\`\`\n${code}\n\`\`\``,
  });
  const chat = await workspace.newChat("What does  tea\ncost?", "velmo/pro");
  // The answer must be finished before the chat is shared, or the page could show half of it.
  await until(async () => expect((await workspace.listChats()).some(({ activeAgent }) => activeAgent)).toBe(false));
  await workspace.setChatTitle(chat, "The price of tea");
  const { token } = await workspace.shareChat(chat);

  const line = await slowConnection(page);
  await page.evaluate(() => (globalThis as never as { velmoDesktop: { auth: { clear(): unknown } } }).velmoDesktop.auth.clear());
  const robots = () =>
    page.locator('meta[name="robots"]').evaluateAll((found) => found.map((item) => item.getAttribute("content")));
  const before = await robots();
  await page.goto(`${HOME}share/${token}`);
  await page.getByRole("heading", { name: "The price of tea" }).waitFor();
  expect(await robots()).toEqual(["noindex, nofollow"]);
  const messages = page.getByRole("article").getByRole("listitem");
  // Prices stay plain text, the script vanishes with its content, single tildes stay, double ones
  // act as markup, and the link shows its label alone.
  const answer = expect.stringMatching(/^Tea costs \$5 or \$6\. It’s ~hot~ cold, see\.\n/);
  expect(await messages.allInnerTexts()).toEqual(["What does  tea\ncost?", answer]);
  // On a phone, wide content scrolls on its own, and the text stays within the viewport.
  await page.setViewportSize({ width: 390, height: 800 });
  const ends = await page
    .getByRole("article")
    .locator("p")
    .evaluateAll((all) => all.map((text) => text.getBoundingClientRect().right));
  expect(Math.max(...ends)).toBeLessThanOrEqual(390);
  expect(await page.getByRole("link", { name: "see" }).getAttribute("rel")).toContain("nofollow");

  // While this answer is held back, the two messages counted after the reconnection must be the
  // ones already loaded.
  const letGo = line.hold("getSharedChat");
  const mend = line.cut();
  await page.getByText("Connection lost").waitFor();
  mend();
  await page.getByText("Connection lost").waitFor({ state: "detached" });
  expect(await messages.count()).toBe(2);
  letGo();

  await page.getByRole("link", { name: "Try Velmo" }).click();
  await page.waitForURL(HOME);
  await until(async () => expect(await robots()).toEqual(before));
  await goTo(page, "/share/coffee");
  await page.getByRole("heading", { name: "This shared chat isn’t available" }).waitFor();
});

test("the startups' guide copies the visible code, and highlights the current section", async () => {
  const { server } = await launch();
  const browser = await chromium.launch({ executablePath: "/usr/bin/chromium", args: ["--no-sandbox"] });
  // Registered before the first check, so that the browser also closes when the test fails.
  onTestFinished(() => browser.close());
  const context = await browser.newContext({ permissions: ["clipboard-read", "clipboard-write"], reducedMotion: "reduce" });
  const page = await context.newPage();
  await page.goto(`${server}/startups/api-docs`);
  const copied = () => page.evaluate(() => navigator.clipboard.readText());
  // The pattern fits both "Copy" and "Copied", so the index still means the same box while a label
  // changes.
  const copy = (box: number) => page.getByRole("button", { name: /^Cop/ }).nth(box);
  await page.getByRole("tab", { name: "Windows" }).click();
  await copy(0).click();
  await page.getByRole("button", { name: "Copied" }).waitFor();
  expect(await copied()).toBe('$env:VELMO_API_KEY = "your key"');
  await page.getByRole("button", { name: "Copied" }).waitFor({ state: "detached" });
  await page.getByRole("tab", { name: "Python" }).click();
  await page.getByRole("tab", { name: "curl" }).click();
  await copy(1).click();
  await until(async () => expect(await copied()).toMatch(/^curl http/));
  expect(await page.getByRole("tabpanel").count()).toBe(2);

  await page.getByRole("navigation", { name: "This guide" }).getByRole("link", { name: "Limits" }).click();
  await page.locator("#limits").evaluate((part) => {
    // Puts the section's top at 35% of the viewport's height: in a 720-pixel viewport, a top at
    // 1000 is scrolled by 748, to 252.
    scrollBy({ top: part.getBoundingClientRect().top - innerHeight * 0.35, behavior: "instant" });
  });
  await until(async () => expect(await page.locator(".side [aria-current]").allTextContents()).toEqual(["Limits"]));
});
