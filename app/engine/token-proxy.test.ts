/*
 * Puts a real proxy between `fetch` and a local upstream server, and checks what passes in each
 * direction. A test sets `answer` to decide how the upstream replies, sends a request with `ask`,
 * and compares the reply or the request kept in `received`. Server, proxy and these two variables
 * are shared, so the tests must run one after another.
 */
import { createServer, request as httpRequest, type IncomingMessage, type RequestListener, type Server } from "node:http";
import type { AddressInfo } from "node:net";
import { gzipSync } from "node:zlib";
import { afterAll, beforeAll, describe, expect, test } from "vitest";
import { startTokenProxy, type TokenProxy, upstreamUrl } from "./token-proxy.ts";

const TOKEN = "ada:session";
let upstream: Server;
let proxy: TokenProxy;
/**
 * Stays in place until a test assigns another, so a test that reaches the upstream sets its own
 * first.
 */
let answer: RequestListener = () => {};
let received: IncomingMessage | undefined;

beforeAll(async () => {
  upstream = createServer((request, response) => {
    received = request;
    // Discards the body. Unread, it could keep a large upload from finishing.
    request.resume();
    answer(request, response);
  });
  // Port 0 lets the system choose a free port, which is known only after listening has begun. The
  // proxy therefore starts second.
  await new Promise<void>((resolve) => upstream.listen(0, "127.0.0.1", resolve));
  proxy = await startTokenProxy(TOKEN, { code: `http://127.0.0.1:${(upstream.address() as AddressInfo).port}/api/code/v1/` });
});
afterAll(async () => {
  await proxy.close();
  // `close()` alone lets open connections go on, and some streams here are never ended by their
  // handler.
  upstream.closeAllConnections();
  upstream.close();
});

/**
 * The headers of `init` come last, so a test can replace the valid key with a wrong one.
 */
const ask = (path: string, init: RequestInit = {}) =>
  fetch(`${proxy.url}${path}`, { ...init, headers: { authorization: `Bearer ${proxy.key}`, ...init.headers } });
const message = async (response: Response) => ((await response.json()) as { error: { message: string } }).error.message;

const routes = { code: "https://velmo.example/api/code/v1/" };
// Only the path is checked: `/../` after the `?` passes unchanged. `/toString/x` makes sure that a
// property which each object inherits doesn't count as a route.
test.each<[string | undefined, string | null]>([
  ["/code/models?a=/../b", "https://velmo.example/api/code/v1/models?a=/../b"],
  ["/code/chat/completions", "https://velmo.example/api/code/v1/chat/completions"],
  ...[
    "/code",
    "/code/",
    "/code/../x",
    "/code/.hidden",
    "/code/a%2fb",
    "/code//x",
    "/other/x",
    "/toString/x",
    "code/x",
    undefined,
  ].map((target): [string | undefined, null] => [target, null]),
])("the target %s leads to %s", (target, address) => expect(upstreamUrl(routes, target)).toBe(address));

// The second case breaks three rules at once and must get 401, so the key is checked before method
// and path. `fetch` would resolve a plain `/../` itself, so that path is encoded to arrive as
// written. The last body has 52,428,801 bytes, one more than 50 MiB.
test.each([
  ["an earlier key", "/code/models", { headers: { authorization: "Bearer abc" } }, 401, "unauthorized"],
  ["a wrong key on no route", "/x", { method: "PUT", headers: { authorization: "" } }, 401, "unauthorized"],
  ["another method", "/code/models", { method: "PUT" }, 405, "method not allowed"],
  ["a path outside", "/code/%2e%2e%2fx", {}, 404, "not found"],
  ["too much", "/code/x", { method: "POST", body: Buffer.alloc(50 * 1024 * 1024 + 1) }, 413, "request too large"],
])("rejects %s", async (_what, path, init: RequestInit, status, sentence) => {
  // Forgets the request of an earlier test, so that undefined afterwards proves that nothing
  // reached the upstream.
  received = undefined;
  const response = await ask(path, init);
  expect([response.status, await message(response)]).toEqual([status, sentence]);
  expect(received).toBeUndefined();
});

