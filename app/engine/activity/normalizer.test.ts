import { expect, test } from "vitest";
import type { EngineEvent } from "../../bridge/engine-events.ts";
import type { ActivityEntry, ActivityMessage } from "../../bridge/records.ts";
import { PERSON_SAID_NO, PERSON_STOPPED } from "../../bridge/tool-call-errors.ts";
import { isTestCommand } from "../../common/test-command.ts";
import { describe as describeRun } from "../../local-work/tools/agent-tools.ts";
import { createTurns } from "../events/turns.ts";
import { createActivityNormalizer } from "./normalizer.ts";

const directory = "/home/ada/shop";
const sessionID = "ses_1";

/** Creates a feed with a fake clock that only the test advances. */
function open() {
  const messages: ActivityMessage[] = [];
  const clock = { now: 1_000 };
  const turns = createTurns();
  const feed = createActivityNormalizer({
    emit: (message) => messages.push(message),
    now: () => clock.now,
    taskOf: turns.taskOf,
    sessionForRemote: () => sessionID,
  });
  turns.on("began", feed.turnBegan);
  turns.on("ended", feed.turnEnded);
  const engine = (type: EngineEvent["type"], properties: Record<string, unknown>) => {
    const event = { type, directory, properties: { sessionID, ...properties } } as unknown as EngineEvent;
    feed.engine(event);
    turns.take(event);
  };
  return {
    feed,
    turns,
    clock,
    engine,
    messages,
    /** Sends the engine's event about a `bash` tool call. */
    bash: (status: string, more: object = {}, metadata?: object, callID = "call_1") =>
      engine("message.part.updated", {
        part: {
          id: `prt_${callID}`,
          sessionID,
          type: "tool",
          tool: "bash",
          callID,
          state: { status, input: { command: "make" }, time: { start: 500 }, metadata, ...more },
        },
      }),
    status: (type: string) => engine("session.status", { status: { type } }),
    ask: (callID = "call_1") =>
      engine("permission.asked", { id: `per_${callID}`, permission: "bash", patterns: ["make"], tool: { callID } }),
    reply: (reply: string, callID = "call_1") => engine("permission.replied", { requestID: `per_${callID}`, reply }),
    entries: () => messages.flatMap((message) => (message.type === "entry" ? [message.entry] : [])),
    last: (kind: ActivityEntry["kind"]) =>
      messages.flatMap((message) => (message.type === "entry" && message.entry.kind === kind ? [message.entry] : [])).at(-1),
    output: () => messages.flatMap((message) => (message.type === "chunk" ? [message] : [])),
  };
}

test.each([["before"], ["after"]])(
  "a command whose permission request arrives %s its tool call has no running time until the reply",
  (order) => {
    const { bash, ask, reply, last, clock } = open();
    const steps = [ask, () => bash("running")];
    for (const step of order === "before" ? steps : steps.reverse()) step();
    expect(last("command")).toMatchObject({ awaitingApproval: true, startedAt: null });
    clock.now = 9_000;
    reply("once");
    expect(last("command")).toMatchObject({ awaitingApproval: false, startedAt: 9_000 });
    bash("completed", { time: { start: 500, end: 9_400 } }, { output: "ok\n", exit: 0 });
    expect(last("command")).toMatchObject({ status: "completed", startedAt: 9_000, durationMs: 400 });
  },
);

test("a command with two permission requests waits for both replies, and a rejected command never ran", () => {
  const { engine, bash, ask, reply, last, clock } = open();
  bash("running");
  engine("permission.asked", { id: "per_folder", permission: "external_directory", tool: { callID: "call_1" } });
  ask();
  engine("permission.replied", { requestID: "per_folder", reply: "once" });
  expect(last("command")).toMatchObject({ awaitingApproval: true, startedAt: null });
  clock.now = 2_000;
  reply("reject");
  bash("error", { error: "The user rejected it.", time: { start: 500, end: 2_000 } });
  expect(last("command")).toMatchObject({ status: "failed", startedAt: null, durationMs: null, error: "The user rejected it." });
  expect(last("error")).toMatchObject({ id: "error:prt_call_1", source: "bash", message: "The user rejected it." });
  // Some models reuse call ids.
  bash("running", {}, undefined, "call_1");
  expect(last("command")?.id).toBe("tool:prt_call_1");
});

test.each([
  ["Tool execution aborted", "Stopped"],
  ["Task cancelled", "Stopped"],
  ["The user dismissed this question", "You skipped this question"],
  [
    `The user rejected permission to use this specific tool call with the following feedback: ${PERSON_SAID_NO}`,
    "Not run: you said no",
  ],
  [
    `The user rejected permission to use this specific tool call with the following feedback: ${PERSON_STOPPED}`,
    "Not run: you stopped the task",
  ],
])("a call that the person stopped or rejected isn't an error: %s", (error, words) => {
  const { bash, last } = open();
  bash("running");
  bash("error", { error });
  expect(last("command")).toMatchObject({ status: "stopped", error: words });
  expect(last("error")).toBeUndefined();
});

