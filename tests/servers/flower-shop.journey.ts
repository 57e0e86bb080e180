/*
 * Plays the path of a website change through the desktop app, from the person's request to the
 * undo of a deploy. A model server gives scripted answers, so each task makes one tool call on the
 * live path and then reports. The changed page has to show in the Preview while the file on disk
 * stays as it was, and the deploy then writes it. The two rounds build on each other: the second
 * starts from the file that the first has deployed, and the undo at the end takes back the second
 * one alone.
 */
import { once } from "node:events";
import { readFileSync, writeFileSync } from "node:fs";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { join } from "node:path";
import { afterAll, beforeAll, expect, onTestFinished, test } from "vitest";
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
    const sent: string[] = [];
    const other = createServer((request, response) => {
      sent.push(request.url!);
      response.end();
    }).listen(0, NETWORK_ADDRESS);
    await once(other, "listening");
    onTestFinished(() => void other.close());
    const { port } = other.address() as AddressInfo;
    const counter = `http://${NETWORK_ADDRESS}:${port}/visits`;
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
    // Both steps name the live folder, one through the edit tool and one through a shell command,
    // and both have to land in the copy.
    for (const [asked, step, seen] of [
      [
        "Change the opening hours on my website: we close at 19",
        tool("edit", { path: file, old_string: "18", new_string: "19" }),
        "Open 9 to 19",
      ],
      [
        "Say on my website that we have tulips",
        tool("exec", {
          command: `cd ${root} && sed -i s/Flowers/Tulips/ index.html && echo '<img src="${counter}">' >> index.html`,
        }),
        "Tulips",
      ],
    ] as const) {
      // Read anew in each round: in the second, the live file already says "Open 9 to 19", and
      // that is what has to stay until the deploy.
      const before = readFileSync(file, "utf8");
      // The answers are set before the request is sent, in the order in which the model gives
      // them: first the tool call, then the closing text.
      model.say(step, { text: "It is ready to review." });
      const box = await openNewTask(page, "Flowers");
      await box.fill(asked);
      await box.press("Enter");
      // The site has a PHP page, which runs only with the person's permission, asked once for each copy.
      if (seen === "Open 9 to 19") await answer(button("Show the copy"));
      await page.getByText("It is ready to review.").first().waitFor({ timeout: 60_000 });
      // The person sees the changed page, visitors the old one.
      await until(async () => expect(await state()).toMatchObject({ status: 200, staging: { liveDir: root }, stages: false }));
      await button("Stop staging").waitFor();
      // Several Preview pages can exist, and one with the new text is enough. The check repeats
      // because `index.php` waits a second before it answers.
      await until(async () => {
        const pages = await app.pagesOf("velmo-remote-preview");
        const texts = await Promise.all(pages.map((shown) => shown.locator("body").innerText()));
        expect(texts).toContainEqual(expect.stringContaining(seen));
      });
      if (seen === "Tulips") {
        // A page of the copy sends nothing to other hosts and programs unless the person allows them.
        await page.getByText(`Let the page in the Preview connect to a program on this computer (port ${port})?`).waitFor();
        await answer(button("Don’t allow"));
        // The image that the second step adds asks for `/visits`, and `other` would record it in
        // `sent` if the request got through.
        expect(sent).toEqual([]);
      }
      expect([
        readFileSync(file, "utf8"),
        await page.getByRole("tab", { name: "Preview" }).getAttribute("aria-selected"),
      ]).toEqual([before, "true"]);
      await button("Deploy…").click();
      await page.getByText("Put these changes live on Flower shop?").waitFor();
      await answer(button("Deploy 1 file"));
      await page.getByText("1 change is live on Flower shop").waitFor();
      await answer(button("OK"));
      // After the deploy, the Preview has left the copy: it shows the site's own `url`, and
      // `staging` is null again.
      await until(async () => expect(await state()).toMatchObject({ url, staging: null, deployed: true }));
      expect(readFileSync(file, "utf8")).toContain(seen);
    }
    await button("Undo deploy").click();
    await page.getByText("Undo the last deploy on Flower shop?").waitFor();
    // The button that opened the question and the one inside it can both match this name, and
    // Playwright refuses to click when a locator matches several.
    await answer(button("Undo deploy").first());
    await page.getByText("The last deploy was undone").waitFor();
    // Only the tulips and the image are gone. The closing time of 19 came with the first deploy
    // and stays.
    expect(readFileSync(file, "utf8")).toBe("<h1>Flowers</h1>\n<p>Open 9 to 19</p>\n");
  },
);
