/*
 * Starts one tool server for all tests and talks to it over HTTP with `fetch`, so that the token
 * check, parsing, dispatch and cancelling run together. The tool `wait` blocks until its signal is
 * aborted. It stores the signal in `seen` and calls `began`, so a test can await `running` and be
 * sure that the call has started before it stops it. The last test closes the shared server, so
 * tests that need the server must come before it.
 */
import { afterAll, beforeAll, describe, expect, onTestFinished, test, vi } from "vitest";
import { callStopped, currentSignal } from "./call-context.ts";
import { startToolServer, type ToolServer } from "./tool-server.ts";

/**
 * The tool `wait` itself returns the text "stopped: ...". A match with this value shows that the
 * server replaced the tool's result after the stop.
 */
const STOPPED = { isError: true, content: [{ type: "text", text: "Stopped: this call was cancelled before it finished." }] };
const picture = [{ type: "image", data: "AA==", mimeType: "image/png" }];

let server: ToolServer;
/** The stop signals of the calls to the tool `wait`. */
let seen: { signal: AbortSignal | undefined }[] = [];
let running: Promise<void>;
/**
 * Resolves `running`. It does nothing until `start` puts a resolver here.
 */
let began = () => {};

const tool = (name: string) => ({ name, description: name, inputSchema: { type: "object" } });
beforeAll(async () => {
  server = await startToolServer({
    name: "velmo-test",
    title: "Test tools",
    tools: ["echo", "picture", "fail", "wait"].map(tool),
    async call(name, args) {
      if (name === "fail") throw new Error("The file is gone.");
      if (name === "picture") return { content: picture };
      if (name === "echo") return { text: JSON.stringify(args) };
      // The pause makes the tool read its signal after an asynchronous step, so the test also
      // covers that the call's context survives an await.
      await new Promise((resolve) => setTimeout(resolve, 1));
      const signal = currentSignal();
      seen.push({ signal });
      began();
      // The listener is added in the same turn as `began()`, whose effect on the test comes later
      // as a microtask. The abort therefore can't happen before someone listens.
      await new Promise<void>((resolve) => signal?.addEventListener("abort", () => resolve()));
      return { text: `stopped: ${callStopped()}` };
    },
  });
});
afterAll(() => server.close());

/**
 * A string is sent as it is, which allows invalid JSON. `init` comes last and replaces whole
 * fields: a test that gives `headers` must include the token itself.
 */
const post = (body: unknown, init: RequestInit = {}) =>
  fetch(server.url, {
    method: "POST",
    headers: { authorization: `Bearer ${server.token}` },
    body: typeof body === "string" ? body : JSON.stringify(body),
    ...init,
  });
const answer = async (message: object) => (await post({ jsonrpc: "2.0", id: 0, ...message })).json();
/**
 * `more` replaces `params` as a whole, so a test that passes arguments has to repeat the tool's
 * name.
 */
const call = (name: string, more = {}) => ({ jsonrpc: "2.0", id: 7, method: "tools/call", params: { name }, ...more });

// The JSON around the spaces has 14 bytes. With 999,986 spaces the body has exactly 1,000,000
// bytes and is accepted, and one more space is too many. The accepted message has no id, so it is
// a notification and gets 202.
test.each([
  ["no token", { method: "GET", headers: {} }, 401],
  ["a shorter token", { headers: { authorization: "Bearer abc" } }, 401],
  ["a GET", { method: "GET", body: undefined }, 405],
  ["the end of a session", { method: "DELETE", body: undefined }, 204],
  ["no JSON", { body: "{" }, 400],
  ["a full-sized message", { body: `{"method":"a"${" ".repeat(1_000_000 - 14)}}` }, 202],
  ["one byte too many", { body: `{"method":"a"${" ".repeat(1_000_000 - 13)}}` }, 400],
])("%s gets the right status", async (_what, init: RequestInit, status) => {
  // `fetch` rejects a GET that has a body, even an empty string, so the body is removed for that
  // method.
  expect((await post("", { ...(init.method === "GET" && { body: undefined }), ...init })).status).toBe(status);
});

test("accepts its token with `Bearer` in any case, and without it", async () => {
  for (const authorization of [`bearer   ${server.token}`, server.token]) {
    expect((await post({ id: 1, method: "ping" }, { headers: { authorization } })).status).toBe(200);
  }
});