test("adds the person's token to the request, and removes cookies and compression from the response", async () => {
  answer = (_request, response) => {
    response.writeHead(200, { "content-encoding": "gzip", "set-cookie": "a=b", "x-model": "pro" });
    response.end(gzipSync("hello"));
  };
  const response = await ask("/code/chat/completions?x=1", {
    method: "POST",
    body: "{}",
    headers: { cookie: "c=d", "x-own": "1" },
  });
  expect(await response.text()).toBe("hello");
  expect(response.headers.get("x-model")).toBe("pro");
  expect(response.headers.get("set-cookie")).toBeNull();
  // The route name gives way to the upstream's base path, and the query stays.
  expect(received?.url).toBe("/api/code/v1/chat/completions?x=1");
  expect(received?.headers).toMatchObject({ authorization: `Bearer ${TOKEN}`, "x-own": "1" });
  expect(received?.headers.cookie).toBeUndefined();
});

const generic = (status: number) => `Velmo’s model service answered with an error (HTTP ${status}). Please try again.`;
// A readable message is trimmed and keeps its status. A text of 5,000 characters is replaced, not
// shortened. The HTML page with 500 becomes 502, while the generic sentence still names 500.
test.each([
  ["a page", 500, "<html>Bad</html>", 502, generic(500)],
  ["a text", 429, '{"error":"  Slow down. "}', 429, "Slow down."],
  ["a message", 403, '{"message":"Not yours."}', 403, "Not yours."],
  ["an error of its own", 400, '{"error":{"message":"Too long.","code":7}}', 400, "Too long."],
  ["an error of its own", 503, '{"error":{"message":"Busy."}}', 503, "Busy."],
  ["an endless text", 400, `{"error":{"message":"${"x".repeat(5_000)}"}}`, 400, generic(400)],
  ["nothing", 404, "null", 404, generic(404)],
])("an error response with %s (%i) becomes a readable message", async (_what, status, body, passed, sentence) => {
  answer = (_request, response) => response.writeHead(status).end(body);
  const response = await ask("/code/models");
  expect([response.status, await message(response)]).toEqual([passed, sentence]);
});

