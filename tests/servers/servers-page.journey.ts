import { spawnSync } from "node:child_process";
import { createHash } from "node:crypto";
import { existsSync, mkdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { beforeAll, expect, test } from "vitest";
import type { VelmoDesktop } from "../../app/bridge/channels.ts";
import { BackupStore } from "../../app/remote/change-backups.ts";
import { newPerson, signIn } from "../accounts.ts";
import { goTo, launch, type Running, until } from "../launch.ts";
import { takeScreenshot } from "../screenshots.ts";
import { PASSWORD, type ServerLab, startServerLab } from "../server-lab.ts";

declare const velmoDesktop: VelmoDesktop;

let lab: ServerLab;
let app: Running;
beforeAll(async () => {
  lab = await startServerLab();
  app = await launch({ env: { SSH_AUTH_SOCK: "" } });
  mkdirSync(join(app.home, ".ssh"), { mode: 0o700 });
  const person = await newPerson(app, "ada");
  person.end();
  await signIn(app, person.token);
});

test("a server is added, tested and used manually; its terminal survives a reconnect and other pages", async () => {
  const { page } = app;
  const file = join(lab.home("words"), "made.txt");
  writeFileSync(file, "made");
  // The saved change belongs to a server with its own id, which isn't in the server list. It has
  // the same host, port and user name as the server that is added below.
  const address = { id: "earlier", name: "Earlier", host: "127.0.0.1", port: lab.port, username: "words" };
  // The undo at the end of the test depends on these values: the content null stands for a file
  // that didn't exist before the change, so undoing it deletes made.txt, and the hash is that of
  // the text the file has now.
  await new BackupStore(join(app.home, "config", "Velmo Test", "remote-backups")).save({
    host: { ...address, askBeforeChanges: false },
    file,
    content: null,
    afterHash: createHash("sha256").update("made").digest("hex"),
  });
  await goTo(page, "/servers");
  await page.getByText("No servers yet").waitFor();
  await page.getByRole("button", { name: "Add server" }).click();
  const form = page.getByRole("dialog", { name: "Add a server" });
  await form.getByLabel("Name").fill("Dev box");
  await form.getByLabel("Address").fill("me@127.0.0.1");
  await form.getByLabel("User").fill("words");
  await form.getByLabel("Port").fill(String(lab.port));
  // Escape must not lose the input. The following Save reports just the missing answer and then
  // the address, so the other fields still have to be filled after "Keep editing".
  await page.keyboard.press("Escape");
  await page.getByRole("alertdialog", { name: "Discard what you typed?" }).getByRole("button", { name: "Keep editing" }).click();
  await form.getByRole("button", { name: "Save" }).click();
  await form.getByRole("alert").getByText("Say whether people visit").waitFor();
  await form.getByRole("radio", { name: "No", exact: true }).click();
  await form.getByRole("button", { name: "Save" }).click();
  await form.getByRole("alert").getByText("without user@").waitFor();
  await form.getByLabel("Address").fill("127.0.0.1");
  await form.getByRole("combobox", { name: "Sign in with" }).click();
  await page.getByRole("option", { name: "Password", exact: true }).click();
  await form.getByRole("button", { name: "Save" }).click();
  await form.waitFor({ state: "detached" });

  // A server that was saved from a chat message has only a guessed role, until the person chooses one.
  const edit = page.getByRole("dialog", { name: "Edit server" });
  // Reads the saved entries through the bridge and not from the form. There is one pair for each
  // server, so comparing with a list of one pair also shows that editing didn't add a second
  // entry.
  const role = () =>
    page.evaluate(async () => (await velmoDesktop.remote.list()).map(({ role, roleUnsaid }) => [role, roleUnsaid]));
  await page.evaluate(async () => {
    const [server] = await velmoDesktop.remote.list();
    await velmoDesktop.remote.save(server!.id, { ...server, role: "production", roleUnsaid: true });
  });
  // The entry was changed past the page's own form, so the page is loaded again before the dialog
  // is opened.
  await page.reload();
  // The order matters. Saving without a choice must leave ["production", true] as it was, so the
  // second pass finds no checked radio button either. After "No" the entry is ["dev", undefined],
  // and a button would be checked.
  for (const choice of [null, "No"]) {
    await page.getByRole("button", { name: "Edit" }).click();
    expect(await edit.getByRole("radio", { checked: true }).count()).toBe(0);
    if (choice) await edit.getByRole("radio", { name: choice, exact: true }).click();
    await edit.getByRole("button", { name: "Save" }).click();
    await edit.waitFor({ state: "detached" });
    expect(await role()).toEqual([choice ? ["dev", undefined] : ["production", true]]);
  }

  const card = page.getByRole("region", { name: "Dev box", exact: true });
  await card.getByRole("button", { name: "Test" }).click();
  const refused = await app.dialog(/First connection to/);
  await refused.getByRole("button", { name: "Cancel" }).click();
  // The next dialog matches the same pattern, so the refused one has to be closed before another
  // is looked for.
  await until(() => expect(refused.isClosed()).toBe(true));
  await card.getByRole("alert").waitFor();
  await page.getByRole("button", { name: "Terminal", exact: true }).click();
  const identity = await app.dialog(/First connection to/);
  await identity.getByRole("button", { name: "It matches, connect" }).click();
  const asks = await app.prompt();
  await asks.getByLabel("Password", { exact: true }).fill(PASSWORD);
  await asks.getByRole("checkbox").check();
  // Enter submits the prompt, and its window can close before the key press is complete. The press
  // then rejects, which is no failure of the test.
  await asks.keyboard.press("Enter").catch(() => {});

  const terminal = page.getByRole("region", { name: "Terminal: Dev box" });
  const screen = terminal.locator(".xterm-rows");
  // The terminal's rows exist while it is still connecting, so both conditions are needed before
  // anything is typed.
  const opened = async () => {
    await screen.waitFor({ state: "attached" });
    await terminal.getByText("Connecting to Dev box…").waitFor({ state: "detached" });
  };
  await opened();
  // Two-byte characters that arrive one byte at a time.
  await page.keyboard.type("for b in 'gr\\303' '\\274n-'; do printf $b; sleep 0.2; done; echo $((40+2))\n");
  // The bytes 303 and 274 (octal) are "ü" in UTF-8, and the loop sends them 0.2 seconds apart. The
  // sum is computed by the shell: the typed line contains $((40+2)), so "42" can only come from
  // its output. The later commands use the same trick.
  await screen.getByText("grün-42").first().waitFor();
  // The failed test is no longer shown once the server is connected.
  await card.getByRole("alert").waitFor({ state: "detached" });

  // The option -a combines the conditions, so this finds sshd processes with an established
  // connection on the lab's port, and -t prints just their process ids. Without a match the list
  // is empty.
  const sessions = () => {
    const of = ["-t", "-a", "-c", "sshd", `-iTCP:${lab.port}`, "-sTCP:ESTABLISHED"];
    return (spawnSync("lsof", of, { encoding: "utf8" }).stdout.match(/\d+/g) ?? []).map(Number);
  };
  // Child processes end with their session.
  const loseLine = () => sessions().map((pid) => spawnSync("kill", ["-KILL", String(pid)]));
  loseLine();
  await screen.getByText("connection lost; reconnecting…").waitFor();
  await screen.getByText("reconnected: this is a new shell").waitFor({ timeout: 30_000 });
  await page.keyboard.type("echo again-$((1+1))\n");
  await screen.getByText("again-2").first().waitFor();

  // A program with endless output must not block the application.
  await page.keyboard.type(
    "timeout 5 yes 'one line of a long log'; timeout 3 sh -c 'while :; do echo x; done'; echo calm-$((1+1))\n",
  );
  // The two endless programs are stopped after 5 and 3 seconds, so this text follows about 8
  // seconds of uninterrupted output and appears only if the terminal has worked through it.
  await screen.getByText("calm-2").first().waitFor();

  // Programs continue while another page is shown, and closing needs a confirmation.
  await page.keyboard.press("Control+l");
  // The sleeping program keeps the terminal busy. Both the window's question and the terminal's
  // question below depend on it.
  await page.keyboard.type("echo kept-$((1+1)); sleep 600; echo over\n");
  await screen.getByText("kept-2").first().waitFor();
  await page.getByRole("link", { name: "Connectors" }).first().click();
  await terminal.waitFor({ state: "detached" });
  await page.goBack();
  await screen.getByText("kept-2").first().waitFor();
  await page.setViewportSize({ width: 900, height: 600 });
  // While the terminal has no box, y and height are 0 and the first comparison fails, so the check
  // is repeated until the terminal is laid out within the 600 pixels of the window.
  await until(async () => {
    const { y = 0, height = 0 } = (await terminal.boundingBox()) ?? {};
    expect([y >= 48, y + height <= 600]).toEqual([true, true]);
  });
  await takeScreenshot(page, "small");
  // Closing the window needs a confirmation, too.
  await page.getByRole("heading", { name: "Servers" }).click();
  await (await app.menu()).getByRole("menuitem", { name: "Close Window" }).click();
  const closing = await app.dialog("Close the window while something is running?");
  await closing.getByText("in a terminal on Dev box").waitFor();
  await closing.getByRole("button", { name: "Keep it open" }).click();
  const close = terminal.getByRole("button", { name: "Close terminal" });
  const question = page.getByRole("alertdialog", { name: "Close this terminal?" });
  await close.click();
  await question.getByRole("button", { name: "Cancel" }).click();
  // The click returns the focus to the terminal, so that Ctrl+C reaches the sleeping program. The
  // output "idle-2" then shows that the shell accepts commands again.
  await terminal.locator(".xterm-screen").click();
  await page.keyboard.press("Control+c");
  await page.keyboard.type("echo idle-$((1+1))\n");
  await screen.getByText("idle-2").first().waitFor();
  await page.keyboard.press("Shift+F6");
  await page
    .locator(":focus")
    .and(page.getByRole("button", { name: "Terminal", exact: true }))
    .waitFor();
  await close.click();
  await terminal.waitFor({ state: "detached" });
  // Nothing is running any more, so the same button closes the terminal without the question that
  // it asked before.
  expect(await question.count()).toBe(0);

  await page.getByRole("button", { name: "Terminal", exact: true }).click();
  await opened();
  await page.reload();
  // The index starts at 0, so this waits for two entries: one for the terminal closed by its
  // button, and one for the terminal that ended with the reload.
  await page.getByText("You closed a terminal on Dev box").nth(1).waitFor();
  await page.getByRole("button", { name: "Test" }).click();
  await page.getByText(/Connected as words/).waitFor();
  await takeScreenshot(page, "servers");

  // After undoing a change by keyboard, the focus is in the list.
  await page.getByRole("button", { name: "Undo" }).press("Enter");
  await page.getByText("You undid Velmo Code’s change to").waitFor();
  await until(async () => expect(await page.locator(":focus").textContent()).toBe("Recent activity"));
  expect(existsSync(file)).toBe(false);

  // When a development server is changed to production, its terminal doesn't reconnect automatically, and its card says so.
  await page.getByRole("button", { name: "Terminal", exact: true }).click();
  await opened();
  await page.getByRole("button", { name: "Edit" }).click();
  await edit.getByRole("radio", { name: "Yes", exact: true }).click();
  await edit.getByRole("checkbox", { name: /Ask me before/ }).check();
  await edit.getByRole("button", { name: "Save" }).click();
  await edit.waitFor({ state: "detached" });
  const connected = card.getByText("connected", { exact: true });
  await connected.waitFor();
  // The same loss of connection led to an automatic reconnect while the server's role was
  // development. Now the terminal has to wait for the button, and the button leads to another
  // question.
  loseLine();
  const lost = terminal.getByRole("status").getByText("The connection to this production server was lost.");
  await lost.waitFor();
  await connected.waitFor({ state: "detached" });
  await terminal.getByRole("button", { name: "Reconnect" }).click();
  await (await app.dialog(/is a production server/)).getByRole("button", { name: "Open terminal" }).click();
  await connected.waitFor();

  // Changing the address discards test results of the old one, and ends its terminal.
  await page.keyboard.type("echo busy-$((1+1)); sleep 600\n");
  await screen.getByText("busy-2").first().waitFor();
  await page.getByRole("button", { name: "Remove" }).click();
  await page.getByRole("button", { name: "Remove?" }).click();
  // Cancelling the last question keeps the server and its busy terminal, which the change of
  // address needs.
  await page.getByRole("alertdialog", { name: "Remove Dev box?" }).getByRole("button", { name: "Cancel" }).click();
  await page.getByRole("button", { name: "Edit" }).click();
  await edit.getByLabel("Address").fill("localhost");
  await edit.getByRole("button", { name: "Save" }).click();
  const ends = page.getByRole("alertdialog", { name: "Save and end the terminal?" });
  await ends.getByRole("button", { name: "Save" }).click();
  await lost.waitFor();
  await page.getByText(/Connected as words/).waitFor({ state: "detached" });

  // Reloading the page closes its open question.
  await terminal.getByRole("button", { name: "Reconnect" }).click();
  const live = await app.dialog(/is a production server/);
  // The listener is registered before the reload, because the dialog may close before the reload
  // has finished.
  const gone = live.waitForEvent("close");
  await page.reload();
  await gone;
});
