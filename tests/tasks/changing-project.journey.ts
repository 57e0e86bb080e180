/*
 * Drives the desktop app through one task whose project changes from a plain page to a server, to
 * another server and back to a page, and checks after each turn that the preview has followed. The
 * model's replies are queued before the message that uses them is sent, so the tool calls and
 * their order are fixed. The steps build on each other: the undo near the end has to take back the
 * work of all three turns.
 */
import { mkdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import type { VelmoDesktop } from "../../app/bridge/channels.ts";
import { newPerson, signIn } from "../accounts.ts";
import { answer, goTo, launch, until } from "../launch.ts";
import { startModelServer } from "../model-server.ts";
import { pickFolder } from "../new-task.ts";
import { engineOf, openTask } from "../running-engine.ts";
import { takeScreenshot, takeSizeScreenshots } from "../screenshots.ts";

declare const velmoDesktop: VelmoDesktop;

const page = (heading: string) => `<!doctype html><title>${heading}</title><h1>${heading}</h1>`;
const server = (heading: string) =>
  `require("node:http").createServer((_, response) => response.setHeader("content-type", "text/html").end(${JSON.stringify(page(heading))})).listen(process.env.PORT, "127.0.0.1")`;

test("the Preview shows what the folder holds, whichever kind of project that is, also after an undo", {
  timeout: 300_000,
}, async () => {
  const model = await startModelServer();
  const app = await launch({ env: { VELMO_TEST_MODEL_URL: model.url, SHELL: "/bin/bash" } });
  const dir = join(app.home, "shop");
  mkdirSync(dir);
  writeFileSync(join(dir, "index.html"), page("Before"));
  const person = await newPerson(app, "ada");
  person.end();
  await signIn(app, person.token);
  await pickFolder(app, dir);
  expect(await app.page.evaluate(() => velmoDesktop.local.start())).toEqual({ ok: true });
  const task = await openTask(engineOf(app), dir);
  // A common laptop with a scaled display. The panel opens by itself.
  await app.page.setViewportSize({ width: 1024, height: 640 });
  await goTo(app.page, `/local/${task.id}`);
  const button = (name: string) => app.page.getByRole("button", { name, exact: true });
  const allow = () => answer(button("Allow once"));
  const tab = (name: string | RegExp) => app.page.getByRole("tab", { name }).click();

  // Compares the whole list of local pages, so a leftover preview of the previous project fails
  // the check just as a missing one does. Waiting for the completed status keeps the next message
  // from being sent during a turn.
  const shows = async (heading: string) => {
    await until(async () => {
      const pages = (await app.pagesOf("velmo-app")).filter((item) => item.url().startsWith("http://127.0.0.1:"));
      // The short timeout makes one attempt fail quickly while a page is being replaced, which
      // leaves time for further attempts within the 60 seconds.
      expect(await Promise.all(pages.map((item) => item.innerText("h1", { timeout: 1_000 })))).toEqual([heading]);
    }, 60_000);
    await app.page.getByLabel("Task status: Completed").waitFor();
  };

  const write = (name: string, content: string) => ({ name: "write", args: { filePath: join(dir, name), content } });
  const manifest = (dev: string) => write("package.json", JSON.stringify({ name: "shop", scripts: { dev } }));
  const run = { calls: [{ name: "velmo_preview_run", args: { directory: dir } }] };
  const reports: string[] = [];
  // A reply may be a function of the tool results. The call before it is the preview run, so the
  // last result is that run's report.
  const done = ({ results }: { results: string[] }) => {
    reports.push(results.at(-1)!);
    return { text: "Done." };
  };

  // The run stands in a reply of its own, so both files exist before the preview starts.
  model.say({ calls: [write("server.js", server("Server")), manifest("node server.js")] }, run, done);
  await task.say("Store the orders.");
  await allow();
  await shows("Server");
  await takeScreenshot(app.page, "small-window");

  const read = { name: "read", args: { filePath: join(dir, "package.json") } };
  model.say({ calls: [read] }, { calls: [write("app.js", server("App")), manifest("node app.js")] }, run, done);
  await task.say("Make an app of it.");
  await allow();
  await shows("App");
  expect(reports).toEqual([expect.stringContaining("status: running"), expect.stringContaining("status: running")]);

  // This turn doesn't call the preview tool: the preview has to notice by itself that the server
  // is gone and that the one page left isn't called index.html.
  const command = "rm package.json server.js app.js index.html; printf '<title>Menu</title><h1>Menu</h1>' > menu.html";
  model.say({ calls: [{ name: "bash", args: { command, description: "Makes it a page" } }] }, { text: "Done." });
  await task.say("Make it one page again.");
  await allow();
  await shows("Menu");
  await takeSizeScreenshots(app.page, "changed-project");

  await tab(/Changes/);
  await takeSizeScreenshots(app.page, "changed-project-changes");
  await button("Undo all changes").click();
  await button("Undo all?").click();
  await tab("Preview");
  // index.html is older than the task and was deleted by a shell command, so the undo has to cover
  // more than the files written with the write tool.
  await shows("Before");
  await tab(/Changes/);
  await button("Bring all back").click();
  await tab("Preview");
  await shows("Menu");

  // Here the panel would cover the chat.
  await app.page.setViewportSize({ width: 800, height: 600 });
  await button("Hide the panel").click();
  await takeScreenshot(app.page, "show-the-app");
  await button("Show the app").click();
  await app.page.getByRole("tab", { name: "Preview", selected: true }).waitFor();
  expect(await button("Show the app").count()).toBe(0);
});
