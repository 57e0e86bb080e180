/*
 * Checks the list of a task's activity against what a scripted model makes a real engine do in a
 * folder on disk. The tests read it in two ways: as a snapshot, fetched again until an expected
 * entry appears, and as live messages, which a listener in the page collects from the start. The
 * app, the model and the folder are shared, while each test opens a task of its own. The last test
 * kills the engine processes, which the tests before it need alive.
 */
import { mkdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { beforeAll, expect, test } from "vitest";
import type { VelmoDesktop } from "../../app/bridge/channels.ts";
import type { ActivityEntry, ActivityMessage, ActivitySnapshot, CommandEntry } from "../../app/bridge/records.ts";
import { commandFooter } from "../../app/web/task/panel/activity/activity-labels.ts";
import { newAccount } from "../accounts.ts";
import { launch, type Running, until } from "../launch.ts";
import { type ModelServer, startModelServer } from "../model-server.ts";
import { engineOf, enginesOf, openTask } from "../running-engine.ts";

/**
 * Both names exist only in the page, so they can be used only inside functions passed to evaluate.
 */
declare const velmoDesktop: VelmoDesktop;
/**
 * Filled by the listener that beforeAll installs. A reload of the page discards it, so it must be
 * read before that.
 */
declare const heard: ActivityMessage[];

let model: ModelServer;
let app: Running;
let folder: string;

const start = () => app.page.evaluate(() => velmoDesktop.local.start());
/**
 * The id is passed as an argument because the inner function runs in the page and can't see the
 * variables here.
 */
const snapshot = (id: string): Promise<ActivitySnapshot> => app.page.evaluate((id) => velmoDesktop.activity.snapshot(id), id);
const bash = (command: string) => ({ calls: [{ name: "bash", args: { command, description: "Does it" } }] });

/** Waits for an entry of the task with these fields. */
const entry = (id: string, like: Partial<Record<string, unknown>>): Promise<ActivityEntry> =>
  until(async () => {
    const { entries } = await snapshot(id);
    // Takes the first entry whose fields are all strictly equal, so `like` works for strings,
    // numbers, booleans and null, but not for objects or lists.
    const found = entries.find((item) =>
      Object.entries(like).every(([name, value]) => item[name as keyof ActivityEntry] === value),
    );
    // The message lists the entries that were there, which shows what happened instead when the
    // wait runs out.
    expect(found, JSON.stringify(entries, null, 1)).toBeDefined();
    return found!;
  }, 40_000);

beforeAll(async () => {
  model = await startModelServer();
  app = await launch({ env: { VELMO_TEST_MODEL_URL: model.url } });
  folder = join(app.home, "shop");
  mkdirSync(folder);
  writeFileSync(join(folder, "notes.txt"), "one\ntwo\n");
  await app.page.evaluate((token) => velmoDesktop.auth.set(token), await newAccount(app, "ada"));
  // The listener is installed before any task is opened, so that it gets the output from its first
  // piece on.
  await app.page.evaluate(() => {
    const messages: unknown[] = [];
    Object.assign(globalThis, { heard: messages });
    velmoDesktop.activity.onEvent((message) => messages.push(message));
  });
  expect(await start()).toEqual({ ok: true });
});

test("a task's activity is listed live, with a long output complete and without duplicates", async () => {
  const task = await openTask(engineOf(app), folder);
  const notes = join(folder, "notes.txt");
  // Prints 50 lines of 1,011 characters, 50,550 in all. The pauses of 0.04 seconds add up to the 2
  // seconds that the duration is checked against, and exit code 3 makes the command count as
  // failed.
  const loud = "for i in $(seq 1 50); do printf 'line %04d %01000d\\n' $i 7; sleep 0.04; done; exit 3";
  const todos = [{ content: "Look around", status: "in_progress", priority: "high" }];
  model.say(
    { calls: [{ name: "todowrite", args: { todos } }] },
    { calls: [{ name: "read", args: { filePath: notes } }] },
    { calls: [{ name: "edit", args: { filePath: notes, oldString: "two", newString: "three\nfour" } }] },
    { calls: [{ name: "write", args: { filePath: join(folder, "new.txt"), content: "a\n" } }] },
    bash(loud),
    { text: "Done." },
  );
  await task.say("Be loud.");

  // The duration doesn't include the time in which the command waits for approval.
  expect(await entry(task.id, { kind: "command", awaitingApproval: true })).toMatchObject({ startedAt: null, status: "running" });
  // The approval is delayed on purpose. If time were counted from the request, startedAt would lie
  // at least 1.5 seconds before `asked`, and the check below would fail.
  await new Promise((resolve) => setTimeout(resolve, 1_500));
  const asked = Date.now();
  await task.allow();
  const command = await entry(task.id, { kind: "command", status: "failed" });
  expect(command).toMatchObject({
    command: loud,
    exit: 3,
    awaitingApproval: false,
    streams: "combined",
    timeoutBudgetMs: 120_000,
  });
  const { startedAt, durationMs } = command as { startedAt: number; durationMs: number };
  expect(startedAt).toBeGreaterThanOrEqual(asked);
  expect(durationMs).toBeGreaterThanOrEqual(2_000);

  // This entry marks the end of the turn, so the snapshot taken after it is final and can be
  // compared with the one after the reload.
  await entry(task.id, { text: "Finished the request" });
  const kept = await snapshot(task.id);
  const text = (kept.output[command.id] ?? []).map((piece) => piece.text).join("");
  const lines = Array.from({ length: 50 }, (_, at) => `line ${String(at + 1).padStart(4, "0")} ${"7".padStart(1000, "0")}\n`);
  // The length is compared first, because a difference in length is easier to read than one
  // between two texts of 50,000 characters.
  expect(text.length).toBe(lines.join("").length);
  expect(text).toBe(lines.join(""));
  const of = (kind: ActivityEntry["kind"]) => kept.entries.filter((item) => item.kind === kind);
  // Seven are two milestones, three files, one command and one permission. An eighth would be a
  // duplicate, for example of the command before and after its approval.
  expect(kept.entries).toHaveLength(7);
  // The edit and the new file make two changed files. The to-do list isn't counted as another
  // tool, but appears as a milestone.
  expect(of("milestone")).toMatchObject([
    { turn: true, state: "completed", summary: { commands: 1, filesRead: 1, filesChanged: 2, otherTools: 0 }, directory: folder },
    { text: "Look around", state: "in_progress" },
  ]);
  // Replacing "two" by "three\nfour" removes one line and adds two.
  expect(of("file")).toMatchObject([
    { op: "read", path: notes, status: "done" },
    { op: "edit", path: notes, additions: 2, deletions: 1 },
    { op: "create", path: join(folder, "new.txt") },
  ]);
  expect(of("permission")).toMatchObject([{ state: "replied", reply: "once", permission: "bash" }]);

  // The live events have the same content, in pieces, and after a reload the output appears once.
  const live = await app.page.evaluate(
    (id) => heard.flatMap((message) => (message.type === "chunk" && message.id === id ? [message] : [])),
    command.id,
  );
  // The numbers must run 1, 2, 3 and so on, so a lost, repeated or swapped piece fails here even
  // if the text looks right.
  expect(live.map(({ seq }) => seq)).toEqual(live.map((_, at) => at + 1));
  expect(live.map((piece) => piece.text).join("")).toBe(text);
  expect(live.some(({ reset }) => reset)).toBe(false);
  await app.page.reload();
  expect(await snapshot(task.id)).toEqual(kept);
});

test("a stopped turn says who stopped it, and contains no activity of other tasks", async () => {
  const task = await openTask(engineOf(app), folder);
  // "begun" proves that the command really runs before it is stopped. The 60 seconds are far
  // longer than the test needs.
  model.say(bash("echo begun; sleep 60; echo late"));
  await task.say("Wait.");
  await task.allow();
  const { id } = await entry(task.id, { kind: "command", awaitingApproval: false });
  // Gives undefined as long as the command has no output, and then the check below is repeated.
  const printed = async () => (await snapshot(task.id)).output[id]?.map(({ text }) => text).join("");
  await until(async () => expect(await printed()).toMatch(/^begun/));
  await task.stop();
  await entry(task.id, { text: "Stopped by you", state: "completed" });
  // The entry can still say "running" for a moment after the stop, so it is read again until it
  // has its final status.
  const command = await until(async () => {
    const found = (await entry(task.id, { kind: "command" })) as CommandEntry;
    expect(found.status).not.toBe("running");
    return found;
  });
  expect(commandFooter(command)).toMatch(/^stopped ·/i);
  // The engine waits only briefly for a command's last output.
  if (command.status === "completed") expect(await printed()).toMatch(/\nStopped before it finished\.$/);
  const { entries } = await snapshot(task.id);
  // A stop by the person is no error, so none may be listed.
  expect(entries.filter(({ kind }) => kind === "error")).toEqual([]);
  expect((await snapshot("ses_other")).entries).toEqual([]);
  await task.call("DELETE", `/session/${task.id}`);
  // Deleting the task must remove its entries and also the output stored beside them.
  await until(async () => expect(await snapshot(task.id)).toEqual({ entries: [], output: {} }));
});

test("activity that was running when the engine died is listed as interrupted", async () => {
  const task = await openTask(engineOf(app), folder);
  model.say(bash("sleep 60; echo never"));
  await task.say("Wait.");
  await task.allow();
  await entry(task.id, { kind: "command", awaitingApproval: false });
  // SIGKILL leaves the engine no chance to report anything, so the entries have to be closed
  // without its help.
  for (const engine of enginesOf(app.home)) process.kill(engine, "SIGKILL");
  await entry(task.id, { kind: "command", status: "failed", error: "The coding engine stopped before this finished." });
  // The turn itself is closed too, and still knows its folder.
  expect(await entry(task.id, { text: "Interrupted: the coding engine stopped" })).toMatchObject({ directory: folder });
});
