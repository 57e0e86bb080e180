/*
 * Runs the sample as a child process against a local model server and judges it from outside: by
 * its exit status, its output and the triage.json it leaves. Each test lists the model's turns in
 * order. run() starts the server and the program in a temporary folder, waits for the end and
 * returns the output, the saved records and the requests received. Without an input of its own, a
 * run reads the sample's tickets.json, whose five tickets have the ids 1041 to 1045, so turns
 * answer tickets in that order, and a retry uses up a turn.
 */
import { spawn } from "node:child_process";
import { existsSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { startModelServer, type Turn } from "../../../../tests/model-server.ts";

const PROGRAM = join(import.meta.dirname, "triage.mjs");
/** Shortens the program's retry delays to a hundredth. */
const QUICKLY = `data:text/javascript,${encodeURIComponent(`
  const wait = setTimeout;
  globalThis.setTimeout = (work, time, ...more) => wait(work, [1000, 2000, 4000].includes(time) ? time / 100 : time, ...more);
`)}`;

const decision = { category: "bug", urgency: "normal", mood: "neutral", summary: "Needs help", reply: "We look into it." };
/**
 * A tool call with a valid decision, in which a test overrides just the fields it is about.
 */
const files = (more: object = {}): Turn => ({ calls: [{ name: "file_ticket", args: { ...decision, ...more } }] });
const fails = (status: number, message = "Busy."): Turn => ({
  fails: { status, body: JSON.stringify({ error: { message } }) },
});

function newFolder() {
  const folder = mkdtempSync(join(tmpdir(), "velmo-sample-"));
  onTestFinished(() => rmSync(folder, { recursive: true, force: true }));
  return folder;
}

type Run = { env?: NodeJS.ProcessEnv; input?: unknown; folder?: string };
/** Runs the program with a model that returns these turns. */
async function run(turns: Turn[], { env = {}, input, folder = newFolder() }: Run = {}) {
  const model = await startModelServer();
  onTestFinished(() => model.close());
  model.say(...turns);
  // The byte order mark makes every run with its own input also cover its removal; JSON.parse
  // would reject it.
  if (input !== undefined) writeFileSync(join(folder, "inbox.json"), `\uFEFF${JSON.stringify(input)}`);
  // The two slashes at the end must be stripped by the program, and env comes last so that a test
  // can override the key or the URL.
  const given = { ...process.env, VELMO_API_KEY: "key", VELMO_BASE_URL: `${model.url}//`, ...env };
  // The program writes triage.json to its working directory, so cwd keeps the results in the
  // test's folder.
  const child = spawn(process.execPath, ["--import", QUICKLY, PROGRAM, ...(input === undefined ? [] : ["inbox.json"])], {
    cwd: folder,
    env: given,
  });
  const said = { out: "", err: "" };
  child.stdout.on("data", (chunk) => (said.out += chunk));
  child.stderr.on("data", (chunk) => (said.err += chunk));
  // Waits for "close", not "exit", because output may still arrive after the process has exited.
  const status = await new Promise<number | null>((resolve) => child.once("close", resolve));
  const written = join(folder, "triage.json");
  const results: Record<string, unknown>[] | null = existsSync(written) ? JSON.parse(readFileSync(written, "utf8")) : null;
  return { ...said, status, results, ids: results?.map(({ id }) => id), requests: model.requests };
}

test("urgent tickets come first, whatever the answers' format, and no answer changes the sender", async () => {
  const fenced = `\`\`\`json\n${JSON.stringify({ ...decision, urgency: "high", from: "thief@example.com", id: 1 })}\n\`\`\``;
  const { out, status, results, ids, requests } = await run([
    files({ urgency: "urgent", category: "spam" }),
    { text: fenced },
    files({ reply: " " }),
    files({ urgency: "low" }),
    files({ urgency: "high" }),
  ]);
  expect(status).toBe(0);
  // Unknown urgency "urgent" becomes normal, so 1041 follows the two high ones; 1043, with its
  // blank reply, failed and goes last.
  expect(ids).toEqual([1042, 1045, 1041, 1044, 1043]);
  expect(results![0]).toMatchObject({ from: "sam@harbour.example", subject: "Charged twice!!", reply: decision.reply });
  expect(results![2]).toMatchObject({ urgency: "normal", category: "other" });
  expect(results![4]).toMatchObject({ error: "the model's answer had no reply" });
  expect(out).toContain("#1042  HIGH   bug             neutral Needs help\n");
  // The 480 tokens belong to the four accepted answers: triage() throws on the blank reply before
  // it returns a count.
  expect(out).toContain("2 urgent. Replies drafted for 4 of 5.\nWrote triage.json, most urgent first. Model tokens used: 480.");
  expect(requests[0]).toMatchObject({
    path: "/v1/chat/completions",
    tools: ["file_ticket"],
    headers: { authorization: "Bearer key" },
  });
});

test("temporary errors are retried, and others skip a single message", async () => {
  // One ticket uses up all four: attempts 1 to 3 wait 1, 2 and 4 seconds, and the fourth failure
  // is final.
  const busy = [fails(429), fails(429), fails(429), fails(429, "Still busy.")];
  const { err, status, results } = await run([
    fails(503),
    files(),
    ...busy,
    fails(400, "Too long."),
    { text: "No idea" },
    { text: "[]" },
  ]);
  expect(status).toBe(0);
  expect(err.match(/\(\d+: .*\)/g)).toEqual([
    "(503: Busy. Retrying in 1s.)",
    ...[1, 2, 4].map((seconds) => `(429: Busy. Retrying in ${seconds}s.)`),
  ]);
  const reasons = ["Still busy.", "Too long.", "the model's answer was not JSON", "the model's answer was not a JSON object"];
  // Failed records share one rank and the sort is stable, so they stay in inbox order. The first
  // has no error because JSON leaves out undefined.
  expect(results!.map(({ error }) => error)).toEqual([undefined, ...reasons]);
});

test("an error that affects every message stops the run, with advice and all results so far", async () => {
  const refused = await run([fails(401, "Invalid API key.")]);
  expect(refused).toMatchObject({ status: 1, results: null });
  expect(refused.err).toContain("Stopped: Invalid API key.\nCheck VELMO_API_KEY.");
  // The third ticket stops the run, but the two before it were saved, with normal 1042 ahead of
  // low 1041.
  const empty = await run([files({ urgency: "low" }), files(), fails(402, "Used up.")]);
  expect(empty).toMatchObject({ status: 1, ids: [1042, 1041] });
  expect(empty.err).toContain("out of tokens");
  const unknown = await run([fails(404)], { env: { VELMO_MODEL: "other" } });
  expect(unknown.err).toMatch(/VELMO_MODEL \("other"\) and VELMO_BASE_URL \("http:[^"]*[^/"]"\)\./);

  const without = await run([], { env: { VELMO_API_KEY: "" } });
  const shapeless = await run([], { input: {} });
  expect([without.status, shapeless.status, shapeless.requests.length]).toEqual([1, 1, 0]);
  expect(without.err).toContain("Set VELMO_API_KEY first.");
  expect(shapeless.err).toContain("inbox.json should hold a JSON array of tickets");
});

test("results of an earlier run are never lost", async () => {
  const folder = newFolder();
  // Collects the replies of all files in the folder, so renamed results count, and a leftover
  // .part file would show up as duplicates.
  const replies = () =>
    readdirSync(folder).flatMap((name) => JSON.parse(readFileSync(join(folder, name), "utf8")).map(({ reply }: never) => reply));
  const first = Array.from({ length: 5 }, (_, index) => `Reply ${index}`);
  await run(
    first.map((reply) => files({ reply })),
    { folder },
  );
  expect(replies().sort()).toEqual(first);

  // A failed connection isn't a VelmoError, so each ticket is tried and fails by itself. With no
  // reply, the earlier file isn't touched.
  const offline = await run([], { folder, env: { VELMO_BASE_URL: "http://127.0.0.1:9" } });
  expect(offline).toMatchObject({ status: 1, out: expect.stringContaining("no answer from http://127.0.0.1:9") });
  expect(offline.out).not.toContain("Wrote");
  expect(replies().sort()).toEqual(first);

  // The first new reply renames the old file before saving: five replies there and one in the new
  // file make six.
  await run([files({ reply: "Reply 5" }), fails(402)], { folder });
  expect(replies().sort()).toEqual([...first, "Reply 5"]);
});

test("messages can’t inject terminal commands, and a damaged key or file is reported before anything is sent", async () => {
  const { out, results } = await run([files({ summary: "\u001b[2J\u202eHi\nall" })], { input: [{ id: "\u001b]0;x\u0007" }] });
  // Each run of control characters becomes one space, so the escape sequences are printed as
  // harmless text such as "[2J".
  expect(out).toContain("# ]0;x   NORMAL bug             neutral  [2J Hi all\n");
  expect(results).toHaveLength(1);
  for (const [given, reason] of [
    [{ env: { VELMO_API_KEY: "“key”" } }, "curly quotes"],
    [{ input: [{ id: 1 }, null] }, "inbox.json should hold a JSON array of tickets"],
  ] as const) {
    const { status, err, requests } = await run([], given);
    expect([status, requests.length, err]).toEqual([1, 0, expect.stringContaining(reason)]);
  }
});
