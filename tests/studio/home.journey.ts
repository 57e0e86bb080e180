/*
 * Tests the composer of the home page from the wish to the running task, both in the cloud and in
 * local folders, including drafts that must survive reloads, crashes and several windows. The
 * tests share one app, page, account and model, so files, tasks and workspaces of earlier tests
 * remain; beforeEach resets the model's script, the draft and the chosen place. Cloud results are
 * read from the account through newWorkspaces, local ones from the model's received requests and
 * the folders on disk. The crash helper replaces app and page, which is why the small locator
 * helpers look page up at each call.
 */
import { execFileSync } from "node:child_process";
import { mkdirSync, readdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { basename, join } from "node:path";
import { beforeAll, beforeEach, expect, test } from "vitest";
import type { VelmoDesktop } from "../../app/bridge/channels.ts";
import { launchForAda, type newPerson } from "../accounts.ts";
import { goTo, launch, type Running, until } from "../launch.ts";
import type { ModelServer } from "../model-server.ts";
import { startPageServer } from "../page-server.ts";
import { enginesOf } from "../running-engine.ts";

/**
 * A type for the callbacks of page.evaluate, which run in the browser. In the test process itself
 * the object doesn't exist, so using it outside such a callback throws.
 */
declare const velmoDesktop: VelmoDesktop;

const HOME = "http://velmo-app.localhost/";
const file = (name: string, text: string) => ({ name, mimeType: "text/plain", buffer: Buffer.from(text) });

/**
 * A locator stored in a constant belongs to the page it came from and is dead after crash(); call
 * the helpers below again instead.
 */
let model: ModelServer;
let app: Running;
let page: Running["page"];
let person: Awaited<ReturnType<typeof newPerson>>;

beforeAll(async () => {
  ({ model, app, person } = await launchForAda());
  page = app.page;
});
beforeEach(async () => {
  model.reset();
  // Clear the stored draft and its folder, which would be restored.
  await goTo(page, "/");
  await box().fill("");
  await page.evaluate(() => localStorage.removeItem("velmo:task-place-kind"));
  // Choices for the next task last until the page is reloaded.
  await page.reload();
});

/**
 * A string must equal the button's whole name, so "Cloud" can't hit a longer label. Use a pattern
 * where the label has more text, such as /New folder/.
 */
const button = (name: string | RegExp) => page.getByRole("button", { name, exact: typeof name === "string" });
const box = () => page.getByRole("combobox", { name: "Message" });
const send = () => box().press("Enter");
const toast = (words: string) => page.getByLabel("Notifications").getByText(words).first();
const attach = (...files: ReturnType<typeof file>[]) => page.locator('input[aria-label="Add files"]').last().setInputFiles(files);
/**
 * Wait for this before sending, because a tile appears here only once its file is ready.
 */
const uploaded = () => page.locator(".composer-tile[data-state=ready]");
/**
 * The first argument is the place that the button shows now, so callers must know the current
 * choice; with a wrong one, the click waits until it times out.
 */
async function choosePlace(from: string | RegExp, to: string) {
  await button(from).click();
  await page.getByRole("menuitemradio", { name: to, exact: true }).click();
}

/** Returns workspaces that were created since the last call, with their first messages. */
const seen = new Set<string>();
async function newWorkspaces() {
  const made = (await person.account.listBrimlos()).filter(({ id }) => !seen.has(id));
  return Promise.all(
    made.map(async ({ id }) => {
      // Marked before the first await, so all new ids are recorded before any history arrives. A
      // test that makes a workspace without calling this function leaves it to the next caller,
      // whose check for no others would then fail.
      seen.add(id);
      const { messages } = await (await person.account.openBrimlo(id)).getChatHistory(0);
      return { id, first: messages[0] };
    }),
  );
}

test("a page's own styles override the shared ones, whatever their loading order", async () => {
  // The computed value is the one that won the cascade, so a shared rule that wins by loading
  // later shows up here.
  await until(async () => expect(await box().evaluate((field) => getComputedStyle(field).paddingLeft)).toBe("18px"));
});

test("a request creates a workspace with exactly this text, in the selected project, and its answer streams in", async () => {
  // The promise runs its callback at once, so finish is the real resolver before the model's reply
  // is queued; the empty function only satisfies the type checker.
  let finish = () => {};
  const waiting = new Promise<void>((resolve) => {
    finish = resolve;
  });
  // The turn stays open after its last piece of text until finish() is called, so the checks in
  // between see an answer that is still streaming.
  model.say({ text: ["Three names: ", "Rye"], until: waiting });
  await button("Choose project").click();
  await page.getByRole("menuitem", { name: "New project…" }).click();
  await page.getByLabel("Project name").fill("Bakery");
  await page.keyboard.press("Enter");
  await button("Bakery").waitFor();
  await box().fill("Names for a bakery\n\n  **please**");
  await attach(file("notes.txt", "We bake rye."));
  await uploaded().waitFor();
  await button("Send message").click();

  await page.getByText("Three names: Rye").waitFor();
  await page.getByText("notes.txt").waitFor();
  const [made, ...others] = await newWorkspaces();
  expect(others).toEqual([]);
  expect(page.url()).toContain(`/workspace/${made!.id}?chat=0`);
  expect(made!.first).toMatchObject({ message: "Names for a bakery\n\n  **please**", attachments: [{ name: "notes.txt" }] });
  finish();
  // This button marks the end of the turn. The count then shows that the finished message replaced
  // the streamed one instead of appearing beside it.
  await button("Regenerate response").waitFor();
  expect(await page.getByText("Three names: Rye").count()).toBe(1);

  // The project lists the task, and tasks started there belong to the project.
  const project = page.getByRole("navigation", { name: "Primary" }).getByRole("link", { name: "Bakery", exact: true });
  // Limited to the main area, so that task links in the sidebar don't count.
  const tasks = page.getByRole("main").locator('a[href^="/workspace/"]');
  const listed = () => tasks.evaluateAll((links) => links.map((link) => link.getAttribute("href")));
  await project.click();
  await until(async () => expect(await listed()).toEqual([`/workspace/${made!.id}`]));
  await box().fill("And a slogan");
  await send();
  await page.waitForURL(/workspace/);
  const [next] = await newWorkspaces();
  await project.click();
  // The newest task comes first.
  await until(async () => expect(await listed()).toEqual([next, made].map((task) => `/workspace/${task!.id}`)));
});

test("a request that the server rejects stays in the composer, and a retry uploads no file again", async () => {
  // 5 × 40,001 = 200,005 characters, which the server refuses as too long.
  const long = "word ".repeat(40_001);
  await attach(file("notes.txt", "We bake rye."));
  await uploaded().waitFor();
  await box().fill(long);
  await send();
  await toast("Could not start the task").waitFor();
  await toast("This message is too long to send").waitFor();
  expect([(await box().inputValue()).length, await uploaded().count()]).toEqual([long.length, 1]);
  await box().fill("Shorter");
  await send();
  await page.waitForURL(/workspace/);
  const [made, ...others] = await newWorkspaces();
  // The refused attempt must not have left a workspace behind. The file wasn't attached a second
  // time either, so the one in the message is the first upload.
  expect(others).toEqual([]);
  expect(made!.first).toMatchObject({ message: "Shorter", attachments: [{ name: "notes.txt" }] });
});

test("a local request creates a folder named after it, with its large files, and the chat is usable while the page is still checked", async () => {
  // The page check waits for this image, which never loads.
  const pictures = await startPageServer();
  // Nothing in this page defines bake, so its script throws when it runs.
  const content = `<h1>Our bread</h1><img alt="A loaf" src="${pictures.page("")}"><script>bake()</script>`;
  // The page is checked after the turn.
  let endTurn = () => {};
  const ended = new Promise<void>((resolve) => {
    endTurn = resolve;
  });
  const write = { name: "write", args: { filePath: "index.html", content } };
  // Two replies: the first calls the tool that writes the page, and the second stays open until
  // endTurn(), which keeps the turn running while the chat is tested.
  model.sayAbout("bread", { calls: [write] }, { text: "Done.", until: ended });
  await choosePlace("Cloud", "New folder");
  // A byte of 255 is never valid UTF-8, so the comparison with the file on disk would reveal a
  // detour through text.
  const price = { name: "prices.pdf", mimeType: "application/pdf", buffer: Buffer.from([37, 80, 68, 70, 0, 255]) };
  await attach(price);
  await uploaded().waitFor();
  await box().fill("List our bread: the loaves.");
  await send();
  await page.waitForURL(/\/local\/ses/, { timeout: 60_000 });
  const message = page.getByRole("textbox", { name: "Message" });
  await until(async () => expect(await message.isEditable()).toBe(true));
  // Typed without clicking the field first, so this also shows that the new chat has put the focus
  // there.
  await page.keyboard.type("And cakes");
  expect(await message.inputValue()).toBe("And cakes");
  const { recent } = await page.evaluate(() => velmoDesktop.local.folders());
  const { dir } = recent[0]!;
  // The name comes from the request: "List our bread: the loaves." loses its capitals and
  // punctuation, gets hyphens for spaces, and is followed by a date and four more digits.
  expect(dir).toMatch(/list-our-bread-the-loaves-\d{4}-\d\d-\d\d-\d{4}$/);
  // The list of requests is empty until the engine has called the model, hence the optional access
  // and the polling.
  await until(() => expect(model.work()[0]?.said).toContain("List our bread: the loaves."));
  expect(model.work()[0]!.said).toContain("prices.pdf");
  expect(readFileSync(join(dir, price.name))).toEqual(price.buffer);
  await page.getByRole("region", { name: "Sent files" }).getByText(price.name).waitFor();
  endTurn();
  const surface = page.locator("[data-preview-surface]");
  await page.getByRole("tabpanel").filter({ has: surface }).getByText("Checking the page").waitFor({ timeout: 90_000 });
  // Closing the server ends the wait for the image, so the check can finish and report its
  // problems.
  pictures.close();
  await page.getByText("Running, with problems").waitFor({ timeout: 30_000 });
  expect(await surface.isVisible()).toBe(true);
  // A local task must create nothing in the cloud.
  expect(await newWorkspaces()).toEqual([]);
  await page.getByRole("navigation", { name: "Primary" }).locator('a[href^="/local/"]').first().waitFor();

  // A further task in that folder asks first.
  await goTo(page, "/");
  await button(/New folder/).click();
  await page.getByRole("menuitemradio", { name: /^list-our-bread/ }).click();
  await box().fill("And the cakes");
  await send();
  const question = await app.dialog(/existing folder/);
  await question.getByRole("button", { name: "Cancel" }).click();
  // The button stops being busy once the cancelled start is over; only then is it certain that the
  // text and the address stayed as they were.
  await until(async () => expect(await button("Send message").getAttribute("aria-busy")).toBe(null));
  expect(await box().inputValue()).toBe("And the cakes");
  expect(page.url()).toBe(HOME);
  // The parent folder still holds just the first task's folder. This relies on no earlier test
  // having created one there.
  expect(readdirSync(join(dir, ".."))).toHaveLength(1);
});

test("attached files follow a change of the task's place, and survive a failed start", async () => {
  await choosePlace("Cloud", "New folder");
  await attach(file("one.txt", "The first"));
  await uploaded().waitFor();
  await choosePlace(/New folder/, "Cloud");
  // Changing the place processes the files again, so they must become ready a second time.
  await uploaded().waitFor();
  // Images that a message for the cloud converts or scales down.
  const drawing = `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 9 9"><path d="M0 0h9v9z"/></svg>`;
  // Drawn in the page to get a real JPEG of 2,000 × 1,000 pixels. The part after the comma of the
  // data URL is the bare base64.
  const photo = await page.evaluate(() => {
    const canvas = Object.assign(document.createElement("canvas"), { width: 2_000, height: 1_000 });
    canvas.getContext("2d")!.fillRect(0, 0, 900, 900);
    return canvas.toDataURL("image/jpeg").split(",")[1]!;
  });
  const images = [
    { name: "logo.svg", mimeType: "image/svg+xml", buffer: Buffer.from(drawing) },
    { name: "anim.gif", mimeType: "image/gif", buffer: Buffer.from("R0lGODlhAQABAAAAACwAAAAAAQABAAACAkQBADs=", "base64") },
    { name: "photo.jpg", mimeType: "image/jpeg", buffer: Buffer.from(photo, "base64") },
  ];
  await attach(...images);
  // The text file from before plus the three images.
  await until(async () => expect(await uploaded().count()).toBe(4));
  await choosePlace("Cloud", "New folder");
  await until(async () => expect(await uploaded().count()).toBe(4));
  // 5 × 39,999 = 199,995 characters, slightly fewer than in the test above, yet with these files
  // the start must fail as well. The files must then still be there for the retry.
  await box().fill("word ".repeat(39_999));
  await send();
  await toast("Could not start the task").waitFor();
  await box().fill("Read it out");
  model.say({ text: "The first" });
  await send();
  await page.waitForURL(/\/local\/ses/, { timeout: 60_000 });
  await until(() => expect(JSON.stringify(model.work().map(({ body }) => body.messages))).toContain("The first"));
  const { recent } = await page.evaluate(() => velmoDesktop.local.folders());
  // The folder must hold the original bytes, not the converted copies made while the place was the
  // cloud. The name as second argument tells which image failed.
  for (const { name, buffer } of images) expect(readFileSync(join(recent[0]!.dir, name)).equals(buffer), name).toBe(true);
});

test("a task kind adds its instruction and checklist; kinds for the cloud only can't be started elsewhere", async () => {
  // No reload is needed: by the time the kind's page is open, the place button reads "New folder".
  await page.evaluate(() => localStorage.setItem("velmo:task-place-kind", "local"));
  await button(/^Build/).click();
  await button("Game development").click();
  await page.getByRole("heading", { name: "Press start on any idea." }).waitFor();
  await choosePlace(/New folder/, "Cloud");
  await box().fill("Make a racing game with 3 tracks, a garage");
  await send();
  await page.waitForURL(/workspace/);
  // The chat shows the person's own words alone; the instruction and the checklist are only in the
  // stored message, which is checked next.
  await page.getByRole("log").getByText("Make a racing game with 3 tracks, a garage", { exact: true }).waitFor();
  const [game] = await newWorkspaces();
  // The listed wishes become the checklist: "with 3 tracks, a garage" gives "- 3 tracks" and "- a
  // garage", each on its own line at the end.
  expect(game!.first).toMatchObject({
    message: expect.stringMatching(
      /^Build this as a browser game.* The game: Make a racing game [\s\S]*\n- 3 tracks\n- a garage$/,
    ),
  });

  await page.evaluate(() => localStorage.setItem("velmo:task-place-kind", "local"));
  // The format in the address becomes the label "Slide" in front of the prompt, so the box reads
  // "Slide Our year".
  await goTo(page, "/?format=format.slides&prompt=Our%20year");
  await page.getByRole("heading", { name: "Decks that make the point." }).waitFor();
  await until(async () => expect(await box().inputValue()).toMatch(/Slide Our year$/));
  await button("Cloud").click();
  await page.getByText("are made in the cloud, where they can be previewed").waitFor();
  // The cloud is the sole choice left, although the stored kind was local.
  expect(await page.getByRole("menuitemradio").count()).toBe(1);
  await page.keyboard.press("Escape");
  await page.getByTitle(/^Make a 10-slide investor pitch/).click();
  await until(async () => expect(await box().inputValue()).toMatch(/Slide Make a 10-slide investor pitch/));
  await send();
  await page.waitForURL(/workspace/);
  const [deck] = await newWorkspaces();
  // The label is part of the message text, and formats marks where it stands: "Slide" covers 5
  // characters from position 0.
  expect(deck!.first).toMatchObject({
    message: expect.stringMatching(/^Slide Make a 10-slide/),
    formats: [{ position: 0, length: 5, noun: "Slide" }],
  });
});

test("uploading a folder to the cloud omits hidden, installed and generated files", async () => {
  const folder = (name: string, ...files: string[]) => {
    for (const file of files) {
      // join resolves the "..", so this creates the folder that contains the file: for
      // "src/shop.js" in shop, that is shop/src.
      mkdirSync(join(app.home, name, file, ".."), { recursive: true });
      writeFileSync(join(app.home, name, file), "text");
    }
    return page.locator("input[webkitdirectory]").last().setInputFiles(join(app.home, name));
  };
  // One file is installed and the other hidden, so nothing remains and the upload must say so
  // instead of adding an empty folder.
  await folder("empty", "node_modules/x/a.js", ".env");
  await toast("empty has no files to attach").waitFor();
  // Of these five, src/shop.js alone remains. The last one shows that a hidden file is also left
  // out inside an ordinary folder.
  await folder("shop", "src/shop.js", "node_modules/x/a.js", "dist/b.js", ".git/config", "src/.env");
  const shop = page.getByRole("group", { name: "Folder shop" });
  await shop.getByText("1 file ready").waitFor();
  await shop.getByRole("button", { name: "Show files" }).click();
  await shop.getByText("src/shop.js").waitFor();
});

test("a link's prompt is inserted once, an automation stays in the cloud, and the text survives a change of place", async () => {
  const wish = "Set this up as a scheduled automation with Scheduled Tasks, not as an app: water the plants";
  await page.evaluate(() => localStorage.setItem("velmo:task-place-kind", "local"));
  await page.goto(`${HOME}?prompt=${encodeURIComponent(wish)}`);
  await until(async () => expect(await box().inputValue()).toBe(wish));
  // The automation moves to the cloud even though local was stored as the preferred kind.
  await button("Cloud").waitFor();
  // The prompt leaves the address once it is inserted, so a reload can't insert it again.
  await until(() => expect(page.url()).toBe(HOME));
  await box().fill("");

  await goTo(page, "/studio/website");
  await box().fill("for my dog");
  await choosePlace(/New folder/, "Cloud");
  // In the cloud the kind stands in the text as the label "Site"; locally the label is taken out
  // again and the person's words stay.
  await until(async () => expect(await box().inputValue()).toMatch(/Site for my dog$/));
  await choosePlace("Cloud", "New folder");
  await until(async () => expect(await box().inputValue()).toBe("for my dog"));

  // Without the link, as after a reload, the text decides.
  await goTo(page, "/");
  await button(/New folder/).waitFor();
  await box().fill(wish);
  await button("Cloud").waitFor();
});

test('what is chosen for a new wish stays, whatever words came back before it; "Chat only" is read, and no kind\'s page begins with it', async () => {
  // Created through the app itself, so that both folders are offered in the menu, where they
  // appear under their last path segment.
  const [shop, letters] = await page.evaluate(() =>
    Promise.all(["Shop", "Letters"].map((name) => velmoDesktop.local.newTaskFolder(name) as Promise<string>)),
  );
  await choosePlace("Cloud", basename(shop!));
  await box().fill("Sell bread");
  // Leaves time for the draft to be stored before the reload.
  await page.waitForTimeout(1_000);
  await page.reload();
  await until(async () => expect(await box().inputValue()).toBe("Sell bread"));
  await choosePlace(basename(shop!), basename(letters!));
  await box().press("Control+a");
  await page.keyboard.type("A letter");
  // This folder was picked after the draft came back, so it belongs to the new wish and survives a
  // complete change of the text. A folder that merely returned with a draft doesn't, as the crash
  // test below shows.
  await button(basename(letters!)).waitFor();
  await box().fill("");
  await button(/^Build/).click();
  await button("Website").click();
  await page.getByRole("heading", { name: /^A site for anything/ }).waitFor();
  await button(basename(letters!)).waitFor();

  await choosePlace(basename(letters!), "Cloud");
  await page.getByRole("link", { name: "New task" }).first().click();
  const chatOnly = button("Chat only");
  await chatOnly.click();
  // The button's accessible name may differ from what is displayed, so the visible words are
  // checked separately.
  expect(await chatOnly.innerText()).toBe("Chat only");
  const isOn = () => chatOnly.getAttribute("aria-pressed");
  await page.getByRole("link", { name: /^Create your video/ }).click();
  await page.getByRole("heading", { name: "Stories that move." }).waitFor();
  // The choice is off on a kind's page but returns with the plain new task below.
  expect(await isOn()).toBe("false");
  await page.getByRole("link", { name: "New task" }).first().click();
  await until(async () => expect(await isOn()).toBe("true"));
  await chatOnly.click();
});

/** Pauses the engine, so that temporary states can be tested reliably. */
async function whileEngineWaits(work: () => Promise<unknown>) {
  // The engine must be running first, or there would be no process to pause.
  await page.evaluate(() => velmoDesktop.local.start());
  const engines = enginesOf(app.home);
  // SIGSTOP freezes a process without ending it: requests to it stay unanswered rather than fail,
  // which holds the app in its starting state.
  for (const engine of engines) process.kill(engine, "SIGSTOP");
  try {
    await work();
  } finally {
    // Also runs when a check fails, because a frozen engine would block the tests that follow.
    for (const engine of engines) process.kill(engine, "SIGCONT");
  }
}

test("a slow start of the engine doesn't navigate a person who has opened another page", async () => {
  await choosePlace("Cloud", "New folder");
  await box().fill("Count to three");
  await whileEngineWaits(async () => {
    await send();
    await page.getByText("Starting Velmo on this PC.").waitFor();
    // Clicked while the engine is still paused, so the person has left before the task can exist.
    await page.getByRole("link", { name: /^Create your video/ }).click();
  });
  // The task must still go ahead after the engine resumes; only the navigation to it is dropped.
  await until(() => expect(model.work()[0]?.said).toContain("Count to three"), 60_000);
  await page.getByRole("navigation", { name: "Primary" }).locator('a[href^="/local/"]').first().waitFor();
  expect(page.url()).toBe(`${HOME}studio/video`);
});

test("a request interrupted before the engine received it is restored, names its lost files, and leaves no empty task", async () => {
  await choosePlace("Cloud", "New folder");
  await box().fill("A long letter to the bank");
  await attach(file("statement.txt", "Twelve euros"));
  await uploaded().waitFor();
  await whileEngineWaits(async () => {
    await send();
    await page.getByText("Starting Velmo on this PC.").waitFor();
    // The paused engine can't have taken the request yet, so the text has to come back as a draft.
    await page.reload();
  });
  await until(async () => expect(await box().inputValue()).toBe("A long letter to the bank"));
  await toast("Add them again: statement.txt").waitFor();
  // The folder made for the first attempt stays selected, so a retry doesn't need a second one.
  await button(/^a-long-letter/).waitFor();

  // The engine may already have created the first of these sessions.
  await page.evaluate(async () => {
    const directory = (await velmoDesktop.local.newTaskFolder("Half begun")) as string;
    await velmoDesktop.local.call("POST", "/session", { directory }, {});
    const { data } = await velmoDesktop.local.call("POST", "/session", { directory }, {});
    // Of the two sessions in this folder, only the last gets a title; the other stands for the
    // empty task that must not be listed.
    await velmoDesktop.local.call("PATCH", `/session/${(data as { id: string }).id}`, { directory }, { title: "Named" });
  });
  const tasks = page.getByRole("navigation", { name: "Primary" }).locator('a[href^="/local/"]');
  await tasks.getByText("Named").waitFor();
  // Read once, after "Named" has appeared and the list is therefore loaded. On an array, toContain
  // compares whole entries.
  expect(await tasks.allTextContents()).not.toContain("New task");
});

test("a request interrupted after the engine received it becomes a task, and isn't restored", async () => {
  await goTo(page, "/");
  await box().waitFor();
  // When the test is retried, the place is already selected.
  if (await button("Cloud").isVisible()) await choosePlace("Cloud", "New folder");
  // Two pauses in milliseconds, to interrupt the start at different points. Either outcome is
  // allowed for both.
  for (const [words, pause] of [
    ["Count to seven", 150],
    ["Count to eight", 600],
  ] as const) {
    await box().fill(words);
    await send();
    await page.waitForTimeout(pause);
    // A full reload, also if the task is already on screen.
    await page.goto(HOME);
    const isMade = () => model.work().some(({ said }) => said.includes(words));
    // Long enough for a draft to be restored.
    await page.waitForTimeout(3_000);
    // Text and task exclude each other: a restored draft means that the model never got the words,
    // and an empty box means that they must still reach it. Both together would run the task
    // twice, and neither would lose it.
    if (await box().inputValue()) expect(isMade()).toBe(false);
    else await until(() => expect(isMade()).toBe(true), 30_000);
    await box().fill("");
  }
});

/** Kills the application and its browser, and starts the application again. */
async function crash(meanwhile = () => {}) {
  // The children go first, because -P finds them by their parent, and they would get another
  // parent once it has died. SIGKILL can't be caught, so nothing can be saved at the last moment.
  execFileSync("pkill", ["-KILL", "-P", String(app.process.pid)]);
  app.process.kill("SIGKILL");
  await app.stop();
  meanwhile();
  // The same home keeps the drafts, folders and tasks of the killed app, and the same model server
  // keeps its record of requests.
  app = await launch({ home: app.home, env: { VELMO_TEST_MODEL_URL: model.url } });
  page = app.page;
  await box().waitFor();
}
const pages = () => app.browser.contexts().flatMap((context) => context.pages());
/** The window that the action opens, once its composer is ready. */
async function opened(press: () => unknown) {
  const before = new Set(pages());
  await press();
  // A throw makes until try again. The address is checked too, as a new page may exist before it
  // has loaded the app.
  const other = await until(() => {
    const found = pages().find((item) => !before.has(item) && item.url().startsWith(HOME));
    if (!found) throw new Error("No further window opened.");
    return found;
  });
  const words = other.getByRole("combobox", { name: "Message" });
  await words.waitFor();
  return { other, words };
}
/**
 * The path is passed as an argument because the callback runs in the browser and can't see
 * variables of the test.
 */
const openWindow = (path: string) => opened(() => page.evaluate((path) => velmoDesktop.openWindow(path), path));

test("after a crash, each window's draft is restored in its own window, with its page and folder", async () => {
  const dir = (await page.evaluate(() => velmoDesktop.local.newTaskFolder("Shop"))) as string;
  await choosePlace("Cloud", basename(dir));
  await box().fill("Sell bread");
  const { words } = await openWindow("/studio/game");
  expect(await words.inputValue()).toBe("");
  await words.fill("Make a racing game");
  // Both drafts must be on disk before the kill.
  await page.waitForTimeout(3_000);
  // The folder is deleted while the app is down, so the app finds it missing only when it restores
  // the draft.
  await crash(() => rmSync(dir, { recursive: true }));

  await page.getByRole("heading", { name: "Press start on any idea." }).waitFor();
  // The single window that starts takes the draft written last, together with its page; the other
  // one is offered in a notification.
  await until(async () => expect(await box().inputValue()).toBe("Make a racing game"));
  await toast("What you wrote in another window is kept, too").waitFor();
  const next = await opened(() => button("Open it").click());
  await until(async () => expect(await next.words.inputValue()).toBe("Sell bread"));
  await next.other.getByRole("button", { name: basename(dir) }).waitFor();
  await next.other.getByText(`The folder ${basename(dir)} was moved or deleted`).waitFor();
  // Another text gets a new folder.
  await next.words.press("Control+a");
  await next.other.keyboard.type("A letter");
  await next.other.getByRole("button", { name: /New folder/ }).waitFor();
  expect(await next.words.inputValue()).toBe("A letter");
  // Emptied before closing, or the draft would be kept and turn up in a later test.
  await next.words.fill("");
  await next.other.close();
});

test("windows that open at the same time don't restore the same draft; a deleted project's draft moves to the home page", async () => {
  const projects = [{ id: "bakery", name: "Bakery", created: 1, taskIds: [] }];
  // Written straight to storage, with no project page involved; the windows opened next read it
  // when they load.
  await page.evaluate((list) => localStorage.setItem("velmo:studio-projects", list), JSON.stringify(projects));
  const left = { "/projects/bakery": "Price list", "/studio/video": "Opening hours" };
  const windows = [];
  for (const path of Object.keys(left)) windows.push(await openWindow(path));
  // Keys and values come in the same order, so each text goes into the window opened for its path.
  for (const [place, text] of Object.values(left).entries()) await windows[place]!.words.fill(text);
  await page.waitForTimeout(1_000);
  for (const { other } of windows) await other.close();
  // The draft "Price list" now belongs to a project that no longer exists.
  await page.evaluate(() => localStorage.removeItem("velmo:studio-projects"));
  // A new draft here doesn't contain their text.
  await page.getByRole("link", { name: /^Create your video/ }).click();
  await page.getByRole("link", { name: "New task" }).first().click();
  await page.waitForTimeout(500);
  expect([page.url(), await box().inputValue()]).toEqual([HOME, ""]);

  const before = new Set(pages());
  await page.evaluate(() => {
    // Both windows open in one go, without waiting for the first, so that they compete for the two
    // drafts.
    for (const path of ["/", "/"]) velmoDesktop.openWindow(path);
  });
  await until(async () => {
    const shown = pages().filter((item) => !before.has(item) && item.url().startsWith(HOME));
    const words = await Promise.all(shown.map((item) => item.getByRole("combobox", { name: "Message" }).inputValue()));
    // Either window may take either draft, so the pairs are sorted before comparing. The project's
    // draft must appear on the home page, the other on its own page.
    expect(shown.map((item, place) => [item.url(), words[place]]).toSorted()).toEqual([
      [HOME, "Price list"],
      [`${HOME}studio/video`, "Opening hours"],
    ]);
  });
  for (const item of pages().filter((item) => !before.has(item))) {
    await item.getByRole("combobox", { name: "Message" }).fill("");
    await item.close();
  }
});

test("a task created just before a crash is in the list, and its text isn't restored as a draft", async () => {
  // The place outlives the crash, so the second round starts from the new folder and returns to
  // the cloud.
  for (const [from, to, address] of [
    ["Cloud", "New folder", /\/local\/ses/],
    [/New folder/, "Cloud", /\/workspace\//],
  ] as const) {
    await choosePlace(from, to);
    await box().fill("Count the loaves");
    // Long enough for the draft to be written to disk.
    await page.waitForTimeout(2_000);
    await send();
    await page.waitForURL(address, { timeout: 60_000 });
    const task = new URL(page.url()).pathname;
    // Short on purpose: the crash must hit soon after the task has its address.
    await page.waitForTimeout(300);
    await crash();
    await page.getByRole("navigation", { name: "Primary" }).locator(`a[href="${task}"]`).waitFor();
    // Gives a wrongly kept draft time to appear before the box is read.
    await page.waitForTimeout(1_000);
    expect([page.url(), await box().inputValue()]).toEqual([HOME, ""]);
  }
});
