/*
 * Drives tasks with hand-made engine events and checks how turns begin, end, get reminded and
 * resume. Each event passes through `parseEvent` into a real feed that is wired to real tasks and
 * a real resume, while the engine and the other collaborators are fakes. Results are read back
 * from two shared records, the engine requests and the notes left by callbacks, or from the state
 * of the tasks. Work that an event sets off may finish later, so tests await `settled` before they
 * check such results. Every test gets a fresh set, so nothing carries over.
 */
import { setImmediate as settled } from "node:timers/promises";
import { beforeEach, expect, test, vi } from "vitest";
import { createEngineFeed } from "../engine/events/feed.ts";
import { parseEvent } from "../engine/events/parse-event.ts";
import { createResume } from "./resume.ts";
import { createTasks, PLAN_REMINDER } from "./tasks.ts";

const DIR = "/work/shop";

/** Creates the workspace's tasks with a fake engine whose responses the test sets, and records all calls. */
function follow() {
  const answers: Record<string, unknown> = {};
  const calls: {
    route: string;
    dir?: string | null;
    body?: { parts: { text: string; synthetic?: boolean }[]; forAgent?: string; fromPerson?: boolean };
  }[] = [];
  const engine = {
    getOrigin: async () => null,
    headers: () => ({}),
    async call(_method: string, route: string, options: object = {}) {
      // Recorded before the answer is looked up, so a request that fails is counted too.
      calls.push({ route, ...options });
      const answer = answers[route.replace(/^\/session\/ses_\w+/, "/session/*")];
      if (answer instanceof Error) throw answer;
      return answer ?? null;
    },
    // Goes through `engine.call`, so that prompts are recorded and can be made to fail like other
    // requests. Further options such as `forAgent` and `fromPerson` end up in the body beside
    // `parts`.
    say: (id: string, dir: string | null, text: string, { synthetic = false, ...more } = {}) =>
      engine.call("POST", `/session/${id}/prompt_async`, { dir, body: { parts: [{ text, synthetic }], ...more } }),
  };
  const notes: string[] = [];
  const note =
    (what: string, answer?: unknown) =>
    async (...args: unknown[]) => {
      // Keeps only the string arguments, which gives lines such as `finish ses_1` that tests can
      // compare exactly.
      notes.push([what, ...args.filter((arg) => typeof arg === "string")].join(" "));
      return answer as never;
    };
  // An object, because `check` reads `online` at each call: a test can change it after the tasks
  // were created.
  const network = { online: true };
  const resume = createResume({ engine: engine as never });
  const lastEditAt = new Map<string, number>();
  const feed = createEngineFeed({ client: engine as never });
  const tasks = createTasks({
    feed,
    engine: engine as never,
    resume,
    lastEditAt,
    network: { check: async () => network.online },
    changes: { begin: note("begin"), refreshFolder: note("refresh"), finish: note("finish") },
    isAllowedDirectory: () => true,
    runnerOf: () => undefined,
    reloadStatic: () => {},
    refreshGit: note("Git status"),
    turnEnd: note("turn end"),
    broadcast: () => {},
  });
  function event(type: string, properties: object, directory = DIR) {
    const parsed = parseEvent({ directory, payload: { type, properties } });
    // Without this, an event that the parser doesn't accept would be dropped, and tests that
    // expect nothing to happen would pass for the wrong reason.
    if (!parsed) throw new Error(`The engine says no such thing: ${type}`);
    feed.take(parsed);
  }
  return {
    answers,
    calls,
    notes,
    network,
    resume,
    lastEditAt,
    feed,
    tasks,
    event,
    status: (type: string, id = "ses_1") => event("session.status", { sessionID: id, status: { type } }),
    toolCall: (tool: string) =>
      event("message.part.updated", { sessionID: "ses_1", part: { id: "prt", messageID: "msg", type: "tool", tool } }),
    // Counts attempts, including those that the engine answered with an error.
    reminders: () => calls.filter(({ body }) => body?.parts[0]?.text === PLAN_REMINDER && body.parts[0].synthetic).length,
    ends: () => notes.filter((line) => line.startsWith("turn end")).length,
  };
}

let at: ReturnType<typeof follow>;
beforeEach(() => {
  at = follow();
  vi.spyOn(console, "log").mockImplementation(() => {});
});