describe("a streamed answer", () => {
  const stream: RequestListener = (_request, response) => {
    response.writeHead(200, { "content-type": "text/event-stream" });
    response.write("data: one\n\n");
  };

  test("is forwarded while it is generated, and ends with a readable event if the server disconnects", async () => {
    let breakOff = () => {};
    // Both do nothing until the handler has run. The first read below waits for that.
    let half = (_text: string) => {};
    answer = (request, response) => {
      stream(request, response);
      half = (text) => response.write(text);
      breakOff = () => response.destroy();
    };
    const reader = (await ask("/code/chat/completions")).body?.pipeThrough(new TextDecoderStream()).getReader();
    expect((await reader?.read())?.value).toBe("data: one\n\n");
    // The connection may break in the middle of an event.
    half("data: tw");
    // Gives the fragment time to leave, because `destroy()` may discard data that is still
    // waiting.
    await new Promise((resolve) => setTimeout(resolve, 50));
    breakOff();
    const last = (await reader?.read())?.value ?? "";
    // The newline in front puts the report on a line of its own, even after a broken one. The
    // blank line at the end completes the event.
    expect(last).toMatch(/^\ndata: .*\n\n$/);
    expect(last).toContain("broke off before it was complete");
    expect((await reader?.read())?.done).toBe(true);
  });

  const event = (delta: object, finish_reason: string | null) =>
    `data: ${JSON.stringify({ choices: [{ delta, finish_reason }] })}\n\n`;
  // An answer is whole if it has content or calls and then a finish reason, or if it carries an
  // error. A reason of `tool_calls` without any call isn't enough.
  test.each([
    ["a reason", event({ content: "Hi" }, null) + event({}, "stop"), true],
    ["its calls", event({ tool_calls: [{ id: "1" }] }, null) + event({}, "tool_calls"), true],
    ["an error of its own", 'data: {"error":{"message":"Busy."}}\n\n', true],
    ["nothing at all", "", false],
    ["half of it", event({ content: "Hi" }, null), false],
    ["calls that never came", event({}, "tool_calls"), false],
  ])(
    "that ends with %s is complete or reported as interrupted, because the engine would retry forever",
    async (_what, sent, isWhole) => {
      // `[DONE]` doesn't make an answer whole. Half an answer followed by `[DONE]` must arrive
      // with the report and without `[DONE]`, and a whole one without it gets none added.
      for (const end of ["data: [DONE]\n\n", ""]) {
        answer = (_request, response) => response.writeHead(200, { "content-type": "text/event-stream" }).end(sent + end);
        const text = await (await ask("/code/chat/completions")).text();
        expect(text.startsWith(sent)).toBe(true);
        expect(text.includes("broke off")).toBe(!isWhole);
        expect(text.includes("[DONE]")).toBe(isWhole && end !== "");
      }
    },
  );

  const wish = { role: "user", content: "Add tea" };
  const reminder = { role: "user", content: "Remember the plan" };
  // Blank text and mere reasoning count as empty, but a line break followed by a quotation mark in
  // the next event doesn't. After a tool result silence is fine, even if a user message comes
  // last, so the role of the last message can't decide alone.
  test.each([
    ["says nothing to a wish", [wish], event({ content: " \n" }, null), true],
    ["only thinks about a wish", [wish], event({ reasoning_content: "Tea?" }, null), true],
    ["says a word", [wish], event({ content: "\n" }, null) + event({ content: '"' }, null), false],
    ["has nothing to add to its work", [wish, { role: "tool" }], "", false],
    ["has nothing to say to a reminder", [wish, { role: "tool" }, reminder], "", false],
  ])("that %s is reported as empty only if it is", async (_what, messages, said, isEmpty) => {
    const sent = `${said}${event({}, "stop")}data: [DONE]\n\n`;
    answer = (_request, response) => response.writeHead(200, { "content-type": "text/event-stream" }).end(sent);
    const text = await (await ask("/code/chat/completions", { method: "POST", body: JSON.stringify({ messages }) })).text();
    expect(text.includes("gave an empty answer")).toBe(isEmpty);
  });

  test("ends at the server when the client disconnects", async () => {
    // The handler never ends its response, so `close` comes only from the disconnection. If the
    // proxy kept the connection, the test would time out here.
    const over = new Promise((resolve) => {
      answer = (request, response) => {
        stream(request, response);
        response.once("close", resolve);
      };
    });
    const client = new AbortController();
    const response = await ask("/code/chat/completions", { signal: client.signal });
    expect(response.ok).toBe(true);
    client.abort();
    await over;
  });

  test("is read from the server no faster than the client reads it", async () => {
    let sent = 0;
    answer = (_request, response) => {
      const more = () => {
        sent += 65_536;
        // `write` returns false when the buffer is full, and `drain` reports space again. If the
        // proxy read ahead without limit, `sent` would keep growing.
        if (response.write(Buffer.alloc(65_536))) setImmediate(more);
        else response.once("drain", more);
      };
      more();
    };
    // The paused response leaves the body unread. The key is accepted without `Bearer` too.
    const client = httpRequest(`${proxy.url}/code/x`, { headers: { authorization: proxy.key } }, (response) => response.pause());
    client.on("error", () => {}).end();
    await expect.poll(() => sent).toBeGreaterThan(0);
    await new Promise((resolve) => setTimeout(resolve, 300));
    // 64 MiB are 1,024 chunks, which leaves room for the buffers on the way.
    expect(sent).toBeLessThan(64 * 1024 * 1024);
    client.destroy();
  });
});

test("reports an unreachable server, and doesn't start without a token or an http URL", async () => {
  // Starting succeeds although nothing should listen on port 1: the failure shows only in the
  // answer to a request.
  const lost = await startTokenProxy(TOKEN, { code: "http://127.0.0.1:1/v1" });
  const response = await fetch(`${lost.url}/code/models`, { headers: { authorization: lost.key } });
  expect([response.status, await message(response)]).toEqual([502, "Velmo could not be reached."]);
  await lost.close();
  await expect(startTokenProxy("", routes)).rejects.toThrow("no token to forward");
  await expect(startTokenProxy(TOKEN, { code: "file:///etc" })).rejects.toThrow("not an upstream URL: file:///etc");
});
