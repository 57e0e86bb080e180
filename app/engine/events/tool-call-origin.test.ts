import { EventEmitter } from "node:events";
import { expect, test } from "vitest";
import { runToolCall } from "../../tools/call-context.ts";
import { createToolCallOrigins } from "./tool-call-origin.ts";

test("a tool call is attributed to its task also if the engine's event arrives late, and for tools that the call runs", async () => {
  const events = new EventEmitter();
  const turns = { on() {}, onlyWorking: () => null, working: () => ["ses_a", "ses_b"], taskOf: (id: string) => id };
  const taskOf = createToolCallOrigins({ on: events.on.bind(events), turns } as never);
  const args = { url: "https://example.com" };
  const call = { tool: "navigate", args };
  const found = runToolCall(
    new AbortController().signal,
    () => Promise.all([taskOf("navigate", args), taskOf("preview", { host: "shop" })]),
    call,
  );
  await new Promise((resolve) => setTimeout(resolve, 600));
  const part = {
    type: "tool",
    tool: "velmo_navigate",
    state: { status: "running", input: args },
    sessionID: "ses_b",
    callID: "1",
  };
  events.emit("event", { type: "message.part.updated", properties: { part } });
  expect(await found).toEqual(["ses_b", "ses_b"]);
  expect(await runToolCall(AbortSignal.abort(), () => taskOf("click", {}), { tool: "click", args: {} })).toBeNull();
});
