/*
 * Runs the bridge against a local HTTP server that plays the engine, and checks which requests get
 * through, in what form, and what the studio gets back. The server and the fake `stop` write to
 * one `log`, so its order shows whether a stop came before a request. Tests steer the run through
 * `answer`, `told`, `origin` and `onStop`. They share this state, so they can't run at the same
 * time, and a test that changes `told` or `onStop` must put it back, because `beforeEach` resets
 * just the others.
 */
import { EventEmitter } from "node:events";
import { mkdirSync, mkdtempSync, realpathSync, rmSync, symlinkSync } from "node:fs";
import { createServer, type ServerResponse } from "node:http";
import type { AddressInfo } from "node:net";
import { homedir } from "node:os";
import { join } from "node:path";
import { afterAll, beforeAll, beforeEach, describe, expect, test, vi } from "vitest";
import { createEngineBridge } from "./engine-bridge.ts";
import { promptBodyProblem } from "./message-checks.ts";
import { createStoredMessages } from "./message-confirmation.ts";

/**
 * Resolved first, so that `tools` is the one folder below whose path leads through a link.
 */
const home = realpathSync(mkdtempSync(join(homedir(), ".velmo-bridge-")));
const shop = join(home, "shop");
const tools = join(home, "tools");
mkdirSync(shop);
symlinkSync("/usr/local", tools);

/** Stops and requests to the engine, in order. */
const log: string[] = [];
let answer: (response: ServerResponse) => unknown;
/** The event that the engine sends after it stored a message. */
const STORED = { type: "message.updated", properties: { sessionID: "ses_a", info: { role: "user" } } };
let told: object = STORED;
/**
 * The real `createStoredMessages` listens here, so a prompt waits for these events as it would for
 * the engine's.
 */
const events = new EventEmitter();
const server = createServer(async (request, response) => {
  let body = "";
  for await (const chunk of request) body += chunk;
  // `filter` drops a missing content type and an empty body, so a plain read is logged as `GET
  // /session/ses_a/message`.
  log.push([request.method, request.url, request.headers["content-type"], body].filter(Boolean).join(" "));
  answer(response);
  // A destroyed response never finishes, so a prompt whose connection breaks gets no event from
  // here.
  if (request.url?.includes("prompt_async")) response.once("finish", () => events.emit("event", told));
});
let origin: string | null = null;
let onStop = () => {};

const bridge = createEngineBridge({
  codeServerOrigin: () => origin,
  engineHeaders: () => ({ Authorization: "Basic x" }),
  folders: () => ({
    // `gone` is allowed but never created, and `tools` is allowed but is a link. Both pass this
    // rule, so the later checks have to catch them.
    isAllowedDirectory: (dir) => [shop, tools, join(home, "gone")].includes(dir as string),
    beforeMessage: async () => {},
  }),
  // The added field shows in the log that the body went through here with the right session.
  scopeMessage: (id, body) => ({ ...(body as object), scopedFor: id }),
  addLiveTexts: () => {},
  names: { give: () => {} },
  waitUntilStored: createStoredMessages({ on: events.on.bind(events) as never }),
  stops: {
    stop: async (id) => {
      log.push(`stop ${id}`);
      onStop();
    },
    readyFor: async () => {},
  },
  requests: { open: () => [], answer: async (id) => id === "per_open", answerTo: () => "denied" },
});
/**
 * Takes `unknown`, so that tests can send what the types forbid, such as an array as the path.
 */
const call = (method: unknown, path: unknown, query?: unknown, body?: unknown) =>
  bridge.call({ method, path, query, body } as never);

beforeAll(async () => {
  await new Promise<void>((resolve) => server.listen(0, "127.0.0.1", resolve));
});
// Needs the server to be listening already, because the port is known only then.
beforeEach(() => {
  log.length = 0;
  origin = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  answer = (response) => response.end();
});
afterAll(() => {
  server.close();
  // Removes the link `tools` itself, not the folder it leads to.
  rmSync(home, { recursive: true });
});

/**
 * Valid as it stands, so a row that overrides one field fails because of that field.
 */
const picture = (fields: object) => ({
  parts: [{ type: "file", mime: "image/png", url: "data:image/png;base64,AA", ...fields }],
});
const notInside = "A picture must be sent in the message itself, not as a file or web address.";
const onlyPictures = "Only pictures (PNG, JPEG, WebP or GIF) can go with a message to a task on this computer.";

