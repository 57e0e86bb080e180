/*
 * Builds a real Android project with Gradle in the launched app, while a scripted model calls the
 * build tools. One long test goes through the agent's build, the install link, the backup and
 * return of the signing key, and automatic builds with a repair. The order matters: later steps
 * use the same folder, tools and key, and compare with the build state left by the first build.
 * `putOnPhone` acts as the phone and fetches the install link over HTTP.
 */
import { execFileSync } from "node:child_process";
import { mkdirSync, readdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import type { Locator } from "playwright-core";
import { expect, test } from "vitest";
import type { VelmoDesktop } from "../../app/bridge/channels.ts";
import { androidFiles } from "../../app/builds/fixture.ts";
import { lanAddresses } from "../../app/builds/lan-address.ts";
import { launchForAda } from "../accounts.ts";
import { answer, until } from "../launch.ts";
import { newTask, openPageOf } from "../new-task.ts";
import { afterFile } from "../test-cleanup.ts";
import { startToolchainLab } from "../toolchain-lab.ts";

declare const velmoDesktop: VelmoDesktop;

test("a folder becomes a signed Android app in dist/", async () => {
  const { model, app } = await launchForAda();
  const { page, home } = app;
  const data = join(home, "config/Velmo Test");
  const { catalog } = await startToolchainLab(home);
  // The catalog must be in place before the first build asks for tools, so that they come from the
  // local lab.
  mkdirSync(join(data, "Local Server Data/downloads"), { recursive: true });
  writeFileSync(join(data, "Local Server Data/downloads/toolchains.json"), JSON.stringify(catalog));
  // Gradle's daemon keeps running for the next build.
  const env = { ...process.env, GRADLE_USER_HOME: join(data, "toolchains/gradle-home") };
  afterFile(() => execFileSync("gradle", ["--stop"], { env, stdio: "ignore" }));

  const { id, folder } = await newTask(page, "Notes");
  // Leaves out the project's `gradlew` script, so the build has to use the installed Gradle, as
  // the output "$ gradle" shows below.
  const { gradlew: _none, ...files } = androidFiles();
  for (const [name, text] of Object.entries(files)) {
    mkdirSync(dirname(join(folder, name)), { recursive: true });
    writeFileSync(join(folder, name), text);
  }

  // The second reply is given only when the build tool has returned its result, so its text marks
  // the end of the build.
  model.say(
    { calls: [{ name: "velmo_build_start", args: { directory: folder, kind: "Mobile App" } }] },
    { text: "It is in dist/." },
  );
  const box = await openPageOf(page, id);
  await box.fill("Build me an APK of it");
  await box.press("Enter");

  const plan = page.getByRole("region", {
    name: "Build “Notes” 1.0.0 as an APK (to install on a phone) and an AAB (for Google Play)?",
  });
  await plan.getByText("Build APK and AAB with Gradle").waitFor({ timeout: 60_000 });
  await answer(plan.getByRole("button", { name: "Build", exact: true }));
  const tools = page.getByRole("region", { name: "Install 3 tools for Velmo Code?" });
  await answer(tools.getByRole("checkbox", { name: "I accept the Android Software Development Kit License" }));
  await answer(tools.getByRole("button", { name: "Install" }));

  // The page can be reloaded during the build.
  const running = page.getByRole("region", { name: "Building Notes for Android" });
  await running.getByRole("button", { name: "Stop" }).waitFor({ timeout: 60_000 });
  // The build runs outside the page. After loading again, the card must find it and continue with
  // its output.
  await page.reload();
  await running.getByText(/\$ gradle/).waitFor({ timeout: 60_000 });

  await page.getByText("It is in dist/.").waitFor({ timeout: 100_000 });
  const card = page.getByRole("region", { name: "Notes is ready to install" });
  await card.getByText(/^Version 1\.0\.0 · \d+ KB · com\.example\.notes$/).waitFor();
  const said = await page.locator("[data-turn]").innerText();
  // The card belongs above the agent's closing words, so its title has to come earlier in the text
  // of the turn.
  expect(said.indexOf("Notes is ready")).toBeLessThan(said.indexOf("It is in dist/."));
  await putOnPhone(card);
  // Calls the bridge directly with values that the page's own buttons wouldn't send: a folder that
  // isn't open, a file that isn't a build result and an unknown kind.
  const refusals = await page.evaluate((dir) => {
    const { build } = velmoDesktop;
    return Promise.all([build.status("/usr"), build.saveArtifact(dir, "/etc/passwd"), build.start(dir, "ios")]);
  }, folder);
  expect(refusals.map((answer) => "error" in answer && answer.error)).toEqual([
    "That folder is not open in Velmo.",
    "That file is not one this build made, or it is gone.",
    "Unknown kind of build.",
  ]);
  const [report] = model.work().at(-1)!.results;
  expect(report).toMatch(/^status: succeeded\nproject: Android app -- Notes 1\.0\.0\n/);
  expect(report).toContain("ok: APK signed with this app's upload key");
  expect(readdirSync(join(folder, "dist")).sort()).toEqual(["Notes-1.0.0.aab", "Notes-1.0.0.apk"]);
  expect(model.work()[0]!.tools).toEqual(
    expect.arrayContaining(["velmo_build_start", "velmo_build_status", "velmo_toolchains_ensure", "velmo_toolchains_list"]),
  );
  // Keeps the signing keys out of commits.
  expect(readFileSync(join(folder, ".gitignore"), "utf8")).toContain(".velmo/keys/");

  // Undoing all changes of the task keeps the app's signing key.
  await page.evaluate(([dir, task]) => velmoDesktop.local.changes.reject(dir, task, null), [folder, id] as const);

  // Simulates a clone on another computer: the folder without files that Git ignores, and the key from its backup.
  const signedWith = readFileSync(join(folder, ".velmo/build-state.json"), "utf8");
  const backUp = (dir: string) => page.evaluate((dir) => velmoDesktop.build.exportKey(dir), dir);
  expect(await backUp("/usr")).toEqual({ ok: false, error: "That folder is not open in Velmo." });
  // Not awaited here, because it resolves only after the two dialogs below have been answered.
  const saved = backUp(folder);
  const backup = join(home, "notes.velmokey");
  const where = await app.dialog("Back up the signing key");
  await where.getByLabel("Path").fill(backup);
  await where.getByRole("button", { name: "Save backup" }).click();
  const told = await app.dialog(/^Signing key backed up/);
  // Six groups of four characters joined by hyphens, five with a hyphen after them and one
  // without. The text is taken from the dialog because the restore below needs it.
  const passphrase = /(?:[A-Z2-9]{4}-){5}[A-Z2-9]{4}/.exec((await told.getByRole("dialog").textContent())!)![0];
  await told.getByRole("button", { name: "Done" }).click();
  expect(await saved).toEqual({ ok: true, path: backup });
  // Deletes the key in the project and the app's own copy. With either one left, the build could
  // sign without asking for the backup.
  for (const kept of [join(folder, ".velmo/keys"), join(data, "upload-keys")]) rmSync(kept, { recursive: true });

  model.say({ calls: [{ name: "velmo_build_start", args: { directory: folder, formats: "apk" } }] }, { text: "It is new." });
  await box.fill("Build it once more");
  await box.press("Enter");
  await answer(page.getByRole("button", { name: "Build", exact: true }));
  const lost = page.getByRole("region", { name: "Bring back the key that signs “Notes”?" });
  await lost.getByRole("button", { name: "Make a new key" }).waitFor({ timeout: 60_000 });
  await answer(lost.getByRole("button", { name: "Restore from a backup…" }));
  const choose = await app.dialog("Choose the key’s backup");
  await choose.getByLabel("Path").fill(backup);
  await choose.getByRole("button", { name: "Open" }).click();
  // The wrong passphrase comes first. The app must then ask again instead of giving up or making a
  // new key.
  for (const typed of ["not this one", passphrase]) {
    const prompt = await app.prompt();
    await prompt.getByLabel("Passphrase", { exact: true }).fill(typed);
    // The window can close while the click is still in progress, which makes the click fail
    // although it worked.
    await prompt
      .getByRole("button", { name: "Restore the key" })
      .click()
      .catch(() => {});
    // Waits for the old window to go, so that the next round doesn't pick it up as the new prompt.
    await until(() => expect(prompt.isClosed()).toBe(true));
  }
  await page.getByText("It is new.").waitFor({ timeout: 100_000 });
  expect(model.work().at(-1)!.results.at(-1)).toContain("ok: APK signed with this app's upload key");
  const { uploadKey } = JSON.parse(readFileSync(join(folder, ".velmo/build-state.json"), "utf8"));
  // The same key signs again. With another key, Android would refuse the new APK as an update of
  // the installed app.
  expect(uploadKey).toBe(JSON.parse(signedWith).uploadKey);
  // The passphrase opens the backup, so it must not end up in the app's output.
  expect(app.output()).not.toContain(passphrase);

  // With automatic builds enabled, a finished mobile app is built after the person's approval. Compiler errors are sent to the agent, whose
  // shell commands report no edited files.
  await page.evaluate(() => velmoDesktop.build.settings({ autoBuildApk: true }));
  const manifest = "app/src/main/AndroidManifest.xml";
  const bash = (command: string) => ({ name: "bash", args: { command, description: "Changes the manifest" } });
  const press = (name: string) => answer(page.getByRole("button", { name, exact: true }));
  // The first command puts "oops" before each line of the manifest, which breaks the build. The
  // third reply answers the error report and removes it again.
  model.say(
    { calls: [bash(`sed -i 's/^/oops/' ${manifest}`)] },
    { text: "The tides are in." },
    { calls: [bash(`sed -i 's/^oops//' ${manifest}`)] },
    { text: "It compiles." },
  );
  await box.fill("Build this as a mobile-first app designed for phones: a tide clock");
  await box.press("Enter");
  await press("Allow once");
  await press("Install");
  await press("Build");
  await page.getByText("The agent is repairing the project (try 1 of 3).").waitFor({ timeout: 100_000 });
  // The repair is a new command and a new build, so the person approves both again.
  await press("Allow once");
  await press("Build");
  // Earlier cards have the same title, so the newest one is taken.
  await card.last().getByText("Built automatically, attempt 2").waitFor({ timeout: 100_000 });
  expect(JSON.stringify(model.work().at(-1)!.body.messages)).toContain("The automatic APK build failed at `Build APK and AAB");
});

/** Opens the install link like a phone that scans the QR code. */
async function putOnPhone(card: Locator) {
  await card.getByRole("button", { name: "Install on phone" }).click();
  const install = card.getByRole("region", { name: "Install on phone" });
  // Without a local network address no link can be offered. The test then checks the explanation
  // and skips the download.
  if (!(await lanAddresses()).length) {
    await install.getByText("This computer is not on a Wi-Fi or local network").waitFor();
    return;
  }
  const url = await install.getByText(/^http:/).innerText();
  await install.getByRole("img", { name: "QR code to install the app" }).waitFor();
  // Reads the response to its end, since the link stops working only after a complete download.
  const apk = Buffer.from(await (await fetch(url)).arrayBuffer());
  // An APK is a ZIP archive, and these start with the letters "PK".
  expect(apk.subarray(0, 2).toString()).toBe("PK");
  await install.getByText("Downloaded to the phone. The link has now stopped working.").waitFor();
  await install.getByRole("button", { name: "Close" }).click();

  // A reload hides the link, so the link must stop working.
  await card.getByRole("button", { name: "Install on phone" }).click();
  const next = await install.getByText(/^http:/).innerText();
  // Shows that the new link works before the reload. `HEAD` fetches no content, so it doesn't
  // count as the download that ends the link.
  expect((await fetch(next, { method: "HEAD" })).status).toBe(200);
  await card.page().reload();
  // Expects the connection itself to fail, not an error status, and tries repeatedly because the
  // link may end shortly after the reload.
  await until(() => expect(fetch(next, { method: "HEAD" })).rejects.toThrow());
}