// The last column is the number of reminders expected. In the first row, `edit` brings one, and
// the tools after it add none.
test.each([
  ["a request that edits first is reminded once", "Add a cart", ["edit", "bash", "todowrite"], 1],
  ["a request that plans first is not", "Add a cart", ["todowrite", "edit"], 0],
  ["nor is a small edit, which needs no plan", "Make the title blue in index.html", ["edit"], 0],
])("%s", async (_what, text, tools, reminders) => {
  // The role is only in this event; the text part that follows refers to the message by its ID.
  at.event("message.updated", { sessionID: "ses_1", info: { id: "msg_1", role: "user" } });
  at.event("message.part.updated", { sessionID: "ses_1", part: { id: "prt_1", messageID: "msg_1", type: "text", text } });
  at.status("busy");
  for (const tool of tools) at.toolCall(tool);
  await settled();
  expect(at.reminders()).toBe(reminders);
});

test("a reminder that couldn't be sent is retried in the same turn, and the next turn has its own", async () => {
  at.status("busy");
  at.answers["/session/*/prompt_async"] = new Error("down");
  at.toolCall("edit");
  await settled();
  delete at.answers["/session/*/prompt_async"];
  at.toolCall("edit");
  at.toolCall("edit");
  await settled();
  // The failed attempt and its retry make 2. The third edit adds none, as the turn has had its
  // reminder by then.
  expect(at.reminders()).toBe(2);
  at.status("idle");
  at.status("busy");
  at.event("todo.updated", { sessionID: "ses_1", todos: [] });
  at.toolCall("edit");
  await settled();
  expect(at.reminders()).toBe(2);
});

test("a subagent is part of the task's turn: it gets no reminder, and nothing runs when it is done", async () => {
  at.status("busy");
  at.toolCall("todowrite");
  // `parentID` is what ties `ses_2` to the task `ses_1`.
  at.event("session.created", { sessionID: "ses_2", info: { id: "ses_2", parentID: "ses_1", directory: DIR } });
  at.status("busy", "ses_2");
  at.event("message.part.updated", { sessionID: "ses_2", part: { id: "prt", messageID: "msg", type: "tool", tool: "read" } });
  at.status("idle", "ses_2");
  await settled();
  expect([at.reminders(), at.ends()]).toEqual([0, 0]);
  expect(at.feed.turns.busySessionId()).toBe("ses_1");
});

test("a turn ends only once, whichever events the engine sends", async () => {
  at.status("idle");
  expect(at.ends()).toBe(0);
  // Unlike the idle status above, this event ends a turn even though no busy status came before
  // it. For `ses_1`, both kinds arrive and may count only once.
  at.event("session.idle", { sessionID: "ses_2" });
  at.status("busy");
  at.status("idle");
  at.event("session.idle", { sessionID: "ses_1" });
  await settled();
  expect(at.notes.filter((line) => /^(finish|turn end)/.test(line))).toEqual([
    ...["finish ses_2", `turn end ses_2 ${DIR}`],
    ...["finish ses_1", `turn end ses_1 ${DIR}`],
  ]);
});

test("after a stop, changes and the Git status are read but the app doesn't run, until the person continues", async () => {
  at.status("busy");
  at.feed.turns.stopRequested("ses_1");
  at.toolCall("edit");
  at.event("session.error", { sessionID: "ses_1", error: { name: "MessageAbortedError" } });
  at.status("idle");
  await settled();
  expect(at.reminders()).toBe(0);
  // Compares the whole list, so a turn end or a folder refresh would fail here as well.
  expect(at.notes).toEqual([`begin ses_1 ${DIR}`, "finish ses_1", `Git status ${DIR}`]);
  at.status("busy");
  at.status("idle");
  await settled();
  expect(at.ends()).toBe(1);
});

test("a task ends with its engine, and the app doesn't run for an interrupted turn", async () => {
  at.status("busy");
  at.feed.stop();
  // Checked before `settled`, so the status must change during `stop` itself, without an idle
  // event from the engine.
  expect([at.tasks.statusOf("ses_1"), at.feed.turns.working()]).toEqual(["idle", []]);
  await settled();
  expect(at.notes).toEqual([`begin ses_1 ${DIR}`, "finish ses_1", `Git status ${DIR}`]);
  at.status("busy");
  at.status("idle");
  await settled();
  expect(at.ends()).toBe(1);
});