// A known protocol version comes back unchanged, and an unknown one gets the newest that the
// server knows. The id "7" must come back as a string, not as a number.
test.each([
  [{ method: "initialize", params: { protocolVersion: "2024-11-05" } }, { result: { protocolVersion: "2024-11-05" } }],
  [{ method: "initialize", params: { protocolVersion: "2031-01-01" } }, { result: { protocolVersion: "2025-06-18" } }],
  [
    call("echo", { id: "7", params: { name: "echo", arguments: { a: 1 } } }),
    { id: "7", result: { content: [{ text: '{"a":1}' }] } },
  ],
  [call("picture"), { id: 7, result: { isError: false, content: picture } }],
  [call("fail"), { result: { isError: true, content: [{ type: "text", text: "The file is gone." }] } }],
  [call("nothing"), { error: { code: -32602, message: "No tool named nothing." } }],
  [{ method: "resources/list" }, { id: 0, error: { code: -32601, message: "Unknown method resources/list." } }],
])("%j", async (message, expected) => expect(await answer(message)).toMatchObject(expected));

test("returns the responses of a batch in order, and none for notifications", async () => {
  const batch = await post([
    { id: 1, method: "ping" },
    { method: "notifications/initialized" },
    null,
    { id: 2, method: "tools/list" },
  ]);
  expect(await batch.json()).toMatchObject([
    { id: 1 },
    { id: null, error: { code: -32600 } },
    { id: 2, result: { tools: { length: 4 } } },
  ]);
  // Neither message has an id, so even the unknown method gets no error, and the response has no
  // body.
  expect((await post([{ method: "notifications/initialized" }, { method: "other" }])).status).toBe(202);
});

describe("a call that is stopped", () => {
  // Resets `seen` and `running` before the request is sent. The returned promise stays pending
  // while the tool waits, so tests await `running` first and the response later.
  const start = (init: RequestInit = {}) => {
    seen = [];
    running = new Promise((resolve) => {
      began = resolve;
    });
    return post(call("wait"), init);
  };

  test("by the engine returns a message about it, and an equal id of another type doesn't stop it", async () => {
    const answered = start();
    await running;
    // The call has the number 7 as its id. The string "7" gives another key and must not find it.
    await post({ method: "notifications/cancelled", params: { requestId: "7" } });
    expect(seen[0]?.signal?.aborted).toBe(false);
    // Another client of the same server may use the same ids.
    const other = { headers: { authorization: server.token, "mcp-session-id": "other" } };
    await post({ method: "notifications/cancelled", params: { requestId: 7 } }, other);
    expect(seen[0]?.signal?.aborted).toBe(false);
    await post({ method: "notifications/cancelled", params: { requestId: 7 } });
    expect(await (await answered).json()).toMatchObject({ result: STOPPED });
    expect(currentSignal()).toBeUndefined();
  });

  test("after a long time still gets its answer, because the response received data all along", async () => {
    // Only `setInterval` is faked, because the tool's own `setTimeout` and the network must go on
    // in real time.
    vi.useFakeTimers({ toFake: ["setInterval"] });
    onTestFinished(() => void vi.useRealTimers());
    const answered = start();
    await running;
    vi.advanceTimersByTime(60_000);
    const response = await answered;
    // The headers arrive while the call is still running, when the length of the body can't be
    // known yet.
    expect(response.headers.get("content-length")).toBeNull();
    await post({ method: "notifications/cancelled", params: { requestId: 7 } });
    const text = await response.text();
    // The three spaces were sent during the simulated minute. JSON allows whitespace before the
    // value, so the client can parse the text as usual.
    expect(text).toMatch(/^ {3}\{/);
    expect(JSON.parse(text)).toMatchObject({ result: STOPPED });
  });

  test("by a disconnect or the end of the server gets an aborted signal", async () => {
    const client = new AbortController();
    const first = start({ signal: client.signal }).catch(() => {});
    await running;
    client.abort();
    await first;
    // The server notices the closed connection a little later than the client, so the test has to
    // poll.
    await expect.poll(() => seen[0]?.signal?.aborted).toBe(true);

    const second = start().catch(() => "cut off");
    await running;
    // Closing the server cuts the open connection. The pending `fetch` then rejects instead of
    // getting an answer.
    await server.close();
    expect(await second).toBe("cut off");
    await expect.poll(() => seen[0]?.signal?.aborted).toBe(true);
  });
});