describe("the engine doesn't receive", () => {
  const message = "/session/ses_a/prompt_async";
  // A row holds method, path, query, body and the expected sentence. Rows without a sentence fail
  // at the route or its parameters; the last five get past that and fail at the folder or message
  // check.
  test.runIf(process.platform === "linux").each<[unknown, unknown, unknown?, unknown?, string?]>([
    ["GET", "/config"],
    ["PUT", "/session"],
    ["GET", "/session/"],
    ["GET", "/session?x=1"],
    ["GET", "/session/abc"],
    ["GET", "/session/ses_a/../../config"],
    ["POST", "/session/ses_a/abort\n"],
    ["POST", "/session/ses_a/shell"],
    [undefined, ["/session"]],
    ["GET", "/session", { directory: home }],
    ["GET", "/session", { directory: "" }],
    ["GET", "/file", { path: "" }],
    ["GET", "/file", { directory: shop }],
    ["GET", "/file", { directory: shop, path: "../x" }],
    ["GET", "/file", { directory: shop, path: "a\\..\\..\\b" }],
    ["GET", "/file/content", { directory: shop, path: "/etc/passwd" }],
    ["GET", "/file/content", { directory: shop, path: "C:x" }],
    ["POST", "/session/ses_a/abort", { directory: tools }, undefined, "Not allowed: that folder was not chosen in Velmo."],
    ["POST", message, {}, picture({ mime: "application/pdf" }), onlyPictures],
    ["POST", message, {}, picture({ url: "https://example.com/a.png" }), notInside],
    ["POST", message, {}, picture({ url: "data:image/jpeg;base64,AA" }), notInside],
    ["POST", message, {}, picture({ source: null }), notInside],
  ])("%j %j %j", async (method, path, query, body, sentence = "Not allowed.") => {
    // An Error object makes the whole message count, whereas a string would also match a part of
    // it.
    await expect(call(method, path, query, body)).rejects.toThrow(new Error(sentence));
    // Also proves that a refused abort stopped nothing, because `stop` writes to the same log.
    expect(log).toEqual([]);
  });
});

test("allowed requests arrive as the studio sent them, without unknown parameters", async () => {
  const query = { directory: shop, limit: 50, roots: true, path: {}, workspace: "x", search: "a b&c" };
  await call("get", "/session", query, { ignored: true });
  await call("POST", "/session/ses_a/fork", null, { messageID: "msg_1" });
  await call("DELETE", "/session/ses_a");
  await call("POST", "/session/ses_a/abort", { directory: shop });
  await call("POST", "/session/ses_a/prompt_async", {}, picture({}));
  // Three dots are an ordinary file name, so this passes although `../x` is refused.
  await call("GET", "/file", { directory: shop, path: "a/..." });
  const folder = encodeURIComponent(shop);
  // The abort appears just as the second `stop ses_a`: the bridge stops the task itself and
  // doesn't forward the request.
  expect(log).toEqual([
    `GET /session?directory=${folder}&limit=50&roots=true&search=a+b%26c`,
    'POST /session/ses_a/fork application/json {"messageID":"msg_1"}',
    // A task is stopped before it is deleted, because it can't be stopped afterwards.
    "stop ses_a",
    "DELETE /session/ses_a",
    "stop ses_a",
    `POST /session/ses_a/prompt_async application/json ${JSON.stringify({ ...picture({}), scopedFor: "ses_a" })}`,
    `GET /file?directory=${folder}&path=a%2F...`,
  ]);
});

test("a task is deleted in the engine that replaced a frozen one when the task was stopped", async () => {
  const replacement = origin;
  // The bridge reads this address first, and the stop then swaps it. A DELETE sent to the address
  // read at the start would end as `unreachable`.
  origin = "http://127.0.0.1:1";
  onStop = () => {
    origin = replacement;
  };
  expect(await call("DELETE", "/session/ses_a")).toMatchObject({ ok: true });
  onStop = () => {};
});

test("reports a moved or deleted folder as gone; its tasks can still be read, stopped and deleted", async () => {
  const directory = join(home, "gone");
  expect(await call("GET", "/session/ses_a/todo", { directory })).toEqual({ ok: false, status: 0, reason: "gone" });
  expect(await call("POST", "/session/ses_a/prompt_async", { directory }, { parts: [] })).toMatchObject({ reason: "gone" });
  expect(await call("GET", "/session/ses_a/message", { directory })).toMatchObject({ ok: true });
  expect(await call("POST", "/session/ses_a/abort", { directory })).toMatchObject({ ok: true });
  expect(await call("DELETE", "/session/ses_a", { directory })).toMatchObject({ ok: true });
  // The first two calls leave no line. The message request and the DELETE go out without
  // `directory`, and the two stops come from the abort and the deletion.
  expect(log).toEqual(["GET /session/ses_a/message", "stop ses_a", "stop ses_a", "DELETE /session/ses_a"]);
});

