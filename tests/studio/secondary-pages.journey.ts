import { writeFileSync } from "node:fs";
import { join } from "node:path";
import { beforeAll, expect, test } from "vitest";
import type { VelmoDesktop } from "../../app/bridge/channels.ts";
import { launchForAda, type newPerson, signIn } from "../accounts.ts";
import { goTo, type Running, until } from "../launch.ts";
import type { ModelServer } from "../model-server.ts";
import { newNamedTask } from "../new-task.ts";

declare const velmoDesktop: VelmoDesktop;

let model: ModelServer;
let app: Running;
let page: Running["page"];
let person: Awaited<ReturnType<typeof newPerson>>;
beforeAll(async () => {
  ({ model, app, person } = await launchForAda());
  page = app.page;
});

const link = (name: string | RegExp) => page.getByRole("link", { name });
const button = (name: string | RegExp) => page.getByRole("button", { name, exact: true });

/** Reports an agent run like the shell of one of the person's computers. */
async function report(about: Record<string, unknown>) {
  const headers = { authorization: `Bearer ${person.token}`, "content-type": "application/json" };
  const answer = await fetch(`${app.server}/api/agent-runs`, { method: "POST", headers, body: JSON.stringify(about) });
  expect(answer.ok).toBe(true);
}

test("Activity lists agent runs of the cloud, this and another computer, updates while open, and opens local ones", async () => {
  const { id: taskId } = await newNamedTask(page, "Roses");
  const run = { phase: "start", agentName: "Velmo Code" };
  await report({ ...run, runId: "elsewhere", contextId: "ses_elsewhere", startedAt: Date.now() - 600_000 });
  await report({ ...run, runId: "here", contextId: taskId, startedAt: Date.now() });
  model.say({ text: "Balloons." });
  await person.account.newBrimlo().newChat("Plan the party", "velmo/pro");

  await button("More").click();
  await page.getByRole("menuitem", { name: "Activity" }).click();
  const rows = page.getByRole("list", { name: "Agent runs" }).getByRole("listitem");
  const row = (text: string) => rows.filter({ hasText: text });
  await row("Plan the party").getByText("Done").waitFor();
  await row("Roses").getByText("Running").waitFor();
  await row("Another computer").getByText("Running").waitFor();
  await report({ phase: "end", runId: "elsewhere", status: "failed", error: "Velmo Code hit an error and stopped." });
  await row("Another computer · Velmo Code hit an error").getByText("Failed").waitFor();
  expect(await row("Another computer").getByRole("link").count()).toBe(0);

  const hide = (hidden: boolean) =>
    page.evaluate((hidden) => {
      Object.defineProperty(document, "hidden", { value: hidden, configurable: true });
      document.dispatchEvent(new Event("visibilitychange"));
    }, hidden);
  await hide(true);
  await report({ phase: "end", runId: "here", status: "completed" });
  await page.waitForTimeout(6_000);
  expect(await row("Roses").textContent()).toContain("Running");
  await hide(false);
  await row("Roses").getByText("Done").waitFor();

  await page.getByRole("tab", { name: "Cloud" }).click();
  await until(async () => expect(await rows.count()).toBe(1));
  await page.getByRole("tab", { name: "This PC" }).click();
  await row("Roses").getByRole("link").click();
  await page.waitForURL(`**/local/${taskId}`);

  // A deleted task is still listed as a run on this computer.
  await page.getByRole("navigation", { name: "Primary" }).getByRole("link", { name: "Roses" }).click({ button: "right" });
  await page.getByRole("menuitem", { name: "Delete" }).click();
  await page.getByRole("alertdialog").getByRole("button", { name: "Delete" }).click();
  await page.waitForURL("http://velmo-app.localhost/");
  await button("More").click();
  await page.getByRole("menuitem", { name: "Activity" }).click();
  await until(async () => expect([await row("This PC").count(), await row("This PC").getByRole("link").count()]).toEqual([1, 0]));
});

test("Activity reports an outdated server, and keeps its list if a later request fails", async () => {
  let method = "listRunsOfAgents";
  await page.routeWebSocket(/\/api$/, (socket) => {
    const server = socket.connectToServer();
    socket.onMessage((text) => server.send(String(text).replace("listAgentRuns", method)));
  });
  await page.goto("http://velmo-app.localhost/activity");
  await page.getByText("This isn’t available yet. It arrives with the next Velmo update.").waitFor();
  const look = () => page.evaluate(() => window.dispatchEvent(new Event("focus")));
  method = "listAgentRuns";
  await look();
  await page.getByText("Plan the party").first().waitFor();
  method = "listRunsOfAgents";
  const failed = page.waitForEvent("console", (message) => message.text().includes("Failed to load agent runs"));
  await look();
  await failed;
  expect(await page.getByRole("list", { name: "Agent runs" }).isVisible()).toBe(true);
  method = "listAgentRuns";
});

