/*
 * Drives the page of a local task in the running application: messages, approvals, questions,
 * failures, retries, attachments and forks. The tests share one application and one scripted model
 * server, whose record and queue are cleared before each test. A test queues replies with
 * model.say, writes in the message box, answers the request cards, and then compares the page, the
 * task's folder and the requests the model received. Replies are queued before the message or
 * click that makes the engine ask for them, since a turn starts at once.
 */
import { readdirSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { beforeAll, beforeEach, expect, test } from "vitest";
import type { VelmoDesktop } from "../../app/bridge/channels.ts";
import { runFingerprint } from "../../app/local-work/project/detect.ts";
import { launchForAda } from "../accounts.ts";
import { answer, type Running, until } from "../launch.ts";
import type { ModelServer } from "../model-server.ts";
import { newTaskIn, openPageOf } from "../new-task.ts";
import { enginesOf } from "../running-engine.ts";

/**
 * Exists only inside the application's page, so it can be used only in functions given to
 * page.evaluate.
 */
declare const velmoDesktop: VelmoDesktop;

let model: ModelServer;
let app: Running;

beforeAll(async () => {
  ({ model, app } = await launchForAda());
});
// Without this, requests and unused replies of one test would shift the counts and the queue of
// the next.
beforeEach(() => model.reset());

/**
 * The text is passed as an argument because the function runs in the page, where variables of this
 * module don't exist.
 */
const newFolder = async (text: string) =>
  (await app.page.evaluate((text) => velmoDesktop.local.newTaskFolder(text), text)) as string;
/** Creates a task and opens its page. */
async function openTask(dir: string) {
  const id = await newTaskIn(app.page, dir);
  await openPageOf(app.page, id);
  return id;
}
const box = () => app.page.getByRole("textbox", { name: "Message" });
/**
 * Names are matched exactly, because "Send" would otherwise find "Send now" as well.
 */
const button = (name: string) => app.page.getByRole("button", { name, exact: true });
const card = (name: string) => app.page.getByRole("region", { name });
async function say(text: string) {
  await box().fill(text);
  await box().press("Enter");
}
/**
 * A status that is already showing satisfies this at once. Tests with several turns that end alike
 * therefore wait for the new answer's text first.
 */
const becomes = (status: string) => app.page.getByLabel(`Task status: ${status}`).waitFor({ timeout: 40_000 });
/**
 * The description is made from the first word of the command: "sleep 60" gives "Does sleep", which
 * the page shows as "Running does sleep".
 */
const bash = (command: string) => ({ name: "bash", args: { command, description: `Does ${command.split(" ")[0]}` } });

test("an answer appears step by step, and a single step can be stopped", async () => {
  const { page } = app;
  const dir = await newFolder("Steps");
  await openTask(dir);
  // After 3 seconds the command goes on polling until a file named "seen" is in the task's folder.
  // The step thus keeps running for as long as the checks below need, until the test writes that
  // file.
  model.say({ calls: [bash("sleep 3; until [ -e seen ]; do sleep 0.1; done")] }, { text: "**Slept** well." });
  await say("Sleep for me");
  await card("Velmo wants to run a command").getByText("sleep 3").waitFor({ timeout: 40_000 });
  const step = (text: string) => page.getByText(text, { exact: true }).waitFor();
  await step("Waiting for your approval");
  await step("Wants to run a command");
  await answer(button("Allow once"));
  await step("Running does sleep");
  await page
    .getByText(/· \d+s$/)
    .first()
    .waitFor();
  // A reply can be copied only once its turn has ended, so the button must be missing while the
  // step runs.
  expect(await button("Copy reply").count()).toBe(0);
  writeFileSync(join(dir, "seen"), "");
  await becomes("Completed");
  // The asterisks of the reply have to arrive as Markdown formatting, not as text.
  expect(await page.locator("strong", { hasText: "Slept" }).count()).toBe(1);
  await button("Copy reply").waitFor();
  expect(await box().inputValue()).toBe("");

  // No second reply is queued, as the task is stopped while this command is running.
  model.say({ calls: [bash("sleep 60")] });
  await say("Sleep longer");
  await answer(button("Allow once"));
  await step("Running does sleep");
  // Closing the window during a step brings up a question. Keeping the application open leaves the
  // step running, so Stop still has something to end.
  await (await app.menu()).getByRole("menuitem", { name: "Close Window" }).click();
  const question = await app.dialog("Close Velmo while a task is working?");
  await question.getByRole("button", { name: "Keep Velmo open" }).click();
  await button("Stop").click();
  await becomes("Stopped");
});

test("a message written before a refusal is answered next, once, and Stop ends it", async () => {
  await openTask(await newFolder("Refusals"));
  const question = { question: "Which colour?", header: "Colour", options: [{ label: "Red", description: "Warm" }] };
  // In each entry, "asks" is the name of the card, "no" the button that refuses, and "told" a part
  // of what the model must hear about the refusal.
  const refusals = [
    { calls: [bash("sleep 1")], asks: "Velmo wants to run a command", no: "Deny", told: "said no" },
    { calls: [{ name: "question", args: { questions: [question] } }], asks: "Which colour?", no: "Skip", told: "dismissed" },
  ];
  for (const { calls, asks, no, told } of refusals) {
    model.reset();
    // The turn needs two replies: the call, and the answer after the refusal. The third would be
    // used only if the waiting message started a turn of its own, and the count of requests would
    // then be 3 instead of 2.
    model.say({ calls }, { text: `After ${no}.` }, { text: "Said twice." });
    await say("Begin");
    await card(asks).waitFor({ timeout: 40_000 });
    // The button's name makes this text different in each round. Both rounds are in the same chat,
    // so a repeated text would be found twice in the second one.
    const meanwhile = `Rather wait, hence ${no}`;
    const shown = app.page.getByText(meanwhile, { exact: true });
    await say(meanwhile);
    await shown.waitFor();
    await answer(button(no));
    await app.page.getByText(`After ${no}.`, { exact: true }).waitFor({ timeout: 40_000 });
    await becomes("Completed");
    const heard = JSON.stringify(model.work().at(-1)!.body.messages);
    expect(heard).toContain(told);
    // Splitting at a text that occurs once gives two parts, hence the minus one. The numbers are:
    // once in the last request, once on the page, and two requests in the whole round.
    expect([heard.split(meanwhile).length - 1, await shown.count(), model.work().length]).toEqual([1, 1, 2]);
  }

  model.reset();
  model.say({ calls: [bash("sleep 3")] });
  await say("Begin");
  await card("Velmo wants to run a command").waitFor({ timeout: 40_000 });
  await say("Never mind");
  await app.page.getByText("Never mind", { exact: true }).waitFor();
  await button("Stop").click();
  await becomes("Stopped");
  await app.page.getByText("Not run: you stopped the task").waitFor();
  // A second request would mean that the waiting message was sent to the model in spite of Stop.
  expect(model.work()).toHaveLength(1);
});

test("a retry tells the agent what was done before the failure", async () => {
  const dir = await newFolder("Failure");
  await openTask(dir);
  const sites = { name: "write", args: { filePath: join(dir, "index.html"), content: "<h1>Shop</h1>" } };
  // No card is answered in this test, so these have to be commands that run without approval;
  // "mkdir -m 700" in a later test does ask. The second reply fails after all four calls have
  // finished, which gives the retry something to report.
  model.say(
    { calls: [sites, bash("ls"), bash("mkdir -p assets"), bash("mkdir -p password=hunter2")] },
    { fails: { status: 400, body: '{"error":{"message":"This model is away"}}' } },
  );
  await say("Make a shop");
  await becomes("Failed");
  // The error is in the panel's activity, too, but only once in the chat.
  const told = (within: Pick<typeof app.page, "getByText">) => within.getByText("This model is away").count();
  // Matches inside the log are subtracted: two on the page less one in the log leaves one. The
  // check is repeated because the places needn't be filled at the same moment.
  await until(async () => expect((await told(app.page)) - (await told(app.page.getByRole("log")))).toBe(1));
  model.say({ text: "Now it works." });
  await button("Try again").click();
  await becomes("Completed");
  const said = model.work().at(-1)!.said;
  // The visible label and the instructions for the model are joined here without a space. The chat
  // shows only the label, as the next check confirms.
  expect(said).toMatch(/^Try againPlease try that again\.\nThese steps already finished/);
  expect(await app.page.getByText("Try again", { exact: true }).count()).toBe(1);
  // The first two lines are the instruction and the heading of the list. Comparing all the others
  // exactly also shows that "ls" isn't reported, and that a command with something like a password
  // is mentioned without its text.
  expect(said.split("\n").slice(2)).toEqual([
    `- created ${join(dir, "index.html")}`,
    "- ran mkdir -p assets",
    "- ran a command with credentials (details hidden)",
  ]);
  expect(await button("Try again").count()).toBe(0);

  // A partial answer is continued, not repeated.
  model.say({ text: "Roses are red", breaksOff: true }, { text: "Violets are blue." });
  await say("Write a poem");
  await becomes("Failed");
  await button("Try again").click();
  await becomes("Completed");
  // The pattern has no multiline flag, so the partial answer must be the very end of the message,
  // directly below the line that asks to go on.
  expect(model.work().at(-1)!.said).toMatch(/Go on from there.*\nRoses are red$/);

  // The engine's summary of a long chat isn't an answer, and isn't shown.
  model.say({ text: "Done.", tokens: 5_000_000 }, { text: "Verses, and more", breaksOff: true }, { text: "All is well." });
  await say("Make it longer");
  await becomes("Failed");
  await button("Try again").click();
  await becomes("Completed");
  const heard = JSON.stringify(model.work().at(-1)!.body.messages);
  expect(heard).toContain("Please try that again.");
  expect(heard).not.toContain("Verses, and more");
});

test("a failure can be retried while an unread message is below it", async () => {
  await openTask(await newFolder("Waiting"));
  let fail = () => {};
  // The function given to a Promise runs immediately, so "fail" is already the real resolver when
  // the model's reply waits for it. Holding the reply back keeps the turn open while the second
  // message is written.
  const failing = new Promise<void>((resolve) => {
    fail = resolve;
  });
  model.say(async () => {
    await failing;
    return { fails: { status: 400, body: '{"error":{"message":"This model is away"}}' } };
  });
  await say("Begin");
  // The second message may be sent only after the model has received the first; otherwise both
  // could be read in one request and nothing would be waiting.
  await until(() => expect(model.work()).toHaveLength(1), 40_000);
  await say("In blue");
  await app.page.getByText("Read after the current step").waitFor();
  fail();
  await becomes("Failed");
  await button("Send now").waitFor();
  model.say({ text: "Blue it is." });
  await button("Try again").click();
  await app.page.getByText("Blue it is.", { exact: true }).waitFor({ timeout: 40_000 });
  // The retry must also deliver the message that was waiting, without a click on "Send now".
  expect(JSON.stringify(model.work().at(-1)!.body.messages)).toContain("In blue");
});

// The time limit is raised because many waits in this test may take 40 or 60 seconds each.
test("the agent runs a project only with permission for its exact commands", { timeout: 200_000 }, async () => {
  const dir = await newFolder("Run");
  const other = await newFolder("Other");
  const started = join(dir, "started.txt");
  // The server adds one "x" to a file whenever it starts, so the length of that file is the number
  // of starts. It listens on the port given in its environment and prints its address.
  const serve = `require("node:fs").appendFileSync(${JSON.stringify(started)}, "x"); require("node:http").createServer((_, answer) => answer.setHeader("content-type", "text/html").end("<h1>Shop</h1><p>Open all day</p>")).listen(process.env.PORT, "127.0.0.1", () => console.log("http://127.0.0.1:" + process.env.PORT))`;
  // Writing another dev script changes the commands to which an earlier permission applied.
  const scripts = (dev: string) => writeFileSync(join(dir, "package.json"), JSON.stringify({ name: "shop", scripts: { dev } }));
  writeFileSync(join(dir, "server.cjs"), serve);
  scripts("node server.cjs");
  const starts = () => {
    try {
      return readFileSync(started, "utf8").length;
    } catch {
      // Before the first start there is no file, which counts as zero.
      return 0;
    }
  };
  await openTask(dir);
  // By default the call asks for a restart, so a second call starts the server again instead of
  // leaving the running one alone.
  const run = (args: object = { directory: dir, restart: true }) => ({
    calls: [{ name: "velmo_preview_run", args: { ...args } }],
  });

  const asks = card("Velmo wants to run this project");
  model.say(run(), { text: "As you like." });
  await say("Run it");
  await asks.getByText("npm run dev").waitFor({ timeout: 40_000 });
  await answer(button("Deny"));
  // Either end is accepted after a refusal. "Stopped" is tried only when the wait for "Completed"
  // has run out.
  await becomes("Completed").catch(() => becomes("Stopped"));
  expect(starts()).toBe(0);

  model.reset();
  // The model calls the tool twice but the card is answered once. Two starts therefore show that
  // "Always allow" covered the second call.
  model.say(run(), run(), { text: "It runs." });
  await say("Do run it");
  await asks.waitFor({ timeout: 40_000 });
  await answer(button("Always allow"));
  await app.page.getByText("It runs.").waitFor({ timeout: 60_000 });
  expect(starts()).toBe(2);

  // The earlier permission was for other commands and another folder.
  model.say(
    () => {
      scripts("node server.cjs --other");
      return run();
    },
    run({ cwd: other }),
    { text: "Twice asked." },
  );
  await say("And now?");
  await asks.waitFor({ timeout: 40_000 });
  // Nothing may start while the card is still waiting for an answer.
  expect(starts()).toBe(2);
  await answer(button("Allow once"));
  const elsewhere = card("Velmo wants to show this project in the preview");
  await elsewhere.getByText(other).waitFor({ timeout: 60_000 });
  // Showing another folder can be allowed once at most, so no lasting permission is offered.
  expect(await button("Always allow").count()).toBe(0);
  await answer(button("Deny"));
  await app.page.getByText("Twice asked.").waitFor({ timeout: 60_000 });

  // The tool calls of a subagent aren't in the task's chat.
  model.reset();
  // The text is the prompt of the task call below, so these replies go to the subagent, while
  // those of model.say go to the main agent.
  model.sayAbout("Show the shop", run({ restart: true }), { text: "Shown." });
  model.say(
    { calls: [{ name: "task", args: { description: "Shows", prompt: "Show the shop", subagent_type: "general" } }] },
    { text: "All done." },
  );
  await say("Let another agent run it");
  await asks.getByText("npm run dev").waitFor({ timeout: 40_000 });
  await asks.getByText("node server.cjs --other").first().waitFor();
  // "Allow once" left no permission for the changed command, so the card is back. The starts are
  // counted while it waits, which makes the check below independent of earlier turns.
  const before = starts();
  await answer(button("Allow once"));
  await app.page.getByText("All done.").waitFor({ timeout: 60_000 });
  expect(starts()).toBe(before + 1);
});

test("a project that fails to run after the turn is shown with its error", async () => {
  const dir = await newFolder("Broken");
  writeFileSync(join(dir, "package.json"), JSON.stringify({ name: "shop", scripts: { dev: "node server.cjs" } }));
  await openTask(dir);
  // Permission is given in advance, so no card interrupts the test. The fingerprint is computed
  // from the folder, so package.json has to be written before this. The action is repeated until
  // it succeeds.
  await until(async () =>
    expect(
      await app.page.evaluate(
        (fingerprint) => velmoDesktop.local.workspace.action({ type: "run:allow", fingerprint }),
        runFingerprint(dir),
      ),
    ).toEqual({ ok: true }),
  );
  const filePath = join(dir, "server.cjs");
  // The dev script names a file that exists only after this call, and its content throws as soon
  // as Node.js loads it.
  model.say({ calls: [{ name: "write", args: { filePath, content: 'throw new Error("Out of stock");' } }] }, { text: "Done." });
  await say("Write a server.");
  // Nobody clicks the tab: the failed run has to bring the preview forward by itself.
  await app.page.getByRole("tab", { name: "Preview", selected: true }).waitFor();
  await button("Ask Velmo to fix it").waitFor();
});

test("a refusal applies to its own call, and to no other waiting one", async () => {
  const dir = await newFolder("Several");
  await openTask(dir);
  // One reply with three calls makes three requests wait together. Each would create its own
  // folder, so the folders show which calls really ran.
  model.say({ calls: ["one", "two", "three"].map((name) => bash(`mkdir -m 700 ${name}`)) }, { text: "One of three." });
  await say("Begin");
  const asks = card("Velmo wants to run a command");
  // The requests share one card name, so the number of waiting ones tells them apart. It goes from
  // 2 to 1 after "Deny" and to none after "Allow once"; clicking earlier could answer the wrong
  // request.
  for (const [word, waiting] of [
    ["Deny", /^2 more requests/],
    ["Allow once", /^1 more request/],
  ] as const) {
    await app.page.getByText(waiting).waitFor({ timeout: 40_000 });
    await answer(button(word));
  }
  await app.page.getByText(/more requests? (is|are) waiting/).waitFor({ state: "detached" });
  await asks.waitFor();
  await answer(button("Deny"));
  await becomes("Completed");
  // Names with a leading dot aren't folders the agent was asked to make. One folder is left, from
  // the single approval.
  expect(readdirSync(dir).filter((name) => !name.startsWith("."))).toHaveLength(1);
  const refused = model
    .work()
    .at(-1)!
    .results.filter((result) => /said no|user rejected/.test(result));
  expect(refused).toHaveLength(2);
});

test("only one request is shown at a time, including those of subagents", async () => {
  await openTask(await newFolder("Requests"));
  const options = [
    { label: "Red", description: "Like a rose" },
    { label: "Blue", description: "Like the sea" },
  ];
  model.sayAbout("Mix the paint", { calls: [bash("sleep 0")] }, { text: "Mixed." });
  // The subagent's command and the main agent's question come from the same reply, so both wait at
  // once. The command is shown first and the question is only counted.
  model.say(
    {
      calls: [
        { name: "task", args: { description: "Mixes", prompt: "Mix the paint", subagent_type: "general" } },
        { name: "question", args: { questions: [{ question: "Which colour?", header: "Colour", options }] } },
      ],
    },
    { text: "Done." },
  );
  await say("Begin");
  await card("Velmo wants to run a command").getByText("sleep 0").waitFor({ timeout: 40_000 });
  await app.page.getByText("1 more request is waiting for your answer after this one.").waitFor();
  await answer(button("Allow once"));
  await card("Which colour?").getByRole("button", { name: "Blue" }).click();
  await becomes("Completed");
  expect(model.work().at(-1)!.results.join()).toContain("Blue");
});

test("attached files are copied unchanged, whatever their type", async () => {
  const { page } = app;
  const dir = await newFolder("Files");
  await openTask(dir);
  const photo = Buffer.from(
    "iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mP8z8BQDwAEhQGAhKmMIQAAAABJRU5ErkJggg==",
    "base64",
  );
  const file = (name: string, mimeType: string, text: string) => ({ name, mimeType, buffer: Buffer.from(text) });
  await page
    .getByLabel("Add files", { exact: true })
    .setInputFiles([
      file("logo.svg", "image/svg+xml", "<svg/>"),
      file("offer.pdf", "application/pdf", "%PDF"),
      file("notes.md", "text/markdown", "Buy milk"),
      { name: "Our shop.png", mimeType: "image/png", buffer: photo },
    ]);
  // The path is relative to the task's folder. Copying from it shows that the agent can read the
  // file at the place it was told, even with a space in the name.
  const kept = ".velmo/attached/Our shop.png";
  model.say({ calls: [bash(`cp "${kept}" shop.png`)] }, { text: "Milk it is." }, { text: "Thank you." });
  await button("Send").click();
  await becomes("Completed");
  const sent = JSON.stringify(model.work()[0]!.body.messages);
  const names = ["Buy milk", "<svg/>", kept, ".velmo/attached/offer.pdf"];
  // Text files reach the model as their content, the PDF and the picture as paths. Filtering for
  // what is missing makes a failure name the absent entry.
  expect(names.filter((name) => !sent.includes(name))).toEqual([]);
  expect(readFileSync(join(dir, "shop.png"))).toEqual(photo);
  expect(readFileSync(join(dir, ".velmo/attached/offer.pdf"), "utf8")).toBe("%PDF");
  await page.getByRole("region", { name: "Sent files" }).getByText("notes.md").waitFor();
  expect(await page.getByRole("list", { name: "Attached files" }).count()).toBe(0);

  // A message with a password needs a confirmation. After cancelling, the text can be edited.
  page.once("dialog", (dialog) => dialog.dismiss());
  await say("password: hunter22");
  await until(async () => expect(await button("Send").isEnabled()).toBe(true));
  // The two requests are those of the first turn: the copy command and the answer after it. The
  // cancelled message must not add a third.
  expect([await box().inputValue(), model.work().length]).toEqual(["password: hunter22", 2]);
  page.once("dialog", (dialog) => dialog.accept());
  await button("Send").click();
  await page.getByText("Thank you.").waitFor({ timeout: 40_000 });
});

test("a reply is pinned, and forked into a new task; a crash of the engine doesn't end the task", async () => {
  const { page } = app;
  const id = await openTask(await newFolder("Replies"));
  for (const [question, answer] of [
    ["First?", "One."],
    ["Second?", "Two."],
  ] as const) {
    model.say({ text: answer });
    await say(question);
    await page.getByText(answer, { exact: true }).waitFor({ timeout: 40_000 });
    await becomes("Completed");
  }
  const first = page.getByRole("article").first();
  await first.hover();
  await first.getByRole("button", { name: "Pin reply" }).click();

  // Only the engines belonging to this application's home are ended; the application itself goes
  // on, with the chat still readable and the message box disabled.
  for (const engine of enginesOf(app.home)) process.kill(engine);
  await page.getByText("The coding engine on this computer stopped.").waitFor();
  expect(await box().isEnabled()).toBe(false);
  expect(await page.getByText("Two.", { exact: true }).count()).toBe(1);
  await button("Try again").click();
  await until(async () => expect(await box().isEnabled()).toBe(true), 40_000);
  await page.getByRole("region", { name: "Pinned replies" }).getByText("One.").waitFor();

  await first.hover();
  await first.getByRole("button", { name: "Fork from here" }).click();
  // Both tasks have addresses below /local/, so the old task's id is excluded to be sure that the
  // new one has opened.
  await page.waitForURL((url) => url.pathname.startsWith("/local/") && !url.pathname.endsWith(id));
  await page.getByText("One.", { exact: true }).waitFor();
  // The fork ends with the chosen reply, so the later question must not be in it.
  expect(await page.getByText("Second?").count()).toBe(0);
});

test("the agent is asked to fix an error, and generated messages aren't shown as the person's", async () => {
  const dir = await newFolder("Broken");
  // The script calls a function that doesn't exist, so the page reports "opn is not defined" when
  // it loads.
  writeFileSync(join(dir, "index.html"), "<!doctype html><title>Shop</title><h1>Shop</h1><script>opn()</script>");
  await openTask(dir);
  await app.page.evaluate(() => velmoDesktop.local.workspace.action({ type: "run:start" }));
  model.say({ text: "It was a typing error." });
  if (!(await button("Ask Velmo to fix it").isVisible())) await button("Show the panel").click();
  await button("Ask Velmo to fix it").click();
  await app.page.getByText("It was a typing error.").waitFor({ timeout: 40_000 });
  await app.page.getByText("Fix what went wrong", { exact: true }).first().waitFor();
  expect(await app.page.getByText("stage: verify").count()).toBe(0);
  // The dot in the pattern doesn't match line breaks, but JSON writes them as \n, so the whole
  // conversation is a single line here.
  expect(JSON.stringify(model.work().at(-1)!.body.messages)).toMatch(/stage: verify.*opn is not defined/);
});
