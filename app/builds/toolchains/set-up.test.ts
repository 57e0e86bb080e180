/*
 * Checks that the toolchains' `bin` folder returns to the front of PATH when the login shell's
 * folders arrive after `setUpToolchains` has already run.
 */
import { delimiter, join } from "node:path";
import { app } from "electron";
import { expect, test, vi } from "vitest";
import { folderWith } from "../../local-work/project/fixture.ts";
import { setUpToolchains } from "./set-up.ts";

test("installed toolchains stay first in PATH after the login shell's folders were added", async () => {
  const data = folderWith({});
  app.setPath("userData", data);
  vi.stubEnv("PATH", "/usr/bin");
  const shellPath = Promise.resolve().then(() => {
    process.env.PATH = ["/opt/mine", process.env.PATH].join(delimiter);
  });
  setUpToolchains({
    windows: { primaryWindow: () => null, notifyStudios: vi.fn() },
    engine: { lendTools: vi.fn() },
    questions: { askOneAtATime: vi.fn() },
    appUrl: "",
    shellPath,
    folder: data,
    capture: vi.fn(),
  });
  await shellPath;
  const path = [join(data, "toolchains/bin"), "/opt/mine", "/usr/bin"].join(delimiter);
  // PATH goes from `bin, /usr/bin` to `/opt/mine, bin, /usr/bin` and then to this order. Polls
  // because `setUpToolchains` doesn't return the promise of its second update.
  await vi.waitFor(() => expect(process.env.PATH).toBe(path));
  vi.unstubAllEnvs();
});