test("Computers opens the page of a task kind, whose examples fill the composer; its game is playable", async () => {
  await link("New task").click();
  await button("Cloud").click();
  await page.getByRole("menuitemradio", { name: "New folder" }).click();
  await link("Computers").first().click();
  await link("New cloud task").click();
  await button("Cloud").waitFor();
  await link("Computers").first().click();
  await link("Make a game").click();
  await page.waitForURL("**/studio/game");
  const box = page.getByRole("combobox", { name: "Message" });
  const example = button("Side Scroller");
  await example.click();
  await until(async () => expect(await box.inputValue()).not.toBe(""));
  const written = await box.inputValue();
  await box.fill("Something else");
  await example.click();
  await until(async () => expect(await box.inputValue()).toBe(written));
  await box.fill("");

  const game = page.getByRole("img", { name: /^Velmo Run/ });
  await game.focus();
  await page.keyboard.press("Space");
  await button(/^SCORE [1-9]/).waitFor();
  await button(/^GAME OVER - SCORE \d+ - CLICK TO RETRY$/).click();
  await button(/^SCORE \d+$/).waitFor();

  await goTo(page, "/studio/nothing");
  await page.waitForURL("http://velmo-app.localhost/");
});

test("a channel uses the agent that was created and selected for it", async () => {
  await link(/^Agents/).click();
  await button("New agent").click();
  await page.getByLabel("Agent name").fill("Researcher");
  await page.keyboard.press("Enter");
  await button("Researcher").click();
  await page.getByText("This channel runs as Researcher").waitFor();
  model.reset();
  model.say({ text: "Flour is up." });
  await page.getByRole("combobox", { name: "Message" }).fill("Flour prices in March");
  await page.keyboard.press("Enter");
  await page.getByText("Flour is up.").waitFor();
  expect(JSON.stringify(model.work()[0])).toContain("Researcher");
  expect(await person.account.listAgentRuns()).toContainEqual(
    expect.objectContaining({ agentName: "Researcher", contextTitle: "Flour prices in March" }),
  );
});

test("the coworkers service is embedded in the agents' page, also when it loads slowly", async () => {
  writeFileSync(join(app.home, "config/Velmo Test/Local Server Data/settings.json"), JSON.stringify({ coworkersEnabled: true }));
  let arrive = () => {};
  const late = new Promise<void>((resolve) => {
    arrive = resolve;
  });
  await page.route("**/coworkers/**", async (route) => {
    await late;
    await route.continue();
  });
  await page.clock.install();
  await page.goto("http://velmo-app.localhost/agent");
  await page.getByRole("status", { name: "Loading agents" }).waitFor();
  await page.clock.fastForward(20_000);
  await page.getByRole("alert").getByText("Agents are taking too long to load.").waitFor();
  arrive();
  await page.frameLocator("iframe[title='Velmo Agent']").getByRole("link", { name: "Researcher" }).waitFor();
  await until(async () => expect(await page.getByRole("alert").count()).toBe(0));

  await page.unroute("**/coworkers/**");
  await page.route("**/coworkers/**", (route) => route.abort());
  await page.reload();
  await page.getByRole("alert").getByText("could not reach its server").waitFor();
  await page.unroute("**/coworkers/**");
  await page.frameLocator("iframe[title='Velmo Agent']").getByRole("link", { name: "Researcher" }).waitFor();
});

test("a draft from before the sign-in is restored, but without private keys", async () => {
  const atAgents = async (text: string) => {
    await page.evaluate(() => velmoDesktop.auth.clear());
    await page.goto("http://velmo-app.localhost/agent?prompt=Plan+it");
    const box = page.getByRole("textbox", { name: "Message" });
    await until(async () => expect(await box.inputValue()).toBe("Plan it"));
    await box.fill(text);
    await button("Send").click();
    await page.getByRole("dialog").waitFor();
    await signIn(app, person.token);
    return page.getByRole("combobox", { name: "Message" });
  };
  const written = await atAgents("Plan the summer party");
  await until(async () => expect(await written.inputValue()).toBe("Plan the summer party"));
  await written.fill("");
  const key = "-----BEGIN OPENSSH PRIVATE KEY-----\nb3BlbnNzaC1rZXktdjEAAAAA\n-----END OPENSSH PRIVATE KEY-----";
  await atAgents(key);
  expect(await page.evaluate(() => JSON.stringify({ ...sessionStorage }))).not.toContain("b3BlbnNzaC1rZXk");
  expect(await written.inputValue()).toBe("");
});
