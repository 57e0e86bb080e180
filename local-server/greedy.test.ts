import { createServer } from "node:http";
import { type AddressInfo, connect, type Socket } from "node:net";
import { RpcStub, RpcTarget } from "capnweb";
import { expect, onTestFinished, test, vi } from "vitest";
import { WebSocket } from "ws";
import type { Workspace } from "../server-api/index.ts";
import { hashOf, serve } from "./testing.ts";

// The server's memory quota is a quarter of this, so that few messages exceed it.
vi.mock("node:v8", async (load) => ({
  ...(await load<object>()),
  getHeapStatistics: () => ({ heap_size_limit: 2_000_000_000 }),
}));

// Hundreds of megabytes are sent, which takes minutes if all cores are busy.
vi.setConfig({ testTimeout: 400_000 });

const pause = (ms: number) => new Promise((resolve) => setTimeout(resolve, ms));

/** Opens a connection that sends raw messages. */
async function openRaw(url: string, path = "/api", headers = {}) {
  const socket = new WebSocket(url.replace("http", "ws") + path, { headers }).on("error", () => {});
  await new Promise((opened) => socket.once("open", opened));
  onTestFinished(() => socket.terminate());
  const send = (message: unknown) => socket.send(typeof message === "string" ? message : JSON.stringify(message));
  return { socket, send };
}

class Listener extends RpcTarget {
  init() {}
  add() {}
  entry() {}
  ready() {}
}

test("the server stays responsive, whatever a guest or an anonymous client sends", async () => {
  const server = await serve();
  const { api } = await server.signUp("Ann");
  const workspace = (await api.newBrimlo()) as unknown as RpcStub<Workspace>;
  const { id } = await workspace.getMetadata();
  const { api: guest, root } = await server.signUp("Eve");
  await workspace.addCollaborator("eve", "use");
  const opened = (await guest.openBrimlo(id)) as unknown as RpcStub<Workspace>;
  const { orgId } = await guest.createOrg("Eves");
  const address = `${"a@".padEnd(1_000_000, ".")}@`;
  const often = (call: () => PromiseLike<unknown>) => Promise.all(Array.from({ length: 5_000 }, call));
  const lists = JSON.stringify(["push", [Array(300_000).fill([[]])]]);
  /** Sends raw messages without signing in. Resolves when the server has processed them or disconnected the client. */
  async function sendRaw(messages: Iterable<string>) {
    const { socket } = await openRaw(server.url);
    const closed = new Promise((resolve) => socket.once("close", resolve));
    for (const message of messages)
      if (socket.readyState === WebSocket.OPEN) await new Promise((sent) => socket.send(message, sent));
    socket.close();
    await closed;
  }
  function* doubled(use: (id: number) => string) {
    yield '["push",["pipeline",0,["ping"],[]]]';
    for (let id = 1; id <= 30; id++) yield `["push",${use(id)}]`;
    yield '["pull",31]';
  }
  function* texts() {
    const text = `["push",["pipeline",0,["ping"],["${"x".repeat(50_000_000)}"]]]`;
    for (let count = 0; count < 16; count++) yield text;
  }
  const greedy: Record<string, () => PromiseLike<unknown>> = {
    "a long address": () => guest.inviteToOrg(orgId, address, "member"),
    "a new account’s long address": () => root.createAccount("x", "x", hashOf("x"), address),
    "somebody present 5,000 times": () => often(() => opened.subscribeToPresence(new RpcStub(new Listener()) as never)),
    "5,000 who follow the apps": () => often(() => opened.subscribeToWorkpieces(new RpcStub(new Listener()) as never)),
    "millions of lists": () => sendRaw([lists]),
    "a list that doubles with each message": () => sendRaw(doubled((id) => `[[["pipeline",${id}],[ "pipeline" ,${id}]]]`)),
    "the same in a record, as an object": () => sendRaw(doubled((id) => `{"a":["import",${id}],"b":["import",${id}]}`)),
    "the same in a call’s arguments": () =>
      sendRaw(doubled((id) => `["pipeline",0,["ping"],[["pipeline",${id}],["pipeline",${id}]]]`)),
    "800 MB of text": () => sendRaw(texts()),
  };
  for (const [name, send] of Object.entries(greedy)) {
    let isOver = false;
    void Promise.resolve(send())
      .catch(() => {})
      .then(() => {
        isOver = true;
      });
    while (!isOver) {
      const begun = performance.now();
      await api.whoami();
      // 100 times the duration on an idle machine: this test may share it with many others.
      expect(performance.now() - begun, name).toBeLessThan(10_000);
    }
  }

  const errors = Array.from({ length: 1_001 }, () => new Error("Each has a stack trace."));
  const { ping } = server.connect() as unknown as { ping: (value: unknown) => Promise<unknown> };
  await expect(ping(errors)).rejects.toThrow("too much for one call");

  // Other clients' calls are answered between the steps of processing a long message.
  const { socket, send } = await openRaw(server.url);
  const answered: string[] = [];
  const parse = JSON.parse;
  vi.spyOn(JSON, "parse").mockImplementation((text, ...rest) => {
    if (text.length > 1_000_000) void api.whoami().then(() => answered.push("another call"));
    return parse(text, ...rest);
  });
  onTestFinished(() => void vi.restoreAllMocks());
  socket.on("message", () => answered.push("the long message"));
  send(["push", ["pipeline", 0, ["ping"], ["x".repeat(2_000_000)]]]);
  send(["pull", 1]);
  await vi.waitFor(() => expect(answered).toHaveLength(2), 200_000);
  expect(answered).toEqual(["another call", "the long message"]);

  class Present extends Listener {
    override init(everyone?: unknown[]) {
      present.push(everyone?.length);
    }
  }
  const present: unknown[] = [];
  await workspace.subscribeToPresence(new RpcStub(new Present()) as never);
  expect(present).toEqual([2]);
});

