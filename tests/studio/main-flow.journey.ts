import { readFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import type { VelmoDesktop } from "../../app/bridge/channels.ts";
import { answer, launch, type Running, until } from "../launch.ts";
import { type ModelServer, startModelServer } from "../model-server.ts";
import { takeThemeScreenshots } from "../screenshots.ts";

declare const velmoDesktop: VelmoDesktop;

const INDEX = `<!doctype html>
<html lang="en">
<head><meta charset="utf-8"><meta name="viewport" content="width=device-width, initial-scale=1"><title>Studio expenses</title><link rel="stylesheet" href="styles.css"></head>
<body><main>
<h1>Studio expenses</h1>
<p class="total"><output id="total">€ 0.00</output> this month</p>
<form id="add"><input name="what" placeholder="What was it?" aria-label="What was it?" required><input name="amount" type="number" min="0.01" step="0.01" placeholder="€ 0.00" aria-label="Amount" required><button>Add expense</button></form>
<ul id="list"></ul>
</main><script src="script.js"></script></body>
</html>
`;
const STYLES = `body{margin:0;background:#fffdf8;color:#2b2420;font:16px/1.5 system-ui,sans-serif}
main{max-width:560px;margin:0 auto;padding:32px 24px}
h1{font-family:Georgia,serif;font-size:26px;margin:0}
.total{color:#8a7a6c}.total output{color:#2b2420;font-size:32px;font-weight:600}
form{display:flex;flex-wrap:wrap;gap:8px}input{flex:1 1 120px;min-width:0;font:inherit;padding:10px 12px;border:1px solid #ddd3c6;border-radius:10px}
button{font:inherit;font-weight:600;padding:10px 16px;border:0;border-radius:10px;background:#b5480f;color:#fff}
ul{list-style:none;padding:0}li{display:flex;justify-content:space-between;padding:12px 2px;border-top:1px solid #eee4d8}
`;
const SCRIPT = `const money = (sum) => "€ " + sum.toFixed(2);
let sum = 0;
document.getElementById("add").addEventListener("submit", (event) => {
  event.preventDefault();
  const { what, amount } = Object.fromEntries(new FormData(event.target));
  const row = document.createElement("li");
  row.append(what, Object.assign(document.createElement("b"), { textContent: money(Number(amount)) }));
  document.getElementById("list").append(row);
  sum += Number(amount);
  document.getElementById("total").textContent = money(sum);
  event.target.reset();
});
`;
const SERVER = `import { createReadStream } from "node:fs";
import { createServer } from "node:http";
const types = { html: "text/html", css: "text/css", js: "text/javascript" };
createServer(({ url }, answer) => {
  const file = { "/": "index.html", "/styles.css": "styles.css", "/script.js": "script.js" }[url];
  if (!file) return answer.writeHead(404).end();
  answer.writeHead(200, { "content-type": types[file.split(".").pop()] });
  createReadStream(file).pipe(answer);
}).listen(process.env.PORT, "127.0.0.1", () => console.log("http://127.0.0.1:" + process.env.PORT));
`;
const MANIFEST = `${JSON.stringify({ name: "expenses", private: true, type: "module", scripts: { dev: "node server.js" } }, null, 2)}\n`;
const WISH = "A small expense tracker for our studio. I want to add an expense, and see what the month adds up to.";
const plan = (done: number) => ({
  name: "todowrite",
  args: {
    todos: ["People can add an expense", "The month's total is right", "Run it and check it"].map((content, index) => ({
      content,
      status: index < done ? "completed" : index === done ? "in_progress" : "pending",
      priority: "high",
    })),
  },
});
const write = (filePath: string, content: string) => ({ name: "write", args: { filePath, content } });

let model: ModelServer;
let app: Running;

test("a person signs up, describes a result, watches the agent work, uses it, and keeps or undoes the changes", {
  timeout: 240_000,
}, async () => {
  model = await startModelServer({ title: "Expense tracker" });
  app = await launch({ env: { VELMO_TEST_MODEL_URL: model.url } });
  const { page } = app;
  const button = (name: string | RegExp) => page.getByRole("button", { name, exact: typeof name === "string" });

  await button("Create one").waitFor();
  await takeThemeScreenshots(page, "1-sign-in");
  await button("Create one").click();
  await page.getByLabel("Username").fill("ada");
  await page.getByLabel("Email").fill("ada@example.com");
  await page.getByLabel("Password", { exact: true }).fill("correct horse battery");
  await page.getByLabel("Confirm Password").fill("correct horse battery");
  await takeThemeScreenshots(page, "2-sign-up");
  await button("Create account").click();
  await button("Next").waitFor({ timeout: 30_000 });
  await takeThemeScreenshots(page, "3-setup");
  await button("Next").click();
  await button("Let's build").click();

  await button("Cloud").click();
  await page.getByRole("menuitemradio", { name: "New folder", exact: true }).click();
  const box = page.getByRole("combobox", { name: "Message" });
  await box.fill(WISH);
  await takeThemeScreenshots(page, "4-home");

  let carryOn = () => {};
  const watched = new Promise<void>((resolve) => {
    carryOn = resolve;
  });
  model.say(
    { text: "I'll build it as one page that keeps to the point.", calls: [plan(0)] },
    { calls: [write("index.html", INDEX), write("styles.css", STYLES), write("script.js", SCRIPT)] },
    { calls: [write("server.js", SERVER), write("package.json", MANIFEST)] },
    { text: "The page stands. ", until: watched, calls: [plan(2)] },
    { calls: [{ name: "velmo_preview_run", args: {} }] },
    { calls: [plan(3)] },
    { text: "Your expense tracker is **running** beside this chat. Add an expense and the month's total follows." },
  );
  await box.press("Enter");
  await page.waitForURL(/\/local\/ses/, { timeout: 60_000 });
  await page.getByText("The page stands.").waitFor({ timeout: 60_000 });
  await takeThemeScreenshots(page, "5-working");
  carryOn();

  const consent = page.getByRole("region", { name: "Velmo wants to run this project" });
  await consent.waitFor({ timeout: 60_000 });
  await takeThemeScreenshots(page, "6-consent");
  await answer(consent.getByRole("button", { name: "Allow once" }));
  await page.getByLabel("Task status: Completed").waitFor({ timeout: 90_000 });

  const preview = await until(async () => {
    const found = (await app.pagesOf("velmo-app")).find((item) => /^http:\/\/127\.0\.0\.1:\d+\//.test(item.url()));
    if (!found) throw new Error("The app is not shown.");
    return found;
  }, 30_000);
  await preview.getByLabel("What was it?").fill("Team lunch");
  await preview.getByLabel("Amount").fill("96");
  await preview.getByRole("button", { name: "Add expense" }).click();
  await preview.locator("#total", { hasText: "€ 96.00" }).waitFor();
  await takeThemeScreenshots(page, "7-running");

  const { recent } = await page.evaluate(() => velmoDesktop.local.folders());
  const text = (name: string) => readFileSync(join(recent[0]!.dir, name), "utf8");
  await page.getByRole("tab", { name: /Changes/ }).click();
  await button("Accept all").click();
  await page.getByText(/^\d+ files accepted$/).waitFor();

  const green = STYLES.replace("#b5480f", "#1f7a4a");
  model.say({ calls: [write("styles.css", green), write("notes.txt", "Green it is.\n")] }, { text: "The button is green now." });
  await page.getByRole("textbox", { name: "Message" }).fill("Make the button green");
  await page.keyboard.press("Enter");
  await page.getByText("The button is green now.").waitFor({ timeout: 60_000 });
  await page.getByLabel("Task status: Completed").waitFor({ timeout: 60_000 });
  await page.getByRole("tab", { name: /Changes/ }).click();
  await button(/^styles\.css/).click();
  await page.getByLabel("Hunk 1").waitFor();
  await takeThemeScreenshots(page, "8-changes");
  await button("Accept notes.txt").click();
  await button("Reject styles.css").click();
  await button("Reject styles.css").click();
  await page.getByText("styles.css: put back.").waitFor();
  await button("Bring back styles.css").waitFor();
  expect([text("styles.css"), text("notes.txt")]).toEqual([STYLES, "Green it is.\n"]);
});
