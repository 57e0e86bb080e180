/*
 * Launches the app with a scripted model and attaches files to new, waiting and working tasks.
 * Files go from the app's home through file inputs, paste and drop events or
 * `velmoDesktop.local.files.add` into the task's folder. The tests compare that folder with the
 * originals, and the model's requests with what it should see of them. They share one app, page
 * and photo, so a test that needs an empty message box loads the start page first, and replies and
 * recorded requests are cleared before each test.
 */
import { mkdirSync, readdirSync, readFileSync, statSync, truncateSync, utimesSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { beforeAll, beforeEach, expect, test } from "vitest";
import type { VelmoDesktop } from "../../app/bridge/channels.ts";
import { launchForAda } from "../accounts.ts";
import { type Running, until } from "../launch.ts";
import type { ModelServer } from "../model-server.ts";
import { newNamedTask, newTask, openNewTask } from "../new-task.ts";
import { engineOf, openTask } from "../running-engine.ts";
import { takeSizeScreenshots } from "../screenshots.ts";

/**
 * Exists only in the page, so it is used inside functions given to `page.evaluate`. These run
 * there and get values of the test only as arguments.
 */
declare const velmoDesktop: VelmoDesktop;

/**
 * Lies well in the past, so a copy that got the time of copying would be noticed.
 */
const TAKEN = new Date("2019-07-14T10:20:30Z");

let model: ModelServer;
let app: Running;
let photo: Buffer;

beforeAll(async () => {
  ({ model, app } = await launchForAda());
  // Draws the photo in the page, because the browser can encode a canvas as JPEG. The many
  // coloured squares give a large image with varied content.
  const base64 = await app.page.evaluate(() => {
    const canvas = Object.assign(document.createElement("canvas"), { width: 4000, height: 3000 });
    const context = canvas.getContext("2d")!;
    for (let x = 0; x < 4000; x += 20) {
      for (let y = 0; y < 3000; y += 20) {
        // Neighbouring squares get different hues: x = 20 and y = 40 give 800 % 360 = 80.
        context.fillStyle = `hsl(${(x * y) % 360} 60% 50%)`;
        context.fillRect(x, y, 20, 20);
      }
    }
    // A data URL has its Base64 content after the first comma.
    return canvas.toDataURL("image/jpeg").split(",")[1]!;
  });
  photo = Buffer.from(base64, "base64");
  // Local storage outlasts page loads, so the choice also holds for the later tests.
  await app.page.evaluate(() => localStorage.setItem("velmo:task-place-kind", "local"));
});
beforeEach(() => model.reset());

/** Writes a file with an old date. Bytes after the end of a JPEG image don't change it. */
function put(path: string, content: Buffer | string) {
  const file = join(app.home, path);
  mkdirSync(join(file, ".."), { recursive: true });
  writeFileSync(file, content);
  // Set last, because writing the file changes its date to the current time.
  utimesSync(file, TAKEN, TAKEN);
  return file;
}
/**
 * The added text makes each photo's bytes unique, so a copy under the wrong name or one encoded
 * again is noticed.
 */
const photoWith = (end: string) => Buffer.concat([photo, Buffer.from(end)]);
/**
 * The page can hold several inputs with this label, and the last one is used.
 */
const choose = (name: string, paths: string | string[]) =>
  app.page.locator(`input[type=file][aria-label="${name}"]`).last().setInputFiles(paths);

test("a new task gets attached photos and files unchanged, and the model sees small copies of the first ones", async () => {
  const { page } = app;
  const count = 12;
  // Spreads the photos over three subfolders, four in each: number 4 goes to "day 1" and number 12
  // to "day 0".
  for (let at = 1; at <= count; at++) put(`Summer/day ${at % 3}/IMG_${at}.jpg`, photoWith(`photo ${at}`));
  // Makes a thirteenth file in the folder. The page must still report 12 files ready, so this one
  // isn't counted.
  put("Summer/node_modules/x/index.js", "");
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
  // The question mark in the PDF's name becomes an underscore in the copy. Capital letters sort
  // before small ones here.
  expect(readdirSync(folder).toSorted()).toEqual(["Summer", "Who is this_.pdf", "letter.txt", "scan.tiff"]);
  for (let at = 1; at <= count; at++) {
    const copy = join(folder, `Summer/day ${at % 3}/IMG_${at}.jpg`);
    // Compares all bytes, including the text after the image's end, and then the date, since
    // sorting by date relies on it.
    expect(readFileSync(copy).equals(photoWith(`photo ${at}`))).toBe(true);
    expect(statSync(copy).mtime).toEqual(TAKEN);
  }
  const sent = JSON.stringify(model.work()[0]!.body.messages);
  // Twelve photos were attached but ten images are sent. The others remain available to the agent
  // as files in the folder.
  expect(sent.match(/data:image\/\w+;base64,/g)).toHaveLength(10);
  expect(["Dear Ada", "Who is this_.pdf", `folder with ${count} files`].map((text) => sent.includes(text))).toEqual([
    true,
    true,
    true,
  ]);

  // A page copies only files that the person gave to it.
  const secret = put("secret.txt", "private");
  // Passes a path as text where a `File` is expected. The page could name any path this way, so
  // the app has to refuse it.
  const named = page.evaluate(
    ([dir, path]) => velmoDesktop.local.files.add(dir, "a.txt", path as unknown as File, false, "batch"),
    [folder, secret] as const,
  );
  expect(await named).toMatchObject({ ok: false, hasPath: false });
});

test("a waiting message that is taken back after a reload has its own files again, and they can be sent", async () => {
  const { page } = app;
  const box = page.getByRole("textbox", { name: "Message" });
  const tasks = [];
  // Both tasks use the same file names with different contents, so files taken from the wrong task
  // would show.
  for (const name of ["Roses", "Tulips"]) {
    const task = await newNamedTask(page, name);
    tasks.push({ name, ...task });
    await page.locator("nav a[href^='/local/']", { hasText: name }).click();
    await page.getByRole("heading", { name }).waitFor();
    // Both tasks work at the same time, so replies are chosen by the message's text and not by
    // order. The answer never ends, which makes the next message wait.
    model.sayAbout(`Plant ${name}`, { text: `Planting ${name}`, until: new Promise(() => {}) });
    await until(async () => expect(await box.isEnabled()).toBe(true));
    await box.fill(`Plant ${name}`);
    await box.press("Enter");
    await page.getByText(`Planting ${name}`, { exact: true }).waitFor({ timeout: 40_000 });
    put(`${name}/Beds/plan.txt`, `Beds of ${name}`);
    await choose("Add folders", join(app.home, name, "Beds"));
    await choose("Add files", [
      put(`${name}/image.png`, photoWith(name)),
      put(`${name}/offer.pdf`, `%PDF ${name}`),
      put(`${name}/note.txt`, `Note about ${name}`),
    ]);
    await until(async () => expect(await page.getByRole("button", { name: "Send", exact: true }).isEnabled()).toBe(true));
    await box.fill("Like this");
    await box.press("Enter");
    await page.getByText("Read after the current step").waitFor();
  }
  // Takes the first task, while the page last showed the second one.
  const [{ name, id, folder }] = tasks as [(typeof tasks)[0]];
  // Loads the page anew, so the waiting message and its files can't come from the page's memory.
  await page.goto(`http://velmo-app.localhost/local/${id}`);
  await page.getByRole("button", { name: "Take back" }).click();
  await until(async () => expect(await box.inputValue()).toBe("Like this"));
  const tiles = page.getByRole("list", { name: "Attached files" }).getByRole("button");
  // The tiles keep the order in which the files were added, with the folder first.
  await until(async () =>
    expect(await tiles.evaluateAll((buttons) => buttons.map((button) => button.getAttribute("aria-label")))).toEqual(
      ["Beds", "image.png", "offer.pdf", "note.txt"].map((file) => `Remove ${file}`),
    ),
  );
  await takeSizeScreenshots(page, "taken-back");
  // Leaves one file out before sending. The request must then not mention it, although its copy
  // stays in the task's folder.
  await page.getByRole("button", { name: "Remove note.txt" }).click();
  // Ends the endless answer, so that the next message starts a turn instead of waiting again.
  await page.getByRole("button", { name: "Stop", exact: true }).click();
  await page.getByLabel("Task status: Stopped").waitFor();
  model.reset();
  model.say({ text: "Seen." });
  await box.press("Enter");
  await page.getByText("Seen.", { exact: true }).waitFor({ timeout: 40_000 });
  const sent = JSON.stringify(model.work().at(-1)!.body.messages);
  const wanted = [
    ".velmo/attached/Beds",
    ".velmo/attached/image.png",
    ".velmo/attached/offer.pdf",
    `Beds of ${name}`,
    "note.txt",
  ];
  // The values follow the order of `wanted`: three paths and the text inside the folder are
  // present, the removed note is not.
  expect(wanted.map((text) => sent.includes(text))).toEqual([true, true, true, true, false]);
  expect(sent.match(/data:image\/\w+;base64,/g)).toHaveLength(1);
  // The other task has an `image.png` too, so the bytes show whose photo this is.
  expect(readFileSync(join(folder, ".velmo/attached/image.png")).equals(photoWith(name))).toBe(true);
  expect(readdirSync(join(folder, ".velmo/attached")).toSorted()).toEqual([
    ".gitignore",
    "Beds",
    "image.png",
    "note.txt",
    "offer.pdf",
  ]);
});

test("cancelling a new task stops the copy of a large file, and deletes the files copied before", async () => {
  const { page } = app;
  await page.goto("http://velmo-app.localhost/");
  const box = page.getByRole("combobox", { name: "Message" });
  await box.fill("Cut my film");
  const film = put("film.mp4", "film");
  // Gives the file its length without writing the content here. The app still has eight billion
  // bytes to copy, which leaves time to cancel.
  truncateSync(film, 8_000_000_000);
  // `setInputFiles` refuses large files.
  const devTools = await page.context().newCDPSession(page);
  const expression = `[...document.querySelectorAll('input[type=file][aria-label="Add files"]')].at(-1)`;
  // The result is a reference to the input element in the page, which the next command needs to
  // set the files.
  const { result } = await devTools.send("Runtime.evaluate", { expression });
  // The small file comes first, so it is already complete when the film is being copied, and
  // cancelling has a finished file to delete.
  await devTools.send("DOM.setFileInputFiles", { objectId: result.objectId, files: [put("plan.txt", "Plan"), film] });
  const send = page.getByRole("button", { name: "Send message" });
  await until(async () => expect(await send.isEnabled()).toBe(true));
  await send.click();
  await page.getByText("Copying file 2 of 2").waitFor();
  const folder = (await page.evaluate(() => velmoDesktop.local.folders())).current!;
  // Both names are in the folder before Cancel is pressed: the finished plan and the film in
  // progress.
  await until(async () => expect(readdirSync(folder)).toHaveLength(2));
  await page.getByRole("button", { name: "Cancel" }).click();
  await until(async () => expect(await send.isEnabled()).toBe(true));
  // The folder is empty again, but the typed message stays for another try.
  expect([readdirSync(folder), await box.inputValue()]).toEqual([[], "Cut my film"]);
});

test("files that the person attaches while a task works in the same folder aren't listed as the agent's changes", async () => {
  const { page } = app;
  const { folder } = await newTask(page, "Working");
  const { id, say, allow } = await openTask(engineOf(app), folder);
  // Keeps the turn working until `end` appears, then deletes that file so that it doesn't count as
  // a change.
  const command = "echo agent > made.txt && until [ -e end ]; do sleep 0.1; done && rm end";
  model.say({ calls: [{ name: "bash", args: { command, description: "Makes a file" } }] }, { text: "Made." });
  await say("Make a file");
  await allow();
  await until(async () => expect(readdirSync(folder)).toEqual(["made.txt"]));
  // The first name is already taken by the agent's file, so the attachment becomes "made 2.txt".
  // The second needs a new subfolder and has a character that gets replaced.
  for (const name of ["made.txt", "Trip/Who is this?.txt"]) {
    // The function is sent to the page as text and can't see the test's variables, so folder and
    // name arrive as its single argument.
    const add = ([dir, name]: readonly [string, string]) =>
      velmoDesktop.local.files.add(dir, name, new File([], "pasted"), false, "batch", btoa("mine"));
    expect(await page.evaluate(add, [folder, name] as const)).toMatchObject({ ok: true });
  }
  writeFileSync(join(folder, "end"), "");
  // The second request means that the command has ended, so its changes can be compared.
  await until(async () => expect(model.work()).toHaveLength(2));
  expect(readdirSync(folder).toSorted()).toEqual(["Trip", "made 2.txt", "made.txt"]);
  // Asks repeatedly, since the list may not be complete right after the command. Only the agent's
  // file may be in it.
  await until(async () => {
    const answer = await page.evaluate(([dir, id]) => velmoDesktop.local.changes.list(dir, id), [folder, id] as const);
    expect(answer.ok && answer.changes.map(({ path }) => path)).toEqual(["made.txt"]);
  });
});

test("the message boxes of new and running tasks take pasted and dropped files, and long text is pasted completely", async () => {
  const { page } = app;
  // Loads the page again, so that the message box is without the files of earlier tests.
  await page.goto("http://velmo-app.localhost/");
  // The box of the start page and that of an existing task are separate elements, so each gets the
  // same files.
  const boxes = [() => page.getByRole("combobox", { name: "Message" }), () => openNewTask(page, "Notes")];
  for (const open of boxes) {
    const box = await open();
    // Sends the events from inside the page, where a `DataTransfer` can be filled with files
    // without the system's clipboard or a real drag.
    await box.evaluate((field) => {
      const carry = (...files: string[]) => {
        const data = new DataTransfer();
        for (const name of files) data.items.add(new File(["Hello"], name, { type: "text/plain" }));
        return data;
      };
      const event = { bubbles: true, cancelable: true };
      field.dispatchEvent(new ClipboardEvent("paste", { ...event, clipboardData: carry("pasted.txt") }));
      // `dragenter` comes first, as in a real drag. The drop must then also remove the hint that
      // is checked below.
      for (const type of ["dragenter", "drop"])
        field.dispatchEvent(new DragEvent(type, { ...event, dataTransfer: carry("dropped.txt", "too.txt") }));
    });
    const names = () => page.getByRole("list", { name: "Attached files" }).getByRole("listitem").allTextContents();
    await until(async () => expect(await names()).toEqual(["pasted.txt", "dropped.txt", "too.txt"]));
    expect(await page.getByText("Drop files to attach").count()).toBe(0);
  }
  const box = page.getByRole("textbox", { name: "Message" });
  await box.fill("Read: ");
  await box.evaluate((field) => {
    const clipboardData = new DataTransfer();
    // The clipboard text has 12,000 characters with Windows line breaks. The box turns each into a
    // single character, so 10,000 follow the six of "Read: ".
    clipboardData.setData("text/plain", "line\r\n".repeat(2_000));
    field.dispatchEvent(new ClipboardEvent("paste", { clipboardData, bubbles: true, cancelable: true }));
  });
  expect(await box.inputValue()).toBe(`Read: ${"line\n".repeat(2_000)}`);
});
