import { readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { afterAll, beforeAll, expect, test } from "vitest";
import type { VelmoDesktop } from "../../app/bridge/channels.ts";
import { answer, until } from "../launch.ts";
import { startModelServer } from "../model-server.ts";
import { openNewTask } from "../new-task.ts";
import { NETWORK_ADDRESS } from "../server-lab.ts";
import { lab, launchBesideSite, startLab, stopLab } from "../staged-site.ts";

beforeAll(startLab);
afterAll(stopLab);

declare const velmoDesktop: VelmoDesktop;

test.runIf(NETWORK_ADDRESS)(
  "who owns a website sees each change before visitors do, puts it live and takes it back",
  async () => {
    const model = await startModelServer();
    const { app, root, file, url } = await launchBesideSite("<h1>Flowers</h1>\n<p>Open 9 to 18</p>\n", {
      VELMO_TEST_MODEL_URL: model.url,
    });
    // The staging copy's pages respond slowly, as on a busy server.
    writeFileSync(join(root, "index.php"), '<?php sleep(1); readfile("index.html");');
    const { page } = app;
    const server = { name: "Flower shop", host: "127.0.0.1", port: lab.port, username: "keys", previewUrl: url };
    await page.evaluate((server) => velmoDesktop.remote.save(null, server), {
      ...server,
      role: "production",
      auth: { type: "auto" },
    });

    const state = () => page.evaluate(() => velmoDesktop.remote.previewState());
    const button = (name: string | RegExp) => page.getByRole("button", { name });
    const tool = (name: string, args: object) => ({
      calls: [{ name: `velmo_remote_${name}`, args: { host: "Flower shop", ...args } }],
    });
    for (const [asked, step, seen] of [
      [
        "Change the opening hours on my website: we close at 19",
        tool("edit", { path: file, old_string: "18", new_string: "19" }),
        "Open 9 to 19",
      ],
      [
        "Say on my website that we have tulips",
        tool("exec", { command: `cd ${root} && sed -i s/Flowers/Tulips/ index.html` }),
        "Tulips",
      ],
    ] as const) {
      const before = readFileSync(file, "utf8");
      model.say(step, { text: "It is ready to review." });
      const box = await openNewTask(page, "Flowers");
      await box.fill(asked);
      await box.press("Enter");
      await page.getByText("It is ready to review.").first().waitFor({ timeout: 60_000 });
      // The person sees the changed page, visitors the old one.
      await until(async () => expect(await state()).toMatchObject({ status: 200, staging: { liveDir: root }, stages: false }));
      await until(async () => {
        const pages = await app.pagesOf("velmo-remote-preview");
        const texts = await Promise.all(pages.map((shown) => shown.locator("body").innerText()));
        expect(texts).toContainEqual(expect.stringContaining(seen));
      });
      expect([
        readFileSync(file, "utf8"),
        await page.getByRole("tab", { name: "Preview" }).getAttribute("aria-selected"),
      ]).toEqual([before, "true"]);
      await button("Deploy…").click();
      await page.getByText("Put these changes live on Flower shop?").waitFor();
      await answer(button("Deploy 1 file"));
      await page.getByText("1 change is live on Flower shop").waitFor();
      await answer(button("OK"));
      await until(async () => expect(await state()).toMatchObject({ url, staging: null, deployed: true }));
      expect(readFileSync(file, "utf8")).toContain(seen);
    }
    await button("Undo deploy").click();
    await page.getByText("Undo the last deploy on Flower shop?").waitFor();
    await answer(button("Undo deploy").first());
    await page.getByText("The last deploy was undone").waitFor();
    expect(readFileSync(file, "utf8")).toBe("<h1>Flowers</h1>\n<p>Open 9 to 19</p>\n");
  },
);
