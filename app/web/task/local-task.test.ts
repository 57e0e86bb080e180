/*
 * Runs `createLocalTask` against small fake bridges whose `call` answers by request path, so each
 * test decides what the engine and the shell would say. `follow` starts the load, and the tests
 * then wait for the state they need, act through `controls` or events, and read the result with
 * `get`. Some fakes record the requests that change something, which shows what was sent and what
 * was refused. `end` drops the subscription of the task.
 */
import { beforeAll, expect, test, vi } from "vitest";
import type { LocalBridge } from "../engine/engine-client.ts";
import type { EngineMessage } from "../engine/engine-records.ts";
import { createLocalTask } from "./local-task.ts";

/**
 * The ids and text derive from `id`: "second" gives the part `prt_second` with "Words of second".
 * There is no `completed` time, so an assistant message counts as still under way.
 */
const said = (id: string, role: "user" | "assistant") =>
  ({
    info: { id, role, time: { created: 1 } },
    parts: [{ id: `prt_${id}`, messageID: id, sessionID: "ses_1", type: "text", text: `Words of ${id}` }],
  }) as unknown as EngineMessage;

beforeAll(() => {
  // The frame callback never runs here, so the tests read `get()`, whose view changes before a
  // frame is requested.
  vi.stubGlobal("window", new EventTarget());
  vi.stubGlobal("requestAnimationFrame", () => 0);
  vi.stubGlobal("cancelAnimationFrame", () => {});
});

test("a request that failed before the page was open shows its error", async () => {
  const data: Record<string, unknown> = {
    "/session/ses_1": { directory: "/shop" },
    "/session/ses_1/message": [said("asked", "user")],
  };
  // The error is taken over only if this id matches the task and the chat still waits for an
  // answer.
  const session = { id: "ses_1", error: "Your disk may be full." };
  const bridge = {
    start: async () => ({ ok: true }),
    onEvent: () => () => {},
    workspace: { action: async () => null, get: async () => ({ session }) },
    call: async (_method: string, path: string) => ({ ok: true, status: 200, data: data[path] }),
  } as unknown as LocalBridge;
  const task = createLocalTask("ses_1", bridge);
  task.follow();
  await vi.waitFor(() => expect(task.get().chat.error).toBe("Your disk may be full."));
  task.end();
});

test("a message can be taken back only until the agent reads it, even if the page has old state", async () => {
  // "answer" is unfinished, so both later user messages are still unread.
  const messages = [said("asked", "user"), said("answer", "assistant"), said("first", "user"), said("second", "user")];
  const changed: string[] = [];
  const bridge = {
    start: async () => ({ ok: true }),
    onEvent: () => () => {},
    workspace: { action: async () => null },
    async call(method: string, path: string) {
      if (method !== "GET") changed.push(`${method} ${path}`);
      // Each call copies the list, so later edits to `messages` reach the next request but not the
      // chat that the page has loaded.
      const data: Record<string, unknown> = {
        "/session/ses_1": { id: "ses_1", directory: "/shop" },
        "/session/ses_1/message": [...messages],
        "/session/status": { ses_1: { type: "busy" } },
      };
      return { ok: true, status: 200, data: data[path] };
    },
  } as unknown as LocalBridge;
  const task = createLocalTask("ses_1", bridge);
  task.follow();
  await vi.waitFor(() => expect(task.get().phase.kind).toBe("ready"));

  expect(await task.controls.takeBack("second")).toMatchObject({ text: "Words of second" });
  // `splice(0)` also empties the list, so the check at the end covers just the two refused
  // attempts.
  expect(changed.splice(0)).toEqual(["PATCH /session/ses_1/message/second/part/prt_second"]);
  const isRead = () => expect(task.controls.takeBack("first")).rejects.toThrow("Velmo has read it already.");
  // The step has ended: the agent reads new messages before its next step.
  messages[1] = { ...messages[1]!, info: { ...messages[1]!.info, time: { created: 1, completed: 2 } } };
  await isRead();
  // The newest assistant message is under way again, so the refusal now has to come from the
  // answer that follows "first".
  messages.push(said("next", "assistant"));
  await isRead();
  expect(changed).toEqual([]);
  task.end();
});

test("a message that the engine would ignore because the clock was set back isn't sent, and the error says why", async () => {
  const sent: string[] = [];
  const latest = said("asked", "user");
  // One hour ahead of the clock, in milliseconds.
  latest.info.time = { created: Date.now() + 3_600_000 };
  const data: Record<string, unknown> = { "/session/ses_1": { directory: "/shop" }, "/session/ses_1/message": [latest] };
  const bridge = {
    start: async () => ({ ok: true }),
    onEvent: () => () => {},
    workspace: { action: async () => null, get: async () => ({}) },
    async call(method: string, path: string) {
      if (method === "POST") sent.push(path);
      return { ok: true, status: 200, data: data[path] };
    },
  } as unknown as LocalBridge;
  const task = createLocalTask("ses_1", bridge);
  task.follow();
  await vi.waitFor(() => expect(task.get().phase.kind).toBe("ready"));
  await expect(task.controls.send("And now?")).rejects.toThrow("later than this computer’s clock");
  // Changes the object that the loaded chat holds, so no reload is needed before the second
  // attempt.
  latest.info.time = { created: 1 };
  await task.controls.send("And now?");
  // A single entry proves that the refused message was stopped before any request.
  expect(sent).toEqual(["/session/ses_1/prompt_async"]);
  task.end();
});

test("if the engine stops while the task is loading, the page says so, and its chat loads from the next engine", async () => {
  const data: Record<string, unknown> = {
    "/session/ses_1": { directory: "/shop" },
    "/session/ses_1/message": [said("asked", "user")],
  };
  let emit = (_type: string) => {};
  let stopEngine = () => {};
  const stopped = new Promise<void>((resolve) => {
    stopEngine = resolve;
  });
  const bridge = {
    start: async () => ({ ok: true }),
    onEvent(listen: (event: unknown) => void) {
      emit = (type) => listen({ type, properties: {} });
      return () => {};
    },
    workspace: { action: async () => null, get: async () => ({}) },
    async call(_method: string, path: string) {
      // The session and its messages arrive at once. The other reads wait, which keeps the load
      // open until `stopEngine` is called.
      if (!(path in data)) await stopped;
      return path in data ? { ok: true, status: 200, data: data[path] } : { ok: false, reason: "stopped" };
    },
  } as unknown as LocalBridge;
  const task = createLocalTask("ses_1", bridge);
  task.follow();
  await new Promise((resolve) => setTimeout(resolve));
  // The event has to come before the late answers. Failed side requests don't fail the load, so
  // without it the task would become ready.
  emit("engine.stopped");
  stopEngine();
  // Gives the late answers time to pass through the load, so the next check proves that they were
  // ignored.
  await new Promise((resolve) => setTimeout(resolve));
  expect(task.get().phase).toMatchObject({ kind: "unavailable", message: "The coding engine on this computer stopped." });
  emit("engine.started");
  await vi.waitFor(() => expect(task.get().phase.kind).toBe("ready"));
  task.end();
});