test("a failed run is one entry with one sentence", () => {
  const { engine, entries } = open();
  const url = "http://127.0.0.1:14035/";
  const failure = { stage: "verify", category: "unknown", summary: "The page is empty.", excerpt: "Blank." } as const;
  const error = describeRun({ status: "failed", dir: directory, updatedAt: 1, logTail: [], url, error: failure });
  const state = { status: "error", input: {}, time: { start: 500 }, error };
  engine("message.part.updated", { part: { id: "prt_1", sessionID, type: "tool", tool: "velmo_preview_run", state } });
  expect(entries()).toMatchObject([{ kind: "tool", status: "failed", error: "The page is empty." }]);
});

test("late and repeated events of a finished command change nothing", () => {
  const { bash, status, output, entries, last } = open();
  status("busy");
  bash("running", {}, { output: "a" });
  bash("completed", {}, { output: "ab", exit: 2 });
  const before = entries().length;
  bash("running", {}, { output: "abc" });
  expect(entries()).toHaveLength(before);
  bash("completed", {}, { output: "ab", exit: 2 });
  expect(output().map(({ seq, text }) => [seq, text])).toEqual([
    [1, "a"],
    [2, "b"],
  ]);
  expect(last("command")).toMatchObject({ status: "failed", exit: 2 });
  status("idle");
  expect(last("milestone")).toMatchObject({ summary: { commands: 1 } });
});

test("a stop of the engine ends all its running entries", () => {
  const { feed, turns, bash, status, entries, clock } = open();
  status("busy");
  bash("running");
  clock.now = 5_000;
  turns.engineStopped();
  expect(entries().slice(-2)).toMatchObject([
    { kind: "command", status: "failed", at: 1_000, error: "The coding engine stopped before this finished." },
    { kind: "milestone", text: "Interrupted: the coding engine stopped", state: "completed", durationMs: 4_000 },
  ]);
  const before = entries().length;
  feed.engineStopped();
  status("idle");
  expect(entries()).toHaveLength(before);
});

test("a step of the plan appears once when it begins and once when it ends", () => {
  const { engine, entries } = open();
  const plan = (...steps: [string, string?][]) =>
    engine("todo.updated", { todos: steps.map(([content, status]) => ({ content, status })) });
  plan(["Build", "in_progress"], ["Test"], ["Ship", "completed"], [""]);
  plan(["Build", "in_progress"], ["Test", "pending"], ["Ship", "completed"]);
  plan(["Build", "completed"], ["Test", "cancelled"]);
  expect(entries().map((entry) => entry.kind === "milestone" && [entry.text, entry.state])).toEqual([
    ["Build", "in_progress"],
    ["Ship", "completed"],
    ["Build", "completed"],
  ]);
  expect(entries()[2]?.id).toBe(entries()[0]?.id);
});

test.each([
  [{ name: "MessageAbortedError", data: { message: "Aborted" } }, undefined],
  [{ name: "APIError", data: { message: "Out of credits." } }, "Out of credits."],
  [{ name: "UnknownError", data: { message: "SQLITE_FULL: database or disk is full" } }, /^Unable to save session data/],
  [undefined, "The request failed."],
])("the text for the engine's error %j", (error, told) => {
  const { engine, last, status } = open();
  status("busy");
  engine("session.error", { error });
  const entry = last("error");
  if (told) expect(entry).toMatchObject({ message: expect.stringMatching(told), source: "engine" });
  else expect(entry).toBeUndefined();
  status("idle");
  expect(last("milestone")).toMatchObject(
    told ? { text: "Finished the request", outcome: "failed" } : { text: "Stopped by you", outcome: "stopped" },
  );
});

test("a command that Stop interrupted is counted in the stopped turn, although it ends after it", () => {
  const { turns, bash, last, status } = open();
  status("busy");
  bash("running");
  turns.stopRequested(sessionID);
  status("idle");
  bash("completed", {}, { output: "", exit: null });
  expect(last("milestone")).toMatchObject({ text: "Stopped by you", summary: { commands: 1 } });
});

test("a command gets the timeout of its kind, and a timeout isn't shown as stopped", () => {
  const { bash, last, status } = open();
  status("busy");
  const install = { input: { command: "npm install" } };
  bash("running", install);
  expect(last("command")).toMatchObject({ status: "running", timeoutBudgetMs: 600_000 });
  bash("completed", install, { output: "", exit: null, timedOut: true });
  expect(last("command")).toMatchObject({ status: "failed", timedOut: true });
});

test("changes by a subagent count for its parent task", () => {
  const { engine, status, last } = open();
  status("busy");
  engine("session.created", { sessionID: "ses_2", info: { id: "ses_2", parentID: sessionID, directory } });
  engine("session.status", { sessionID: "ses_2", status: { type: "busy" } });
  const part = { id: "prt_w", sessionID: "ses_2", type: "tool", tool: "write", callID: "call_w" };
  engine("message.part.updated", {
    sessionID: "ses_2",
    part: { ...part, state: { status: "completed", input: { filePath: "a.ts" }, metadata: { exists: false } } },
  });
  engine("session.status", { sessionID: "ses_2", status: { type: "idle" } });
  status("idle");
  expect(last("file")).toMatchObject({ sessionId: sessionID, op: "create" });
  expect(last("milestone")).toMatchObject({ summary: { filesChanged: 1 } });
});

