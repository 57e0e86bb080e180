/*
 * Tests the event stream and the engine client against a real HTTP server on a free local port,
 * and the parser of server-sent events on plain strings. The server keeps its open event responses
 * in `streams` and the other requests in `told`, so a test can write or break a stream and read
 * what the client sent. The client finds the server through the shared `origin`, which a test
 * changes to move it to another engine or to none.
 */
import { createServer, type ServerResponse } from "node:http";
import type { AddressInfo } from "node:net";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { createEngineClient } from "../client.ts";
import { createEngineStream, takeSseEvents } from "./event-stream.ts";

/** A fake engine that records requests and sends events. */
async function engineServer() {
  const streams: ServerResponse[] = [];
  const told: { url: string; body: string; authorization?: string }[] = [];
  const server = createServer(async (request, response) => {
    let body = "";
    for await (const chunk of request.setEncoding("utf8")) body += chunk;
    const { authorization } = request.headers;
    if (request.url !== "/global/event") {
      told.push({ url: request.url ?? "", body, authorization });
      // A session ID that begins with "full" selects the failing answer, so a test chooses it by
      // the ID alone.
      if (request.url?.startsWith("/session/full")) {
        response.writeHead(500).end(JSON.stringify({ error: { name: "SqliteError", data: { message: "SQLITE_FULL" } } }));
      } else response.writeHead(204).end();
      return;
    }
    response.writeHead(authorization === "Basic secret" ? 200 : 401, { "content-type": "text/event-stream" });
    // Node would otherwise hold the headers back until the first write, and the client's `fetch`
    // would not resolve before an event is sent.
    response.flushHeaders();
    streams.push(response);
  });
  await new Promise<void>((resolve) => server.listen(0, "127.0.0.1", resolve));
  return {
    streams,
    told,
    origin: `http://127.0.0.1:${(server.address() as AddressInfo).port}`,
    // Writes to the newest connection, so after a reconnect the events go to the new stream.
    send: (event: object) => streams.at(-1)?.write(`data: ${JSON.stringify(event)}\n\n`),
    close() {
      // Event responses are never ended, so `close` alone would wait for them.
      server.closeAllConnections();
      server.close();
    },
  };
}

let engine: Awaited<ReturnType<typeof engineServer>>;
let origin: string | null;
const client = createEngineClient({
  codeServerOrigin: () => origin,
  engineHeaders: () => ({ Authorization: "Basic secret" }),
  ensureCodeAgent: () => Promise.reject(new Error("nobody asked for a start")),
});
beforeEach(async () => {
  engine = await engineServer();
  origin = engine.origin;
});
afterEach(() => engine.close());

test("the stream reconnects after a break and to another engine, and drops only the events that can't be handled", async () => {
  const heard: unknown[] = [];
  const onConnected = vi.fn();
  vi.spyOn(console, "warn").mockImplementation(() => {});
  const onEvent = (event: unknown) => {
    const { type } = event as { type: string };
    if (type === "bad") throw new Error("not understood");
    heard.push(type);
  };
  const stream = createEngineStream({ engine: client, onConnected, onEvent });
  // The second call must not open another stream: `follow` returns early while one is running.
  stream.follow();
  stream.follow();
  await expect.poll(() => engine.streams.length).toBe(1);
  // Broken JSON and a listener that throws both end in the same `catch`, which drops that one
  // event and keeps the connection.
  engine.streams[0]?.write("data: {oops\n\n");
  engine.send({ type: "bad" });
  // The event of a message includes its images.
  engine.send({ type: "one", picture: "A".repeat(20_000_000) });
  await expect.poll(() => heard).toEqual(["one"]);

  // The loop pauses for 1,000 ms before it connects again.
  engine.streams[0]?.destroy();
  await expect.poll(() => engine.streams.length).toBe(2);
  engine.send({ type: "two" });
  await expect.poll(() => heard).toEqual(["one", "two"]);
  expect(onConnected).toHaveBeenCalledTimes(2);

  const next = await engineServer();
  // Must be set before `serverRestarted`, which starts a new loop that asks for the origin at
  // once.
  origin = next.origin;
  stream.serverRestarted();
  await expect.poll(() => next.streams.length).toBe(1);
  engine.send({ type: "old" });
  next.send({ type: "new" });
  await expect.poll(() => heard).toEqual(["one", "two", "new"]);
  // Still two connections: the aborted loop ends and does not go back to the old engine.
  expect(engine.streams).toHaveLength(2);

  stream.stop();
  await expect.poll(() => next.streams[0]?.destroyed).toBe(true);
  expect(stream.quietFor()).toBe(0);
  // `afterEach` closes only the server in `engine`.
  next.close();
});

test("truncates the middle of a long message and says how much is missing", async () => {
  // "ü" takes two bytes in UTF-8, so the text has 1 + 300,000 + 1 = 300,002 bytes, the number in
  // the notice. The slash in the session ID must arrive as %2F, or it would split the path.
  await client.say("ses/1", "/work/büro", `a${"ü".repeat(150_000)}z`);
  const [{ url, body, authorization } = { url: "", body: "" }] = engine.told;
  expect(url).toBe(`/session/ses%2F1/prompt_async?directory=${encodeURIComponent("/work/büro")}`);
  expect(authorization).toBe("Basic secret");
  const { text } = JSON.parse(body).parts[0];
  // Only whole "ü" may stand next to the cuts, so a character split between its two bytes would
  // fail here.
  expect(text).toMatch(
    /^aü+\n\nOriginal message \(shortened before sending\): 300002 bytes .*\n.*\n\[Middle section omitted\]\n\nü+z$/,
  );
});

test("the error of a failed call names the request and the engine's reason", async () => {
  await expect(client.say("full", null, "hello")).rejects.toThrow(
    "POST /session/full/prompt_async answered 500 (SqliteError: SQLITE_FULL)",
  );
  // Without an origin the call must fail with its own message, not with the rejection from
  // `ensureCodeAgent`.
  origin = null;
  await expect(client.call("GET", "/session")).rejects.toThrow("Velmo Code is not running yet.");
});

test("parses the same events wherever the stream is split into chunks", () => {
  // Mixes CR LF, LF and CR line ends. The comment and the empty `data:` give no event, and two
  // `data:` lines in one block are joined with a line break.
  const stream = 'event: x\r\ndata: {"a":1}\r\n\r\n: comment\n\ndata: one\ndata:two\r\rdata:\n\ndata: last\n\n';
  const expected = ['{"a":1}', "one\ntwo", "last"];
  // Size 1 cuts through every CR LF, and the last size passes the stream in one piece.
  for (let size = 1; size <= stream.length; size++) {
    const seen: string[] = [];
    let held = "";
    for (let at = 0; at < stream.length; at += size) {
      const { events, rest } = takeSseEvents(held + stream.slice(at, at + size));
      seen.push(...events);
      held = rest;
    }
    expect(seen, `in pieces of ${size}`).toEqual(expected);
  }
});
