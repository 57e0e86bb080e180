/*
 * Launches the application on a home folder whose saved data it can't use, and checks which dialog
 * the person sees. Both tests prepare the configuration folder first and launch afterwards: one
 * writes a server list that is cut off, the other copies the configuration of a stopped
 * application and leaves out its key.
 */
import { cpSync, mkdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { launchForAda } from "../accounts.ts";
import { launch, newHome, until } from "../launch.ts";
import { takeSizeScreenshots } from "../screenshots.ts";

test("if the server list is damaged, the person learns that and where the old file is", async () => {
  const home = newHome();
  const folder = join(home, "config", "Velmo Test");
  mkdirSync(folder, { recursive: true });
  writeFileSync(join(folder, "remote-hosts.json"), '{"version":1,"hosts":[');
  const app = await launch({ home });
  const warning = await app.dialog("Velmo can’t read the server list.");
  const kept = join(folder, "remote-hosts.json.old");
  await warning.getByText(kept).waitFor();
  await takeSizeScreenshots(warning, "damaged-file");
  // The old file must hold exactly the text that was written, so that the person can still recover
  // servers from it.
  expect(readFileSync(kept, "utf8")).toBe('{"version":1,"hosts":[');
});

test("on another computer, the person learns what has to be entered again", async () => {
  const home = newHome();
  const { app } = await launchForAda();
  const session = join(app.home, "config", "Velmo Test", "session.bin");
  // Reading throws while the file doesn't exist, so this waits until the session has been saved
  // before the application stops.
  await until(() => expect(readFileSync(session).length).toBeGreaterThan(0));
  await app.stop();
  cpSync(join(app.home, "config"), join(home, "config"), { recursive: true });
  // Each computer encrypts with its own key.
  rmSync(join(home, "config", "velmo-host"), { recursive: true });
  // These bytes were encrypted in the first home, so they serve as a password that the second one
  // can't decrypt.
  const foreign = readFileSync(session).toString("base64");
  writeFileSync(join(home, "config", "Velmo Test", "remote-passwords.json"), JSON.stringify({ server: foreign }));
  const moved = await launch({ home });
  const warning = await moved.dialog("Some of what you saved has to be entered again.");
  await warning.getByText("the passwords of your servers").waitFor();
  await takeSizeScreenshots(warning, "another-computer");
});