test("the studio gets the engine's response, or the reason why there is none", async () => {
  // The last answer announces 9 bytes, sends one and breaks off, so reading the body fails
  // although the status was 200.
  const answers: [typeof answer, object][] = [
    [(response) => response.writeHead(404).end('{"name":"NotFound"}'), { ok: false, status: 404, data: { name: "NotFound" } }],
    [(response) => response.end("<p>Hello"), { ok: true, status: 200, data: "<p>Hello" }],
    [(response) => response.writeHead(204).end(), { ok: true, status: 204, data: null }],
    [(response) => response.writeHead(200, { "content-length": 9 }).write("[") && response.destroy(), UNREACHABLE],
  ];
  for (const [say, expected] of answers) {
    answer = say;
    expect(await call("GET", "/session")).toEqual(expected);
  }
  origin = null;
  log.length = 0;
  // The missing engine is noticed before the task is stopped or the message checked, so even a PDF
  // gets `stopped`, not a rejection.
  for (const [path, body] of [["abort"], ["prompt_async", picture({ mime: "application/pdf" })]])
    expect(await call("POST", `/session/ses_a/${path}`, {}, body)).toEqual({ ok: false, status: 0, reason: "stopped" });
  expect(log).toEqual([]);
});
/**
 * May stand below its use, because the test's callback runs after the module has loaded.
 */
const UNREACHABLE = { ok: false, status: 0, reason: "unreachable" };

test("the late response of a busy engine counts, so that a message isn't sent twice", async () => {
  // Makes any such time limit expire at once. If `send` used one, the answer after 100 ms would
  // come too late.
  const early = vi.spyOn(AbortSignal, "timeout").mockImplementation(() => AbortSignal.abort());
  answer = (response) => setTimeout(() => response.writeHead(204).end(), 100);
  expect(await call("POST", "/session/ses_a/prompt_async", {}, { parts: [] })).toMatchObject({ ok: true });
  early.mockRestore();
  expect(log).toHaveLength(1);
});

/**
 * Called when the request arrives, not when the table is built: a time from before the sending
 * would count as an older message.
 */
const storedNow = (...texts: string[]) =>
  JSON.stringify([
    { info: { role: "user", time: { created: Date.now() } }, parts: texts.map((text) => ({ type: "text", text })) },
  ]);
test.each([
  ["is sent again if the engine closed the connection without reading it", "[]", 2],
  ["isn't sent again if it arrived", () => storedNow("Paint it red.", "A note of the engine"), 1],
  ["is sent again if only another window's message arrived", () => storedNow("Paint it blue."), 2],
])("a message %s", async (_what, stored, times) => {
  const prompts = () => log.filter((line) => line.includes("prompt_async"));
  answer = (response) => {
    // The server logs a request before answering it, so the last line is the current one.
    if (log.at(-1)!.startsWith("GET")) {
      response.end(typeof stored === "string" ? stored : stored());
      // The broken prompt brought no event. Without this one, a message found in the list would
      // wait for the 3-second timeout.
      events.emit("event", STORED);
    } else if (prompts().length === 1) response.destroy();
    else response.writeHead(204).end();
  };
  const message = { parts: [{ type: "text", text: "Paint it red." }] };
  expect(await call("POST", "/session/ses_a/prompt_async", {}, message)).toMatchObject({ ok: true });
  expect(prompts()).toHaveLength(times);
});

test("a message that the engine accepts but can't store is rejected with the reason, so that the person keeps the text", async () => {
  const error = { name: "UnknownError", data: { message: "SqlError: Failed\n  [cause]: SQLiteError: database or disk is full" } };
  // The prompt itself is answered with 200, so this event alone reveals the failure.
  told = { type: "session.error", properties: { sessionID: "ses_a", error } };
  const sent = call("POST", "/session/ses_a/prompt_async", {}, { parts: [] });
  await expect(sent).rejects.toThrow("Your disk may be full.");
  told = STORED;
});

test("a message may have 32 MiB and not one byte more", () => {
  const message = (text: string) => ({ parts: [{ type: "text", text }] });
  const room = 32 * 1024 * 1024 - JSON.stringify(message("")).length;
  // The limit counts bytes, and `ü` has two in UTF-8. The empty message takes 37, which leaves
  // 33,554,395: `ü` and `room - 2` letters fill that exactly, with one character fewer than bytes.
  const full = `ü${"a".repeat(room - 2)}`;
  expect(promptBodyProblem(message(full))).toBeNull();
  expect(promptBodyProblem(message(`${full}a`))).toBe(
    "The message is too large (32 MB): send fewer or smaller pictures or files.",
  );
  // `JSON.stringify` throws on a cycle, which must become a sentence too.
  const circular: { self?: unknown } = {};
  circular.self = circular;
  expect(promptBodyProblem(circular)).toBe("The message could not be read.");
});
