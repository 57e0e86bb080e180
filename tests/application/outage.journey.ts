/*
 * Simulates an outage with two local servers: one that the app probes to see whether it is online,
 * and a scripted model that fails three times before it answers. Stopping and restarting the probe
 * server decides what `checked` returns, while the test follows the task through waiting, going
 * on, being left and resuming.
 */
import { createServer, type Server } from "node:http";
import { expect, test } from "vitest";
import type { VelmoDesktop } from "../../app/bridge/channels.ts";
import { newPerson, signIn } from "../accounts.ts";
import { freePort, launch, until } from "../launch.ts";
import { startModelServer } from "../model-server.ts";
import { openNewTask } from "../new-task.ts";
import { takeScreenshot } from "../screenshots.ts";

declare const velmoDesktop: VelmoDesktop;

test("a task interrupted by a lost connection says that it waits, and resumes automatically", async () => {
  const port = await freePort();
  const answers = () => createServer((_request, response) => response.end()).listen(port, "127.0.0.1");
  // Open connections are cut first, because `close` alone only refuses new ones and the probe
  // could still get an answer over an old one.
  const goAway = (server: Server) => {
    server.closeAllConnections();
    server.close();
  };
  let network = answers();
  const model = await startModelServer();
  const env = { VELMO_TEST_MODEL_URL: model.url, VELMO_NETWORK_PROBE_URL: `http://127.0.0.1:${port}` };
  const app = await launch({ env });
  const { page } = app;
  await signIn(app, (await newPerson(app, "ada")).token);
  const checked = () => page.evaluate(() => velmoDesktop.local.workspace.action({ type: "network:check" }));
  const box = await openNewTask(page, "Letter");
  const folder = page.getByRole("button", { name: /^Show the folder letter/ });
  await folder.click();
  const shown = await folder.getAttribute("title");
  await until(() => expect(app.opened()).toEqual([shown]));

  goAway(network);
  // The app has to know that it is offline before the message goes out.
  await until(async () => expect(await checked()).toBe(false));
  const fails = { status: 400, body: "No route to the model." };
  // One failure each for the first send, "Go on now" and "Try again"; the fourth request, after
  // the connection returns, gets the letter.
  model.say({ fails }, { fails }, { fails }, { text: "Dear Leah," });
  await box.fill("Write a letter");
  await box.press("Enter");
  await page.getByLabel("Task status: Waiting for the connection").waitFor({ timeout: 40_000 });
  await page.getByText("Waiting for the connection. Velmo goes on by itself once it is back.").waitFor();
  await takeScreenshot(page, "outage");
  expect(await page.getByRole("button", { name: "Try again" }).count()).toBe(0);

  // The person can skip the check, or leave the task as it is.
  await page.getByRole("button", { name: "Go on now" }).click();
  await page.getByText("You told Velmo to go on.").waitFor();
  const leave = page.getByRole("button", { name: "leave it" });
  await leave.click({ timeout: 40_000 });
  await page.getByRole("button", { name: "Try again" }).click();

  // This button shows that the third failure has put the task back into waiting, so the restored
  // connection is what resumes it.
  await leave.waitFor({ timeout: 40_000 });
  network = answers();
  await checked();
  await page.getByText("The connection is back, and Velmo goes on.").waitFor();
  await page.getByText("Dear Leah,").waitFor();
  expect(await page.getByText("do not redo finished steps").count()).toBe(0);
  goAway(network);
});
