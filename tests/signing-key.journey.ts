/*
 * Backs up a signing key through the application's own dialogs and opens the resulting file with
 * the passphrase read from the screen. The key files are planted where `keyPaths` expects them,
 * and `openBackup` must return the same bytes and password.
 */
import { mkdirSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { beforeAll, expect, test } from "vitest";
import type { VelmoDesktop } from "../app/bridge/channels.ts";
import { openBackup } from "../app/builds/signing/backup.ts";
import { keyPaths } from "../app/builds/signing/key-files.ts";
import { launchForAda } from "./accounts.ts";
import type { Running } from "./launch.ts";

declare const velmoDesktop: VelmoDesktop;

let app: Running;
beforeAll(async () => {
  ({ app } = await launchForAda());
});

test("a signing key is backed up into a file that opens with the passphrase that was shown once", async () => {
  const { page } = app;
  const folder = (await page.evaluate(() => velmoDesktop.local.newTaskFolder("Notes"))) as string;
  const backUp = (dir: string) => page.evaluate((dir) => velmoDesktop.build.exportKey(dir), dir);
  // Refused for a folder that exists but isn't open, without a dialog to answer.
  expect(await backUp("/usr")).toEqual({ ok: false, error: "That folder is not open in Velmo." });

  const { file, props } = keyPaths(folder);
  mkdirSync(dirname(file), { recursive: true });
  writeFileSync(file, "a key");
  writeFileSync(props, "storePassword=secret\n");
  // Not awaited yet: the call ends after the dialogs below are answered, so waiting here would
  // hang.
  const saved = backUp(folder);
  const where = await app.dialog("Back up the signing key");
  const target = join(app.home, "notes.velmokey");
  expect(await where.getByLabel("Path").inputValue()).toMatch(/-upload-key\.velmokey$/);
  await where.getByLabel("Path").fill(target);
  await where.getByRole("button", { name: "Save backup" }).click();

  const told = await app.dialog(/^Signing key backed up/);
  // Six groups of four characters with hyphens between them, 29 characters in all.
  const passphrase = /(?:[A-Z2-9]{4}-){5}[A-Z2-9]{4}/.exec((await told.getByRole("dialog").textContent())!)![0];
  await told.getByRole("button", { name: "Done" }).click();
  expect(await saved).toEqual({ ok: true, path: target });
  expect(await openBackup(target, passphrase)).toEqual({ p12: Buffer.from("a key"), password: "secret" });
  // The passphrase belongs on the screen and must not reach the program's output.
  expect(app.output()).not.toContain(passphrase);
});