test("masks a server's secrets in commands, errors and output, wherever a chunk ends", () => {
  const { feed, entries, output, clock } = open();
  const mask = (text: string) => text.replaceAll("hunter2", "****");
  const command = feed.remote.exec({ host: { id: "h1", name: "Shop" }, command: "login -p hunter2", cwd: "/srv", mask });
  command.chunk("stdout", Buffer.from("password hunt"));
  command.chunk("stderr", "no line end: hunter2");
  command.chunk("stdout", Buffer.from("er2 ok\nnext é".slice(0, -1)));
  command.chunk("stdout", Buffer.from("é").subarray(0, 1));
  command.chunk("stdout", Buffer.from("é").subarray(1));
  clock.now = 1_500;
  command.end({ code: 1, error: "hunter2 was refused" });
  expect(output().map(({ seq, stream, text }) => [seq, stream, text])).toEqual([
    [1, "stdout", "password **** ok\n"],
    [2, "stdout", "next é"],
    [3, "stderr", "no line end: ****"],
  ]);
  expect(entries()).toMatchObject([
    {
      command: "login -p ****",
      label: "in /srv",
      status: "running",
      timeoutBudgetMs: 120_000,
      host: "Shop",
      sessionId: sessionID,
    },
    { status: "failed", exit: 1, durationMs: 500, error: "**** was refused" },
  ]);
});

test.each([
  [{ code: 0 }, "completed"],
  [{ code: 1 }, "failed"],
  [{ code: null, signal: "KILL" }, "failed"],
  [{ code: null }, "failed"],
  [{ code: null, stopped: true }, "stopped"],
  [{ code: null, lost: true }, "stopped"],
])("a command on a server that ended with %j is %s", (ending, status) => {
  const { feed, last } = open();
  feed.remote.exec({ host: { id: "h1", name: "Shop" }, command: "npm run migrate" }).end(ending);
  expect(last("command")).toMatchObject({ status, exit: ending.code });
});

test.each([
  ["whole", "-----BEGIN OPENSSH PRIVATE KEY-----\n", "-----END OPENSSH PRIVATE KEY-----\n"],
  ["from its second line on", "", ""],
])("masks a private key printed %s, wherever a chunk ends", (_, begin, end) => {
  const mask = (text: string) =>
    text.replace(/-----BEGIN [\s\S]*?(?:-----END .*-----|$)|b3BlbnNzaC1rZXktdjEA[\w\n]{40,}/g, "[hidden]");
  const text = `$ cat key\n${begin}b3BlbnNzaC1rZXktdjEA${"secret".repeat(9)}\n${"secret".repeat(9)}\n${end}# done\n`;
  for (let cut = 0; cut < text.length; cut++) {
    const { feed, output } = open();
    const command = feed.remote.exec({ host: { id: "h1", name: "Shop" }, command: "cat key", mask });
    for (const chunk of [text.slice(0, cut), text.slice(cut)]) command.chunk("stdout", chunk);
    command.end({ code: 0 });
    const shown = output().map((piece) => piece.text);
    expect(shown.join("")).toMatch(/^\$ cat key\n\[hidden\]\n?# done\n$/);
  }
});

test("shows an endless line while it grows, never split within a secret", () => {
  const { feed, output } = open();
  const mask = (text: string) => text.replace(/key-\d+/g, "****");
  const command = feed.remote.exec({ host: { id: "h1", name: "Shop" }, command: "cat", mask });
  const line = `${"x".repeat(55_900)}key-${"1".repeat(400)}${"y".repeat(100_000)}`;
  for (let at = 0; at < line.length; at += 1_000) command.chunk("stdout", line.slice(at, at + 1_000));
  expect(output().length).toBeGreaterThan(0);
  command.end({ code: 0 });
  expect(
    output()
      .map(({ text }) => text)
      .join(""),
  ).toBe(mask(line));
});

test("shows only what Git reported about a folder's repository", () => {
  const { feed, last } = open();
  const state = { directory, branch: "main", remote: "https://example.com/shop.git", ahead: 2, behind: 0, changes: 3 };
  feed.repo(state);
  expect(last("connection")).toMatchObject({ status: "connected", detail: "branch main, 2 to push, 3 uncommitted" });
  feed.repo({ ...state, remote: null, branch: null, ahead: Number.NaN, changes: 0 });
  expect(last("connection")).toMatchObject({ name: "no remote", status: "info", detail: "" });
});

test.each([
  ["CI=1 npm run test:unit", true],
  ["(cd app && pytest -q)", true],
  ["node --import=tsx --test", true],
  ["mvn -q clean test", true],
  ["PNPM test", true],
  ["./gradlew test", false],
  ["npm run testing", false],
  ["npm install jest", true],
  ["cat latest", false],
])("%s runs tests: %s", (command, runs) => expect(isTestCommand(command)).toBe(runs));