test("events that the stream missed are caught up once, and newer events have priority", async () => {
  at.status("busy");
  at.status("busy", "ses_2");
  let answer = (_statuses: object) => {};
  // The executor runs at once, so `answer` is already the real resolver when it is called below.
  // Until then the status request stays pending.
  at.answers["/session/status"] = new Promise((resolve) => {
    answer = resolve;
  });
  at.feed.resync();
  at.feed.resync();
  // Arrives while the request is pending, so the busy status in the answer is older and must not
  // revive `ses_2`. `ses_1` is missing from the answer, which ends its turn.
  at.status("idle", "ses_2");
  answer({ ses_2: { type: "busy" } });
  await settled();
  await settled();
  expect([at.tasks.statusOf("ses_1"), at.tasks.statusOf("ses_2")]).toEqual(["idle", "idle"]);
  expect(at.calls.filter(({ route }) => route === "/session/status")).toHaveLength(1);
  expect(at.ends()).toBe(2);
});

test("a silent event stream is checked only while a task works, and silence alone ends no turn", async () => {
  at.feed.checkQuietStream(60_000);
  at.status("busy");
  // With a task at work, 44,000 is still too short a silence for a check, and 46,000 is enough.
  at.feed.checkQuietStream(44_000);
  expect(at.calls).toEqual([]);
  at.answers["/session/status"] = { ses_1: { type: "busy" } };
  at.feed.checkQuietStream(46_000);
  await settled();
  expect(at.calls).toHaveLength(1);
  expect(at.tasks.statusOf("ses_1")).toBe("busy");
});

test("requests that failed offline are resumed once when the network is back, unless they were stopped or sent again", async () => {
  at.network.online = false;
  for (const id of ["ses_1", "ses_2", "ses_3", "ses_4"]) {
    at.status("busy", id);
    at.event("session.error", { sessionID: id, error: { data: { message: "getaddrinfo ENOTFOUND" } } });
    at.status("idle", id);
  }
  await settled();
  const shown = { session: "ses_1", folder: DIR };
  expect(at.resume.offerFor(shown)).toMatchObject({ sessionId: "ses_1", dir: DIR, reason: "getaddrinfo ENOTFOUND", auto: true });
  // Rules out two of the four: `ses_3` was stopped, and `ses_4` is busy again.
  at.feed.turns.stopRequested("ses_3");
  at.status("busy", "ses_4");
  const taskOf = (id: string) => ({ status: at.tasks.statusOf(id), stopped: at.feed.turns.isStopped(id) });
  // A failed attempt must not use up the offers: `ses_1` and `ses_2` are still sent afterwards.
  at.answers["/session/*/prompt_async"] = new Error("down");
  await at.resume.automatically(taskOf);
  delete at.answers["/session/*/prompt_async"];
  // Emptied in place, because the fake engine keeps pushing to this same array.
  at.calls.length = 0;
  // Two overlapping runs must still send each request once.
  await Promise.all([at.resume.automatically(taskOf), at.resume.automatically(taskOf)]);
  expect(at.calls.map(({ route }) => route)).toEqual(["/session/ses_1/prompt_async", "/session/ses_2/prompt_async"]);
  await at.resume.byHand(shown);
  expect(at.calls).toHaveLength(2);
  expect(at.resume.offerFor(shown)).toMatchObject({ sent: true, resumed: true });
  // The first offer was already sent, so `byHand` above added no call. A new offer makes it send
  // again, now marked as coming from the person.
  at.resume.make("ses_1", DIR, "The connection was lost.");
  await at.resume.byHand(shown);
  expect(at.calls.map(({ body }) => body?.fromPerson)).toEqual([false, false, true]);
});

test("a fix request goes to the window's task in that folder, otherwise to a new one; a lost request is an error", async () => {
  at.event("session.created", { info: { id: "ses_1", directory: DIR } });
  expect(await at.tasks.askToFix(DIR, "stage: verify", "ses_1")).toBe("ses_1");
  // The report is only for the agent, not part of the visible message.
  expect(at.calls.at(-1)!.body).toMatchObject({
    parts: [{ text: "Fix what went wrong" }],
    forAgent: "stage: verify",
    fromPerson: true,
  });
  at.answers["/session"] = { id: "ses_9" };
  // `ses_1` belongs to another folder, so the request goes to the session that the engine creates.
  expect(await at.tasks.askToFix("/work/other", "Fix it.", "ses_1")).toBe("ses_9");
  at.answers["/session/*/prompt_async"] = new Error("SQLITE_FULL");
  await expect(at.tasks.askToFix(DIR, "Fix it.", "ses_1")).rejects.toThrow("Your disk may be full");
  expect(at.tasks.view("ses_1").error).toContain("Your disk may be full");
});
