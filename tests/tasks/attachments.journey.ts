import { mkdirSync, readdirSync, readFileSync, statSync, utimesSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { beforeAll, beforeEach, expect, test } from "vitest";
import type { VelmoDesktop } from "../../app/bridge/channels.ts";
import { launchForAda } from "../accounts.ts";
import { type Running, until } from "../launch.ts";
import type { ModelServer } from "../model-server.ts";
import { takeSizeScreenshots } from "../screenshots.ts";

declare const velmoDesktop: VelmoDesktop;

const TAKEN = new Date("2019-07-14T10:20:30Z");

let model: ModelServer;
let app: Running;
let photo: Buffer;

beforeAll(async () => {
  ({ model, app } = await launchForAda());
  const base64 = await app.page.evaluate(() => {
    const canvas = Object.assign(document.createElement("canvas"), { width: 4000, height: 3000 });
    const context = canvas.getContext("2d")!;
    for (let x = 0; x < 4000; x += 20) {
      for (let y = 0; y < 3000; y += 20) {
        context.fillStyle = `hsl(${(x * y) % 360} 60% 50%)`;
        context.fillRect(x, y, 20, 20);
      }
    }
    return canvas.toDataURL("image/jpeg").split(",")[1]!;
  });
  photo = Buffer.from(base64, "base64");
});
beforeEach(() => model.reset());

/** Writes a file with an old date. Bytes after the end of a JPEG image don't change it. */
function put(path: string, content: Buffer | string) {
  const file = join(app.home, path);
  mkdirSync(join(file, ".."), { recursive: true });
  writeFileSync(file, content);
  utimesSync(file, TAKEN, TAKEN);
  return file;
}
const photoWith = (end: string) => Buffer.concat([photo, Buffer.from(end)]);
const choose = (name: string, paths: string | string[]) =>
  app.page.locator(`input[type=file][aria-label="${name}"]`).last().setInputFiles(paths);

test("a new task gets attached photos and files unchanged, and the model sees small copies of the first ones", async () => {
  const { page } = app;
  const count = 12;
  for (let at = 1; at <= count; at++) put(`Summer/day ${at % 3}/IMG_${at}.jpg`, photoWith(`photo ${at}`));
  put("Summer/node_modules/x/index.js", "");
  await page.evaluate(() => localStorage.setItem("velmo:task-place-kind", "local"));
  await page.goto("http://velmo-app.localhost/");
  await page.getByRole("combobox", { name: "Message" }).fill("Sort my photos by date");
  await choose("Add folders", join(app.home, "Summer"));
  await choose("Add files", [put("Who is this?.pdf", "%PDF"), put("scan.tiff", "II*"), put("letter.txt", "Dear Ada")]);
  await page.getByText(`${count} files ready`).waitFor();
  model.say({ text: "They show coloured squares." });
  await until(async () => expect(await page.getByRole("button", { name: "Send message" }).isEnabled()).toBe(true));
  await takeSizeScreenshots(page, "attached");
  await page.getByRole("button", { name: "Send message" }).click();
  await page.getByText("They show coloured squares.").waitFor({ timeout: 60_000 });
  await takeSizeScreenshots(page, "sent");

  const folder = (await page.evaluate(() => velmoDesktop.local.folders())).current!;
  expect(readdirSync(folder).toSorted()).toEqual(["Summer", "Who is this_.pdf", "letter.txt", "scan.tiff"]);
  for (let at = 1; at <= count; at++) {
    const copy = join(folder, `Summer/day ${at % 3}/IMG_${at}.jpg`);
    expect(readFileSync(copy).equals(photoWith(`photo ${at}`))).toBe(true);
    expect(statSync(copy).mtime).toEqual(TAKEN);
  }
  const sent = JSON.stringify(model.work()[0]!.body.messages);
  expect(sent.match(/data:image\/jpeg;base64,/g)).toHaveLength(10);
  expect(["Dear Ada", "Who is this_.pdf", `folder with ${count} files`].map((text) => sent.includes(text))).toEqual([
    true,
    true,
    true,
  ]);

  // A page copies only files that the person gave to it.
  const secret = put("secret.txt", "private");
  const named = page.evaluate(([dir, path]) => velmoDesktop.local.files.add(dir, "a.txt", path as unknown as File, false), [
    folder,
    secret,
  ] as const);
  await expect(named).rejects.toThrow("expects a file");
});