test("a signed-in client that doesn't read its responses fills no memory, and gets all of them once it reads", async () => {
  const server = await serve();
  const { api, token } = await server.signUp("Eve");
  const workspace = (await api.newBrimlo()) as unknown as RpcStub<Workspace>;
  const { id } = await workspace.getMetadata();
  const file = await workspace.uploadChatAttachment({ mimeType: "x/y", content: new Uint8Array(10_000_000) });
  /** Opens a connection that requests the file 25 times and reads nothing. */
  async function stall() {
    const { socket, send } = await openRaw(server.url);
    const seen = { socket, responses: 0, isCut: false };
    socket.on("message", (data: Buffer) => {
      if (data.length < 10_000_000) return;
      seen.responses++;
      send(["release", Number(data.toString("latin1", 0, 20).split(",")[1]), 1]);
    });
    socket.on("close", () => {
      seen.isCut = true;
    });
    send(["push", ["pipeline", 0, ["authenticate"], [token]]]);
    send(["push", ["pipeline", 1, ["openBrimlo"], [id]]]);
    socket.pause();
    for (let at = 0; at < 25; at++) {
      send(["push", ["pipeline", 2, ["getChatAttachmentContent"], [0, file.id]]]);
      send(["pull", 3 + at]);
    }
    return seen;
  }
  const before = process.memoryUsage().rss;
  const slow = await stall();
  await pause(3_000);
  // All responses together take more than 600 MB.
  expect(process.memoryUsage().rss - before).toBeLessThan(400_000_000);
  slow.socket.resume();
  await vi.waitFor(() => expect(slow.responses).toBe(25), 200_000);

  // Many connections of one account fill no more memory than a few.
  const all = await Promise.all(Array.from({ length: 8 }, stall));
  await pause(3_000);
  for (const { socket } of all) socket.resume();
  await vi.waitFor(() => expect(all.every((one) => one.isCut || one.responses === 25)).toBe(true), 200_000);
  const cut = all.filter((one) => one.isCut).length;
  expect(cut).toBeGreaterThan(0);
  expect(cut).toBeLessThan(8);
});

