/*
 * Runs the server prompts against a mocked dialog and checks the options it receives, the answer
 * that comes back and the setting that is saved. `open` builds a fresh setup for each test: a
 * settings file in a new temporary folder, a mention tracker fed by an event emitter, and a dialog
 * that says yes by default. Tests send chat messages through `write`, ask through
 * `askAboutRemote`, then look at `asked` and `settings`. In the first test the order of steps
 * matters, because the saved setting, the mentions and the call count carry over from one step to
 * the next.
 */
import { EventEmitter } from "node:events";
import { mkdtempSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, test, vi } from "vitest";
import type { QuestionOptions } from "../questions/question-relay.ts";
import { createMentionedServers } from "./mentioned-servers.ts";
import { createRemoteSettings } from "./remote-settings.ts";
import type { ServerRecord } from "./server-profile.ts";
import { createServerQuestions, type ServerQuestion } from "./server-questions.ts";

const host = { id: "1", name: "Shop", username: "me", host: "shop.example", port: 2222, role: "staging" } as ServerRecord;

function open() {
  const file = join(mkdtempSync(join(tmpdir(), "velmo-settings-")), "remote-settings.json");
  const settings = createRemoteSettings(file);
  // Response 0 is the index of the first button, so an unprepared prompt is accepted. The unused
  // parameter gives `mock.calls` its type, which the checks on `lastCall` need.
  const asked = vi.fn(async (_options: QuestionOptions) => ({ response: 0, checkboxChecked: false }));
  const events = new EventEmitter();
  const on = events.on.bind(events) as never;
  const turns = { isHelper: (id: string) => id === "helper" };
  const questions = createServerQuestions({
    askOneAtATime: asked,
    settings,
    isNamedByPerson: createMentionedServers({ on, turns }, async () => "task"),
  });
  let messages = 0;
  // Sends two events per message, in this order: the text part carries only the message id, so its
  // role can be learned only from the event before it.
  function write(text: string, { role = "user", task = "task", synthetic = false } = {}) {
    const messageID = `m${++messages}`;
    events.emit("event", { type: "message.updated", properties: { sessionID: task, info: { id: messageID, role } } });
    const part = { type: "text", messageID, text, synthetic };
    events.emit("event", { type: "message.part.updated", properties: { sessionID: task, part } });
  }
  return { file, settings, asked, write, ...questions };
}
const connect = { kind: "connect", host: { ...host, signIn: "auto" } } as const;

test("the connect prompt can be turned off, but only for servers that the person mentions", async () => {
  const { settings, asked, askAboutRemote, write } = open();
  // A ticked checkbox together with Cancel must save nothing; the same tick with Connect, two
  // lines below, must be saved.
  asked.mockResolvedValueOnce({ response: 1, checkboxChecked: true });
  expect([await askAboutRemote(connect), settings.read()]).toEqual(["no", { connectWithoutAsking: false }]);
  asked.mockResolvedValueOnce({ response: 0, checkboxChecked: true });
  expect([await askAboutRemote(connect), settings.read()]).toEqual(["yes", { connectWithoutAsking: true }]);
  // None of these five messages counts as a mention by the person: one is from the assistant, one
  // from a helper session, one from another task, one is synthetic, and the last names a different
  // host that merely ends in the same name.
  write("Connect to shop.example", { role: "assistant" });
  write("Connect to shop.example", { task: "helper" });
  write("Connect to shop.example", { task: "another task" });
  write("The log says: shop.example", { synthetic: true });
  write("Look at www.shop.example");
  await askAboutRemote(connect);
  // Two prompts from above plus this one make three, so the setting alone did not suppress it.
  expect(asked).toHaveBeenCalledTimes(3);
  // The capital S and the full stop after the host must not prevent the match. The count then
  // stays at 3.
  write("Now ssh -p 2222 me@Shop.example.");
  expect([await askAboutRemote(connect), asked.mock.calls.length]).toEqual(["unasked", 3]);
  expect(asked.mock.lastCall?.[0]).toMatchObject({ message: "Connect to me@shop.example:2222?", defaultId: 0, cancelId: 1 });
});

test("only true turns a setting on, and write returns the valid settings", () => {
  const { file, settings } = open();
  // "true" and 1 are truthy, but only the boolean itself may turn the setting on.
  for (const value of ["true", 1, undefined]) {
    expect(settings.write({ connectWithoutAsking: value })).toEqual({ connectWithoutAsking: false });
  }
  settings.write({ connectWithoutAsking: true });
  // The write above makes sure that `file` exists as a plain file. A path below it can't be
  // created, so saving fails and `write` has to return the setting as off.
  const unwritable = createRemoteSettings(join(file, "inside-a-file"));
  expect(unwritable.write({ connectWithoutAsking: true })).toEqual({ connectWithoutAsking: false });
  writeFileSync(file, "{");
  expect(settings.read()).toEqual({ connectWithoutAsking: false });
});

const place = "Shop (me@shop.example:2222), staging";
// Each row holds a question, the exact message and the beginning of the detail text. The change of
// 2,000 characters shows the cut: 1,500 remain, followed by a line break and "…".
test.each<[ServerQuestion, string, string]>([
  [{ kind: "tunnel", host, port: 80 }, "Open a tunnel to port 80 on Shop?", `${place}\n\nVelmo will make port 80`],
  [
    { kind: "copy", host, liveDir: "/srv", account: "www-data", isGuarded: false },
    "Run the pages of the copy on Shop?",
    "Pages of this site run as programs of the account www-data on Shop.\n\nShop can’t keep the copy’s pages from writing",
  ],
  [{ kind: "folder", host, cwd: "/srv" }, "Let Velmo Code work in /srv on Shop?", `${place}\n\nIt will be able`],
  [
    { kind: "file", access: "read", host, file: "/srv/.env", reason: "It may hold secrets." },
    "Let Velmo read .env on Shop?",
    `/srv/.env\n\nIt may hold secrets.\n\n${place}`,
  ],
  [
    {
      kind: "file",
      access: "change",
      host: { ...host, role: "production" },
      file: "/srv/a.php",
      reason: "Why.",
      detail: "x".repeat(2_000),
    },
    "Change a page that visitors see at once?",
    `/srv/a.php\n\nWhy.\n\n${place.replace("staging", "production")}\n\nThe change:\n${"x".repeat(1_500)}\n…`,
  ],
  [{ kind: "git", host, cwd: "/srv", command: "git push", reason: "Push?" }, "Push?", `In /srv on ${place}.\n\ngit push`],
  [
    { kind: "command", host, cwd: "/srv", command: "rm a", reason: "It deletes." },
    "Let Velmo Code run this on Shop?",
    `rm a\n\nIn /srv on ${place}.\nWhy you are asked: It deletes.`,
  ],
])("what is asked about %j", async (question, message, detail) => {
  const { asked, askAboutRemote } = open();
  await askAboutRemote(question);
  // In contrast to the connect prompt, the default button here is the refusal, at index 1.
  expect(asked.mock.lastCall?.[0]).toMatchObject({ message, defaultId: 1, cancelId: 1 });
  expect(asked.mock.lastCall?.[0].detail?.startsWith(detail)).toBe(true);
});

test("a question about Git on a live server says which one, and that visitors may see it", async () => {
  const { asked, askAboutRemote } = open();
  const live = { ...host, role: "production" as const };
  await askAboutRemote({ kind: "git", host: live, cwd: "/srv", command: "git pull --ff-only", reason: "Fetch?" });
  expect(asked.mock.lastCall?.[0].view?.where).toBe("On Shop, where visitors may see the result at once");
});
