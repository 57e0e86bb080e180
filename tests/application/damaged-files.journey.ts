/*
 * Starts the application on a home folder with an unreadable server list and checks the warning
 * and the preserved copy.
 */
import { mkdirSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { launch, newHome } from "../launch.ts";
import { takeSizeScreenshots } from "../screenshots.ts";

test("if the server list is damaged, the person learns that and where the old file is", async () => {
  const home = newHome();
  const folder = join(home, "config", "Velmo Test");
  mkdirSync(folder, { recursive: true });
  // The JSON breaks off inside the `hosts` array, so it can't be parsed. The same bytes must turn
  // up in the `.old` file.
  writeFileSync(join(folder, "remote-hosts.json"), '{"version":1,"hosts":[');
  const app = await launch({ home });
  const warning = await app.dialog("Velmo can’t read the server list.");
  const kept = join(folder, "remote-hosts.json.old");
  await warning.getByText(kept).waitFor();
  await takeSizeScreenshots(warning, "damaged-file");
  expect(readFileSync(kept, "utf8")).toBe('{"version":1,"hosts":[');
});