test("clients that fill the server's memory are disconnected, and nobody else", async () => {
  // A model that sends nothing, or a response that never ends.
  let isTalking = false;
  let running = 0;
  const model = createServer((request, response) => {
    running++;
    request.resume();
    response.once("close", () => running--);
    const talk = () => void (response.write("x".repeat(1_000_000)) ? setImmediate(talk) : response.once("drain", talk));
    if (isTalking) talk();
  });
  await new Promise<void>((resolve) => model.listen(0, "127.0.0.1", resolve));
  vi.stubEnv("VELMO_TEST_MODEL_URL", `http://127.0.0.1:${(model.address() as AddressInfo).port}`);
  onTestFinished(() => {
    vi.unstubAllEnvs();
    model.closeAllConnections();
    model.close();
  });
  const server = await serve();
  const { api } = await server.signUp("Ann");
  const { api: guest, token } = await server.signUp("Eve");
  const workspace = (await guest.newBrimlo()) as unknown as RpcStub<Workspace>;
  const { id } = await workspace.getMetadata();
  const file = await workspace.uploadChatAttachment({ mimeType: "x/y", content: new Uint8Array(10_000_000) });
  const lists = JSON.stringify(["push", [Array(300_000).fill([[]])]]);
  const start = [
    ["push", ["pipeline", 0, ["authenticate"], [token]]],
    ["push", ["pipeline", 1, ["openBrimlo"], [id]]],
  ];
  const greedy: Record<string, unknown[]> = {
    "results that it doesn't release": Array(20).fill(lists),
    "results that it only seems to release": Array.from({ length: 20 }, (_, at) => [lists, ["release", at + 3, 0]]).flat(),
    "values for its main object": Array(20).fill(["resolve", 0, "x".repeat(30_000_000)]),
    "results that it doesn't request": Array(50).fill(["push", ["pipeline", 2, ["getChatAttachmentContent"], [0, file.id]]]),
  };
  let gone = 0;
  const disconnected = () => {
    gone++;
  };
  for (const [name, messages] of Object.entries(greedy)) {
    const { socket, send } = await openRaw(server.url);
    gone = 0;
    socket.on("close", disconnected);
    for (const message of [...start, ...messages]) send(message);
    await vi.waitFor(() => expect(gone, name).toBe(1), 200_000);
  }

  const { secret } = await guest.createApiKey("Program");
  const { host, port } = new URL(server.url);
  const chunk = (text: string) => `${text.length.toString(16)}\r\n${text}\r\n`;
  const head = `POST /api/v1/chat/completions HTTP/1.1\r\nhost: ${host}\r\nx-api-key: ${secret}\r\ntransfer-encoding: chunked\r\n\r\n`;
  /** Sends requests with these bodies on one connection, without waiting for responses. */
  async function post(...bodies: string[]) {
    const socket = connect(Number(port), "127.0.0.1").on("error", () => {});
    onTestFinished(() => void socket.destroy());
    for (const body of bodies) socket.write(head + body);
    return socket;
  }
  async function sendMessage(path: string) {
    const { socket } = await openRaw(server.url, path, { authorization: `Bearer ${token}` });
    socket.send("x".repeat(48_000_000), { fin: false });
    return socket;
  }
  const crowds: Record<string, () => Promise<WebSocket | Socket>> = {
    "messages that never end": () => sendMessage("/api"),
    "messages to a page that reads none": () => sendMessage("/coworkers/events"),
    "requests that never end": () => post(chunk("x".repeat(48_000_000))),
    "requests in tiny chunks": () => post(chunk("x").repeat(80_000)),
    "requests that wait for a model": () =>
      post(...Array(2).fill(chunk(`{"messages":[${"[],".repeat(490_000)}[]]}`) + chunk(""))),
    "requests whose response never ends": () => {
      isTalking = true;
      return post(chunk('{"messages":[[]]}') + chunk(""));
    },
  };
  for (const [name, open] of Object.entries(crowds)) {
    gone = 0;
    const crowd = await Promise.all(Array.from({ length: 15 }, open));
    for (const socket of crowd) socket.once("close", disconnected);
    await vi.waitFor(() => expect(gone, name).toBeGreaterThan(0), 200_000);
    expect(gone, name).toBeLessThan(15);
    for (const socket of crowd) {
      socket.off("close", disconnected);
      if (socket instanceof WebSocket) socket.terminate();
      else socket.destroy();
    }
  }
  await vi.waitFor(() => expect(running, "requests of disconnected clients").toBe(0), 200_000);
  // Both would fail if their connections had been closed.
  await api.whoami();
  await guest.whoami();
});

test("many connections of one account get no more time than one", async () => {
  const server = await serve();
  const { api } = await server.signUp("Ann");
  const { token } = await server.signUp("Eve");
  const slow = ["push", ["pipeline", 0, ["ping"], [[Array(100_000).fill("")]]]];
  let processed = 0;
  for (let count = 0; count < 40; count++) {
    const { socket, send } = await openRaw(server.url);
    send(["push", ["pipeline", 0, ["authenticate"], [token]]]);
    socket.on("message", () => {
      processed++;
      send(slow);
    });
  }
  await vi.waitFor(() => expect(processed).toBeGreaterThan(100), 200_000);
  processed = 0;
  for (let count = 0; count < 20; count++) await api.whoami();
  // Each call waits for a few messages, not for one of each connection.
  expect(processed).toBeLessThan(20 * 10);
});
